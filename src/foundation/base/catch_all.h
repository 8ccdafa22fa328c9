// Where exceptions end: at the edges of threads, callbacks and exports.
#pragma once

#include <exception>
#include <string_view>
#include <utility>

#include "base/log.h"

namespace pelmo {

/// Calls `function`. An exception that it lets out is logged under the name of the `place`, and
/// the answer is false.
template <typename Function>
bool CatchAll(std::string_view place, Function&& function) noexcept {
  try {
    std::forward<Function>(function)();
    return true;
  } catch (const std::exception& error) {
    ORVA_LOG(kError, "{} exception: {}", place, error.what());
  } catch (...) {
    ORVA_LOG(kError, "{} unknown exception", place);
  }
  return false;
}

}  // namespace pelmo
