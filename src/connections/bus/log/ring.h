// The latest records, in memory that outlives the process.
#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <string_view>

#include "bus/log/device.h"
#include "bus/tables/relative.h"

namespace pelmo::bus {

class LogRing {
 public:
  explicit LogRing(std::span<std::byte> bytes);

  /// Forgets everything.
  void Init();
  /// Takes the place of the oldest records. False for one that is larger than the ring.
  bool Write(const KLGLineEvent& event, std::string_view message);

  /// Whether there is a ring of this size with records.
  bool HasRecords() const;
  uint32_t records() const;
  uint32_t record_bytes() const;
  /// All records, the newest one first. Stops at one that is damaged.
  void ForEach(
      const std::function<void(const KLGLineEvent&, std::string_view message)>& take) const;

 private:
  uint32_t Get(uint64_t position) const;
  void Forget(uint32_t from, uint32_t size);
  void PutLength(uint32_t at, uint32_t length, uint32_t kind);

  RelMemory memory_;
  const uint32_t size_;  // of the records' area
};

}  // namespace pelmo::bus
