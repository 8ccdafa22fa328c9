/*
 * Checks the answer for files in two folders that link into each other, while single parts of the
 * way to them are opened to others or given away. The fixture makes both folders anew for each
 * test. Within a test, later checks build on the modes that earlier ones set, so their order
 * matters.
 */
#include "platform/ownership.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/process_testing.h"

namespace pelmo::platform {
namespace {

namespace fs = std::filesystem;

class Ownership : public FolderTest {
 protected:
  Ownership() {
    // Takes write access from group and others, so that what is made below starts out acceptable
    // whatever mask the tests were run with.
    umask(022);
    fs::create_directories(Path("open/own"));
    fs::create_directories(Path("safe"));
    std::ofstream(Path("open/own/file")) << "";
    std::ofstream(Path("safe/file")) << "";
    fs::create_symlink(Path("safe/file"), Path("open/own/to_safe"));
    // Relative to the link's folder, not to the current one.
    fs::create_symlink("../open/own/file", Path("safe/to_open"));
  }
  void SetMode(const std::string& name, mode_t mode) const {
    EXPECT_EQ(chmod(Path(name).c_str(), mode), 0);
  }
  bool IsSafe(const std::string& name) const { return IsSafeFromOthers(Path(name)); }
};

TEST_F(Ownership, IsNotEnoughWhereOthersMayWrite) {
  // All four lead through `open`, the last one only on its way back to `safe`.
  const std::string paths[] = {"open/own/file", "open/own/to_safe", "safe/to_open",
                               "open/own/../../safe/file"};
  for (const std::string& path : paths) EXPECT_TRUE(IsSafe(path)) << path;
  SetMode("open", 0777);
  for (const std::string& path : paths) EXPECT_FALSE(IsSafe(path)) << path;
  SetMode("open", 01777);
  for (const std::string& path : paths) EXPECT_TRUE(IsSafe(path)) << path << ", as below /tmp";
  SetMode("open/own/file", 0666);
  EXPECT_FALSE(IsSafe("open/own/file"));
  EXPECT_FALSE(IsSafe("safe/missing"));
  // A link to itself, which comes to an end only because links are counted.
  fs::create_symlink("endless", Path("safe/endless"));
  EXPECT_FALSE(IsSafe("safe/endless"));
}

TEST_F(Ownership, IsThisUsersOrRoots) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  // `kSame` tells `lchown` to leave that owner or group as it is.
  constexpr uid_t kOther = 65534, kSame = static_cast<uid_t>(-1);
  SetMode("open", 0775);
  EXPECT_TRUE(IsSafe("open/own/file")) << "the group is this user's own";
  EXPECT_EQ(lchown(Path("open").c_str(), kSame, kOther), 0);
  EXPECT_FALSE(IsSafe("open/own/file")) << "the group is another one";

  SetMode("open", 01777);
  // The link, its folder and the file it leads to: another owner of any one is enough.
  for (const char* name : {"open/own/to_safe", "open/own", "safe/file"}) {
    EXPECT_EQ(lchown(Path(name).c_str(), kOther, kSame), 0);
    EXPECT_FALSE(IsSafe("open/own/to_safe")) << name;
    EXPECT_EQ(lchown(Path(name).c_str(), 0, kSame), 0);
  }
  EXPECT_TRUE(IsSafe("open/own/to_safe"));
}

}  // namespace
}  // namespace pelmo::platform
