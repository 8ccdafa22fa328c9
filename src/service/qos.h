// Quality reports: small measurements that the platform collects.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace pelmo {

struct QosRecord {
  int32_t kind = 0;
  std::vector<int32_t> integers;   // 24 at most are kept
  std::vector<std::string> texts;  // 6 at most, of 127 bytes each
};

class Qos {
 public:
  static Qos& Instance();

  /// The player's platform account, for all later reports.
  void SetUserId(uint64_t account);

  /// Sends the record when an endpoint is set, else keeps the newest ones.
  bool Report(const QosRecord& record);

  /// Waits five seconds at most for what is under way. Later records are dropped.
  void Stop();

 private:
  Qos();
  class Pimpl;
  const std::unique_ptr<Pimpl> pimpl_;
};

}  // namespace pelmo
