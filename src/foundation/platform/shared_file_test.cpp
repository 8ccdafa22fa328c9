/*
 * These tests check that all holders of a shared file see one memory, that a file in use
 * withstands deletion, and that an opener waits while the maker is still writing. Two of them run
 * child processes as rivals for the lock, and each child's exit code tells the parent whether its
 * checks held. The last test covers the choice of a user's own folder.
 */
#include "platform/shared_file.h"

#include <sys/file.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <thread>

#include "platform/error.h"
#include "platform/process.h"
#include "platform/process_testing.h"

namespace pelmo::platform {
namespace {

class SharedFileTest : public FolderTest {};

TEST_F(SharedFileTest, StaysWhileAnybodyUsesIt) {
  const std::string path = Path("shared");
  EXPECT_FALSE(SharedFile::Open(path));
  EXPECT_EQ(LastError(), kFileNotFound);
  auto first = SharedFile::Create(
      path, 5000, [](std::span<std::byte> bytes) { std::ranges::fill(bytes, std::byte{7}); });
  ASSERT_TRUE(first);
  EXPECT_FALSE(SharedFile::Create(path, 5000));
  EXPECT_EQ(LastError(), kAlreadyExists);
  // A `flock` belongs to the open file and not to the process, so two objects in one process stand
  // for two users here.
  auto second = SharedFile::Open(path);
  ASSERT_TRUE(second);
  first->bytes()[4999] = std::byte{8};
  EXPECT_EQ(second->bytes()[4999], std::byte{8});
  EXPECT_EQ(second->bytes()[0], std::byte{7});

  first.reset();
  EXPECT_FALSE(DeleteFile(path));
  EXPECT_EQ(LastError(), kSharingViolation);
  second.reset();
  // The temporary object ends with this statement and gives up its lock. Were it kept, `OpenUsed`
  // below would find a user.
  EXPECT_TRUE(SharedFile::Open(path)) << "an unused one can be opened too";
  EXPECT_FALSE(SharedFile::OpenUsed(path));
  EXPECT_FALSE(FileExists(path));
}

// Some processes stop using the file while others begin. Each deletes the file when it seems
// unused, and none may lose a file that it uses.
TEST_F(SharedFileTest, IsOneFileForAllWhoUseIt) {
  const std::string path = Path("shared");
  // Either call may fail because another process acts in between: `Open` after a deletion,
  // `Create` after somebody else's creation. So both are tried until one succeeds.
  const auto open = [&] {
    std::unique_ptr<SharedFile> file;
    while (!file) {
      file = SharedFile::Open(path);
      if (!file) file = SharedFile::Create(path, 64);
    }
    return file;
  };
  std::deque<ChildProcess> processes;
  for (size_t own = 0; own < 4; ++own) {
    processes.emplace_back([&, own](const auto&) {
      for (int round = 0; round < 3000; ++round) {
        DeleteFile(path);
        const auto held = open();
        // Only this process writes byte `own`, so a different value in the next line means that
        // the second `open` reached another file than the one held.
        held->bytes()[own] = static_cast<std::byte>(round);
        if (open()->bytes()[own] != static_cast<std::byte>(round)) return 1;
      }
      return 0;
    });
  }
  for (ChildProcess& process : processes) EXPECT_EQ(process.Wait(), 0);
  EXPECT_TRUE(DeleteFile(path));
}

// The maker fills the file under its final name, as programs do that can't write it elsewhere
// first.
TEST_F(SharedFileTest, IsNotSeenBeforeItsMakerLetsGo) {
  const std::string path = Path("shared");
  ChildProcess maker([&](const auto& ready) {
    const int file = open(path.c_str(), O_RDWR | O_CREAT, 0600);
    ready();
    const auto pause = [] { std::this_thread::sleep_for(std::chrono::milliseconds(30)); };
    // During this pause the file has its name but is empty and unlocked. An opener that didn't
    // wait would map 0 bytes now, or 4 after the first write, instead of 8.
    pause();
    while (flock(file, LOCK_EX | LOCK_NB) != 0) std::this_thread::yield();
    if (write(file, "half", 4) != 4) return 1;
    pause();
    return write(file, "done", 4) == 4 ? 0 : 1;
  });
  ASSERT_TRUE(maker.WaitUntilReady());
  const auto file = SharedFile::Open(path);
  ASSERT_TRUE(file);
  EXPECT_EQ(file->bytes().size(), 8u);
}

// A file stands for what another user has put there.
TEST_F(SharedFileTest, OwnFolderIsAFurtherOneWhereItsNameIsTaken) {
  const std::string first = folder_ + "/" + Scope() + "." + std::to_string(CurrentUserId());
  ASSERT_TRUE(ReplaceFile(first, ""));
  ASSERT_TRUE(ReplaceFile(first + ".1", ""));
  EXPECT_EQ(OwnFolder(folder_), first + ".2");
  ASSERT_TRUE(DeleteFile(first));
  EXPECT_EQ(OwnFolder(folder_), first + ".2") << "some use it already";
  // The further folder is preferred for as long as it exists. Only without it does the plain name,
  // free again, get chosen: made by the first call and found by the second.
  ASSERT_TRUE(RemoveFolder(first + ".2"));
  EXPECT_EQ(OwnFolder(folder_), first);
  EXPECT_EQ(OwnFolder(folder_), first);
  EXPECT_EQ(OwnFolder(Path("missing")), "");
}

}  // namespace
}  // namespace pelmo::platform
