// The areas of a crash report as a game's crash callback sees them.
#pragma once

#include <algorithm>
#include <cstring>

#include "base/crash_sender.h"
#include "orva/utils.h"

namespace pelmo {

class OrvaCrashBufferImpl final : public OrvaCrashBuffer {
 public:
  /// Without an item the buffer has no room.
  explicit OrvaCrashBufferImpl(CrashDataItem* item = nullptr) : item_(item) {}

  explicit operator bool() const { return item_ != nullptr; }

  unsigned char* GetData() override {
    return item_ == nullptr ? nullptr : reinterpret_cast<unsigned char*>(item_->data);
  }
  std::uint32_t GetCapacity() override { return item_ == nullptr ? 0 : item_->capacity; }
  std::uint32_t GetLength() override { return item_ == nullptr ? 0 : item_->length; }

  std::uint32_t WriteAt(const void* source, std::uint32_t size, std::uint32_t offset) override {
    if (source == nullptr || offset >= GetCapacity()) return 0;
    const std::uint32_t count = std::min(item_->capacity - offset, size);
    std::memcpy(item_->data + offset, source, count);
    item_->length = std::max(item_->length, offset + count);
    return count;
  }
  std::uint32_t Append(const void* source, std::uint32_t size) override {
    return WriteAt(source, size, GetLength());
  }

 private:
  CrashDataItem* item_;
};

}  // namespace pelmo
