#include "tasks/stop.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "tasks/task.h"

namespace pelmo {
namespace {

struct StopSignal {
  std::stop_source source;
  std::mutex mutex;
  std::condition_variable stopping;
};

StopSignal& Signal() {
  static StopSignal& signal = *new StopSignal;
  return signal;
}

}  // namespace

std::stop_token LibraryStop() { return Signal().source.get_token(); }

bool IsStopping() { return Signal().source.stop_requested(); }

bool WaitForStop(std::chrono::milliseconds limit) {
  constexpr std::chrono::milliseconds kLongest = std::chrono::hours(24 * 365);  // no overflow
  WaitsForOthers mark;
  StopSignal& signal = Signal();
  std::unique_lock lock(signal.mutex);
  return signal.stopping.wait_for(lock, std::min(limit, kLongest), IsStopping);
}

void RequestLibraryStop() {
  StopSignal& signal = Signal();
  signal.source.request_stop();
  std::lock_guard lock(signal.mutex);
  signal.stopping.notify_all();
}

}  // namespace pelmo
