#include "keys.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>

#include "channel.h"

namespace input {
namespace {

/// Whether the keyboard belongs to the window or to one inside it.
bool HasFocus(Display* display, Window window) {
  Window focus = 0;
  int revert_to = 0;
  XGetInputFocus(display, &focus, &revert_to);
  while (focus != window && focus > PointerRoot) {
    Window root = 0, parent = 0, *children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(display, focus, &root, &parent, &children, &count)) return false;
    if (children != nullptr) XFree(children);
    focus = parent;
  }
  return focus == window;
}

}  // namespace

Keys::Keys(Display* display) : display_(display), method_([this] { Update(); }) {
  // With this setting a held key repeats only its press. A repeated release would give the key to
  // the game.
  XkbSetDetectableAutoRepeat(display, True, nullptr);
}

void Keys::Capture(Window window) {
  LeaveWindow();
  window_ = window;
  XSelectInput(display_, window, FocusChangeMask | StructureNotifyMask);
  XWindowAttributes attributes;
  if (!XGetWindowAttributes(display_, window, &attributes)) return EndWithWindow();
  UpdateFocus();
  Update();
  method_.SelectAgain();
  if (!method_.IsSelecting()) method_.TellEngine();
}

void Keys::Release() {
  LeaveWindow();
  method_.GiveBack();
}

void Keys::LeaveWindow() {
  if (window_ == 0) return;
  if (grabs_) XUngrabKey(display_, AnyKey, AnyModifier, window_);
  XSelectInput(display_, window_, 0);
  window_ = 0;
  grabs_ = false;
  method_.SetFocus(false);
}

void Keys::EndWithWindow() {
  window_ = 0;
  grabs_ = false;
  method_.SetFocus(false);
  method_.GiveBack();
  Send("gone", Json::objectValue);
}

void Keys::Update() {
  const bool grabs = window_ != 0 && method_.IsActive();
  if (grabs == grabs_) return;
  grabs_ = grabs;
  if (grabs) {
    XGrabKey(display_, AnyKey, AnyModifier, window_, False, GrabModeAsync, GrabModeSync);
  } else if (window_ != 0) {
    XUngrabKey(display_, AnyKey, AnyModifier, window_);
  }
}

void Keys::UpdateFocus() { method_.SetFocus(window_ != 0 && HasFocus(display_, window_)); }

void Keys::Dispatch() {
  while (XPending(display_) > 0) {
    XEvent event;
    XNextEvent(display_, &event);
    if (event.type == KeyPress || event.type == KeyRelease) {
      OnKey(event.xkey);
    } else if (event.type == FocusIn || event.type == FocusOut) {
      const int mode = event.xfocus.mode;  // taking a key causes focus events of another mode
      if (mode != NotifyGrab && mode != NotifyUngrab) UpdateFocus();
    } else if (event.type == DestroyNotify && event.xdestroywindow.window == window_) {
      EndWithWindow();
    }
  }
}

void Keys::OnKey(const XKeyEvent& event) {
  constexpr unsigned kFirstCode = 8;  // of the X server; IBus begins at 0
  XKeyEvent copy = event;
  KeySym symbol = NoSymbol;
  char text[8];
  XLookupString(&copy, text, sizeof text, &symbol, nullptr);
  const bool is_press = event.type == KeyPress;
  const Key key = {static_cast<unsigned>(symbol), event.keycode - kFirstCode,
                   event.state | (is_press ? 0u : unsigned{IBUS_RELEASE_MASK})};
  method_.Show(key, [this, code = event.keycode, is_press, time = event.time](bool is_taken) {
    Answer(code, is_press, is_taken, time);
  });
}

/// Tells the X server whether the input method has taken the key. Until then the server holds back
/// all further keys.
void Keys::Answer(unsigned code, bool is_press, bool is_taken, Time time) {
  int mode = ReplayKeyboard;
  if (is_press && is_taken) {
    taken_.set(code);
    mode = SyncKeyboard;
  } else if (!is_press && taken_.test(code)) {
    taken_.reset(code);
    mode = taken_.any() ? SyncKeyboard : AsyncKeyboard;
  } else {
    taken_.reset();  // with this key the server also gives the game all others that are down
  }
  XAllowEvents(display_, mode, time);
}

}  // namespace input
