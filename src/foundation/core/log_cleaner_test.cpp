#include "core/log_cleaner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

#include "platform/file.h"
#include "platform/process_testing.h"

namespace pelmo {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::UnorderedElementsAre;

constexpr uintmax_t kMegabyte = 1 << 20;

class LogCleaner : public platform::FolderTest {
 protected:
  void AddFile(const std::string& name, std::chrono::seconds age, uintmax_t size = 10) {
    std::ofstream(Path(name)).close();
    fs::resize_file(Path(name), size);
    fs::last_write_time(Path(name), now_ - age);
  }
  std::set<std::string> FilesAfterCleaning(const std::string& current = "orva.now.log",
                                           bool is_shared = false) {
    ClearLogFile(folder_, "/another//spelling/" + current, is_shared);
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder_)) names.insert(entry.path().filename());
    return names;
  }

  const fs::file_time_type now_ = fs::file_time_type::clock::now();
};

TEST_F(LogCleaner, DeletesOnlyLogsThatAreFiveDaysOld) {
  AddFile("orva.a.log", 120h);
  AddFile("orva.b.log", 120h - 1min);
  AddFile("my.orva.c.log", 500h);
  AddFile("orva.future.log", -500h);
  AddFile("orva.now.log", 500h);
  AddFile("notes", 500h);
  fs::create_directories(Path("orva.folder"));
  EXPECT_THAT(FilesAfterCleaning(), UnorderedElementsAre("orva.b.log", "orva.future.log",
                                                         "orva.now.log", "notes", "orva.folder"));
}

TEST_F(LogCleaner, SparesOtherFilesInAFolderThatItShares) {
  for (const char* name :
       {"orva.my game.20200608-140327-123456.log", "orva.20200608-140327-123456.77.log",
        "orva.notes.log", "my.orva.game.20200608-140327-123456.log",
        "orva.game.20200608-140327-123456.log.txt", "orva.now.log"}) {
    AddFile(name, 500h);
  }
  EXPECT_THAT(FilesAfterCleaning("orva.now.log", true),
              UnorderedElementsAre("orva.notes.log", "my.orva.game.20200608-140327-123456.log",
                                   "orva.game.20200608-140327-123456.log.txt", "orva.now.log"));
}

TEST_F(LogCleaner, DeletesTheOldestOfTooManyBytes) {
  AddFile("orva.1.log", 3h, 10 * kMegabyte);
  AddFile("orva.2.log", 2h, 30 * kMegabyte);
  AddFile("orva.3.log", 1h, 20 * kMegabyte);
  AddFile("orva.now.log", 0h, 100 * kMegabyte);
  EXPECT_THAT(FilesAfterCleaning(),
              UnorderedElementsAre("orva.2.log", "orva.3.log", "orva.now.log"));
  AddFile("orva.4.log", 1min, 1);
  EXPECT_THAT(FilesAfterCleaning(),
              UnorderedElementsAre("orva.3.log", "orva.4.log", "orva.now.log"));
}

TEST_F(LogCleaner, LeavesLogsThatAreBeingWritten) {
  AddFile("orva.a.log", 500h);
  const auto file =
      platform::File::Open(Path("orva.a.log"), platform::Access::kWrite, platform::Share::kRead,
                           platform::Disposition::kOpenExisting);
  ASSERT_TRUE(file);
  EXPECT_THAT(FilesAfterCleaning(), UnorderedElementsAre("orva.a.log"));
}

}  // namespace
}  // namespace pelmo
