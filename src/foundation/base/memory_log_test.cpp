#include "base/memory_log.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include "platform/process_testing.h"

namespace pelmo {
namespace {

constexpr size_t kHeader = 150, kRing = 3'145'728, kEnd = 12;

class MemoryLogTest : public platform::FolderTest {
 protected:
  bool Write(size_t size, char c) { return log_.Write(std::string(size, c)); }
  /// The characters of the ring and how often each follows, as in "a3b2".
  std::string Ring() {
    std::ostringstream bytes;
    bytes << std::ifstream(path_, std::ios::binary).rdbuf();
    const std::string file = bytes.str();
    EXPECT_EQ(file.size(), kHeader + kRing + kEnd);
    std::string runs;
    for (size_t at = kHeader; at < kHeader + kRing;) {
      const size_t next = std::min(file.find_first_not_of(file[at], at), kHeader + kRing);
      runs += (file[at] ? file[at] : '0') + std::to_string(next - at);
      at = next;
    }
    return runs;
  }

  const std::string path_ = Path("log");
  MemoryLog log_;
};

TEST_F(MemoryLogTest, BeginsAnewRatherThanSplitALine) {
  EXPECT_FALSE(Write(10, 'x')) << "not open yet";
  ASSERT_TRUE(log_.Open(path_, false, kDefaultLogServiceKeys));
  EXPECT_TRUE(Write(1'000'000, 'a'));
  EXPECT_TRUE(Write(2'000'000, 'b'));
  EXPECT_FALSE(Write(kRing, 'x'));
  EXPECT_EQ(Ring(), "a1000000b20000000145728");
  EXPECT_TRUE(Write(145'728, 'c')) << "would fill the ring to its last byte";
  EXPECT_EQ(Ring(), "c145728a854272b2000000 145728");
  log_.Close();
  EXPECT_FALSE(Write(10, 'x'));
}

TEST_F(MemoryLogTest, IsKeptFromOtherUsersAndTheirLinks) {
  namespace fs = std::filesystem;
  const auto open = [&] { return log_.Open(path_, false, kDefaultLogServiceKeys); };
  std::ofstream(path_) << "of an older version";
  EXPECT_TRUE(open());
  EXPECT_EQ(fs::status(path_).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  log_.Close();

  const std::string target = path_ + ".target";
  fs::rename(path_, target);
  fs::create_symlink(target, path_);
  EXPECT_FALSE(open()) << "a link";
  fs::remove(path_);
  fs::create_hard_link(target, path_);
  EXPECT_FALSE(open()) << "a second name";
  fs::remove(target);
  EXPECT_TRUE(open());
  log_.Close();

  if (chown(path_.c_str(), 12345, 12345) != 0) GTEST_SKIP() << "only root can give files away";
  EXPECT_FALSE(open()) << "somebody else's";
}

TEST_F(MemoryLogTest, IsMissingWhenTheDiskHasNoRoom) {
  platform::ChildProcess child([&](const auto&) {
    platform::LimitFileSizes(10'000);
    return log_.Open(path_, true, kDefaultLogServiceKeys) || Write(10, 'x') ? 1 : 0;
  });
  EXPECT_EQ(child.Wait(), 0);
}

}  // namespace
}  // namespace pelmo
