/*
 * Tests channels by opening both ends in one process, sending through one and receiving through
 * the other. The fixture keeps the shared file in a folder of its own, and Receive turns each
 * outcome into a text, so that bodies and error codes are compared alike. Some tests write into
 * the shared memory behind the channel's back, to play a faulty peer. The last test needs no
 * fixture: it builds a channel on heap memory and fills it with random packages.
 */
#include "bus/transfer.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "platform/process_testing.h"

namespace pelmo::bus {
namespace {

constexpr int32_t kA = 0x0100000A, kB = 0x0200000A;  // 10.0.0.1 and 10.0.0.2
constexpr int32_t kKey = 1234;

/// Both ends of a channel in one process. They share nothing but the memory.
class ChannelTest : public platform::FolderTest {
 protected:
  ChannelTest() {
    // The path of the shared file is built from this variable, so the file lands in the test's
    // folder and not in a real system folder.
    setenv("SystemRoot", folder_.c_str(), 1);
    mlane_global_init();
  }
  ~ChannelTest() override { mlane_global_fini(); }

  // XOR with both addresses yields the other one: for local = kA, kA ^ kB ^ kA is kB. Each end's
  // send size has to match the other's receive size.
  MlaneResult Open(std::unique_ptr<MlaneChannel>* end, int32_t local, int32_t send, int32_t recv) {
    return mlane_channel_open_ex(end, local, kA ^ kB ^ local, kKey, send, recv);
  }
  void OpenBoth(int32_t size) {
    ASSERT_EQ(Open(&a_, kA, size, size), kMlaneOk);
    ASSERT_EQ(Open(&b_, kB, size, size), kMlaneOk);
  }
  /// What B receives, or its result as a text.
  std::string Receive(size_t room = 20'000) {
    // The room is the size of the buffer that the channel sees, so a small one provokes
    // kMlaneBufferTooSmall. Failures come back as hex digits, such as 82010418 for an empty queue.
    std::string text(room, 0);
    size_t length = 0;
    const MlaneResult result =
        mlane_channel_recv(*b_, std::as_writable_bytes(std::span(text)), &length);
    return result == kMlaneOk ? text.substr(0, length)
                              : fmt::format("{:x}", static_cast<uint32_t>(result));
  }
  // The control area stands at the start of the memory. A has to be open, and what is written here
  // is seen by B too.
  ControlArea& area() { return *reinterpret_cast<ControlArea*>(a_->memory->bytes().data()); }

  std::unique_ptr<MlaneChannel> a_, b_;
};

TEST_F(ChannelTest, IsOneMemoryForBothEnds) {
  EXPECT_EQ(mlane_generate_path(kKey), folder_ + "\\mlane_1234");
  EXPECT_EQ(os_mmap_name_from_path("C:\\Windows\\mlane_1234"), "rvmap:c:_windows_mlane_1234");
  ASSERT_EQ(Open(&a_, kA, 4096, 8192), kMlaneOk);
  // B's sizes are A's in reverse order: 8190 becomes 8192 and 4090 becomes 4096.
  ASSERT_EQ(Open(&b_, kB, 8190, 4090), kMlaneOk) << "sizes are rounded up";
  // The queues take 4096 + 8192 = 12,288 bytes, which leaves 544 for the control area.
  EXPECT_EQ(a_->memory->bytes().size(), 12'832u);
  ASSERT_EQ(mlane_channel_send(*a_, "there"), kMlaneOk);
  EXPECT_EQ(Receive(), "there");
  ASSERT_EQ(mlane_channel_send(*b_, "back"), kMlaneOk);
  // Receive reads from b_, so the ends change places to let A receive.
  std::swap(a_, b_);
  EXPECT_EQ(Receive(), "back");
}

TEST_F(ChannelTest, RefusesMemoryOfAnotherChannel) {
  OpenBoth(4096);
  // Each case below spoils the area and then puts this copy back, so that no failure carries over
  // to the next case.
  const ControlArea sound = area();
  const auto result = [&] { return Open(&b_, kB, 4096, 4096); };
  EXPECT_EQ(Open(&b_, kB, 4096, 2048), kMlaneOtherSize);
  EXPECT_EQ(Open(&b_, kB, 8192, 8192), kMlaneNoMemory);
  EXPECT_EQ(Open(&b_, kB, 1024, 1024), kMlaneBadParameter);
  // Two sizes of INT32_MAX don't fit in a 32-bit sum, so they have to be refused before they are
  // added up.
  EXPECT_EQ(Open(&b_, kB, INT32_MAX, INT32_MAX), kMlaneBadParameter);
  EXPECT_EQ(mlane_channel_open_ex(&b_, kB, kB + 1, kKey, 4096, 4096), kMlaneOtherAddresses);
  EXPECT_EQ(mlane_channel_open_by_str(&b_, "10.0.0.2", "255.255.255.255", kKey, 4096),
            kMlaneBadAddress);

  const std::pair<uint32_t ControlArea::*, MlaneResult> fields[] = {
      {&ControlArea::magic, kMlaneOtherMagic}, {&ControlArea::alignment_level, kMlaneBadParameter}};
  for (const auto& [field, expected] : fields) {
    area().*field = 99;
    EXPECT_EQ(result(), expected);
    area() = sound;
  }
  area().alignment_level = 0;
  EXPECT_EQ(result(), kMlaneBadAlignment);
  area().alignment_level = 12;
  EXPECT_EQ(result(), kMlaneMemoryTooSmall);
  area() = sound;
  for (const auto position : {&QueueRecord::head, &QueueRecord::tail, &QueueRecord::control_size,
                              &QueueRecord::control_head, &QueueRecord::control_tail}) {
    // 3072 is already out of range in a queue of 4096 bytes, since 1024 of them are kept back.
    area().queues[1].*position = 3072;
    EXPECT_EQ(result(), kMlaneBadPositions);
    area() = sound;
  }
  EXPECT_EQ(result(), kMlaneOk);

  area().version = 1;  // which keeps nothing back from the queues
  // Gives both queues their full size and sets every other field back to its default, so the
  // positions of the newer layout are gone.
  for (QueueRecord& queue : area().queues) queue = {.data_size = 4096};
  EXPECT_EQ(result(), kMlaneOk);
}

TEST_F(ChannelTest, HoldsWhatItsSizeSays) {
  // 22 of these bodies take 256,432 of the 262,144 bytes, and the 5,712 left can't hold another.
  const std::string overlay(11'656, 'x');
  const std::tuple<int32_t, std::string, int> cases[] = {{4096, "four", 47},
                                                         {262'144, overlay, 22}};
  for (const auto& [size, body, count] : cases) {
    // Both ends let go of the memory before the file is removed, so that the next size starts with
    // a new file and with Seq at 0.
    a_.reset(), b_.reset();
    std::filesystem::remove(Path("mlane_1234"));
    OpenBoth(size);
    for (int i = 0; i < count; ++i) ASSERT_EQ(mlane_channel_send(*a_, body), kMlaneOk) << i;
    EXPECT_EQ(mlane_channel_send(*a_, body), kMlaneFull);
    for (int i = 0; i < count; ++i) ASSERT_EQ(Receive(), body);
    EXPECT_EQ(Receive(), "82010418");
    // Seq counts from 0, so the last of 47 packages has 46. The empty receive before this line has
    // left the head alone.
    EXPECT_EQ(b_->last_head.Seq, count - 1);
    EXPECT_EQ(mlane_channel_send(*a_, body), kMlaneOk);
  }
}

TEST_F(ChannelTest, KeepsAllPackagesInOrderAroundItsEnd) {
  // With 1024 bytes kept back, 2000 remain. Bodies of up to 400 bytes soon fill them, so packages
  // often run across the end.
  OpenBoth(1024 + 2000);
  std::minstd_rand random(1);
  std::deque<std::string> waiting;
  int sent = 0;
  for (int step = 0; step < 100'000; ++step) {
    if (random() % 2 == 0) {
      const std::string body(1 + random() % 400, static_cast<char>('a' + step % 26));
      // A refused body is not noted in the model, so it must leave no trace in the queue either.
      if (mlane_channel_send(*a_, body) == kMlaneOk) {
        waiting.push_back(body);
        ++sent;
      }
    } else {
      ASSERT_EQ(Receive(), waiting.empty() ? "82010418" : waiting.front()) << step;
      if (!waiting.empty()) waiting.pop_front();
    }
  }
  // About half of the 100,000 steps send, so this fails if the queue is full too often.
  EXPECT_GT(sent, 40'000);
}

TEST_F(ChannelTest, HandsOutDataOnly) {
  OpenBoth(4096);
  const auto push = [&](uint8_t flag, int32_t extend_flag) {
    MlaneHead head{};
    head.Flag = flag;
    head.ExtendFlag = extend_flag;
    const ByteView body("not for you");
    ASSERT_EQ(mlane_push_channel_pkgv(*a_, head, std::span(&body, 1)), kMlaneOk);
  };
  push(MLANE_HEAD_FLAG_TEST_MSG, 0);
  push(0, MLANE_EVENT_NOTIFY_MSG);
  push(MLANE_HEAD_FLAG_HEARTBEAT, MLANE_HEARTBEAT_MSG_TYPE_SYN);
  const ByteView pieces[] = {"in ", {}, "pieces"};
  ASSERT_EQ(mlane_channel_sendv(*a_, pieces), kMlaneOk);
  // The receive passes over the three packages above, noting the heartbeat, and stops at the data:
  // 3 + 0 + 6 = 9 bytes, one more than the room. The package stays for the next call.
  EXPECT_EQ(Receive(8), "8201041a");
  EXPECT_TRUE(b_->heartbeat.is_peer_alive);
  EXPECT_EQ(Receive(9), "in pieces");
  push(MLANE_HEAD_FLAG_HEARTBEAT, MLANE_HEARTBEAT_MSG_TYPE_QUIT);
  EXPECT_EQ(Receive(), "82010418");
  EXPECT_FALSE(b_->heartbeat.is_peer_alive);
}

TEST_F(ChannelTest, IsEmptyForBothEndsOnceCleaned) {
  OpenBoth(1024 + 2000);
  for (int round = 0; round < 50; ++round) {  // also where packages lie around the end
    for (int i = 0; i < 9; ++i) ASSERT_EQ(mlane_channel_send(*a_, std::string(100, 'a')), kMlaneOk);
    ASSERT_EQ(mlane_channel_send(*b_, "b"), kMlaneOk);
    // Takes one of nine packages, so the clean-up finds eight waiting in this direction and one in
    // the other.
    EXPECT_EQ(Receive(), std::string(100, 'a'));
    mlane_channel_clean(*a_);
    ASSERT_EQ(mlane_channel_send(*a_, "later"), kMlaneOk);
    EXPECT_EQ(Receive(), "later");
    std::swap(a_, b_);
    EXPECT_EQ(Receive(), "82010418");
    std::swap(a_, b_);
  }
}

TEST_F(ChannelTest, IsEmptiedWhereAPackageCannotBeTrusted) {
  OpenBoth(4096);
  const std::pair<size_t, std::string> cases[] = {
      {5, "82010421"}, {kFlagOffset, "82010419"}, {26, "8201041d"}};
  for (const auto& [offset, result] : cases) {
    // The sender's tail is where the next package will begin, so it is read before sending.
    const size_t place = a_->sending.record->tail;
    ASSERT_EQ(mlane_channel_send(*a_, std::string(200, 0)), kMlaneOk);
    ASSERT_EQ(mlane_channel_send(*a_, "lost too"), kMlaneOk);
    a_->sending.data[place + offset] =
        std::byte{offset == kFlagOffset ? uint8_t{0x10} : uint8_t{33}};
    EXPECT_EQ(Receive(), result);
    // The undamaged second package is gone as well: after a bad head nothing tells where the next
    // one begins.
    EXPECT_EQ(Receive(), "82010418");
  }
  a_->sending.record->tail = 5000;
  EXPECT_EQ(mlane_channel_send(*a_, "x"), kMlaneBadPositions);
  // The send above only reports the bad position. It is the receiver that empties the queue, after
  // which sending works again.
  EXPECT_EQ(Receive(), "82010419");
  EXPECT_EQ(mlane_channel_send(*a_, "sound again"), kMlaneOk);
  EXPECT_EQ(Receive(), "sound again");
}

// Whatever the other process writes, an end never reads outside of the memory and never loops
// forever. The memory comes from the heap here, so that the address sanitizer knows its bounds.
TEST(Channel, StandsNonsense) {
  // With the variable set, the test runs that many rounds from a random seed. Otherwise it repeats
  // the same 200,000 rounds each time.
  const char* const rounds = std::getenv("ORVA_FUZZ_ROUNDS");
  std::minstd_rand random(rounds ? std::random_device()() : 1);
  std::vector<std::byte> data(1200), buffer(1200);
  QueueRecord record{};
  MlaneChannel channel;
  channel.alignment_level = 3;
  // Both directions share one record and its data, so the channel also receives what it sends.
  channel.receiving = channel.sending = {&record, data};
  const auto number = [&]() -> int32_t {  // mostly one that may pass for a length
    // The product may exceed 32 bits, so the cast yields negative numbers too. Three in four are
    // cut down to -1299 to 1299, just beyond the 1200 bytes of data.
    const int32_t any = static_cast<int32_t>(random() * 3);
    return random() % 4 == 0 ? any : any % 1300;
  };
  int received = 0;
  for (int64_t round = rounds ? std::atoll(rounds) : 200'000; round > 0; --round) {
    // About one position in 64 is drawn from up to 1999 and so may lie behind the data.
    record.head = static_cast<uint32_t>(number()) % (random() % 64 == 0 ? 2000 : 1200);
    record.tail = static_cast<uint32_t>(number()) % (random() % 64 == 0 ? 2000 : 1200);
    for (size_t at = record.head % 1000; at + kMaxEncodedHead < data.size();) {
      MlaneHead head{};
      head.BodyLen = number();
      head.Flag = static_cast<uint8_t>(random() % 3 == 0 ? random() : 1);
      head.Cmd = random() % 4 == 0 ? 100 : 0;
      head.ExtHead.DataHead.Route = static_cast<uint8_t>(random() % 33);
      if (random() % 16 == 0) data[random() % data.size()] = static_cast<std::byte>(random());
      mlane_encode_head(head, std::span(data).subspan(at).first<kMaxEncodedHead>());
      // Puts the next head about where a reader would look for it: a body of 20 bytes counts as 16
      // + 8 = 24. The clamp keeps a negative length from moving back, so the loop ends.
      at += head.HeadLen + static_cast<size_t>(std::clamp<int32_t>(head.BodyLen, 0, 1200)) / 8 * 8 +
            8;
    }
    size_t length = 0;
    if (random() % 4 == 0) mlane_channel_clean(channel);
    if (random() % 4 == 0) mlane_channel_send(channel, std::span(buffer).first(random() % 1200));
    for (int i = 0; mlane_channel_recv(channel, buffer, &length) != kMlaneEmpty; ++i) {
      // Errors count too: each answer other than kMlaneEmpty has to bring the queue closer to
      // empty.
      ASSERT_LT(i, 100);
      ++received;
    }
  }
  EXPECT_GT(received, 1000);
}

}  // namespace
}  // namespace pelmo::bus
