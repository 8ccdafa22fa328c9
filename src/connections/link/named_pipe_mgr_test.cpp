/*
 * These tests drive the real pipe manager against other processes: a Python guest that echoes each
 * package, and a dedicated server started with the parameters made for it. Packages carry a
 * number, which a listener collects when it comes back, so order and count can be checked.
 * Callbacks arrive while `PumpUntil` runs, so every expectation about them waits there. The
 * manager is shared by the whole process and is stopped for good after a test, which is why each
 * test needs a process of its own.
 */
#include "link/named_pipe_mgr.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "core/common_info.h"
#include "core/sdk_global.h"
#include "link/cs_protocol_adaptor.h"
#include "link/dedicated_server_mgr.h"
#include "link/link_testing.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

/// The other end of a game pipe, in Python: sends packages back until it gets "stop". It connects
/// in one of the host's three ways: sliced, duplex or split.
const std::string kGuest = "-c " + platform::Quoted(R"EOF(
import os, sys, threading
sys.path.insert(0, ")EOF" ORVA_SANDBOX R"EOF(")
from sockets import connect
way, number = sys.argv[1:]
if way == "split":
    read = connect("pipe/orva_named_pipe_host_" + number)
    write = connect("pipe/orva_named_pipe_guest_" + number)
else:
    read = write = connect(("pipe/orva_pipe_" if way == "sliced" else "pipe/orva_named_pipe_") + number)
def echo():
    while data := read.recv(102400):
        write.send(data)
    print("closed", flush=True)
threading.Thread(target=echo, daemon=True).start()
print("connected", flush=True)
for line in sys.stdin:
    write.send(bytes.fromhex(line))
os._exit(0)
)EOF") + " ";

// Keeps only the channel number of each package, which is where `Numbered` puts its number.
struct Listener : INamedPipeListener {
  void OnReceiveGamePackage(uint32_t pipe_id, const GameMessage& package) override {
    pipe = pipe_id;
    numbers.push_back(package.game_server_initialize_result().channel_id());
  }
  void Update(uint32_t) override { ++connections; }

  uint32_t pipe = 0;
  int connections = 0;
  std::vector<uint32_t> numbers;
};

// With a `size`, a second field is filled up with that many bytes. The whole package is then
// somewhat larger than `size`.
OrvaGameMessage Numbered(uint32_t number, size_t size = 0) {
  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_GAME_SERVER_INITIALIZE_RESULT);
  auto& result = *package.mutable_game_server_initialize_result();
  result.set_channel_id(number);
  result.set_game_id(1);
  result.set_result(0);
  if (size > 0) package.mutable_cs_protocol_request()->set_data(std::string(size, 'x'));
  if (size > 0) package.mutable_cs_protocol_request()->set_game_id(1);
  if (size > 0) package.mutable_cs_protocol_request()->set_method("m");
  return package;
}

class GamePipeTest : public testing::TestWithParam<const char*> {
 protected:
  GamePipeTest() {
    Manager().AddListener(listener_);
    // As a game, the process stands for every game number, so no table of processes is needed
    // until a test changes the side.
    OrvaSDKGlobal::Instance().SetOrvaSDKType(kGameSide);
  }
  // After this `AddPipe` fails for the rest of the process.
  ~GamePipeTest() override { Manager().Stop(); }
  static NamedPipeMgr& Manager() { return NamedPipeMgr::Instance(); }

  static inline uint32_t pipes_ = 0;
  // Above `kLastGamePipe`, so that a package goes to this one pipe and isn't spread over a game's
  // processes. The first is 1,600,000,001.
  const uint32_t pipe_ = kLastGamePipe + ++pipes_;
  std::shared_ptr<Listener> listener_ = std::make_shared<Listener>();
};

TEST_P(GamePipeTest, CarriesPackagesBothWaysInOrder) {
  ASSERT_TRUE(Manager().AddPipe(pipe_));
  EXPECT_FALSE(Manager().SendPackage(pipe_, Numbered(0))) << "nobody is there yet";
  Program guest(kGuest + GetParam() + " " + std::to_string(pipe_));
  ASSERT_TRUE(PumpUntil([&] { return listener_->connections == 1; }));

  constexpr uint32_t kCount = 12'000;  // some of them large, and more than the pipe holds
  std::vector<uint32_t> expected;
  for (uint32_t i = 1; i <= kCount; ++i) {
    // Every hundredth package carries 100,000 bytes: 120 of them, 12,000,000 bytes in all. The
    // loop doesn't pump, so all 12,000 must be accepted before the test handles an echo.
    ASSERT_TRUE(Manager().SendPackage(pipe_, Numbered(i, i % 100 == 0 ? 100'000 : 0)));
    expected.push_back(i);
  }
  // The data alone has the largest size allowed, and the fields around it take the package beyond
  // that.
  EXPECT_FALSE(Manager().SendPackage(pipe_, Numbered(1, 102'400))) << "too large";
  EXPECT_TRUE(PumpUntil([&] { return listener_->numbers.size() == kCount; }));
  EXPECT_TRUE(listener_->numbers == expected);
  EXPECT_EQ(listener_->pipe, pipe_);

  // Closing the guest's input ends its loop and its process, which leaves the pipe without a
  // partner.
  guest.Stop();
  EXPECT_TRUE(PumpUntil([&] { return !Manager().IsPipeAvailable(pipe_); }));
}

INSTANTIATE_TEST_SUITE_P(Ways, GamePipeTest, testing::Values("sliced", "duplex", "split"));

// With `TEST_F` the fixture runs once and has no parameter: `GetParam` must not be called here, so
// the way is written out.
TEST_F(GamePipeTest, PassesOverWhatItCannotRead) {
  ASSERT_TRUE(Manager().AddPipe(pipe_));
  Program guest(kGuest + "sliced " + std::to_string(pipe_));
  const std::string good = Numbered(5).SerializeAsString();
  // Two numbers of 32 bits stand before each body: its size and a zero.
  auto frame = [](uint32_t size, uint32_t zero, const std::string& body) {
    return ByteWriter().U32(size).U32(zero).Bytes(body).Take();
  };
  const auto size = static_cast<uint32_t>(good.size());
  // In turn: fewer bytes than the two numbers need, a size one larger than the body, a body that
  // is no package, and three frames in one packet. Of these three the first has a 1 in place of
  // the zero and is passed over, while the two behind it are read: so two numbers arrive.
  for (const std::string& packet :
       {std::string("short"), frame(size + 1, 0, good), frame(3, 0, "abc"),
        frame(size, 1, good) + frame(size, 0, good) + frame(size, 0, good)}) {
    // Sent as hexadecimal text because the guest reads lines, and a packet may contain a line
    // break.
    guest.Say(BytesToHexString(packet));
  }
  EXPECT_TRUE(PumpUntil([&] { return listener_->numbers.size() == 2; }));
  EXPECT_TRUE(Manager().IsPipeAvailable(pipe_));
}

TEST_F(GamePipeTest, ReachesAGameThroughItsProcesses) {
  const uint32_t own = platform::CurrentProcessId() + kFirstGamePipe;
  ASSERT_TRUE(Manager().AddPipe(own));
  Program guest(kGuest + "sliced " + std::to_string(own));
  ASSERT_TRUE(PumpUntil([&] { return listener_->connections == 1; }));
  // All three lead to the own pipe: a game's number stands for this process, the pipe's own
  // identifier is used directly, and 0 wraps round to a number that is treated like a game's.
  for (uint32_t pipe : {2'000'123 + kFirstGamePipe, own, 0u}) {
    EXPECT_TRUE(Manager().SendPackage(pipe, Numbered(pipe))) << pipe;
  }
  EXPECT_FALSE(Manager().SendPackage(kLastGamePipe + 1, Numbered(1)));
  EXPECT_TRUE(PumpUntil([&] { return listener_->numbers.size() == 3; }));

  OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
  // On the platform's side a game without known processes can't be reached, until the next line
  // names this process as one.
  EXPECT_FALSE(Manager().SendPackage(2'000'123 + kFirstGamePipe, Numbered(1)));
  Manager().SetGameProcess(2'000'123, {platform::CurrentProcessId()});
  EXPECT_TRUE(Manager().SendPackage(2'000'123 + kFirstGamePipe, Numbered(1)));
  EXPECT_TRUE(PumpUntil([&] { return listener_->numbers.size() == 4; }));
}

TEST_F(GamePipeTest, StartsADedicatedServer) {
  CommonInfo::Instance().SetWStringValue(FolderKey::kGameFolder, "C:\\games\\one");
  CommonInfo::Instance().SetStringValue(TextKey::kServiceHost, "127.0.0.9");
  OrvaDedicatedServerMgr::Instance().Initialize();
  OrvaBaseString parameters;
  EXPECT_EQ(OrvaDedicatedServerMgr::Instance().GetLaunchDedicatedServerParam(0, &parameters),
            kFailure);
  ASSERT_EQ(OrvaDedicatedServerMgr::Instance().GetLaunchDedicatedServerParam(2000123, &parameters),
            kSuccess);
  // The parameters aren't quoted, so the shell splits them into separate arguments.
  Program server(platform::Quoted(ORVA_SANDBOX "/dedicated_server.py") + " " +
                 std::string(parameters.text()));
  EXPECT_TRUE(PumpUntil([&] { return listener_->numbers.size() == 2; })) << parameters.text();
  // A raw string, so the backslashes are really doubled: the server prints the folder escaped,
  // while the value set above has single ones.
  EXPECT_TRUE(server.Heard(R"(C:\\games\\one\\orva_sdk_hvb_platform.dll)"));
  EXPECT_TRUE(server.Heard(R"("orva_ip": "127.0.0.9")"));
}

// Ends the process with the result as its exit code, so that the test can check the call from
// outside.
void EndBeforeTheServer() {
  OrvaDedicatedServerMgr::Instance().Initialize();
  OrvaBaseString parameters;
  std::exit(OrvaDedicatedServerMgr::Instance().GetLaunchDedicatedServerParam(777, &parameters));
}

TEST(DedicatedServer, LeavesNoMemoryBehindItsGame) {
  // The function runs in a child process, so the game has really ended when the file is looked
  // for.
  EXPECT_EXIT(EndBeforeTheServer(), testing::ExitedWithCode(kSuccess), "");
  const std::string memory = "/dev/shm/" + platform::Scope() + "." +
                             std::to_string(platform::CurrentUserId()) + "/Orva.SharedMemory.777";
  EXPECT_FALSE(platform::FileExists(memory));
}

}  // namespace
}  // namespace pelmo
