-- Asks whether the game shall go on as the player who is signed in to the platform's client.

account_switch = {}

local id

local function answer(confirmed)
  local ended = id
  id = nil
  if not ended then return end
  dialog.close(ended)
  orva.platform.GetAccountSwitchWindow():SetResult('{"confirmed":' .. tostring(confirmed) .. '}')
end

function utility.open_account_switch(request)
  if id then dialog.close(id) end
  id = dialog.open("account_switch.xml", account_switch.on_no)
  if not id then error("the question cannot be shown") end
  local player = json.decode(request)
  dialog.find("switch_name", "ITStatic"):SetText((U8toCUIStr(player.nickname)))
  if player.avatar ~= "" then
    dialog.find("switch_avatar", "IImageBox"):LoadFromFile((U8toCUIStr(player.avatar)))
  end
  local click = Vandu.ESE_ON_CLICK
  dialog.find("switch_yes", "IControl"):SetScriptFunction(click, (U8toCUIStr("account_switch.on_yes")))
  dialog.find("switch_no", "IControl"):SetScriptFunction(click, (U8toCUIStr("account_switch.on_no")))
  dialog.show(id)
end

function utility.close_account_switch()
  answer(false)
end

function account_switch.on_yes(button)
  if dialog.of(button) == id then answer(true) end
end

-- Also when the window is closed, or lost.
function account_switch.on_no(control)
  if dialog.of(control) == id then answer(false) end
end
