// The bus's own log. It is off until `bus_log` is set.
//
//   BUS_LOG(KLG_PRIORITY_ERROR, "failed to pack mlane head,iRet {:x}", result);
#pragma once

#include <fmt/core.h>

#include <atomic>
#include <string>
#include <string_view>

#include "codec/byte_reader.h"

namespace pelmo::bus {

struct MlaneHead;

/// How severe a record is: the smaller the number, the more severe.
enum KLGPriority : int {
  KLG_PRIORITY_NULL = -1,  // no bound
  KLG_PRIORITY_FATAL = 0,
  KLG_PRIORITY_ALERT = 100,
  KLG_PRIORITY_CRIT = 200,
  KLG_PRIORITY_ERROR = 300,
  KLG_PRIORITY_WARN = 400,
  KLG_PRIORITY_NOTICE = 500,
  KLG_PRIORITY_INFO = 600,
  KLG_PRIORITY_DEBUG = 700,
  KLG_PRIORITY_TRACE = 800,
  KLG_PRIORITY_NOTSET = 900,
  KLG_PRIORITY_UNKNOWN = 1000,
};

/// Where a record was written.
struct KLGLocation {
  const char* file;
  int line;
  const char* function;
};

/// Takes the records. Any thread may call it.
class BusLog {
 public:
  virtual ~BusLog() = default;
  virtual bool Accepts(int priority) = 0;
  virtual void Write(int priority, const KLGLocation& place, std::string_view text) = 0;
  /// The bytes as hex digits.
  virtual void WriteHex(int priority, const KLGLocation& place, ByteView bytes) = 0;
  virtual std::string Print(const MlaneHead& head) = 0;
  virtual void SetPriorityLow(int priority) = 0;
};

/// Null while the log is off. A log that has been set once is never removed.
inline std::atomic<BusLog*> bus_log{nullptr};

/// The log when it takes records of this priority, else null.
inline BusLog* BusLogFor(int priority) {
  BusLog* const log = bus_log.load(std::memory_order_acquire);
  return log != nullptr && log->Accepts(priority) ? log : nullptr;
}

/// From now on the log takes records up to this one. Nothing happens while it is off.
inline void mlane_set_log_priority(int priority) {
  if (BusLog* const log = bus_log.load(std::memory_order_acquire)) log->SetPriorityLow(priority);
}

}  // namespace pelmo::bus

#define BUS_LOG_PLACE (::pelmo::bus::KLGLocation{__FILE_NAME__, __LINE__, __func__})

#define BUS_LOG(priority, ...)                                                      \
  do {                                                                              \
    if (::pelmo::bus::BusLog* const bus_log_ = ::pelmo::bus::BusLogFor(priority)) { \
      bus_log_->Write(priority, BUS_LOG_PLACE, fmt::format(__VA_ARGS__));           \
    }                                                                               \
  } while (false)

/// Logs an error, and has the value `result`: return BUS_FAIL(kMlaneBadRoute, "...");
#define BUS_FAIL(result, ...)                 \
  ([&] {                                      \
    BUS_LOG(KLG_PRIORITY_ERROR, __VA_ARGS__); \
    return result;                            \
  }())

#define BUS_LOG_HEX(priority, bytes)                                                \
  do {                                                                              \
    if (::pelmo::bus::BusLog* const bus_log_ = ::pelmo::bus::BusLogFor(priority)) { \
      bus_log_->WriteHex(priority, BUS_LOG_PLACE, bytes);                           \
    }                                                                               \
  } while (false)

#define BUS_LOG_HEAD(priority, head)                                                \
  do {                                                                              \
    if (::pelmo::bus::BusLog* const bus_log_ = ::pelmo::bus::BusLogFor(priority)) { \
      bus_log_->Write(priority, BUS_LOG_PLACE, bus_log_->Print(head) + "\n");       \
    }                                                                               \
  } while (false)
