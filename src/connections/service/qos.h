// Quality reports: small measurements that the platform collects of its library.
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
  std::vector<int32_t> integers;   // the first 24 count
  std::vector<std::string> texts;  // the first 6, and of each 127 bytes
};

class Qos {
 public:
  /// Reports to the address in the settings.
  static Qos& Instance();

  /// Without an endpoint reports are only kept.
  explicit Qos(std::string endpoint);
  ~Qos() { Stop(); }

  /// The player's platform account, for all later reports.
  void SetUserId(uint64_t account);

  /// Leaves the record to a thread that posts one after the other. Of those that wait, the newest
  /// 4096 are kept. False after a stop.
  bool Report(const QosRecord& record);

  /// Waits for what is under way, and puts into a file what is left after the limit. Whether
  /// everything went out in time. The limit counts from when the library began to stop: others may
  /// have taken their time since.
  bool Stop(std::chrono::milliseconds limit = std::chrono::milliseconds(500));

 private:
  void Keep(const QosRecord& record);
  void Send();

  const std::string endpoint_;
  std::string version_;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::string common_text_;        // of every report; empty until the player is known
  std::deque<QosRecord> reports_;  // with the slots that all reports have
  std::deque<QosRecord> unsent_;   // that did not get out before the end
  bool stopped_ = false;
  std::stop_source cancel_;
  platform::Thread sender_;

  using Clock = std::chrono::steady_clock;
  std::atomic<Clock::time_point> library_stop_ = Clock::time_point::max();
  std::stop_callback<std::function<void()>> on_library_stop_{
      LibraryStop(), [this] { library_stop_ = Clock::now(); }};
};

}  // namespace pelmo
