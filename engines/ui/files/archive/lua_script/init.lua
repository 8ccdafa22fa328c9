-- Runs when the library starts. Windows are made when somebody asks for them.
--
-- `InitUI` runs it once more, but none of the scripts below: what they have made must stay.

-- Where Lua looks for native modules. The pattern comes with the separators of paths in the library.
function add_cpath(pattern)
  package.cpath = pattern:gsub("\\", "/") .. ";" .. package.cpath
end

utility = utility or {}  -- what the library calls

local host = obsu_hvb.qmf_ui
host.Require("qmf_ui\\lua_script\\json.lua")
host.Require("qmf_ui\\lua_script\\dialog.lua")
host.LoadDesc()
