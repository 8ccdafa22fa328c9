// The input method: IBus.
#pragma once

#include <ibus.h>

#include <functional>
#include <string>

namespace input {

struct Key {
  unsigned value = 0, code = 0, state = 0;  // as IBus numbers them
};

class Method {
 public:
  /// `on_change` is called when `IsActive` may have changed.
  explicit Method(std::function<void()> on_change);

  /// False with a plain keyboard layout, and without IBus.
  bool IsActive() const;
  void TellEngine() const;
  void SetFocus(bool has_focus);
  /// Shows a key to the input method, and calls `answer` with whether the input method has taken
  /// it, after a second at most. When no answer comes within that second, the game gets the key.
  /// What the input method still makes of it is then dropped, with the composition, and it gets no
  /// keys until it has answered.
  void Show(const Key& key, std::function<void(bool)> answer);

  /// Chooses an input method for the whole desktop, as the game wants. Any keyboard layout stands
  /// for the player's own.
  void Select(const std::string& engine);
  /// Makes the game's last choice count again, after `GiveBack`.
  void SelectAgain();
  /// Chooses again what the player had before the game's choice, unless the player has chosen
  /// something else since.
  void GiveBack();
  /// Whether IBus still has to carry out a choice.
  bool IsSelecting() const { return !choice_.empty(); }

 private:
  struct Question;

  void Connect();
  void Disconnect();
  void CreateContext();
  void BeginToIgnore(IBusInputContext* context);
  void EndToIgnore(IBusInputContext* context);
  void SetEngine(const char* name);
  void Choose(const std::string& engine);
  void CarryOutChoice();
  const std::string& Chosen() const { return choice_.empty() ? engine_ : choice_; }
  bool HasGamesChoice() const { return !given_.empty() && Chosen() == given_; }

  void OnComposition(IBusText* text, bool is_visible);
  void OnLetters(IBusText* text, bool is_visible);
  void OnNewText();
  void OnCommit(IBusText* text);
  void DropComposition();

  const std::function<void()> on_change_;
  IBusBus* const bus_;
  IBusInputContext* context_ = nullptr;
  int late_keys_ = 0;  // keys for which the input method has not answered in time
  bool has_focus_ = false;

  std::string engine_;       // what IBus says is chosen
  std::string choice_;       // what this program chooses; empty when IBus has carried it out
  std::string open_choice_;  // what IBus is carrying out
  std::string layout_;       // the player's own keyboard
  std::string wanted_;       // what the game has selected last
  std::string given_;        // what was chosen for the game; empty after `GiveBack`
  std::string players_;      // what the player had before that

  std::string composition_;  // the typed letters, or a guess at the text
  std::string letters_;      // the typed letters, from an input method whose composition is a guess
  bool is_telling_ = false;  // the pause before the library is told of them has begun
};

}  // namespace input
