/*
 * Runs the disk sync functions against real files in a test folder. The first test checks which
 * missing paths count as failures. The other two give a file an old write time and check how much
 * of its size `ReliableSize` still vouches for.
 */
#include "platform/disk_sync.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "platform/process_testing.h"

namespace pelmo::platform {
namespace {

namespace fs = std::filesystem;

using DiskSync = FolderTest;

TEST_F(DiskSync, ReachesFilesAndFoldersAndMissesNone) {
  fs::create_directory(Path("folder"));
  std::ofstream(Path("folder/file")) << "text";
  // The last path is the first one in other letter case, so spelling is resolved before syncing.
  EXPECT_TRUE(SyncToDisk({Path("folder/file"), Path("folder"), Path("Folder/FILE")}));
  EXPECT_FALSE(SyncToDisk({Path("folder/file"), Path("missing")}));
  EXPECT_TRUE(SyncNamesOf({Path("folder/file"), Path("folder/deleted"), Path("gone/with it")}));
}

TEST_F(DiskSync, DoesNotRelyOnTheEndOfWhatAnEarlierStartOfTheMachineWrote) {
  constexpr uint64_t kPeriod = 32 << 20;
  // For an old file the expected size is its whole periods less one, and at least 0: 5 periods and
  // 5 bytes give 4, while 1 period and 5 bytes give 0.
  const std::pair<uint64_t, uint64_t> cases[] = {{0, 0},
                                                 {kPeriod - 1, 0},
                                                 {kPeriod + 5, 0},
                                                 {2 * kPeriod, kPeriod},
                                                 {5 * kPeriod + 5, 4 * kPeriod}};
  EXPECT_EQ(ReliableSize(Path("part")), 0u);
  for (const auto& [size, reliable] : cases) {
    std::ofstream(Path("part")) << "";
    fs::resize_file(Path("part"), size);
    EXPECT_EQ(ReliableSize(Path("part")), size);
    fs::last_write_time(Path("part"), fs::file_time_type::clock::now() - std::chrono::years(20));
    EXPECT_EQ(ReliableSize(Path("part")), reliable) << size;
  }
}

TEST_F(DiskSync, ReliesOnWhatAnEarlierStartOfTheMachineWroteUpToTheFirstHole) {
  constexpr uint64_t kWritten = 100'000;
  std::ofstream(Path("part")) << std::string(kWritten, '\0');  // which are no hole
  fs::resize_file(Path("part"), 10 * kWritten);
  fs::last_write_time(Path("part"), fs::file_time_type::clock::now() - std::chrono::years(20));
  // The range leaves room for rounding down to a block, but none for counting bytes of the hole.
  EXPECT_GT(ReliableSize(Path("part")), kWritten * 9 / 10);
  EXPECT_LE(ReliableSize(Path("part")), kWritten);
}

}  // namespace
}  // namespace pelmo::platform
