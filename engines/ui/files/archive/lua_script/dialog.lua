-- Dialogs from layouts. While one is open, the engine hands on what happens on the screen.

dialog = {}

local host = obsu_hvb.qmf_ui.GetQMFUI()
local program = "Vandu\\orva-screen, the program beside the library that shows its windows, "
local open = {}  -- by number: the function that is told when the dialog closes

function dialog.ring()
  host:GetUILib():GetUIClock():Ring()
end

-- The dialog's number, or nil when it cannot be shown. `on_close(id, is_lost)` is called when somebody
-- closes it, or when it is lost with the program that shows it.
function dialog.open(layout, on_close)
  local id = host:GetUILib():RestoreFromXMLFile((U8toCUIStr(layout)))
  if id == 0 then
    obsu_hvb.qmf_ui.Log("[dialog]" .. program .. "is missing or cannot be started", true)
    return nil
  end
  if next(open) == nil then host:AddInterval("dialog.ring", 100) end
  open[id] = on_close
  dialog.control(id):SetScriptFunction(Vandu.ESE_ON_DIALOG_CLOSE, (U8toCUIStr("dialog.on_close")))
  return id
end

function dialog.on_close(id, event)
  local on_close = open[id]
  if not on_close then return end
  local is_lost = dialog.text(event, Vandu.PARAMID_RESULT) == "lost"
  if is_lost then
    obsu_hvb.qmf_ui.Log("[dialog]" .. program .. "has ended. It needs an X11 screen (DISPLAY), and the "
      .. "packages libgtk-3-0, libwebkit2gtk-4.1-0 and libxcb-res0", true)
  end
  on_close(id, is_lost)
end

function dialog.show(id)
  dialog.control(id):Show(TRUE)
end

function dialog.close(id)
  if not open[id] then return end
  open[id] = nil
  host:DelayDeleteCtrl(id)
  if next(open) == nil then host:RemoveInterval("dialog.ring") end
end

function dialog.control(id)
  return host:GetUILib():GetControlPtr(id)
end

-- The dialog that a control is in, or is. One that has been closed may still tell of events.
function dialog.of(control)
  local parent = dialog.control(control):GetParent()
  return parent and parent:GetControlID() or control
end

-- A control of the newest dialog that has one of that name, as what it is.
function dialog.find(name, class)
  local lib = host:GetUILib()
  return tolua.cast(lib:GetControlPtr(lib:GetControlID((U8toCUIStr(name)))), "Vandu::" .. class)
end

-- A text of an event.
function dialog.text(event, id)
  return CUIStrtoU8(event:GetStringDirect(id))
end
