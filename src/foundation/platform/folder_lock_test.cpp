#include "platform/folder_lock.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "platform/error.h"
#include "platform/process.h"

namespace pelmo::platform {
namespace {

TEST(FolderLock, IsForOneUserOverAllProcesses) {
  const std::string folder =
      testing::TempDir() + "orva_folder_lock_" + std::to_string(CurrentProcessId());
  EXPECT_EQ(FolderLock::Take(folder), nullptr);
  EXPECT_EQ(LastError(), kFileNotFound);

  std::filesystem::create_directory(folder);
  const std::string other_process = "flock -n '" + folder + "' true";
  auto lock = FolderLock::Take(folder);
  EXPECT_NE(lock, nullptr);
  EXPECT_EQ(FolderLock::Take(folder + "/"), nullptr);
  EXPECT_EQ(LastError(), kSharingViolation);
  EXPECT_NE(std::system(other_process.c_str()), 0);

  lock.reset();
  EXPECT_EQ(std::system(other_process.c_str()), 0);
  EXPECT_NE(FolderLock::Take(folder), nullptr);
  std::filesystem::remove(folder);
}

}  // namespace
}  // namespace pelmo::platform
