/*
 * Reserves named data areas for a crash report and describes each one in shared memory.
 * `OrvaCrashSender::NewData` passes a request to the installed handler, which checks the capacity
 * under its lock and lets `WriteProperty` append the records at the header's cursor. Only then
 * does it count the bytes and give out an item, whose `data` points into the handler's own buffer
 * and not into the shared memory.
 */
#include "base/crash_sender.h"

#include <fmt/format.h>

#include <cstring>
#include <utility>

#include "base/log.h"
#include "codec/byte_reader.h"
#include "platform/text.h"
#include "platform/thread.h"

namespace pelmo {
namespace {

// The pointer is allocated once and never deleted, so static destruction at the exit leaves an
// installed handler alone.
std::unique_ptr<CrashHandler>& Handler() {
  static auto& handler = *new std::unique_ptr<CrashHandler>;
  return handler;
}

/// Writes to the debug output and not to the log, which may be what has crashed.
void Say(LogLevel level, std::string_view text) {
  platform::DebugOutput(fmt::format("[OrvaCrashSender][{}][{}]{}", platform::CurrentThreadId(),
                                    static_cast<int>(level), text));
}

std::nullptr_t Refuse(std::string_view text) {
  Say(kWarning, text);
  return nullptr;
}

uint32_t Load(std::span<const std::byte> bytes, size_t offset) {
  return ByteReader(bytes.subspan(offset)).U32();
}

void Store(std::span<std::byte> bytes, size_t offset, ByteView value) {
  std::memcpy(bytes.data() + offset, value.data(), value.size());
}

}  // namespace

CrashHandler::CrashHandler(std::unique_ptr<platform::NamedMemory> memory, uint64_t capacity)
    : memory_(std::move(memory)), capacity_(capacity) {}

// Destroys the former handler, and with it the buffers and items that callers may still point to.
void CrashHandler::Install(std::unique_ptr<CrashHandler> handler) {
  Handler() = std::move(handler);
}

CrashHandler* CrashHandler::Installed() { return Handler().get(); }

CrashDataItem* CrashHandler::NewData(const std::u16string& name, uint32_t size) {
  Say(kDebug, "CrashHandler NewData");
  if (name.empty()) return Refuse("Invalid property name specified.");

  std::lock_guard lock(mutex_);
  // Counts data bytes only, not the records around them. `used_` has 64 bits, so a `size` near
  // UINT32_MAX can't wrap the sum.
  if (used_ + size > capacity_) return Refuse("there is no enough space to allocate");
  const auto record = WriteProperty(name, size);
  if (!record) return Refuse("there is no enough space to allocate");

  used_ += size;
  std::vector<std::byte>& buffer = buffers_[name];
  buffer.resize(size);
  CrashDataItem& item = items_[name];
  // A map node stays in place, so a repeated name gets the same item; but `resize` may have moved
  // the buffer, so `data` is set anew.
  item = {buffer.data(), size, 0, *record};
  Say(kDebug, "CrashHandler NewData Success.");
  return &item;
}

/// Answers the record's offset; nothing when the shared memory has no room for it.
std::optional<uint32_t> CrashHandler::WriteProperty(std::u16string_view name, uint32_t size) {
  const std::span<std::byte> memory = memory_->bytes();
  if (memory.size() < kHeaderSize) return std::nullopt;

  const uint32_t start = Load(memory, kCursorOffset);
  // Sums in 64 bits can't wrap before they are checked. "comment" with 128 bytes at 40 gives 56,
  // 76 and an end of 216.
  const uint64_t name_record = uint64_t{start} + 16;
  const uint64_t data_record = name_record + 6 + 2 * name.size();
  const uint64_t end = data_record + 12 + size;
  if (start < kHeaderSize || end > memory.size() || end > UINT32_MAX) return std::nullopt;

  ByteWriter records;
  records.Bytes("CPB").U8(0).U32((end - start) & 0xFFFF).U32(name_record).U32(data_record);
  records.Bytes("STR").U8(0).U16(data_record - name_record);
  for (char16_t unit : name) records.U16(unit);
  records.Bytes("BIN").U8(0).U32(end - data_record).U32(0);
  Store(memory, start, records.bytes());
  std::memset(memory.data() + data_record + 12, 0, size);

  // The header changes only after the records are written, so a crash during the writing leaves it
  // as it was.
  const uint32_t count = Load(memory, kCountOffset) + 1;
  Store(memory, kCountOffset, ByteWriter().U32(count).bytes());
  Store(memory, kCursorOffset, ByteWriter().U32(end).bytes());
  return start;
}

CrashDataItem* OrvaCrashSender::NewData(const char* name, uint32_t size) {
  Say(kDebug, "New Data");
  if (!name) return Refuse("Input parameter invalid");
  CrashHandler* handler = CrashHandler::Installed();
  if (!handler) return Refuse("Crash handler wasn't previously installed for current process.");
  CrashDataItem* item = handler->NewData(platform::Utf8ToWide(name), size);
  if (!item) return Refuse("Invalid property name specified.");
  Say(kDebug, "New Data Success.");
  return item;
}

}  // namespace pelmo
