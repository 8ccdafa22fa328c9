-- The login window: a page of the login site. When it is done, the page calls
--
--   orva.call("login_result", '{"result":0,"usid":"..."}')

login = {}

local id

local function answer(result)
  local ended = id
  id = nil
  if ended then dialog.close(ended) end
  orva.platform.GetLoginWindow():SetLoginResult(result)
end

function utility.open_browser(request)
  if id then dialog.close(id) end
  id = dialog.open("login.xml", login.on_close)
  if not id then error("the login window cannot be shown") end
  local page = dialog.find("login_page", "IXBlinkWebBrowser")
  page:SetScriptFunction(Vandu.XBWB_JSCALL, (U8toCUIStr("login.on_call")))
  if not page:Navigate((U8toCUIStr(json.decode(request).url))) then
    dialog.close(id)
    id = nil
    error("the login page has no web address")
  end
  dialog.show(id)
end

function login.on_call(page, event)
  if dialog.of(page) ~= id then return end
  if dialog.text(event, Vandu.EPARAMID_XBWB_FUNC_NAME) ~= "login_result" then return end
  answer(dialog.text(event, Vandu.EPARAMID_XBWB_FUNC_JSON))
end

function login.on_close(closed, is_lost)
  if closed ~= id then return end
  answer(is_lost and '{"result":1}' or '{"user_cancel":true}')
end
