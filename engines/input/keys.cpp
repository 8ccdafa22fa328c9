#include "keys.h"

#include <X11/XKBlib.h>
#include <X11/Xutil.h>

#include <algorithm>

#include "channel.h"

namespace input {

Keys::Keys(Display* display) : display_(display), method_([this] { Update(); }) {
  // With this setting a held key repeats only its press. A repeated release would give the key to
  // the game.
  XkbSetDetectableAutoRepeat(display, True, nullptr);
}

void Keys::Capture(Window window) {
  // The X server may have given the number of a closed window to this one.
  XSync(display_, False);
  Dispatch();
  if (IsCaptured(window)) return;
  windows_.push_back(window);
  XSelectInput(display_, window, FocusChangeMask | StructureNotifyMask);
  XWindowAttributes attributes;
  if (!XGetWindowAttributes(display_, window, &attributes)) return Forget(window);
  UpdateFocus();
  Update();
  method_.SelectAgain();
  if (!method_.IsSelecting()) method_.TellEngine();
}

void Keys::Release() {
  for (const Window window : windows_) {
    XUngrabKey(display_, AnyKey, AnyModifier, window);
    XSelectInput(display_, window, 0);
  }
  windows_.clear();
  UpdateFocus();
  method_.GiveBack();
}

bool Keys::IsCaptured(Window window) const {
  return std::find(windows_.begin(), windows_.end(), window) != windows_.end();
}

/// Called when a captured window is no more.
void Keys::Forget(Window window) {
  windows_.erase(std::remove(windows_.begin(), windows_.end(), window), windows_.end());
  UpdateFocus();
  if (windows_.empty()) method_.GiveBack();
  Send("gone", Json::objectValue);
}

void Keys::Update() {
  const bool grabs = method_.IsActive();
  for (const Window window : windows_) {
    if (grabs) {
      XGrabKey(display_, AnyKey, AnyModifier, window, False, GrabModeAsync, GrabModeSync);
    } else {
      XUngrabKey(display_, AnyKey, AnyModifier, window);
    }
  }
}

/// The captured window to which the keyboard belongs, or to a window inside it; else 0.
Window Keys::CapturedWindowWithFocus() const {
  Window focus = 0;
  int revert_to = 0;
  XGetInputFocus(display_, &focus, &revert_to);
  while (focus > PointerRoot && !IsCaptured(focus)) {
    Window root = 0, parent = 0, *children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(display_, focus, &root, &parent, &children, &count)) return 0;
    if (children != nullptr) XFree(children);
    focus = parent;
  }
  return focus > PointerRoot ? focus : 0;
}

/// The input method sees each window as a new place to write: what was begun in another one ends.
void Keys::UpdateFocus() {
  const Window focused = CapturedWindowWithFocus();
  if (focused == focused_) return;
  focused_ = focused;
  method_.SetFocus(false);
  method_.SetFocus(focused != 0);
}

void Keys::Dispatch() {
  while (XPending(display_) > 0) {
    XEvent event;
    XNextEvent(display_, &event);
    if (event.type == KeyPress || event.type == KeyRelease) {
      OnKey(event.xkey);
    } else if (event.type == FocusIn || event.type == FocusOut) {
      const int mode = event.xfocus.mode;  // taking a key causes focus events of another mode
      if (mode != NotifyGrab && mode != NotifyUngrab) UpdateFocus();
    } else if (event.type == DestroyNotify && IsCaptured(event.xdestroywindow.window)) {
      Forget(event.xdestroywindow.window);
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
