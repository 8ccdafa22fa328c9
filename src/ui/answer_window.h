// What the windows of the scripts have in common: JSON goes to a script function, and the answer
// comes back once, to whoever asked last.
#pragma once

#include <functional>
#include <utility>

namespace pelmo {

template <typename Result>
class AnswerWindow {
 public:
  using Callback = std::function<void(const Result&)>;

 protected:
  /// The one who waited until now is forgotten.
  void Await(Callback callback) { callback_ = std::move(callback); }

  /// The callback may open the window again.
  void Answer(const Result& result) {
    if (const Callback callback = std::exchange(callback_, nullptr)) callback(result);
  }

 private:
  Callback callback_;
};

}  // namespace pelmo
