// Named data areas ("properties") that a crash-report process can read after a crash.
//
// The code that installs a crash handler provides the shared memory and writes its header. Each
// property adds three records, little-endian and one behind the other:
//
//   "CPB" -  u32 size of all three, u32 offset of "STR", u32 offset of "BIN"
//   "STR" -  u16 size, name in UTF-16
//   "BIN" -  u32 size, u32 valid bytes, data area
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/named_memory.h"

namespace pelmo {

struct CrashDataItem {
  std::byte* data = nullptr;
  uint32_t capacity = 0;
  uint32_t length = 0;         // bytes written so far
  uint32_t record_offset = 0;  // of the "CPB" record in the shared memory
};

class CrashHandler {
 public:
  // The header of the shared memory, written by the code that made the memory.
  static constexpr size_t kCursorOffset = 8;  // u32, where the next record goes
  static constexpr size_t kCountOffset = 28;  // u32, number of properties
  static constexpr size_t kHeaderSize = 32;

  /// `capacity` is the most that all properties together may reserve.
  CrashHandler(std::unique_ptr<platform::NamedMemory> memory, uint64_t capacity);

  /// Makes `handler` the crash handler of this process. Nothing in the library calls this.
  static void Install(std::unique_ptr<CrashHandler> handler);
  static CrashHandler* Installed();

  /// Null when the name is empty or there is no room. A name that is asked for again gets the same
  /// item, with its area resized.
  CrashDataItem* NewData(const std::u16string& name, uint32_t size);

 private:
  std::optional<uint32_t> WriteProperty(std::u16string_view name, uint32_t size);

  const std::unique_ptr<platform::NamedMemory> memory_;
  const uint64_t capacity_;
  std::mutex mutex_;
  uint64_t used_ = 0;
  std::map<std::u16string, std::vector<std::byte>> buffers_;
  std::map<std::u16string, CrashDataItem> items_;
};

class OrvaCrashSender {
 public:
  /// Null when the property cannot be made, as without an installed crash handler.
  static CrashDataItem* NewData(const char* name, uint32_t size);
};

}  // namespace pelmo
