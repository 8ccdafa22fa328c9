#include "core/settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/process.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"

namespace pelmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

void ExpectWhatTheFileSays() {
  EXPECT_EQ(SettingText(Setting::kServiceHost), "example.org");
  EXPECT_EQ(SettingInt(Setting::kServicePort), 8080);
  EXPECT_EQ(SettingInt(Setting::kSystemCodePage), 65001);
  EXPECT_EQ(SettingInt(Setting::kLogLevel), 9);
  EXPECT_THAT(SettingList(Setting::kAddressesCap), ElementsAre("10.0.0.1", "10.0.0.2"));
  EXPECT_EQ(SettingText(Setting::kStringEncoderKey), "");
  EXPECT_TRUE(platform::FileExists(SettingPath(Setting::kCaFile))) << "seen from the file's folder";
  EXPECT_THAT(SettingList(Setting::kAddressesYd), IsEmpty()) << "nobody is asked who is not named";
}

TEST(Settings, ComeFromTheFileBesideTheLibrary) {
  if (std::getenv("ORVA_TEST_COPY")) return ExpectWhatTheFileSays();  // the copy from below
  const platform::TestFolder folder;
  std::filesystem::copy_file(platform::SystemPath(platform::ExecutablePath()), folder / "copy");
  std::ofstream(folder / "orva.cfg") << "[service]\nhost = example.org\nport=8080\nca_file=copy\n"
                                        "[system]\ncode_page = unknown\n"
                                        "[log]\nlevel = +9 or so\n"
                                        "[addresses]\ncap=10.0.0.1,,10.0.0.2,\n"
                                        "[keys]\nstring_encoder=\n";
  const std::string command = "ORVA_TEST_COPY=1 " + platform::Quoted(folder / "copy") +
                              " --gtest_filter='Settings.ComeFromTheFileBesideTheLibrary'";
  EXPECT_EQ(std::system(command.c_str()), 0);
}

}  // namespace
}  // namespace pelmo
