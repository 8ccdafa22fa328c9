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
  /// `on_change` hears when `IsActive` may have changed.
  explicit Method(std::function<void()> on_change);

  /// False with a plain keyboard layout, and without IBus.
  bool IsActive() const;
  void TellEngine() const;
  void SetFocus(bool has_focus);
  /// Answers later, after a second at most: whether the input method has taken the key. What it
  /// makes of a key after that is dropped, with the composition, and until then it gets no more.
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
  int late_keys_ = 0;  // that the input method still looks at, while nobody waits any more
  std::string engine_;
  bool has_focus_ = false;
};

}  // namespace input
