// Quality reports: small measurements of the library's work, which the platform collects.
//
//   Qos::Instance().Report({.kind = 22403, .integers = {step, code}, .texts = {file}});
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <stop_token>
#include <string>
#include <vector>

#include "platform/thread.h"
#include "tasks/stop.h"

namespace pelmo {

struct QosRecord {
  int32_t kind = 0;
  std::vector<int32_t> integers;   // only the first 24 are sent
  std::vector<std::string> texts;  // only the first 6 are sent, each cut to 127 bytes
};

class Qos {
 public:
  /// Reports to the address in the settings.
  static Qos& Instance();

  /// With an empty endpoint, reports are kept and not sent.
  explicit Qos(std::string endpoint);
  ~Qos() { Stop(); }

  /// The player's platform account, for all later reports.
  void SetUserId(uint64_t account);

  /// Queues the record for a thread that posts one after the other. The newest 4096 are kept. False
  /// after a stop.
  bool Report(const QosRecord& record);

  /// Waits until all reports have been sent, and writes those that are left after the limit to a
  /// file. True when none was left. The limit counts from the moment when the library began to
  /// stop, since other components may have used up part of it.
  bool Stop(std::chrono::milliseconds limit = std::chrono::milliseconds(500));

 private:
  void Keep(const QosRecord& record);
  void Send();

  const std::string endpoint_;
  std::string version_;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::string common_text_;        // begins every report; empty until the player is known
  std::deque<QosRecord> reports_;  // complete with the values that all reports have in common
  std::deque<QosRecord> unsent_;   // the stop came before they were sent
  bool stopped_ = false;
  std::stop_source cancel_;
  platform::Thread sender_;

  using Clock = std::chrono::steady_clock;
  std::atomic<Clock::time_point> library_stop_ = Clock::time_point::max();
  std::stop_callback<std::function<void()>> on_library_stop_{
      LibraryStop(), [this] { library_stop_ = Clock::now(); }};
};

}  // namespace pelmo
