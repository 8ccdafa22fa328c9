/*
 * Checks the bytes that a new property leaves in shared memory, and the limits at which one is
 * refused. Each test installs a handler over fresh memory with a chosen capacity and cursor, asks
 * through `OrvaCrashSender`, and compares the item or the raw records. The handler is
 * process-wide, so it has to be removed again after each use.
 */
#include "base/crash_sender.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "codec/byte_reader.h"
#include "platform/process.h"

namespace pelmo {
namespace {

class CrashRecords : public testing::Test {
 protected:
  static constexpr uint32_t kStart = 40;

  std::span<std::byte> InstallHandler(size_t memory_size, uint64_t capacity, uint32_t cursor) {
    // The process id keeps test processes that run at the same time from sharing one memory.
    const std::string name = "crash_test_" + std::to_string(platform::CurrentProcessId());
    auto memory = platform::NamedMemory::Create(name, memory_size);
    if (!memory) return {};
    const auto bytes = memory->bytes();
    std::memcpy(&bytes[CrashHandler::kCursorOffset], &cursor, sizeof(cursor));
    CrashHandler::Install(std::make_unique<CrashHandler>(std::move(memory), capacity));
    // The span outlives this call because the installed handler now owns the memory; it ends with
    // that handler.
    return bytes;
  }
  void TearDown() override { CrashHandler::Install(nullptr); }
};

TEST_F(CrashRecords, AreReadableByTheOtherProcess) {
  const auto memory = InstallHandler(4096, 1000, kStart);
  ASSERT_FALSE(memory.empty());
  CrashDataItem* item = OrvaCrashSender::NewData("comment", 128);
  ASSERT_NE(item, nullptr);
  EXPECT_EQ(item->capacity, 128u);
  EXPECT_EQ(std::count(item->data, item->data + item->capacity, std::byte{0}), 128);
  EXPECT_EQ(item->length, 0u);
  EXPECT_EQ(item->record_offset, kStart);

  ByteReader header(memory.subspan(8, 24));
  // The records take 16 + 20 + 140 = 176 bytes, so the cursor moves from 40 to 216. Skipping 16
  // bytes then leads from offset 12 to the count at 28.
  EXPECT_EQ(header.U32(), kStart + 176);
  header.Skip(16);
  EXPECT_EQ(header.U32(), 1u);

  ByteReader records(memory.subspan(kStart, 176));
  EXPECT_EQ(records.Text(3), "CPB");
  records.Skip(1);
  EXPECT_EQ(records.U32(), 176u);
  EXPECT_EQ(records.U32(), kStart + 16);
  EXPECT_EQ(records.U32(), kStart + 36);
  EXPECT_EQ(records.Text(3), "STR");
  records.Skip(1);
  EXPECT_EQ(records.U16(), 20u);
  // The length is given because the text contains zero bytes, at which a plain literal would end.
  EXPECT_EQ(records.Text(14), std::string_view("c\0o\0m\0m\0e\0n\0t\0", 14));
  EXPECT_EQ(records.Text(3), "BIN");
  records.Skip(1);
  EXPECT_EQ(records.U32(), 140u);
  EXPECT_EQ(records.U32(), 0u);
}

TEST_F(CrashRecords, SameNameKeepsItsItem) {
  ASSERT_FALSE(InstallHandler(4096, 300, kStart).empty());
  CrashDataItem* item = OrvaCrashSender::NewData("detail", 100);
  EXPECT_EQ(OrvaCrashSender::NewData("detail", 200), item);
  EXPECT_EQ(item->capacity, 200u);
  // 100 and 200 have used up the 300, although the second request replaced the first.
  EXPECT_EQ(OrvaCrashSender::NewData("detail", 1), nullptr) << "both requests count";
}

TEST_F(CrashRecords, NeverLeaveTheirMemory) {
  EXPECT_EQ(OrvaCrashSender::NewData("comment", 8), nullptr) << "no handler is installed";
  constexpr uint32_t kRecords = 16 + 20 + 12;  // beside the data of "comment"
  const struct {
    const char* why;
    uint64_t capacity;
    uint32_t cursor;
    uint32_t size;
    bool fits;
  } cases[] = {
      {"reaches the capacity", 100, kStart, 100, true},
      {"exceeds the capacity", 100, kStart, 101, false},
      {"reaches the end", 1 << 20, kStart, 4096 - kStart - kRecords, true},
      {"crosses the end", 1 << 20, kStart, 4096 - kStart - kRecords + 1, false},
      {"overflows 32 bits", UINT64_MAX, kStart, UINT32_MAX, false},
      {"begins behind the end", 1 << 20, UINT32_MAX - 8, 8, false},
      {"begins in the header", 1 << 20, 0, 8, false},
  };
  for (const auto& [why, capacity, cursor, size, fits] : cases) {
    ASSERT_FALSE(InstallHandler(4096, capacity, cursor).empty());
    EXPECT_EQ(OrvaCrashSender::NewData("comment", size) != nullptr, fits) << why;
    EXPECT_EQ(OrvaCrashSender::NewData("", 1), nullptr);
    EXPECT_EQ(OrvaCrashSender::NewData(nullptr, 1), nullptr);
    // Releases the memory before the next pass creates one under the same name.
    CrashHandler::Install(nullptr);
  }
}

}  // namespace
}  // namespace pelmo
