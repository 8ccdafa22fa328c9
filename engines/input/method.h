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
  void Select(const std::string& engine);

 private:
  struct Question;

  void Connect();
  void Disconnect();
  void CreateContext();
  void BeginToIgnore(IBusInputContext* context);
  void EndToIgnore(IBusInputContext* context);
  void SetEngine(const char* name);

  const std::function<void()> on_change_;
  IBusBus* const bus_;
  IBusInputContext* context_ = nullptr;
  int late_keys_ = 0;  // keys for which the input method has not answered in time
  std::string engine_;
  bool has_focus_ = false;
};

}  // namespace input
