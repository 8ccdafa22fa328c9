/*
 * Runs the proxy against itself, against another process and against a separate program, with real
 * channel files in a temporary folder. The tests with several processes keep their counters in
 * shared memory, so that both ends, and processes started later, see the same numbers. What they
 * check is that packages arrive complete and in order, whichever end starts first or dies, and
 * that the file disappears with its last user.
 */
#include "bus/kp_proxy.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <atomic>
#include <random>
#include <thread>

#include "bus/error.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"

namespace pelmo::bus {
namespace {

using platform::ChildProcess;

constexpr int32_t kKey = 77;

class ProxyTest : public platform::FolderTest {
 protected:
  // Puts the channel's file into the test's folder. Child processes inherit the variable, so both
  // ends find the same file.
  ProxyTest() { setenv("SystemRoot", folder_.c_str(), 1); }

  bool HasFile() const { return platform::FileExists(Path("mlane_77")); }
};

bool OpenEnd(CKP_Proxy& proxy, bool is_a, uint32_t size = 0) {
  const char* const addresses[] = {"10.0.0.1", "10.0.0.2"};
  // The indexes swap the roles: for a the local address is the first and the remote one the
  // second, for b the reverse.
  return proxy.initialize(addresses[!is_a], addresses[is_a], kKey, size) == kMlaneOk;
}

/// Memory that the processes of a test share, for what the test counts.
template <typename T>
T& Shared() {
  // The mapping must exist before the child processes start, as they inherit it. Its memory begins
  // as zeros, which is the starting value of the counters.
  return *static_cast<T*>(
      mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
}

TEST_F(ProxyTest, AnswersAsItsCallersExpect) {
  CKP_Proxy a, b;
  char text[64] = "unchanged";
  size_t length = sizeof text;
  EXPECT_EQ(a.send("x", 1), -1);
  EXPECT_EQ(a.recv(text, &length), -1);
  EXPECT_EQ(a.initialize("10.0.0.1", nullptr, kKey), -1);
  EXPECT_EQ(a.initialize("10.0.0.1", "nowhere", kKey), kMlaneBadAddress);
  ASSERT_TRUE(OpenEnd(a, true) && OpenEnd(b, false));
  // Two directions of 262,144 bytes each, and 544 bytes besides.
  EXPECT_EQ(std::filesystem::file_size(Path("mlane_77")), 524'832u);
  EXPECT_EQ(b.recv(text, &length), kMlaneEmpty);
  ASSERT_EQ(a.send("for b", 5), 0);
  EXPECT_EQ(b.recv(text, &length), 0);
  EXPECT_EQ(std::string(text, length), "for b");
  ASSERT_EQ(a.send("dropped", 7), 0);
  // The answer is 0 because b still uses the file. The waiting package is gone all the same.
  EXPECT_EQ(a.close(), 0);
  EXPECT_EQ(b.recv(text, &length), kMlaneEmpty);
  EXPECT_TRUE(HasFile());
  EXPECT_NE(b.close(), 0);
  EXPECT_FALSE(HasFile());

  EXPECT_FALSE(a.error_string(text, sizeof text, 0));
  EXPECT_TRUE(a.error_string(text, sizeof text, -1));
  EXPECT_STREQ(text, "参数非法");
  EXPECT_TRUE(a.error_string(text, 1, -1));
  EXPECT_STREQ(text, "");
}

// Two processes open and close the channel at the same time, again and again.
TEST_F(ProxyTest, MeetsItsPeerWhoeverIsFirst) {
  constexpr int kRounds = 1500;
  auto& arrived = Shared<std::atomic<int>>();
  const auto work = [&](bool is_a) {
    std::minstd_rand random(is_a + 1);
    int meetings = 0;
    // A barrier for two processes. The counter is never reset: the third meeting waits until 2 * 3
    // = 6 arrivals have been counted.
    const auto meet = [&] {
      ++arrived;
      for (++meetings; arrived < 2 * meetings;) std::this_thread::yield();
    };
    for (int round = 0; round < kRounds; ++round) {
      CKP_Proxy proxy;
      // A random delay varies which end opens first. The fence keeps the compiler from removing
      // the empty loop.
      for (auto i = random() % 3000; i > 0; --i)
        std::atomic_signal_fence(std::memory_order_seq_cst);
      // The peer may not have opened the channel yet; the package then waits for it.
      if (!OpenEnd(proxy, is_a) || proxy.send(&round, sizeof round) != 0) return 1;
      int got = -1;
      size_t length;
      do {
        length = sizeof got;
      } while (proxy.recv(&got, &length) == kMlaneEmpty);
      if (got != round) return 2;
      // Closing drops waiting packages, so neither end may close before both have received.
      meet();
      proxy.close();
      meet();
      if (HasFile()) return 3;
      // Keeps the peer from creating the file for the next round while this end still checks that
      // it is gone.
      meet();
    }
    return 0;
  };
  ChildProcess a([&](const auto&) { return work(true); });
  ChildProcess b([&](const auto&) { return work(false); });
  EXPECT_EQ(a.Wait(), 0);
  EXPECT_EQ(b.Wait(), 0);
}

// Tests the channel with another program, written from docs/bus.md, that sends everything back.
TEST_F(ProxyTest, TalksToOtherPrograms) {
  for (const bool is_first : {true, false}) {
    CKP_Proxy proxy;
    const auto open = [&] { return OpenEnd(proxy, true, 8192); };
    if (is_first && !open()) FAIL();
    FILE* const other = popen(
        (platform::Quoted(ORVA_SANDBOX "/bus.py") + " 10.0.0.2 10.0.0.1 77 --size 8192 --echo")
            .c_str(),
        "w");
    while (!HasFile()) std::this_thread::yield();
    if (!is_first && !open()) FAIL();

    constexpr uint32_t kCount = 3000;
    // Sizes run from 1 to 3000 bytes, the size of the receiving buffer. Package 1 has 1 + 7919 %
    // 3000 = 1920 bytes, all 'b'.
    const auto body = [](uint32_t i) { return std::string(1 + i * 7919 % 3000, 'a' + i % 26); };
    // Sending needs its own thread: the packages far exceed the channel's size, so without a
    // reader the echoes would fill the way back and everything would stall.
    std::thread sender([&] {
      for (uint32_t i = 0; i < kCount; ++i) {
        while (proxy.send(body(i).data(), body(i).size()) != 0) std::this_thread::yield();
      }
    });
    std::string buffer(3000, 0);
    for (uint32_t i = 0; i < kCount; ++i) {
      size_t length;
      do {
        length = buffer.size();
      } while (proxy.recv(buffer.data(), &length) == kMlaneEmpty);
      EXPECT_EQ(buffer.substr(0, length), body(i));
    }
    sender.join();
    EXPECT_EQ(proxy.send("bye", 3), 0);
    // Waits until the program has ended, which makes this end the file's last user.
    EXPECT_EQ(pclose(other), 0);
    proxy.close();
    EXPECT_FALSE(HasFile());
  }
}

/// The counts of the next test, which outlive its killed processes.
struct Notes {
  std::atomic<uint32_t> sent, received, repeated;
  std::atomic<bool> at_end, all_sent;
  // The receive buffer is shared too, so that a new receiver can see what a killed one had already
  // taken from the channel.
  uint32_t package[1024];
};

/// Package `number` consists of that number, repeated this often.
size_t CountOf(uint32_t number) { return 1 + number * 7919 % 1000; }

int Send(Notes& notes, const std::function<void()>& ready) {
  CKP_Proxy proxy;
  if (!OpenEnd(proxy, true, 16'384)) return 1;
  ready();
  std::vector<uint32_t> package;
  do {  // a killed process may have sent a package without counting it: that one is sent again
    const uint32_t number = notes.sent + 1;
    package.assign(CountOf(number), number);
    // Counted only after it was sent. If the channel is full, the number stays and the next pass
    // tries the same package again.
    if (proxy.send(package.data(), 4 * package.size()) == 0) notes.sent = number;
  } while (!notes.at_end);
  // The sender must stay until everything is counted, since its destructor closes the channel and
  // drops what still waits.
  notes.all_sent = true;
  while (notes.received != notes.sent) std::this_thread::yield();
  return 0;
}

int Receive(Notes& notes, const std::function<void()>& ready) {
  CKP_Proxy proxy;
  if (!OpenEnd(proxy, false, 16'384)) return 1;
  ready();
  // Tells whether the buffer holds all of package `number`. A copy that was cut off by a kill
  // fails this, and the package is then expected from the channel again.
  const auto is_whole = [&](uint32_t number) {
    return std::count(notes.package, notes.package + CountOf(number), number) ==
           static_cast<ptrdiff_t>(CountOf(number));
  };
  // A killed process may have received a package without counting it.
  if (is_whole(notes.received + 1)) ++notes.received;
  while (!notes.all_sent || notes.received != notes.sent) {
    size_t length = sizeof notes.package;
    const int32_t result = proxy.recv(notes.package, &length);
    if (result == kMlaneEmpty) continue;
    if (result != 0) return 2;
    const uint32_t number = notes.package[0];
    // The same number again is a package sent or delivered twice around a kill, which is allowed.
    // A gap means that one was lost.
    if (number == notes.received) {
      ++notes.repeated;
    } else if (number != notes.received + 1) {
      return 3;
    }
    if (length != 4 * CountOf(number) || !is_whole(number)) return 4;
    notes.received = number;
  }
  return 0;
}

// The processes are killed at any point, also while they start. One of the two always stays, since
// the file and the packages in it go with its last user.
TEST_F(ProxyTest, LosesNothingWhenEitherEndIsKilled) {
  constexpr int kKills = 4000;
  const uint64_t end_of_time = platform::TickCount() + 30'000;
  auto& notes = Shared<Notes>();
  const auto start = [&](int end) {
    return std::make_unique<ChildProcess>(
        [&, end](const auto& ready) { return (end == 0 ? Send : Receive)(notes, ready); });
  };
  std::unique_ptr<ChildProcess> ends[] = {start(0), start(1)};
  ASSERT_TRUE(ends[0]->WaitUntilReady());
  std::minstd_rand random(1);
  int last = 1;
  for (int i = 0; i < kKills && platform::TickCount() < end_of_time; ++i) {
    const int end = static_cast<int>(random() % 2);
    // The end that wasn't restarted last is known to have the channel open. Killing the same end
    // twice in a row therefore needs no wait, but before the other one is killed, the restarted
    // end must have opened the file.
    if (end != last && !ends[last]->WaitUntilReady()) FAIL() << "after kill " << i;
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 500));
    ends[end]->Kill();
    ends[end] = start(end);
    last = end;
  }
  // Set only after the last kill, so the two processes running now finish undisturbed.
  notes.at_end = true;
  EXPECT_EQ(ends[0]->Wait(), 0);
  EXPECT_EQ(ends[1]->Wait(), 0);
  EXPECT_EQ(notes.received, notes.sent);
  // Guards against a run that passes because hardly anything was sent.
  EXPECT_GT(notes.sent, 1'000u);
  EXPECT_LE(notes.repeated, 2u * kKills);
  EXPECT_FALSE(HasFile());
  std::printf("%u packages, %u of them twice\n", notes.sent.load(), notes.repeated.load());
}

}  // namespace
}  // namespace pelmo::bus
