// Takes the keys of another process's window.
#pragma once

#include <X11/Xlib.h>

#include <bitset>
#include <string>
#include <vector>

#include "method.h"

namespace input {

class Keys {
 public:
  /// `display` must stay open until the process ends.
  explicit Keys(Display* display);

  /// Takes the keys of one more window. Nothing changes when they are taken already.
  void Capture(Window window);
  /// Leaves all windows. Also gives the player back the input method that he had before the game's
  /// choice.
  void Release();
  void Select(const std::string& engine) { method_.Select(engine); }
  /// Whether IBus still has to carry out a choice of input method.
  bool IsSelecting() const { return method_.IsSelecting(); }
  /// Handles what the X server has sent.
  void Dispatch();

 private:
  bool IsCaptured(Window window) const;
  void Forget(Window window);
  void Update();
  Window CapturedWindowWithFocus() const;
  void UpdateFocus();
  void OnKey(const XKeyEvent& event);
  void Answer(unsigned code, bool is_press, bool is_taken, Time time);

  Display* const display_;
  std::vector<Window> windows_;
  Window focused_ = 0;      // the one of them that has the keyboard
  std::bitset<256> taken_;  // keys that are down and that the game was not shown
  Method method_;           // declared last, since its constructor calls back into this object
};

}  // namespace input
