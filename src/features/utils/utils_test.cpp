#include "utils/utils.h"

#include <gtest/gtest.h>

#include "core/platform_info.h"
#include "core/sdk_global.h"
#include "http/http_testing.h"
#include "orva/callback_mgr.h"
#include "platform/clock.h"
#include "platform/process_testing.h"
#include "service/sandbox_testing.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

OrvaUtilsImpl& Utils() { return OrvaUtilsImpl::Instance(); }

class ImageDataTest : public platform::FolderTest, public IOrvaEvent {
 protected:
  ImageDataTest() { CallbackMgr::Instance().AddCallback(kOrvaGetImageDataResult, this); }
  ~ImageDataTest() override {
    CallbackMgr::Instance().RemoveCallback(kOrvaGetImageDataResult, this);
  }

  void OnOrvaEvent(uint32_t, EventBase* event) override {
    answer_ = static_cast<OrvaGetImageDataResult&>(*event);
    has_answer_ = true;
  }

  std::string File(const std::string& name, const std::string& content) {
    platform::ReplaceFile(Path(name), content);
    return Path(name);
  }

  OrvaResult Load(const std::string& path, uint32_t width, uint32_t height) {
    has_answer_ = false;
    const std::string tag = path + '\0' + "any bytes";
    EXPECT_EQ(Utils().AsyncGetImageData(path, width, height, tag), kSuccess);
    EXPECT_TRUE(PumpUntil([&] {
      CallbackMgr::Instance().PeekEvents();
      return has_answer_;
    }));
    EXPECT_EQ(answer_.user_data, tag);
    return answer_.result;
  }

  OrvaGetImageDataResult answer_;
  bool has_answer_ = false;
};

TEST_F(ImageDataTest, ComesFromAFileInTheSizeAskedFor) {
  const std::string picture = File("a.ppm", "P6 2 1 255\nabcdef");
  const struct {
    uint32_t width, height, new_width, new_height;
  } cases[] = {{0, 0, 2, 1}, {2, 1, 2, 1}, {4, 0, 4, 1}, {1, 3, 1, 3}};
  for (const auto& test : cases) {
    EXPECT_EQ(Load(picture, test.width, test.height), kSuccess);
    EXPECT_EQ(answer_.width, test.new_width);
    EXPECT_EQ(answer_.height, test.new_height);
    EXPECT_EQ(answer_.pixels.count(), test.new_width * test.new_height * 4);
  }
  EXPECT_EQ(Load(picture, 50'000, 50'000), kErrorUtilsImageResizeParameterInvalid);
  EXPECT_EQ(answer_.pixels.count(), 0u);
  EXPECT_EQ(Load(File("b.png", ""), 0, 0), kErrorUtilsImageOpenLocalFail);
  EXPECT_EQ(Load(File("c.png", "no picture"), 0, 0), kErrorUtilsImageParseFail);
}

TEST_F(ImageDataTest, ComesFromAFileWhileTheWebHangs) {
  HttpTestServer server;
  for (int i = 0; i < 120; ++i) {
    EXPECT_EQ(Utils().AsyncGetImageData(server.Url("/hang"), 0, 0, "hanging"), kSuccess);
  }
  EXPECT_EQ(Load(File("a.ppm", "P6 2 1 255\nabcdef"), 0, 0), kSuccess);
}

TEST_F(ImageDataTest, IsRefusedAtOnceWhereThereCanBeNone) {
  EXPECT_EQ(Utils().AsyncGetImageData("", 0, 0, ""), kErrorUtilsImagePathNull);
  EXPECT_EQ(Utils().AsyncGetImageData("ftp://host/a.png", 0, 0, ""), kErrorUtilsImagePathInvalid);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  EXPECT_EQ(Utils().AsyncGetImageData("http://host/a.png", 0, 0, ""), kErrorPlatformOffline);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
}

TEST(Utils, CountTheGamesTimeFromItsStart) {
  Utils().SetLaunchTick(platform::TickCount() - 5'000);
  EXPECT_NEAR(Utils().GetTimeCountSinceGameLaunch(), 5, 1);
}

TEST(Utils, LetWordsPassThatNobodyCanCheck) {
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  OrvaDirtyWordsResult checked;
  EXPECT_EQ(Utils().DirtyWordsFilter(std::string(16'383, 'a'), true, &checked), kSuccess);
  EXPECT_EQ(checked.dirty_type, 0u);
  EXPECT_EQ(checked.replace_string.length(), 16'383u);
  EXPECT_EQ(Utils().DirtyWordsFilter(std::string(16'384, 'a'), true, &checked), kErrorInvalidParam);
  EXPECT_EQ(Utils().DirtyWordsFilter("a", true, nullptr), kErrorInvalidParam);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
}

TEST(Utils, AskThePlatformsServersForWordsAndCountry) {
  const SandboxHost& host = SandboxHost::Instance();
  OrvaDirtyWordsResult checked;
  EXPECT_EQ(Utils().DirtyWordsFilter("oh heck", true, &checked), kSuccess);
  EXPECT_EQ(checked.dirty_type, 2u);
  EXPECT_EQ(checked.replace_string, "oh ****");

  OrvaBaseString country;
  host.AnswerNext("UserProfileServer.GetIPCountryInfo", R"({"result": 5})");
  EXPECT_EQ(Utils().GetCountryCodeOfCurrentLoggedInIP(&country), kErrorBadReply);
  host.AnswerNext("UserProfileServer.GetIPCountryInfo", R"({"result": 0, "country_code": "NO"})");
  for (int i = 0; i < 2; ++i) {  // the second answer is remembered
    EXPECT_EQ(Utils().GetCountryCodeOfCurrentLoggedInIP(&country), kSuccess);
    EXPECT_EQ(country, "NO");
  }
}

TEST(Utils, WarnOnlyWhereThePlatformHasItSo) {
  static std::string warning;
  const OrvaWarningCallback remember = [](uint32_t, const char* message) { warning = message; };
  EXPECT_EQ(Utils().SetWarningMessageCallback(nullptr), kErrorInvalidParam);
  EXPECT_EQ(Utils().SetWarningMessageCallback(remember), kSuccess);
  Utils().OutputWarningMessage(0, "unheard");
  EXPECT_EQ(warning, "");

  Utils().SetWarningOutputAvailable(true);
  EXPECT_EQ(Utils().GetPlatformLanguageCode(nullptr), kErrorInvalidParam);
  EXPECT_EQ(warning, "[GetPlatformLanguageCode], input param is invalid");
}

TEST(Utils, SpeakThePlatformsLanguage) {
  OrvaBaseString code;
  EXPECT_EQ(Utils().GetPlatformLanguageCode(&code), kSuccess);
  EXPECT_EQ(code, "zh_CN");
  OrvaPlatformInfo::Instance().SetPlatformLanguage("en_US");
  EXPECT_EQ(Utils().GetPlatformLanguageCode(&code), kSuccess);
  EXPECT_EQ(code, "en_US");
}

TEST(Utils, TakeCrashCallbacksWhereThereIsRoomForWhatTheySay) {
  const OrvaCrashCallback callback = [](OrvaCrashBuffer*, OrvaCrashBuffer*) {};
  EXPECT_EQ(Utils().RegisterCrashCallback(callback), kErrorCrashCallbackOff);
  Utils().SetCrashDetailBufferSize(1024);
  EXPECT_EQ(Utils().RegisterCrashCallback(callback),
            kErrorCrashDataTooLarge);  // nobody reports crashes
  EXPECT_EQ(Utils().ClearCrashCallback(), kSuccess);
}

TEST(CrashBuffer, TakesWhatFits) {
  std::byte area[8]{};
  CrashDataItem item{.data = area, .capacity = sizeof area};
  OrvaCrashBufferImpl buffer(&item);
  EXPECT_EQ(buffer.Append("abc", 3), 3u);
  EXPECT_EQ(buffer.WriteAt("12345678", 8, 5), 3u);
  EXPECT_EQ(buffer.GetLength(), 8u);
  EXPECT_EQ(buffer.Append("x", 1), 0u);
  EXPECT_EQ(buffer.WriteAt("-", 1, 1), 1u);
  EXPECT_EQ(buffer.WriteAt(nullptr, 1, 0), 0u);
  EXPECT_EQ(std::memcmp(area, "a-c\0\000123", 8), 0);
  EXPECT_EQ(OrvaCrashBufferImpl().Append("x", 1), 0u);
}

}  // namespace
}  // namespace pelmo
