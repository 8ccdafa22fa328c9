#include "platform/pipe.h"

#include <atomic>
#include <ctime>
#include <latch>
#include <string>
#include <thread>
#include <vector>

#include "platform/process.h"
#include "platform/process_testing.h"

namespace pelmo::platform {
namespace {

using namespace std::chrono_literals;

constexpr size_t kBuffer = 1'310'720;
const std::string kName = "\\\\.\\pipe\\orva_test_" + std::to_string(CurrentProcessId());

std::span<const std::byte> Bytes(const std::string& text) { return std::as_bytes(std::span(text)); }

/// The next message; the error's number when there is none.
std::string Read(MessagePipe& pipe, size_t size = 131'072) {
  std::string text(size, '\0');
  auto [error, length] = pipe.Read(std::as_writable_bytes(std::span(text)), {});
  return error == 0 ? text.substr(0, length) : std::to_string(error);
}

std::unique_ptr<MessagePipe> Connect() {
  return MessagePipe::Connect(kName, PipeDirection::kDuplex, kBuffer);
}

class PipeTest : public testing::Test {
 protected:
  std::unique_ptr<MessagePipe> pipe_ = MessagePipe::Create(kName, PipeDirection::kDuplex, kBuffer);
};

TEST_F(PipeTest, CarriesWholeMessagesBetweenProcesses) {
  ChildProcess child([](const auto&) {
    auto pipe = Connect();
    if (!pipe) return 1;
    for (const std::string& text : {std::string("one"), std::string(131'072, '2')}) {
      if (pipe->Write(Bytes(text), {}) != 0) return 2;
    }
    if (Read(*pipe) != "answer") return 3;
    if (pipe->Write(Bytes("last words"), {}) != 0) return 4;
    return 0;  // with a message unread
  });
  ASSERT_EQ(pipe_->WaitForClient({}), kNoError);
  EXPECT_EQ(Read(*pipe_), "one");
  EXPECT_EQ(Read(*pipe_), std::string(131'072, '2'));
  EXPECT_EQ(pipe_->Write({}, {}), kInvalidParameter);
  EXPECT_EQ(pipe_->Write(Bytes("answer"), {}), kNoError);
  pipe_->Write(Bytes("unread"), {});  // unless it has gone already
  EXPECT_EQ(child.Wait(), 0);
  EXPECT_EQ(Read(*pipe_), "last words");
  EXPECT_EQ(Read(*pipe_), std::to_string(kBrokenPipe));
  EXPECT_EQ(pipe_->Write(Bytes("more"), {}), kBrokenPipe);
}

TEST_F(PipeTest, CutsWhatIsLongerThanTheBuffer) {
  auto client = Connect();
  ASSERT_EQ(pipe_->WaitForClient({}), kNoError);
  client->Write(Bytes("12345"), {});
  client->Write(Bytes("next"), {});
  EXPECT_EQ(Read(*pipe_, 4), std::to_string(kMoreData));
  EXPECT_EQ(Read(*pipe_, 4), "next");
}

TEST_F(PipeTest, TakesOneClientAtATime) {
  EXPECT_EQ(MessagePipe::Create(kName, PipeDirection::kDuplex, kBuffer), nullptr);
  for (int round = 0; round < 50; ++round) {
    std::atomic<int> connected = 0;
    std::latch done(1);
    {
      std::vector<std::jthread> clients;
      for (int i = 0; i < 4; ++i) {
        clients.emplace_back([&] {
          while (!done.try_wait()) {
            if (auto client = Connect()) {
              ++connected;
              done.wait();
            }
          }
        });
      }
      ASSERT_EQ(pipe_->WaitForClient({}), kNoError);
      for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(Connect(), nullptr);
        EXPECT_EQ(LastError(), kFileNotFound);
      }
      done.count_down();
    }
    EXPECT_EQ(connected, 1);
    pipe_->Disconnect();
  }
}

TEST_F(PipeTest, WaitsEndWhenAskedTo) {
  auto client = Connect();
  std::stop_source stop;
  std::jthread stopper([&] {
    std::this_thread::sleep_for(20ms);
    stop.request_stop();
  });
  const std::string text(100'000, 'x');
  uint32_t error = 0;
  while (error == 0) error = client->Write(Bytes(text), stop.get_token());
  EXPECT_EQ(error, kOperationAborted) << "nobody reads";

  ASSERT_EQ(pipe_->WaitForClient({}), kNoError);
  std::byte buffer[1];
  EXPECT_EQ(pipe_->Read(buffer, stop.get_token()).error, kOperationAborted);
  pipe_->Disconnect();
  EXPECT_EQ(pipe_->WaitForClient(stop.get_token()), kOperationAborted);

  // Later waits rest.
  const std::clock_t before = std::clock();
  EXPECT_EQ(pipe_->WaitForClient({}, 100ms), kTimeout);
  EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 20);
}

TEST_F(PipeTest, WaitsForAnyOfSeveral) {
  auto other = MessagePipe::Create(kName + "b", PipeDirection::kInbound, kBuffer);
  MessagePipe* const pipes[] = {pipe_.get(), other.get()};
  auto client = MessagePipe::Connect(kName + "b", PipeDirection::kOutbound, kBuffer);
  size_t taken = 0;
  ASSERT_EQ(MessagePipe::WaitForAnyClient(pipes, {}, &taken), kNoError);
  EXPECT_EQ(taken, 1u);
  client->Write(Bytes("hello"), {});
  EXPECT_EQ(Read(*other), "hello");
  EXPECT_EQ(other->Write(Bytes("no"), {}), kAccessDenied);
  EXPECT_NE(Connect(), nullptr) << "the other one still listens";
}

/// Runs Python as somebody else. `address` makes one of this process's user.
int RunAsOtherUser(const std::string& program) {
  const std::string text =
      "import os, socket, sys\nos.setuid(65534)\ndef address(name): return f'\\0" + Scope() + "/" +
      std::to_string(CurrentUserId()) +
      "/pipe/{name}'\nlink = socket.socket(socket.AF_UNIX, "
      "socket.SOCK_SEQPACKET)\n" +
      program;
  return std::system(("/usr/bin/python3 -c \"" + text + "\"").c_str());
}

TEST_F(PipeTest, RefusesOtherUsers) {
  if (CurrentUserId() != 0) GTEST_SKIP() << "only root can become somebody else";
  const std::string name = kName.substr(9);
  std::jthread server([&] { EXPECT_EQ(pipe_->WaitForClient({}), kNoError); });
  EXPECT_EQ(RunAsOtherUser("link.connect(address('" + name + "'))\nassert not link.recv(9)"), 0);
  std::unique_ptr<MessagePipe> client;
  while (!client) client = Connect();
  server.join();
  EXPECT_EQ(client->Write(Bytes("ours"), {}), kNoError);
  EXPECT_EQ(Read(*pipe_), "ours");

  std::jthread foreign(
      [&] { RunAsOtherUser("link.bind(address('" + name + "c'))\nlink.listen()\nlink.accept()"); });
  do {
    client = MessagePipe::Connect(kName + "c", PipeDirection::kDuplex, kBuffer);
  } while (LastError() == kFileNotFound);
  EXPECT_EQ(client, nullptr);
  EXPECT_EQ(LastError(), kAccessDenied);
}

}  // namespace
}  // namespace pelmo::platform
