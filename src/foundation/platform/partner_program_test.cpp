/*
 * Runs small Python scripts as the partner: one sends back what it gets, the other reads nothing.
 * The first test sends everything before it receives anything, so order and the joining of pieces
 * are checked with a queue behind them. The second fills the queue until the limit ends the
 * exchange.
 */
#include "platform/partner_program.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace pelmo::platform {
namespace {

/// Sends back what it gets, and does not begin at once.
constexpr const char* kEcho = R"(#!/usr/bin/python3
import socket, time
time.sleep(0.2)
pipe = socket.socket(fileno=0)
while packet := pipe.recv(1 << 20):
    pipe.send(packet)
)";

/// Takes nothing, and ends with its partner.
constexpr const char* kHangs = R"(#!/usr/bin/python3
import select
end = select.poll()
end.register(0, select.POLLHUP)
end.poll()
)";

class PartnerProgramTest : public testing::Test {
 protected:
  std::unique_ptr<PartnerProgram> Start(const char* script) {
    // The stream is a temporary, so the file is written and closed before the program starts.
    std::ofstream(path_) << script;
    std::filesystem::permissions(path_, std::filesystem::perms::owner_all);
    return PartnerProgram::Start(path_, {});
  }
  ~PartnerProgramTest() override { std::filesystem::remove(path_); }

  const std::string path_ = testing::TempDir() + "orva-echo-" + std::to_string(getpid());
};

TEST_F(PartnerProgramTest, TakesAnythingInItsOrderAndBringsItBackWhole) {
  std::vector<std::string> messages(2'000, "{}");
  // Around the longest packet of 131,072 bytes: the first two sizes go whole, the third as 131,071
  // and 2 bytes, the fourth as two full pieces.
  for (size_t size :
       {128 * 1024 - 1, 128 * 1024, 128 * 1024 + 1, 2 * (128 * 1024 - 1), 5'000'000}) {
    messages.push_back("{" + std::string(size - 2, '+') + "}");
  }
  messages.push_back("{\"the\": \"end\"}");
  const auto program = Start(kEcho);
  ASSERT_NE(program, nullptr);
  for (const std::string& message : messages) EXPECT_TRUE(program->Send(message));
  for (const std::string& expected : messages) {
    std::string message;
    PartnerProgram::State state;
    while ((state = program->Receive(&message)) == PartnerProgram::State::kNothingYet) {
      program->Wait();
    }
    ASSERT_EQ(state, PartnerProgram::State::kMessage);
    ASSERT_TRUE(message == expected) << message.size() << " bytes, not " << expected.size();
  }
}

TEST_F(PartnerProgramTest, EndsOneThatHangsBeforeItsMessagesFillTheMemory) {
  const auto program = Start(kHangs);
  ASSERT_NE(program, nullptr);
  // Each message has 1 MiB, and more than 256 MiB behind the first one is too much, so the program
  // is given up long before 1,000.
  int sent = 0;
  while (sent < 1'000 && program->Send(std::string(1 << 20, '+'))) ++sent;
  EXPECT_LT(sent, 1'000);
  std::string message;
  EXPECT_EQ(program->Receive(&message), PartnerProgram::State::kEnded);
}

}  // namespace
}  // namespace pelmo::platform
