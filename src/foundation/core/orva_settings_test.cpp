#include "core/orva_settings.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "core/common_info.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"

namespace pelmo {
namespace {

constexpr OrvaID kPlayer = 12;
constexpr OrvaGameID kGame = 34;
constexpr int kForeignChanges = 100;

// This test comes first, since every other one sets the user's folder.
TEST(OrvaSettingsWithoutAFolder, HaveNoFile) {
  OrvaSettings settings(kPlayer, kGame, "name.json");
  Json::Value value;
  EXPECT_EQ(settings.Get("a", &value), OrvaSettings::kNoFile);
  EXPECT_EQ(settings.Set("a", 1), OrvaSettings::kNoPath);
}

class OrvaSettingsTest : public platform::FolderTest {
 protected:
  OrvaSettingsTest() {
    // The second process gets the first one's folder.
    const char* given = std::getenv("ORVA_TEST_FOLDER");
    CommonInfo::Instance().SetWStringValue(FolderKey::kUserDataFolder,
                                           platform::PortablePath(given ? given : folder_));
  }

  std::filesystem::path FilePath() const { return Path("app_settings/34/12/name.json"); }
};

TEST_F(OrvaSettingsTest, ReadsAndWritesByKey) {
  OrvaSettings settings(kPlayer, kGame, "name.json");
  Json::Value value;
  EXPECT_EQ(settings.Get("a", &value), OrvaSettings::kNoFile);
  EXPECT_EQ(settings.Set("a/b", 1), OrvaSettings::kDone);
  EXPECT_TRUE(std::filesystem::exists(FilePath()));

  EXPECT_EQ(settings.Get("a/b", &value), OrvaSettings::kDone);
  EXPECT_EQ(value, 1);
  EXPECT_EQ(settings.Get("a", &value), OrvaSettings::kDone);
  EXPECT_EQ(value["b"], 1);
  EXPECT_EQ(settings.Get("", &value), OrvaSettings::kDone);
  EXPECT_EQ(value["a"]["b"], 1) << "the whole document";
  for (const char* missing : {"x", "a/x", "a/b/c", "a/"}) {
    EXPECT_EQ(settings.Get(missing, &value), OrvaSettings::kKeyNotFound) << missing;
  }
  EXPECT_EQ(settings.Set("a/b/c", 2), OrvaSettings::kNotPrepared);

  EXPECT_EQ(settings.Remove(), OrvaSettings::kDone);
  EXPECT_EQ(settings.Remove(), OrvaSettings::kDone);
  EXPECT_EQ(settings.Get("a/b", &value), OrvaSettings::kNoFile);
  EXPECT_EQ(settings.Set("d", 3), OrvaSettings::kDone);
  EXPECT_EQ(settings.Get("a/b", &value), OrvaSettings::kDone);
}

TEST_F(OrvaSettingsTest, LieInAFolderForEachGameAndPlayer) {
  const std::string folder = CommonInfo::Instance().GetWStringValue(FolderKey::kUserDataFolder);
  EXPECT_EQ(OrvaSettings::BuildFilePath(12, 34, "n"), folder + "\\app_settings\\34\\12\\n");
  EXPECT_EQ(OrvaSettings::BuildFilePath(0, 34, "n"), folder + "\\app_settings\\34_only\\n");
}

TEST_F(OrvaSettingsTest, LeavesAloneWhatItCannotRead) {
  OrvaSettings settings(kPlayer, kGame, "name.json");
  std::filesystem::create_directories(FilePath());
  Json::Value value;
  EXPECT_EQ(settings.Get("a", &value), OrvaSettings::kLoadFailed);
  EXPECT_EQ(settings.Set("a", 1), OrvaSettings::kNotPrepared);
  EXPECT_EQ(settings.Remove(), OrvaSettings::kDeleteFailed);
}

TEST_F(OrvaSettingsTest, TakesDamagedFilesForEmptyOnes) {
  OrvaSettings settings(kPlayer, kGame, "name.json");
  settings.Set("a", 1);
  for (const char* damaged : {"", "{\"a\":", "[1,2]", "7"}) {
    std::ofstream(FilePath()) << damaged;
    Json::Value value;
    EXPECT_EQ(settings.Get("a", &value), OrvaSettings::kKeyNotFound) << damaged;
  }
}

void ChangeFromOutside() {
  OrvaSettings settings(kPlayer, kGame, "name.json");
  for (int i = 1; i <= kForeignChanges; ++i) {
    ASSERT_EQ(settings.Set("theirs/" + std::to_string(i), i), OrvaSettings::kDone);
  }
}

TEST_F(OrvaSettingsTest, SharesTheFileWithAnotherProcess) {
  if (std::getenv("ORVA_TEST_FOLDER")) return ChangeFromOutside();  // this is the other process
  OrvaSettings settings(kPlayer, kGame, "name.json");
  ASSERT_EQ(settings.Set("ours", 1), OrvaSettings::kDone);

  const std::string command = "ORVA_TEST_FOLDER=" + platform::Quoted(folder_) + " " +
                              platform::Quoted(platform::SystemPath(platform::ExecutablePath())) +
                              " --gtest_filter='*.SharesTheFileWithAnotherProcess' >/dev/null";
  std::atomic<int> status = -1;
  std::jthread other([&] { status = std::system(command.c_str()); });
  Json::Value value;
  int reads = 0;
  for (; status == -1; ++reads) {  // never half a document
    ASSERT_EQ(settings.Get("ours", &value), OrvaSettings::kDone);
  }
  ASSERT_EQ(status, 0);
  EXPECT_GT(reads, 0);

  // The other process's last change is there, and our next change keeps it.
  ASSERT_EQ(settings.Set("ours", 2), OrvaSettings::kDone);
  ASSERT_EQ(settings.Get("theirs", &value), OrvaSettings::kDone);
  EXPECT_EQ(value.size(), static_cast<unsigned>(kForeignChanges));
}

}  // namespace
}  // namespace pelmo
