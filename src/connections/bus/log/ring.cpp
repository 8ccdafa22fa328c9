#include "bus/log/ring.h"

#include <algorithm>
#include <string>

namespace pelmo::bus {
namespace {

constexpr uint32_t kMagic = 0x1242, kVersion = 1;

// In the ring's head
constexpr uint32_t kMagicAt = 0, kVersionAt = 4, kEnabled = 8, kRecords = 12, kBytes = 16;
constexpr uint32_t kHead = 24, kTail = 28, kDataSize = 32, kData = 36;

// In a record, whose length also stands at its end
constexpr uint32_t kSeconds = 4, kMicroseconds = 8, kPriority = 12, kLine = 16, kMessageSize = 20;
constexpr uint32_t kKind = 24, kFile = 28, kFunction = 284, kMessage = 540, kTextSize = 256;
constexpr uint32_t kLeastRecord = kMessage + 4;

enum Kind : uint32_t { kText, kBinary, kFiller };

}  // namespace

LogRing::LogRing(std::span<std::byte> bytes)
    : memory_(bytes), size_(static_cast<uint32_t>(std::max<size_t>(bytes.size(), kData)) - kData) {}

void LogRing::Init() {
  for (uint32_t at = 0; at < kData; at += 4) memory_.Set(at, 0);
  memory_.Set(kMagicAt, kMagic);
  memory_.Set(kVersionAt, kVersion);
  memory_.Set(kEnabled, 1);
  memory_.Set(kDataSize, size_);
}

uint32_t LogRing::Get(uint64_t position) const { return memory_.Get(kData + position); }

/// Moves the head behind the records that are about to be written over.
void LogRing::Forget(uint32_t from, uint32_t size) {
  if (records() == 0) return;
  uint32_t head = memory_.Get(kHead);
  while (head >= from && head - from < size) {
    const uint32_t length = Get(head);
    if (length < kLeastRecord || length >= size_ - head) {  // the last one
      head = 0;
      break;
    }
    head += length;
  }
  memory_.Set(kHead, head);
}

void LogRing::PutLength(uint32_t at, uint32_t length, uint32_t kind) {
  memory_.Set(kData + at, length);
  memory_.Set(kData + at + kKind, kind);
  memory_.Set(kData + at + length - 4, length);
}

bool LogRing::Write(const KLGLineEvent& event, std::string_view message) {
  uint32_t tail = memory_.Get(kTail);
  if (memory_.Get(kEnabled) == 0 || message.size() + kLeastRecord > size_ || tail >= size_) {
    return false;
  }
  uint32_t length = static_cast<uint32_t>(message.size()) + kLeastRecord;
  if (length >= size_ - tail && tail > 0) {
    Forget(tail, size_ - tail);
    PutLength(tail, size_ - tail, kFiller);
    tail = 0;
  }
  // What would be too small for another record belongs to this one.
  if (size_ - tail - length < kLeastRecord) length = size_ - tail;
  Forget(tail, length);

  const uint64_t at = kData + tail;
  PutLength(tail, length, event.is_binary ? kBinary : kText);
  const std::pair<uint32_t, uint32_t> fields[] = {
      {kSeconds, static_cast<uint32_t>(event.seconds)},
      {kMicroseconds, event.microseconds},
      {kPriority, static_cast<uint32_t>(event.priority)},
      {kLine, static_cast<uint32_t>(event.location.line)},
      {kMessageSize, static_cast<uint32_t>(message.size())}};
  for (const auto& [field, value] : fields) memory_.Set(at + field, value);
  for (const auto& [field, text] :
       {std::pair(kFile, event.location.file), std::pair(kFunction, event.location.function)}) {
    std::string whole = text == nullptr ? "" : text;
    whole.resize(kTextSize - 1);
    whole += '\0';
    memory_.Put(at + field, whole);
  }
  memory_.Put(at + kMessage, message);
  memory_.Set(kRecords, records() + 1);
  memory_.Set(kBytes, record_bytes() + length);
  memory_.Set(kTail, (tail + length) % size_);
  return true;
}

bool LogRing::HasRecords() const {
  return memory_.Get(kMagicAt) == kMagic && memory_.Get(kVersionAt) == kVersion &&
         memory_.Get(kDataSize) == size_ && records() > 0;
}

uint32_t LogRing::records() const { return memory_.Get(kRecords); }

uint32_t LogRing::record_bytes() const { return memory_.Get(kBytes); }

void LogRing::ForEach(
    const std::function<void(const KLGLineEvent&, std::string_view message)>& take) const {
  const uint32_t head = memory_.Get(kHead);
  uint32_t end = memory_.Get(kTail);
  for (uint32_t left = size_; left > 0;) {
    if (end == 0) end = size_;
    const uint32_t length = end < 4 ? 0 : Get(end - 4);
    if (length < kLeastRecord || length > std::min(end, left) || Get(end - length) != length)
      return;
    left -= length;
    end -= length;

    const uint64_t at = kData + end;
    const auto text = [&](uint32_t field, uint32_t size) {
      const auto bytes = memory_.Bytes(at + field, size);
      return std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    };
    const uint32_t size = memory_.Get(at + kMessageSize);
    const uint32_t kind = memory_.Get(at + kKind);
    if (kind != kFiller && size > 0 && size <= length - kLeastRecord) {
      const std::string file(text(kFile, kTextSize - 1)), function(text(kFunction, kTextSize - 1));
      KLGLineEvent event;
      event.priority = static_cast<int>(memory_.Get(at + kPriority));
      event.location = {file.c_str(), static_cast<int>(memory_.Get(at + kLine)), function.c_str()};
      event.is_binary = kind == kBinary;
      event.seconds = memory_.Get(at + kSeconds);
      event.microseconds = memory_.Get(at + kMicroseconds);
      take(event, text(kMessage, size));
    }
    if (end == head) return;
  }
}

}  // namespace pelmo::bus
