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

class PartnerProgramTest : public testing::Test {
 protected:
  PartnerProgramTest() {
    std::ofstream(path_) << kEcho;
    std::filesystem::permissions(path_, std::filesystem::perms::owner_all);
  }
  ~PartnerProgramTest() override { std::filesystem::remove(path_); }

  const std::string path_ = testing::TempDir() + "orva-echo-" + std::to_string(getpid());
};

TEST_F(PartnerProgramTest, TakesAnythingInItsOrderAndBringsItBackWhole) {
  std::vector<std::string> messages(2'000, "{}");
  for (size_t size :
       {128 * 1024 - 1, 128 * 1024, 128 * 1024 + 1, 2 * (128 * 1024 - 1), 5'000'000}) {
    messages.push_back("{" + std::string(size - 2, '+') + "}");
  }
  messages.push_back("{\"the\": \"end\"}");
  const auto program = PartnerProgram::Start(path_, {});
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

}  // namespace
}  // namespace pelmo::platform
