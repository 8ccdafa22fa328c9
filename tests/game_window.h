// The window of a game that knows nothing of input methods. For tests on a screen.
#pragma once

#include <string>
#include <utility>

class GameWindow {
 public:
  GameWindow();
  ~GameWindow();
  GameWindow(const GameWindow&) = delete;
  GameWindow& operator=(const GameWindow&) = delete;

  void Pump();
  void TakeKeyboard();
  bool has_keyboard() const { return has_keyboard_; }

  /// The keys that the window got: "+a" when the key went down, "-a" when it came up.
  const std::string& keys() const { return keys_; }
  std::string TakeKeys() { return std::exchange(keys_, {}); }

 private:
  struct Screen;  // the X library's names are everywhere
  Screen* const screen_;
  bool has_keyboard_ = false;
  std::string keys_;
};
