/*
 * Tests both ends of a pipe within one process by the signals that they give. `End` appends each
 * signal to one string, and `Told` pumps events until the string is long enough and then compares
 * all of it, so order counts too. The numbers are system errors: 109 is a broken pipe, 234 a
 * message longer than the buffer, 1460 a timeout. The pipes share the name `test`, so one server
 * must have freed it before the next can start.
 */
#include "link/base_named_pipe.h"

#include <gtest/gtest.h>

#include <thread>

#include "link/link_testing.h"
#include "platform/process_testing.h"

namespace pelmo {
namespace {

using namespace std::chrono_literals;

// Reversing twice restores the text, so the same function serves both directions and can ignore
// the flag.
std::string Mirror(ByteView package, bool) {
  return {std::string_view(package.text()).rbegin(), std::string_view(package.text()).rend()};
}

/// An end of a pipe, and a record of the signals that it gave.
struct End {
  End(bool is_server, bool length_prefixed, BaseNamedPipe::PackageTransform transform = nullptr)
      : pipe(BaseNamedPipe::Create("test", is_server, transform, length_prefixed)) {
    pipe->ConnectedSignal().Connect([this](auto&, uint32_t result) { Tell("up", result); });
    pipe->BrokenSignal().Connect([this](auto&, uint32_t error) { Tell("down", error); });
    pipe->DataSignal().Connect([this](auto&, const std::string& package) {
      // Packages of 10 or more characters are told by their size, so 131'072 bytes show as
      // `131072`.
      told += (package.size() < 10 ? package : std::to_string(package.size())) + " ";
    });
  }
  void Tell(const char* event, uint32_t number) { told += event + std::to_string(number) + " "; }
  bool Told(const std::string& events) {
    // Waits for the length and not for the text, so that a wrong event fails at once instead of
    // using up the time.
    return PumpUntil([&] { return told.size() >= events.size(); }) && told == events;
  }

  std::string told;
  std::shared_ptr<BaseNamedPipe> pipe;
};

TEST(BaseNamedPipe, CarriesPackagesInOrder) {
  for (const bool length_prefixed : {true, false}) {
    End server(true, length_prefixed);
    ASSERT_TRUE(server.pipe->Start());
    EXPECT_FALSE(server.pipe->Start());
    // There is no peer yet, so the packages are kept, and `first` overtakes the two before it.
    EXPECT_TRUE(server.pipe->SendData("second"));
    EXPECT_TRUE(server.pipe->SendData("third"));
    EXPECT_TRUE(server.pipe->SendData("first", true));
    EXPECT_TRUE(server.pipe->SendData(std::string(131'072, 'x')));
    EXPECT_FALSE(server.pipe->SendData(std::string(131'073, 'x')));
    EXPECT_FALSE(server.pipe->SendData(""));

    End client(false, length_prefixed);
    EXPECT_TRUE(client.pipe->Start(10s, true));
    EXPECT_TRUE(client.Told("up0 first second third 131072 ")) << client.told;
    client.pipe->SendData("answer");
    EXPECT_TRUE(server.Told("up0 answer ")) << server.told;
  }
}

TEST(BaseNamedPipe, WaitsForTheNextClient) {
  // Only the server has a transform, so the client's `cba` arrives as `abc`.
  End server(true, true, Mirror);
  ASSERT_TRUE(server.pipe->Start(500ms));
  for (const std::string events : {"up0 abc down109 ", "up0 abc down109 up0 abc down109 "}) {
    End client(false, true);
    ASSERT_TRUE(client.pipe->Start(10s, true));
    client.pipe->SendData("cba");
    // The last 8 characters are `down109 `, which may come only after the client has stopped.
    EXPECT_TRUE(server.Told(events.substr(0, events.size() - 8))) << server.told;
    client.pipe->Stop();
    EXPECT_TRUE(server.Told(events)) << server.told;
  }
  // No third client comes, so the server's 500 ms run out.
  EXPECT_TRUE(server.Told("up0 abc down109 up0 abc down109 up1460 ")) << server.told;
}

TEST(BaseNamedPipe, TakesTheNameOfAnEarlierOneWhileTheHostStartsAProgram) {
  End earlier(true, true);
  ASSERT_TRUE(earlier.pipe->Start());
  platform::ChildProcess program([](const auto&) {
    // Shorter than the 98 ms or more for which a server tries again to get its name.
    std::this_thread::sleep_for(20ms);
    return 0;
  });
  earlier.pipe->Stop();
  EXPECT_TRUE(End(true, true).pipe->Start());
}

TEST(BaseNamedPipe, EndsWithPeersThatBreakTheRules) {
  // The first and the last case are one byte longer than the read buffer, which gives 234. Three
  // bytes fit but are no complete length, which gives 1364.
  const struct {
    bool length_prefixed;
    size_t size;  // of the peer's message
    const char* told;
  } cases[] = {{false, 131'073, "up0 down234 "},
               {true, 4, "up0 down1364 "},  // announces 0x1010101 bytes
               {true, 3, "up0 down1364 "},
               {true, 5, "up0 down234 "}};
  for (const auto& [length_prefixed, size, told] : cases) {
    End server(true, length_prefixed);
    ASSERT_TRUE(server.pipe->Start());
    // A bare pipe is used because `SendData` would refuse or correctly prefix these messages.
    auto peer = platform::MessagePipe::Connect("\\\\.\\pipe\\orva_base_pipetest",
                                               platform::PipeDirection::kDuplex, 1'000'000);
    ASSERT_NE(peer, nullptr);
    EXPECT_EQ(peer->Write(ByteView(std::string(size, '\1')), {}), 0u);
    EXPECT_TRUE(server.Told(told)) << server.told;
  }
}

TEST(BaseNamedPipe, StopsAtOnce) {
  End nameless(true, true);
  nameless.pipe = BaseNamedPipe::Create("", true, nullptr, true);
  EXPECT_FALSE(nameless.pipe->Start());

  End server(true, true);
  ASSERT_TRUE(server.pipe->Start());
  server.pipe->Stop();
  EXPECT_TRUE(server.Told("up1460 ")) << server.told;

  End lonely(false, true);
  // The stopped server has freed the name, so the client finds no pipe, and its 1 ms is over after
  // the first pause.
  EXPECT_FALSE(lonely.pipe->Start(1ms, true));
  EXPECT_TRUE(lonely.Told("up1460 ")) << lonely.told;
}

}  // namespace
}  // namespace pelmo
