-- Runs when the library starts. Windows are made when somebody asks for them.

-- Where Lua looks for native modules. The pattern comes with the separators of paths in the library.
function add_cpath(pattern)
  package.cpath = pattern:gsub("\\", "/") .. ";" .. package.cpath
end

utility = {}  -- what the library calls

local host = obsu_hvb.qmf_ui
host.Require("qmf_ui\\lua_script\\json.lua")
host.Require("qmf_ui\\lua_script\\dialog.lua")
host.LoadDesc()
