#include "service/qos.h"

#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "codec/string_encoder.h"
#include "platform/process.h"
#include "service/sandbox_testing.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

/// The reports that have arrived, once there are that many.
Json::Value Arrived(Json::ArrayIndex count) {
  Json::Value reports;
  const bool all = PumpUntil([&] {
    reports = SandboxHost::Instance().AskJson("/sandbox/reports");
    return reports.size() >= count;
  });
  EXPECT_TRUE(all) << JsonValueToString(reports);
  return reports;
}

TEST(Qos, PostsWhatFitsIntoAReport) {
  Qos qos(SandboxHost::Instance().Url("/quality"));
  EXPECT_TRUE(qos.Report({.kind = 7}));
  qos.SetUserId(900001);
  QosRecord large{.kind = -8};
  for (int i = 0; i < 30; ++i) large.integers.push_back(i);
  for (int i = 0; i < 9; ++i) large.texts.push_back(std::string(126, 'x') + "é");
  large.texts[1] = "in another encoding: \xD6\xD0";
  EXPECT_TRUE(qos.Report(large));
  EXPECT_TRUE(qos.Stop());
  EXPECT_FALSE(qos.Report({.kind = 9}));
  EXPECT_FALSE(qos.Stop());

  const Json::Value reports = Arrived(2);
  ASSERT_EQ(reports.size(), 2u);
  EXPECT_EQ(reports[0]["kind"], 7);
  EXPECT_EQ(reports[0]["integers"].size(), 6u);
  EXPECT_EQ(reports[0]["integers"][4], 7);
  EXPECT_EQ(reports[0]["texts"].size(), 4u);
  EXPECT_EQ(reports[0]["texts"][3], "") << "the player is not known yet";

  EXPECT_EQ(reports[1]["integers"].size(), 30u);
  EXPECT_EQ(reports[1]["integers"][29], 23);
  EXPECT_EQ(reports[1]["texts"].size(), 10u);
  EXPECT_THAT(reports[1]["texts"][3].asString(), HasSubstr("#-1#0#900001#0#0#0"));
  EXPECT_EQ(reports[1]["texts"][4], std::string(126, 'x')) << "half a character is none";
  EXPECT_THAT(reports[1]["texts"][5].asString(), StartsWith("in another encoding: \uFFFD"));
}

TEST(Qos, ReportsAFailedPostOnce) {
  const SandboxHost& host = SandboxHost::Instance();
  host.SetFaults(R"([{"do": "status", "path": "/quality", "times": 2}])");
  Qos qos(host.Url("/quality"));
  qos.Report({.kind = 1});  // fails, and so does the report of it
  ASSERT_TRUE(PumpUntil([&] { return host.AskJson("/sandbox/requests").size() == 2; }));
  host.SetFaults(R"([{"do": "status", "path": "/quality", "times": 1}])");
  qos.Report({.kind = 2});
  const Json::Value reports = Arrived(1);
  EXPECT_TRUE(qos.Stop());
  EXPECT_EQ(Arrived(1).size(), 1u);
  EXPECT_EQ(reports[0]["kind"], 8246);
  EXPECT_EQ(reports[0]["integers"][6], 2);
  EXPECT_EQ(reports[0]["integers"][7], 500);
  EXPECT_EQ(reports[0]["texts"][4], "fault");
}

TEST(Qos, PutsIntoAFileWhatCannotLeaveBeforeTheStop) {
  const SandboxHost& host = SandboxHost::Instance();
  host.SetFaults(R"([{"do": "delay", "seconds": 60}])");
  Qos qos(host.Url("/quality"));
  qos.Report({.kind = 1});
  ASSERT_TRUE(PumpUntil([&] { return host.AskJson("/sandbox/requests").size() == 1; }));
  for (int kind = 2; kind <= 5000; ++kind) qos.Report({.kind = kind});

  std::string program;
  ASSERT_TRUE(Common::GetProcessDirectory(&program));
  const std::filesystem::path folder = platform::SystemPath(program + "\\CacheData\\QoS");
  const std::filesystem::path old = folder / "orva.qos.old.info";
  std::filesystem::create_directories(folder);
  std::ofstream(old).close();
  std::filesystem::last_write_time(
      old, std::filesystem::file_time_type::clock::now() - std::chrono::hours(500));
  EXPECT_FALSE(qos.Stop(std::chrono::milliseconds(10)));
  EXPECT_FALSE(std::filesystem::exists(old)) << "files of earlier runs go in the end";

  const std::string start = "orva.qos.service_test." + std::to_string(platform::CurrentProcessId());
  std::string text;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    if (!file.path().filename().string().starts_with(start)) continue;
    text = Common::ReadFileToString(file.path().string());
    std::filesystem::remove(file.path());
  }
  ASSERT_TRUE(DecryptString(&text));
  Json::Value saved;
  ASSERT_TRUE(ParseJsonString(text, &saved));
  EXPECT_EQ(saved.size(), 4097u) << "the one under way, and the newest";
  EXPECT_EQ(saved[0]["qos_id"], 1);
  EXPECT_EQ(saved[1]["qos_id"], 905);
  EXPECT_EQ(saved[4096]["qos_id"], 5000);
}

}  // namespace
}  // namespace pelmo
