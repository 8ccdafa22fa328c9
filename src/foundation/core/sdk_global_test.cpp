#include "core/sdk_global.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/common.h"
#include "base/log.h"
#include "core/common_info.h"
#include "platform/process_testing.h"

namespace pelmo {
namespace {

using testing::HasSubstr;
using testing::Not;

using CoreFiles = platform::FolderTest;

OrvaSDKGlobal& Global() { return OrvaSDKGlobal::Instance(); }

TEST(CommonInfo, KeepsEachKindApartAndRefusesEmptyTexts) {
  CommonInfo& info = CommonInfo::Instance();
  info.SetLongValue(LongKey::kGame, 8);
  info.SetIntValue(IntKey::kServicePort, 80);  // the same number in another table
  EXPECT_EQ(info.GetLongValue(LongKey::kGame), 8u);

  EXPECT_EQ(info.GetStringValue(TextKey::kServiceHost), "");
  EXPECT_TRUE(info.SetStringValue(TextKey::kServiceHost, "host"));
  EXPECT_FALSE(info.SetStringValue(TextKey::kServiceHost, ""));
  EXPECT_EQ(info.GetStringValue(TextKey::kServiceHost), "host");

  Global().SetOrvaSDKType(kGameSide);
  EXPECT_EQ(info.GetIntValue(IntKey::kSdkType), 1u);
}

TEST_F(CoreFiles, OfTheLogHoldNoTickets) {
  logger& log = logger::Instance();
  log.Init({.name = "common", .folder = folder_, .synchronous = true, .encrypt = false});
  log.SetFileLevel(kTrace);
  CommonInfo::Instance().SetStringValue(TextKey::kWebTicket, "secret");
  CommonInfo::Instance().SetStringValue(TextKey::kBusinessTicket, "secret");
  CommonInfo::Instance().SetStringValue(TextKey::kPlayerName, "somebody");
  log.Stop();

  const std::string lines = Common::ReadFileToString(log.LogFilePath());
  EXPECT_THAT(lines, HasSubstr("SetStringValue, key = [18], value = [***]"));
  EXPECT_THAT(lines, HasSubstr("SetStringValue, key = [11], value = [somebody]"));
  EXPECT_THAT(lines, Not(HasSubstr("secret")));
}

}  // namespace
}  // namespace pelmo
