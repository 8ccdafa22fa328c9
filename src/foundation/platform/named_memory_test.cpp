#include "platform/named_memory.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <deque>
#include <functional>
#include <thread>
#include <utility>

#include "platform/error.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/process_testing.h"

namespace pelmo::platform {
namespace {

std::string FileOf(const std::string& name) {
  return "/dev/shm/" + Scope() + "." + std::to_string(CurrentUserId()) + "/" + name;
}

std::string UniqueName() { return "Orva.Test." + std::to_string(getpid()); }

std::atomic<uint32_t>& Counter(const NamedMemory& memory) {
  return *reinterpret_cast<std::atomic<uint32_t>*>(memory.bytes().data());
}

TEST(NamedMemory, LivesAsLongAsAnybodyHoldsIt) {
  const std::string name = UniqueName();
  ChildProcess maker([&](const auto& ready) {
    const auto memory = NamedMemory::Create(name, 524);
    if (!memory || memory->existed()) return 1;
    Counter(*memory) = 42;
    ready();
    while (Counter(*memory) == 42) std::this_thread::yield();
    return 0;
  });
  ASSERT_TRUE(maker.WaitUntilReady());
  auto joined = NamedMemory::Create(name, 524);
  ASSERT_TRUE(joined);
  EXPECT_TRUE(joined->existed());
  EXPECT_EQ(Counter(*joined), 42u);
  EXPECT_FALSE(NamedMemory::Create(name, 5000)) << "larger than what is there";
  Counter(*joined) = 43;
  EXPECT_EQ(maker.Wait(), 0);

  auto opened = NamedMemory::Open(name);
  ASSERT_TRUE(opened);
  EXPECT_EQ(opened->bytes().size(), 524u);
  joined.reset();
  EXPECT_TRUE(FileExists(FileOf(name)));
  opened.reset();
  EXPECT_FALSE(FileExists(FileOf(name)));
  EXPECT_FALSE(NamedMemory::Open(name));
  EXPECT_EQ(LastError(), kFileNotFound);
}

TEST(NamedMemory, IsGoneWithAKilledHolder) {
  const std::string name = UniqueName();
  const std::pair<const char*, std::function<void()>> next[] = {
      {"the same memory is made",
       [&] {
         const auto memory = NamedMemory::Create(name, 8192);
         ASSERT_TRUE(memory);
         EXPECT_FALSE(memory->existed());
         EXPECT_EQ(Counter(*memory), 0u);
       }},
      {"it is looked for", [&] { EXPECT_FALSE(NamedMemory::Open(name)); }},
      {"another one is made", [&] { EXPECT_TRUE(NamedMemory::Create(name + ".other", 1)); }},
  };
  for (const auto& [what, act] : next) {
    SCOPED_TRACE(what);
    ChildProcess holder([&](const auto& ready) {
      const auto memory = NamedMemory::Create(name, 4096);
      std::memset(memory->bytes().data(), 0xFF, 4096);
      ready();
      return pause();
    });
    ASSERT_TRUE(holder.WaitUntilReady());
    holder.Kill();
    act();
    // Another process that makes memory may be just about to remove it.
    for (int i = 0; i < 2000 && FileExists(FileOf(name)); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_FALSE(FileExists(FileOf(name)));
  }
}

// All start at once, again and again: one makes the memory, the others get the same one.
TEST(NamedMemory, HasOneMakerHoweverManyStart) {
  constexpr uint32_t kProcesses = 6, kRounds = 300;
  const std::string name = UniqueName();
  const auto gate = NamedMemory::Create(name + ".gate", 4096);
  ASSERT_TRUE(gate);
  std::atomic<uint32_t>& arrived = Counter(*gate);
  std::atomic<uint32_t>& makers = *(&arrived + 1);
  const auto work = [&](const auto&) {
    uint32_t meetings = 0;
    const auto meet = [&] {
      ++arrived;
      for (++meetings; arrived < meetings * kProcesses;) std::this_thread::yield();
    };
    for (uint32_t round = 0; round < kRounds; ++round) {
      meet();
      const auto memory = NamedMemory::Create(name, 64);
      if (!memory) std::abort();
      if (!memory->existed()) ++makers;
      ++Counter(*memory);
      meet();
      if (Counter(*memory) != kProcesses) std::abort();
      meet();
    }
    return 0;
  };
  std::deque<ChildProcess> processes;
  for (uint32_t i = 0; i < kProcesses; ++i) processes.emplace_back(work);
  for (ChildProcess& process : processes) EXPECT_EQ(process.Wait(), 0);
  EXPECT_EQ(makers, kRounds);
}

// Some leave while others come: who holds the memory holds the one that others find.
TEST(NamedMemory, IsFoundWhileItIsHeld) {
  const std::string name = UniqueName();
  std::deque<ChildProcess> processes;
  for (int own = 0; own < 4; ++own) {
    processes.emplace_back([&, own](const auto&) {
      for (int round = 1; round < 3000; ++round) {
        const auto held = NamedMemory::Create(name, 64);
        const auto found = NamedMemory::Open(name);
        if (!held || !found) return 1;
        (&Counter(*held))[own] = static_cast<uint32_t>(round);
        if ((&Counter(*found))[own] != static_cast<uint32_t>(round)) return 2;
      }
      return 0;
    });
  }
  for (ChildProcess& process : processes) EXPECT_EQ(process.Wait(), 0);
  EXPECT_FALSE(FileExists(FileOf(name)));
}

// A partner in another language that knows nothing but the rule.
TEST(NamedMemory, IsSharedWithOtherPrograms) {
  const std::string name = UniqueName();
  const std::string program =
      "import fcntl, mmap, os\n"
      "f = os.open('" +
      FileOf(name) +
      "', os.O_RDWR)\n"
      "fcntl.flock(f, fcntl.LOCK_SH | fcntl.LOCK_NB)\n"
      "m = mmap.mmap(f, 0)\n"
      "assert m[:4] == b'game' and len(m) == 100\n"
      "m[:4] = b'done'\n";
  const auto memory = NamedMemory::Create(name, 100);
  ASSERT_TRUE(memory);
  std::memcpy(memory->bytes().data(), "game", 4);
  ASSERT_EQ(std::system(("python3 -c \"" + program + "\"").c_str()), 0);
  EXPECT_EQ(std::memcmp(memory->bytes().data(), "done", 4), 0);
}

TEST(NamedMemory, StaysInItsFolderAndFollowsNoLink) {
  const std::string name = UniqueName();
  const auto memory = NamedMemory::Create("..\\../" + name, 10);
  ASSERT_TRUE(memory);
  EXPECT_TRUE(FileExists(FileOf(".._.._" + name)));

  const std::string target = testing::TempDir() + name;
  ASSERT_TRUE(ReplaceFile(target, "not ours"));
  std::filesystem::create_symlink(target, FileOf(name));
  EXPECT_FALSE(NamedMemory::Create(name, 10));
  EXPECT_FALSE(NamedMemory::Open(name));
  EXPECT_EQ(ReadWholeFile(target), "not ours");
  std::filesystem::remove(FileOf(name));
  std::filesystem::remove(target);

  EXPECT_FALSE(NamedMemory::Create("", 10));
  EXPECT_FALSE(NamedMemory::Create(name, 0));
  EXPECT_FALSE(NamedMemory::Create(std::string(300, 'x'), 10));
  EXPECT_EQ(LastError(), kNameTooLong);
}

}  // namespace
}  // namespace pelmo::platform
