/*
 * Tests the log library from single functions up to whole processes. Layout, filters and the
 * ring's memory are tested directly; categories, files and rings in shared memory work in a
 * temporary folder, and what they wrote is read back. The network test plays the server itself on
 * a local port. Expected texts follow from the order of the writes, so moving a write changes what
 * the checks after it must say.
 */
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <deque>
#include <random>
#include <thread>

#include "bus/head.h"
#include "bus/log/bus_log.h"
#include "bus/log/category.h"
#include "bus/log/file_device.h"
#include "bus/log/ring.h"
#include "platform/file.h"
#include "platform/process_testing.h"

namespace pelmo::bus {
namespace {

class BusLogTest : public platform::FolderTest {
 protected:
  // Set in the constructor, so it holds before a test opens its first ring.
  BusLogTest() { setenv("HSX_DATA_PATH", Path("tables").c_str(), 1); }

  // A missing file reads as "-", which differs from an empty one and lets callers take the first
  // character without a check.
  std::string Read(const std::string& name) const {
    return platform::ReadWholeFile(Path(name)).value_or("-");
  }
  KLGCategory Category(const std::string& name) const {
    return {.Name = name, .Device = KLGDevFile{.Pattern = Path(name + ".log")}};
  }
};

TEST(KlgLayout, ExpandsWhatItKnows) {
  const KLGLineEvent event{.priority = 850,
                           .location = {"file", 58, "function"},
                           .id = 7,
                           .cls = 8,
                           .seconds = 0,
                           .microseconds = 345};
  // Format, text before and text behind the message. The last case fills 2,040 of 2,047 bytes: the
  // padded priority is left out whole, the id "7" still fits.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"%%x%m%q", "x", ""},
      {"%", "", ""},
      {"[%u][%h][(%f:%l) (%F)][%M][%p] %m%n",
       "[000345][0.0.0.0][(file:58) (function)][unknown][TRACE   ] ", "\n"},
      {"%c %U %C", "cat 7 8", ""},
      {std::string(2040, 'x') + "%p%U", std::string(2040, 'x') + "7", ""}};
  for (const auto& [format, before, after] : cases) {
    std::string left, right;
    ExpandLayout(format, "cat", event, &left, &right);
    EXPECT_EQ(left, before);
    EXPECT_EQ(right, after);
  }
  // Values on both sides of the table's ends; -1 is still FATAL because the division rounds
  // towards zero.
  for (const auto& [priority, name] :
       {std::pair(1100, "UNKNOWN"), {-150, "UNKNOWN"}, {-1, "FATAL"}, {999, "NOTSET"}}) {
    EXPECT_STREQ(klg_priority_name(priority), name);
  }
}

TEST(KlgFilter, TakesRangesAndRests) {
  const IntFilter rests{.Mod = 10, .ModStart = 3, .ModCount = 2};
  // Both conditions must hold: 24 has the rest 4 but lies outside 10 to 14.
  const IntFilter both{.Start = 10, .Count = 5, .Mod = 10, .ModStart = 3, .ModCount = 2};
  for (const uint32_t value : {13u, 14u, 15u, 24u}) {
    EXPECT_EQ(rests.Accepts(value), value != 15) << value;
    EXPECT_EQ(both.Accepts(value), value < 15) << value;
  }
}

TEST_F(BusLogTest, GoesToParentsAndForwards) {
  // a.b.c passes records up to a.b and a, and forwards to d, which takes only id 5. a.b refuses
  // what is less severe than ERROR.
  KLGConf conf{.CategoryList = {Category("a"), Category("a.b"), Category("a.b.c"), Category("d")}};
  conf.CategoryList[1].LevelDispatch = conf.CategoryList[2].LevelDispatch = true;
  conf.CategoryList[1].Window.PriorityLow = KLG_PRIORITY_ERROR;
  conf.CategoryList[2].ForwardCat = "d";
  // Leaves 7 bytes of text, or 3 bytes as 6 digits.
  conf.CategoryList[2].MaxMsgSize = 8;
  conf.CategoryList[3].Format = "%m.";
  conf.CategoryList[3].Filter = {{.IDFilter = {.Start = 5, .Count = 1}}};
  {
    // The inner scope ends the context and closes its files before they are read.
    KLGContext context;
    ASSERT_EQ(klg_init(&context, conf), 0);
    KLGCategoryRuntime& category = *klg_find_category(context, "a.b.c");
    // Has id 0, so the filter of d refuses it; the parents take it, cut to "all but".
    klg_category_write_event(category, {.priority = KLG_PRIORITY_FATAL}, "all but d ");
    klg_category_write_event(category, {.priority = KLG_PRIORITY_INFO, .id = 5}, "not b");
    klg_category_write_hex(category, {.priority = KLG_PRIORITY_INFO, .id = 5}, "0123456789");
  }
  EXPECT_EQ(Read("a.b.c.log"), "all butnot b303132");
  EXPECT_EQ(Read("a.b.log"), "all but");
  // The file of a has the INFO records although a.b between them refused these.
  EXPECT_EQ(Read("a.log"), "all butnot b303132");
  EXPECT_EQ(Read("d.log"), "not b.303132.");

  KLGContext context;
  // Now c forwards to d and d back to c.
  conf.CategoryList[3].ForwardCat = "a.b.c";
  EXPECT_EQ(klg_init(&context, conf), kKlgForwardLoop);
  conf.CategoryList[3] = {.Name = "d", .Device = KLGDevMem{}};
  // Keeps klg_init from opening the ring, whose own result would come before the check of the
  // forwards.
  conf.DelayInit = true;
  EXPECT_EQ(klg_init(&context, conf), kKlgForwardLoop) << "into a ring";
}

TEST_F(BusLogTest, MakesPlaceWhenAFileIsFull) {
  const auto write = [&](KLGDevFile conf, std::string_view letters) {
    conf.Pattern = "file://" + Path("new/log");
    // Two messages of 60 bytes exceed 100, so each file holds one letter.
    conf.SizeLimit = 100;
    FileDevice file(conf);
    ASSERT_TRUE(file.Open());
    for (const char letter : letters) {
      const std::string message(60, letter);
      EXPECT_TRUE(file.Write({.event = {.seconds = 1}, .message = message}));
    }
  };
  const auto letters = [&] {
    std::string found;
    for (const char* name : {"new/log", "new/log.1", "new/log.2", "new/log.3", "new/log.4"}) {
      found += Read(name)[0];
    }
    std::filesystem::remove_all(Path("new"));
    return found;
  };
  write({.MaxRotate = 3}, "abcd");
  // d comes round to the first name and replaces a.
  EXPECT_EQ(letters(), "dbc--");
  write({.MaxRotate = 3, .RotateStick = true}, "abcd");
  // The newest is always in PATH and the older ones move up; a drops off the end.
  EXPECT_EQ(letters(), "dcb--");
  write({}, "abc");
  // A second device goes on after the highest number: log.2 is full with c, so d and e go to log.3
  // and log.4.
  write({}, "de");
  EXPECT_EQ(letters(), "abcde");
}

TEST_F(BusLogTest, StreamsToAServer) {
  const int server = socket(AF_INET, SOCK_STREAM, 0);
  // No port is given, so the system picks a free one, which getsockname then tells.
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), size), 0);
  getsockname(server, reinterpret_cast<sockaddr*>(&address), &size);
  const std::string port = std::to_string(ntohs(address.sin_port));
  std::unique_ptr<KLGDevice> device;
  const KLGDevNet conf{.Url = "tcp://localhost:" + port,
                       .AutoReconnect = true,
                       .MaxRetry = 2,
                       .ConnTimeout = 1000,
                       .SendTimeout = 1000};
  // The socket is bound but does not listen yet, so the connection is refused.
  EXPECT_EQ(OpenNetDevice(conf, &device), kKlgNoConnection);
  EXPECT_EQ(OpenNetDevice({.Url = "file://x:1"}, &device), kKlgNoConnection);
  listen(server, 5);
  ASSERT_EQ(OpenNetDevice(conf, &device), 0);

  const KLGRecord record{{}, "be", "fo", "re"};
  const auto receive = [&] {
    const int client = accept(server, nullptr, nullptr);
    // One byte more than is read, so the text ends with a zero. MSG_WAITALL waits for all 6 bytes,
    // even if they arrive in parts.
    char text[7] = {};
    recv(client, text, 6, MSG_WAITALL);
    close(client);
    return std::string(text);
  };
  // Works before accept is called, because the system completes connections that wait in the queue
  // of listen.
  EXPECT_TRUE(device->Write(record));
  EXPECT_EQ(receive(), "before");
  while (device->Write(record)) std::this_thread::yield();  // until it knows that nobody is there
  // The server still listens, so a write after the failed one connects again and gets through.
  EXPECT_TRUE(device->Write(record));
  EXPECT_EQ(receive(), "before");
  close(server);
  while (device->Write(record)) std::this_thread::yield();
  // With the server closed, further writes fail and do not hang or succeed by chance.
  EXPECT_FALSE(device->Write(record));
  EXPECT_FALSE(device->Write(record));
}

TEST(LogRing, KeepsTheLatestRecords) {
  std::vector<std::byte> memory(10'000);
  LogRing ring(memory);
  ring.Init();
  EXPECT_FALSE(ring.HasRecords());
  // A fixed seed, so a failure can be repeated.
  std::minstd_rand random(1);
  std::deque<std::string> written;
  for (int i = 0; i < 5000; ++i) {
    const std::string message = std::to_string(i) + std::string(random() % 900, '.');
    ASSERT_TRUE(ring.Write({.seconds = i}, message));
    // Newest first, the order in which ForEach visits the records.
    written.push_front(message);
    size_t count = 0, bytes = 0;
    ring.ForEach([&](const KLGLineEvent& event, std::string_view text) {
      ASSERT_EQ(text, written[count]) << i;
      ASSERT_EQ(event.seconds, i - static_cast<int64_t>(count));
      ++count;
      // A record takes 544 bytes besides its text.
      bytes += text.size() + 544;
    });
    // Once the ring has had time to fill, more than 5,464 of its 9,964 bytes must hold readable
    // records; before that it is enough that there are some.
    ASSERT_GT(bytes, i < 20 ? 0u : 9'964u - 3 * 1'500);
  }
  // 9,500 and 544 make 10,044, more than the 9,964 there are; 9,420 and 544 fill them exactly.
  EXPECT_FALSE(ring.Write({}, std::string(9'500, 'x')));
  EXPECT_TRUE(ring.Write({}, std::string(9'420, 'x')));
}

TEST_F(BusLogTest, OutlivesItsProcessInARing) {
  const KLGDevMem conf{
      .uri = "hsx-data://1/log:ring/a/b", .BuffSize = 10'000, .Pattern = Path("dump")};
  // The writer is killed while it still holds the ring, so no destructor can help to save the
  // records.
  platform::ChildProcess writer([&](const auto& ready) {
    std::unique_ptr<KLGDevice> device;
    if (OpenMemDevice(conf, &device) != 0) return 1;
    for (const char* message : {"first", "second"}) {
      device->Write({{.priority = KLG_PRIORITY_WARN, .location = {"file", 3, "f"}}, {}, message});
    }
    ready();
    return pause();
  });
  ASSERT_TRUE(writer.WaitUntilReady());
  writer.Kill();
  std::unique_ptr<KLGDevice> device;
  ASSERT_EQ(OpenMemDevice(conf, &device), 0);
  const std::string dump = Read("dump");
  // 5 and 6 bytes of text and twice 544 make 1,099.
  EXPECT_NE(dump.find(" | #####TotalPacket(2) TotalBytes(1099)####\n"), dump.npos) << dump;
  const size_t second = dump.find("000000]:[file:3][f()][WARN]second\n");
  EXPECT_LT(second, dump.find("]:[file:3][f()][WARN]first\n"));
  // The comparison above would say little if the text were missing, since npos is the largest
  // value.
  EXPECT_NE(second, dump.npos) << dump;

  // The dump is deleted first, so that a new one would show. None appears, as the earlier open
  // left the ring without old records.
  platform::DeleteFile(conf.Pattern);
  device.reset();
  ASSERT_EQ(OpenMemDevice(conf, &device), 0);
  EXPECT_EQ(Read("dump"), "-") << "it began afresh";
  KLGDevMem larger = conf;
  larger.BuffSize = 20'000;
  // An existing ring keeps its size; asking for another is refused.
  EXPECT_EQ(OpenMemDevice(larger, &device), -3);
}

TEST_F(BusLogTest, ShowsHeads) {
  BUS_LOG(KLG_PRIORITY_FATAL, "{}", 1);  // off: nothing happens
  ASSERT_EQ(mlane_init_log(BusLogDevice("file", folder_)), kMlaneOk);
  EXPECT_NE(Read("mlane.log").find("(mlane_init_log)][unknown][FATAL   ] init log system ok\n"),
            std::string::npos);
  MlaneHead head{};
  std::array<std::byte, kMaxEncodedHead> buffer;
  mlane_encode_head(head, buffer);
  // At the priority set by default, encoding a head leaves no trace in the log.
  EXPECT_EQ(Read("mlane.log").find("MlaneHead"), std::string::npos);
  mlane_set_log_priority(KLG_PRIORITY_TRACE);
  // One route, so that the dump shows one RouteAddr.
  head.ExtHead.DataHead.Route = 1;
  mlane_encode_head(head, buffer);
  // Ver, HeadLen and CheckSum were not set by the test: the head is logged after encoding has
  // filled them in.
  EXPECT_NE(Read("mlane.log").find(R"([TRACE   ] [MlaneHead version="2"]:
    Ver=0x2
    HeadLen=0x34
    CheckSum=13314
    BodyLen=0
    Dst=0
    Src=0
    Seq=0
    Flag=0x0
    Cmd=0x0
    RecvSeq=0
    [ExtHead]
        [DataHead]
            Route=0x1
            IsDyed=0
            DyedID=0
            RouteAddr=0
    [TimeStamp]
        Sec=0
        USec=0
        Cumm=0
    ExtendFlag=0
)"),
            std::string::npos)
      << Read("mlane.log");
}

}  // namespace
}  // namespace pelmo::bus
