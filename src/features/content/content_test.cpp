/*
 * Checks which downloadable content counts as installed, how that is recorded on disk and how
 * content is removed. The tests put a JSON list and content folders below the fixture's folder,
 * let the helper read them with `Initialize`, and look at the outcome through its queries or the
 * file it saves. The helper is one instance that keeps its state between calls, so the tests that
 * use it begin with a reload. A removal reports its result as an event, which the fixture waits
 * for. The last test calls `DeleteFiles` directly, without the helper.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/common.h"
#include "content/uninstall.h"
#include "orva/callback_mgr.h"
#include "orva/dlc.h"
#include "platform/process_testing.h"
#include "platform/text.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

constexpr OrvaGameID kGame = 2000123;
constexpr OrvaID kPlayer = 700001, kOther = 700002;

/// Tests the role of the platform's program.
class ContentTest : public platform::FolderTest, public IOrvaEvent {
 protected:
  ContentTest() { std::filesystem::create_directories(Path("user/dlc")); }

  static OrvaDlcHelper& Helper() { return OrvaDlcHelper::Instance(); }

  // With `reload` false, a list that was read before stays in use, whatever the file says by now.
  // With true, the file is read anew, as after a restart of the program.
  bool Initialize(bool reload = true, const char* folder = "user/") {
    OrvaDlcInitInfo init{.reload = reload, .is_platform = 1, .game_id = kGame};
    // `copy` writes no terminator. The path ends because the initialiser leaves zeros in the
    // members it doesn't name, so `init` must not be left uninitialised.
    platform::Utf8ToWide(Path(folder)).copy(init.folder_path, 511);
    return Helper().Initialize(&init);
  }
  // Takes only the JSON array and wraps it in the object that the helper expects. Tests of a
  // broken outer object write the file themselves.
  bool Read(const std::string& list) {
    platform::ReplaceFile(File(), R"({"dlc_install_list":)" + list + "}");
    return Initialize();
  }
  // Must match the default folder of `Initialize`: the helper looks for `dlc/InstallFile.conf`
  // below the folder it is given.
  std::string File() const { return Path("user/dlc/InstallFile.conf"); }
  std::string Written() const { return Common::ReadFileToString(File()); }

  // Searches by index until the helper has no more entries, and gives the entry as `player` sees
  // it. For an unknown id it returns a fresh info and doesn't fail the test.
  static OrvaHvbDlcInfo Info(OrvaDlcID dlc_id, OrvaID player = kPlayer) {
    OrvaHvbDlcInfo info;
    for (uint32_t i = 0; Helper().GetHvbDlcInfo(player, i, &info); ++i) {
      if (info.dlc_id == dlc_id) return info;
    }
    return {};
  }

  // Removes content on behalf of `kPlayer` and waits for the outcome. The old result is cleared
  // first, or the wait of a second removal would end at once. The callback is added before the
  // removal starts, so that the event can't be missed, and `PeekEvents` delivers it while waiting.
  OrvaResult Remove(OrvaDlcID dlc_id) {
    removed_.reset();
    CallbackMgr::Instance().AddCallback(kDlcUninstallFinished, this);
    EXPECT_TRUE(Helper().RemoveDlc(dlc_id, kPlayer));
    EXPECT_TRUE(PumpUntil([this] { return removed_.has_value(); },
                          [] { CallbackMgr::Instance().PeekEvents(); }));
    CallbackMgr::Instance().RemoveCallback(kDlcUninstallFinished, this);
    return removed_.value_or(DlcUninstallFinished()).result;
  }

  // The cast needs no check of the event's type, because the fixture registers for
  // `kDlcUninstallFinished` alone.
  void OnOrvaEvent(uint32_t, EventBase* event) override {
    removed_ = static_cast<const DlcUninstallFinished&>(*event);
  }
  // Empty from the start of a removal until its event arrives.
  std::optional<DlcUninstallFinished> removed_;
};

TEST_F(ContentTest, IsKeptInAFile) {
  const std::string entry =
      R"({"dlc_id":"5","download_versionnum":"9","finished_bytes":"3",)"
      R"("install_list":[{"install_time":"today","is_installed":true,"user_id":"700001"}],)"
      R"("install_path":")" +
      folder_ +
      R"(","need_download":true,"product_id":4294967295,)"
      R"("sub_path":"maps","total_bytes":"4","version":"1.0.0.1","version_num":"281474976710657"})";
  // The version of entry 6 is an object instead of a text. That costs only this entry: the reading
  // succeeds and entry 5 is kept.
  EXPECT_TRUE(Read(R"([{"dlc_id":"6","version":{}},)" + entry + "]"));
  EXPECT_EQ(Helper().GetHvbDlcCount(0), 1u) << "the other entry cannot be read";
  const OrvaHvbDlcInfo info = Info(5);
  EXPECT_TRUE(info.installed);
  // 4294967295 is 2^32 - 1, which is -1 as a signed number of 32 bits. It is saved in the unsigned
  // form again.
  EXPECT_EQ(info.product_id, -1);
  EXPECT_STREQ(info.install_time.text(), "today");
  EXPECT_TRUE(Info(5, 0).installed) << "by anybody";
  EXPECT_FALSE(Info(5, kOther).installed);

  EXPECT_FALSE(Helper().RemoveDlc(5, kOther)) << "has nothing, but is now to be saved";
  // Saving must succeed even when the existing file is read-only.
  std::filesystem::permissions(File(), std::filesystem::perms::owner_read);
  Helper().SaveAllDlcInstallFiles();
  std::string expected = entry;
  // The quotes belong to the patterns, so that "4" matches the total bytes and not the first digit
  // of 4294967295.
  for (const auto& [old, now] : {std::pair(R"("9")", R"("0")"),
                                 {R"("3")", R"("0")"},
                                 {R"("4")", R"("0")"},
                                 {"need_download\":true", "need_download\":false"}}) {
    Common::ReplaceFirst(&expected, old, now);  // what was under way
  }
  EXPECT_EQ(Written(), R"({"dlc_install_list":[)" + expected + "]}");
}

TEST_F(ContentTest, IsOnlyWhatItsFileAndFolderSay) {
  const std::string entry = R"([{"dlc_id":"5","version":"1.0.0.1","install_path":")" + folder_ +
                            R"(","install_list":[{"user_id":"700001","is_installed":1}]}])";
  const std::string gone = R"([{"dlc_id":"5","install_path":"\\nowhere",)"
                           R"("install_list":[{"user_id":"700001","is_installed":true}]}])";
  // A readable list replaces what was known, so content whose folder is gone is no longer
  // installed. An object without the list fails but keeps the known entries, and a null list keeps
  // them and succeeds. Text that is cut off or empty fails, and nothing counts as installed.
  const struct {
    std::string file;
    bool answer, installed;
  } cases[] = {{R"({"dlc_install_list":)" + gone + "}", true, false},
               {"{}", false, true},
               {R"({"dlc_install_list":null})", true, true},
               {R"({"dlc_install_list":[)", false, false},
               {"", false, false}};
  for (const auto& [file, answer, installed] : cases) {
    // Some cases lose the entry, so each one starts from a good list.
    ASSERT_TRUE(Read(entry));
    ASSERT_TRUE(Info(5).installed);
    platform::ReplaceFile(File(), file);
    EXPECT_TRUE(Initialize(false)) << "was read before";
    EXPECT_TRUE(Info(5).installed);
    EXPECT_EQ(Initialize(), answer) << file;
    EXPECT_EQ(Info(5).installed, installed) << file;
  }
  platform::DeleteFile(File());
  EXPECT_FALSE(Initialize());
}

TEST_F(ContentTest, IsNotInstalledWithoutItsFiles) {
  std::filesystem::create_directories(Path("empty"));
  const struct {
    std::string folder;
    // An empty path counts as installed, because there is no folder to look for. A folder that
    // exists but holds nothing counts as little as a missing one.
    bool installed;
  } cases[] = {{folder_, true}, {"", true}, {Path("empty"), false}, {Path("gone"), false}};
  for (int reading = 1; reading <= 2; ++reading) {
    for (size_t i = 0; i < std::size(cases); ++i) {
      // Each case has its own id, 20 to 23, and is read twice with the others in between, so the
      // answer must not depend on what was read before.
      const OrvaDlcID dlc_id = 20 + i;
      ASSERT_TRUE(Read(R"([{"dlc_id":")" + std::to_string(dlc_id) + R"(","install_path":")" +
                       cases[i].folder +
                       R"(","install_list":[{"user_id":"700001","is_installed":true}]}])"));
      EXPECT_EQ(Info(dlc_id).installed, cases[i].installed) << cases[i].folder << ", " << reading;
    }
  }
}

// Content whose folder can't be found is not installed, but removing it must not forget it: when
// the folder appears again, it counts as installed. Content that was really there stays removed.
TEST_F(ContentTest, IsBackWithItsDrive) {
  std::filesystem::create_directories(Path("content/maps"));
  const auto entry = [this](const char* dlc_id, const char* folder) {
    return fmt::format(R"({{"dlc_id":"{}","install_path":"{}",)"
                       R"("install_list":[{{"user_id":"700001","is_installed":true}}]}})",
                       dlc_id, Path(folder));
  };
  ASSERT_TRUE(Read("[" + entry("30", "drive/content") + "," + entry("31", "content") + "]"));
  EXPECT_EQ(Remove(31), kSuccess);
  EXPECT_EQ(Remove(30), kSuccess) << "there is nothing to remove";
  EXPECT_FALSE(Info(30).installed);
  std::filesystem::create_directories(Path("drive/content/maps"));
  // First the list in memory is asked, then the one in the file. The removals must have left both
  // in the same state.
  for (const bool restarted : {false, true}) {
    ASSERT_TRUE(Initialize(restarted));
    EXPECT_TRUE(Info(30).installed);
    EXPECT_FALSE(Info(31).installed);
  }
}

TEST_F(ContentTest, StaysWithAPlayerWhileAnotherOnePlays) {
  ASSERT_TRUE(Read(R"([{"dlc_id":"5","version":"1.0.0.1","install_path":")" + folder_ +
                   R"(","install_list":[{"user_id":"700001","is_installed":true}]}])"));
  EXPECT_FALSE(Initialize(true, "other/")) << "he has nothing yet";
  EXPECT_FALSE(Info(5, kOther).installed);
  EXPECT_TRUE(Initialize(false));
  EXPECT_TRUE(Info(5).installed);
}

// Entries from the store are merged into the list by id. Ids may be numbers or texts that begin
// with one, so "1002 and more" is 1002. Entries without a usable id, or with a price that isn't a
// number, are dropped, which leaves 7, 1001 and 1002.
TEST_F(ContentTest, TakesFromTheStoreWhatItSays) {
  ASSERT_TRUE(Read(R"([{"dlc_id":"7","version":"0.9.0.0","product_id":3}])"));
  Helper().SetDlcInfoJson(kGame, R"({"data":{"dlc_list":[
      {"id":"7","name":"A","original_price":5,"discount_price":4,"version":"1.0.0.1"},
      {"id":1001,"name":"B","version":"1.2.3.4","description":null,"original_price":3,
       "discount_price":null,"branch_id":null}, {"id":"1002 and more","version":"1.2.3"},
      {"id":"x","name":"C"}, {"name":"D"}, 5, {"id":"9","original_price":"much"}]}})");
  // Answers with a missing or wrong type at any level change nothing.
  for (const char* nothing : {"", "[]", R"({"data":[]})", R"({"data":{"dlc_list":{}}})"}) {
    Helper().SetDlcInfoJson(kGame, nothing);
  }
  Helper().SetDlcInfoJson(kGame, nullptr);
  // An empty name and a price of 0 don't overwrite known values: "A" and 5 remain.
  Helper().SetDlcInfoJson(
      kGame, R"({"data":{"dlc_list":[{"id":"7","name":"","original_price":0,"branch_id":-1}]}})");
  EXPECT_EQ(Helper().GetHvbDlcCount(0), 3u);
  const OrvaHvbDlcInfo known = Info(7);
  EXPECT_STREQ(known.name.text(), "A");
  EXPECT_STREQ(known.version.text(), "0.9.0.0") << "is installed";
  EXPECT_EQ(known.original_price, 5);
  EXPECT_EQ(known.product_id, 3);
  EXPECT_EQ(Info(1001).version_number, 281483566841860u);
  EXPECT_EQ(Info(1001).original_price, 3);
  EXPECT_EQ(Info(1001).product_id, -1);
  EXPECT_EQ(Info(1002).version_number, 0u);
}

// Whatever the removal reports, the content must afterwards count as not installed for both
// players, in memory and in the file. Otherwise a failed removal would block a new installation.
TEST_F(ContentTest, CanBeInstalledAnewWhenItsProgramCannotRemoveIt) {
  std::filesystem::create_directories(Path("content/tools"));
  for (const char* name : {"content/tools/remove", "foreign", "content/plain"}) {
    // The script leaves a file named after the path it was started by, which shows whether it ran,
    // and then exits with 1.
    platform::ReplaceFile(Path(name), "#!/bin/sh\necho > \"$0.ran\"\nexit 1\n");
    std::filesystem::permissions(Path(name), std::filesystem::perms::owner_all);
  }
  std::filesystem::permissions(Path("content/plain"), std::filesystem::perms::owner_read);
  std::filesystem::create_symlink(Path("foreign"), Path("content/link"));
  std::filesystem::create_symlink("/", Path("root"));
  const std::string content = Path("content");
  const struct {
    std::string folder, uninstall_program;
    // An exit code of 1 is still a success, but a program that is missing, not executable or
    // outside the content's folder is a failure. So is a folder that is relative or the root of a
    // drive, even behind a link. The first case must leave `tools/remove` in place, since the
    // second one runs it.
    OrvaResult result;
  } cases[] = {{content, "", kSuccess},
               {content, "tools\\remove", kSuccess},
               {content, "missing", kFailure},
               {content, "plain", kFailure},
               {content, "..\\foreign", kFailure},
               {content, "link", kFailure},
               {"", "", kSuccess},  // a licence, say
               {".", "", kFailure},
               {"C:\\", "", kFailure},
               {Path("root"), "", kFailure}};
  for (const auto& [folder, uninstall_program, result] : cases) {
    platform::ReplaceFile(Path("content/install-config.ini"),
                          "[uninstallconfig]\nUninstall_Post_Event=\"" + uninstall_program + "\"");
    std::string path = folder;
    // A backslash must be doubled in JSON, or `C:\` would escape the closing quote and spoil the
    // list.
    Common::ReplaceAll(&path, "\\", "\\\\");
    ASSERT_TRUE(Read(R"([{"dlc_id":"5","install_path":")" + path +
                     R"(","install_list":[)"
                     R"({"user_id":"700001","is_installed":true},)"
                     R"({"user_id":"700002","is_installed":true}]}])"));
    EXPECT_EQ(Remove(5), result) << folder << ", " << uninstall_program;
    for (const bool restarted : {false, true}) {
      ASSERT_TRUE(Initialize(restarted));
      for (const OrvaID player : {kPlayer, kOther}) EXPECT_FALSE(Info(5, player).installed);
    }
  }
  EXPECT_TRUE(platform::FileExists(Path("content/tools/remove.ran")));
  EXPECT_FALSE(platform::FileExists(Path("foreign.ran")));
}

// The helper is given only the first player's folder and must find the other player's list beside
// it. Content 5 lies in the same folder for both, so its removal counts for both. Content 6 has
// the same id in both lists but different folders, so the second player keeps it.
TEST_F(ContentTest, IsRemovedForAllPlayersOfTheMachine) {
  std::filesystem::create_directories(Path("shared/maps"));
  std::filesystem::create_directories(Path("own/maps"));
  const auto entry = [](int dlc_id, const std::string& folder, OrvaID player) {
    return R"({"dlc_id":")" + std::to_string(dlc_id) + R"(","install_path":")" + folder +
           R"(","install_list":[{"user_id":")" + std::to_string(player) +
           R"(","is_installed":true}]})";
  };
  // The players' folders lie side by side, alone or with one for each game.
  for (const char* shape : {"700001/ 700002/", "700001/game/ 700002/game/"}) {
    // Splits the shape at its space: "700001/ 700002/" gives "700001/" and "700002/".
    const std::string all = shape, first = all.substr(0, all.find(' ')),
                      second = all.substr(all.find(' ') + 1);
    for (const auto& [folder, player] : {std::pair(first, kPlayer), {second, kOther}}) {
      std::filesystem::create_directories(Path(folder + "dlc"));
      platform::ReplaceFile(Path(folder + "dlc/InstallFile.conf"),
                            R"({"dlc_install_list":[)" + entry(5, Path("shared"), player) + "," +
                                entry(6, Path(player == kPlayer ? "shared" : "own"), player) +
                                "]}");
    }
    ASSERT_TRUE(Initialize(true, first.c_str()));
    EXPECT_EQ(Remove(5), kSuccess);
    EXPECT_EQ(Remove(6), kSuccess);
    ASSERT_TRUE(Initialize(true, second.c_str()));
    EXPECT_FALSE(Info(5, kOther).installed) << shape;
    EXPECT_TRUE(Info(6, kOther).installed) << "lies in a folder of its own";
  }
}

// `DeleteFiles` empties a folder but keeps the folder itself. Links are removed as links, directly
// inside or further down, and the files behind them stay. A missing folder is a failure.
TEST_F(ContentTest, IsDeletedWithoutWhatItLeadsTo) {
  std::filesystem::create_directories(Path("content/a/b"));
  std::filesystem::create_directories(Path("other"));
  for (const char* name : {"content/x", "content/a/b/y", "other/z"}) {
    platform::ReplaceFile(Path(name), "bytes");
  }
  std::filesystem::create_symlink(Path("other"), Path("content/a/link"));
  std::filesystem::create_symlink(Path("other"), Path("content/link"));
  {
    // The open file shares reading but not deletion, so it has to remain. The block ends before
    // the next attempt, which needs the file closed.
    const auto in_use =
        platform::File::Open(Path("content/a/b/y"), platform::Access::kRead, platform::Share::kRead,
                             platform::Disposition::kOpenExisting);
    EXPECT_FALSE(DeleteFiles(Path("content"))) << "something is left";
  }
  EXPECT_TRUE(DeleteFiles(Path("content")));
  EXPECT_TRUE(std::filesystem::is_empty(Path("content")));
  EXPECT_TRUE(platform::FileExists(Path("other/z")));
  EXPECT_FALSE(DeleteFiles(Path("missing")));
}

}  // namespace
}  // namespace pelmo
