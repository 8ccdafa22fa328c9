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
  /// Answers later, after 200 ms at most: whether the input method has taken the key.
  void Show(const Key& key, std::function<void(bool)> answer);
  void Select(const std::string& engine);

 private:
  void Connect();
  void Disconnect();
  void CreateContext();
  void SetEngine(const char* name);

  const std::function<void()> on_change_;
  IBusBus* const bus_;
  IBusInputContext* context_ = nullptr;
  std::string engine_;
  bool has_focus_ = false;
};

}  // namespace input
