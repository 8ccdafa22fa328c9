// The player's input for a page that the game draws, as window messages.
#include "base/log.h"
#include "browser/render_browser.h"

namespace pelmo {
namespace {

enum : uint32_t {
  kSetFocus = 0x7,
  kKillFocus = 0x8,
  kSetCursor = 0x20,
  kKeyDown = 0x100,
  kKeyUp = 0x101,
  kCharacter = 0x102,
  kWholeCharacter = 0x109,
  kMouseMove = 0x200,
  kFirstButton = 0x201,
  kMouseWheel = 0x20A
};

constexpr uint32_t kPressedOnce = 1;
constexpr uint32_t kMoveAction = 10;  // 1 to 9 are the buttons' actions, in the order of messages

constexpr uint32_t Pack(uint32_t low, uint32_t high) { return high << 16 | (low & 0xFFFF); }

/// Returns 0 for an unknown action.
uint32_t SwitchOrvaMouseButtonMsgTypeToWindowsMsg(uint32_t action) {
  uint32_t message = 0;
  if (action == kMoveAction) message = kMouseMove;
  if (action >= 1 && action < kMoveAction) message = kFirstButton + action - 1;
  ORVA_LOG(kTrace,
           "[OrvaBrowserRender]SwitchOrvaMouseButtonMsgTypeToWindowsMsg mouse_msg_type = [{}], "
           "switch to windows_message = [{}] ",
           action, message);
  return message;
}

}  // namespace

void OrvaBrowserRender::DispatchWindowsMessage(uint32_t window_msg, uint32_t wparam,
                                               uint32_t lparam) {
  auto* page = PageFor("DispatchWindowsMessage");
  if (page == nullptr) return;
  if (window_msg == kSetCursor) {
    ORVA_LOG(kTrace, "[OrvaBrowserRender]DispatchWindowsMessage, WM_SETCURSOR");
    return;
  }
  const uint32_t result = page->HandleWindowMessage(window_msg, wparam, lparam, 0);
  ORVA_LOG(kTrace, "[OrvaBrowserRender]DispatchWindowsMessage window_msg = [{}], ret = [{}]",
           window_msg, result);
}

void OrvaBrowserRender::DispatchMouseMessage(uint32_t button_action, uint32_t user_define_mouse_key,
                                             uint32_t x_pos, uint32_t y_pos) {
  ORVA_LOG(kTrace,
           "[OrvaBrowserRender]DispatchMouseMessage button_action = [{}], x_pos = [{}], y_pos = "
           "[{}]",
           button_action, x_pos, y_pos);
  const uint32_t message = SwitchOrvaMouseButtonMsgTypeToWindowsMsg(button_action);
  if (message == 0) {
    ORVA_LOG(kError, "[OrvaBrowserRender]DispatchMouseMessage Switch window_msg Error");
    return;
  }
  DispatchWindowsMessage(message, user_define_mouse_key, Pack(x_pos, y_pos));
}

void OrvaBrowserRender::MouseWheel(int32_t delta, uint32_t user_define_mouse_key, uint32_t x_pos,
                                   uint32_t y_pos) {
  ORVA_LOG(kTrace,
           "[OrvaBrowserRender]MouseWheel delta = [{}], user_define_mouse_key = [{}], x_pos = [{}],"
           " y_pos = [{}]",
           delta, user_define_mouse_key, x_pos, y_pos);
  DispatchWindowsMessage(kMouseWheel, Pack(user_define_mouse_key, static_cast<uint32_t>(delta)),
                         Pack(x_pos, y_pos));
}

void OrvaBrowserRender::SetFocus(bool has_focus) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]SetFocus has_focus = [{:d}]", has_focus);
  DispatchWindowsMessage(has_focus ? kSetFocus : kKillFocus, 0, 0);
}

// The log doesn't name the keys: players type passwords.

void OrvaBrowserRender::KeyDown(uint32_t key_code) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]KeyDown key_code = [***]");
  DispatchWindowsMessage(kKeyDown, key_code, kPressedOnce);
}

void OrvaBrowserRender::KeyUp(uint32_t key_code) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]KeyUp key_code = [***]");
  DispatchWindowsMessage(kKeyUp, key_code, kPressedOnce);
}

void OrvaBrowserRender::KeyChar(uint32_t key_code, bool is_uinchar) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]KeyChar is_uinchar = [{:d}], key_code = [***]", is_uinchar);
  DispatchWindowsMessage(is_uinchar ? kWholeCharacter : kCharacter, key_code, kPressedOnce);
}

}  // namespace pelmo
