#include "platform/folder_lock.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "platform/error.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"

namespace pelmo::platform {
namespace {

TEST(FolderLock, IsForOneUserOverAllProcesses) {
  const TestFolder root;
  const std::string folder = root / "locked";
  EXPECT_EQ(FolderLock::Take(folder), nullptr);
  EXPECT_EQ(LastError(), kFileNotFound);

  std::filesystem::create_directory(folder);
  const std::string other_process = "flock -n " + Quoted(folder) + " true";
  auto lock = FolderLock::Take(folder);
  EXPECT_NE(lock, nullptr);
  EXPECT_EQ(FolderLock::Take(folder + "/"), nullptr);
  EXPECT_EQ(LastError(), kSharingViolation);
  EXPECT_NE(std::system(other_process.c_str()), 0);

  lock.reset();
  EXPECT_EQ(std::system(other_process.c_str()), 0);
  EXPECT_NE(FolderLock::Take(folder), nullptr);
}

}  // namespace
}  // namespace pelmo::platform
