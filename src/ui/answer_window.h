// The common part of the windows that scripts show: JSON goes to a script function, and the
// callback of the last request gets the answer, once.
#pragma once

#include <functional>
#include <utility>

namespace pelmo {

template <typename Result>
class AnswerWindow {
 public:
  using Callback = std::function<void(const Result&)>;

 protected:
  /// Replaces the callback of an earlier request.
  void Await(Callback callback) { callback_ = std::move(callback); }

  /// The callback may open the window again.
  void Answer(const Result& result) {
    if (const Callback callback = std::exchange(callback_, nullptr)) callback(result);
  }

 private:
  Callback callback_;
};

}  // namespace pelmo
