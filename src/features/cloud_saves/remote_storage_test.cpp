// Saves of one player on two machines. Each machine is a folder.
#include <chrono>
#include <random>
#include <thread>

#include "cloud_saves/identity_files.h"
#include "cloud_saves/saves_testing.h"
#include "core/common_info.h"
#include "storage/storage_helper.h"
#include "work_content/installed_content.h"
#include "work_content/work_paths.h"

namespace pelmo {
namespace {

// Gives each test one player with two machines, home_ and away_, whose folders are separate while
// the servers and told_ are shared. The test names read on from the fixture's name, with the saves
// as their subject. A typical test writes a save, calls Start or Exit to learn what the check
// says, and then calls Upload or Download.
class CloudSaves : public testing::Test {
 protected:
  CloudSaves() {
    AdaCalls();
    // The type is global, and a test below sets it to kGameSide, so it is set anew for each test.
    OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
  }

  /// The name that the work with the saves has on the servers.
  std::string NameOfWork(Machine& machine) {
    // The versions have to be listed first: their sw_id values are what the query below asks for.
    EXPECT_TRUE(machine.saves().AsyncListRecentStorages());
    EXPECT_EQ(told_.NextCode(), 0u);
    ::orva::QueryItemsRequest request;
    for (const SpaceWorkVersionInfo& version : told_.versions_) request.add_sw_ids(version.sw_id);
    const auto response = AskUserSpace<::orva::QueryItemsResponse>("QueryItems", request);
    return response.items().empty() ? "none" : response.items(0).name();
  }

  /// Where the machine has the work with its saves.
  static WorkPaths PathsOf(const Machine& machine) {
    // The storage folder serves twice, as the root of the paths and as the place from which the
    // work's id is derived.
    const std::string root = machine.root() + "/cloud_storage";
    return GenerateLocalPath(root, AnalyzeSpaceworkIdFromPath(root), "");
  }

  /// The text of a save that was set aside, in any folder beside the game's own.
  static std::string FindAside(const std::string& own, const std::string& file) {
    // own must end in "/saves". Its parent is then searched, and the folder named "saves" itself
    // is passed over below. A folder beside it such as "saves_2" would be found.
    for (const auto& folder : std::filesystem::directory_iterator(own + "/..")) {
      const std::string text = Common::ReadFileToString((folder.path() / file).string());
      // An empty text counts as no file, so a test has to give the save some content to find it
      // here.
      if (folder.path().filename() != "saves" && !text.empty()) return text;
    }
    return "";
  }

  /// Uploads the first saves of one machine, and downloads them on the other one.
  static void Share(Machine& home, Machine& away) {
    // Needs a save on home and none on away. The checks come before the transfers, as they do for
    // a player, and their codes prove that the two machines began in that state.
    EXPECT_EQ(home.Start(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(home.Upload(), 0u);
    EXPECT_EQ(away.Start(), kSDKErrorSyncNeedDownload);
    EXPECT_EQ(away.Download(), 0u);
  }

  // Must stay above the machines: they are given its address, and members are destroyed in reverse
  // order, so it outlives them. Both machines report to it, so a test should take the code of one
  // run before it waits for that of another.
  Told told_;
  Machine home_{NewFolder("home"), &told_}, away_{NewFolder("away"), &told_};
};

// Follows one save through new, changed and removed, with each change made on one machine and
// fetched by the other.
TEST_F(CloudSaves, ReachThePlayersOtherMachine) {
  EXPECT_EQ(home_.Start(), 0u);  // the first upload
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(home_.Exit(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  // Right after the upload nothing differs any more, so the same check that asked for an upload
  // now gives 0.
  EXPECT_EQ(home_.Exit(), 0u);

  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_EQ(away_.Load("slot1.sav"), "level 1");
  away_.Save("slot1.sav", "level 2");
  // A save may lie in a subfolder, written with a backslash in its name. The same name must find
  // it on the other machine.
  away_.Save("folder\\slot2.sav", "level 9");
  EXPECT_EQ(away_.Exit(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(away_.Upload(), 0u);

  home_.Begin();
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(home_.Download(), 0u);
  EXPECT_EQ(home_.Load("slot1.sav"), "level 2");
  EXPECT_EQ(home_.Load("folder\\slot2.sav"), "level 9");
  // What a download has just put in place must not look like a change by the game, or this check
  // would ask for an upload.
  EXPECT_EQ(home_.Start(), 0u);

  home_.Remove("folder\\slot2.sav");
  EXPECT_EQ(home_.Exit(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  // A removal travels like a change: it makes a new upload at home and a download on away, which
  // then has to forget the file.
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_FALSE(away_.Knows("folder\\slot2.sav"));
  EXPECT_EQ(away_.Load("folder\\slot2.sav"), "")
      << "a removed save must not count against the quota";
}

// Here the game opens a save through the library before any check has run in this session. The
// helper therefore has to find the work's folder on its own.
TEST_F(CloudSaves, AreThereBeforeTheGameThatCarriesThemAsksTheCloud) {
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);

  CommonInfo::Instance().SetLongValue(LongKey::kGame, kExample);
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, kAda);
  StorageHvbHelperImpl& helper = StorageHvbHelperImpl::Instance();
  // FindWorkWithSaves is how the helper can get from the player and the game to the work. With the
  // id set to 0 two lines below, no work is known to it beforehand.
  helper.SetPartners({.find_work = FindWorkWithSaves});
  helper.ForgetPlayer();  // as when the game has just been started
  helper.SetStorageID(kExample, kAda, 0);
  CommonInfo::Instance().SetWStringValue(FolderKey::kCloudRootFolder, home_.root());
  IOrvaFile* const file = helper.OpenFile("slot1.sav", nullptr);
  ASSERT_TRUE(file != nullptr);
  // The file is still open during this check. A later test shows that an open save which has yet
  // to be moved makes a check fail with kSDKErrorSyncError, so 0 means that nothing was left to
  // move.
  EXPECT_EQ(home_.Start(), 0u) << "the open save lies in the work's folder already";
  file->Release();
}

// Rebuilds the state after a broken move from the storage folder to the work's folder, once for
// each number of files that had got across. Each start must finish the move, whether or not the
// servers can be reached.
TEST_F(CloudSaves, AreAllFoundAfterAMoveThatWasCutOff) {
  const std::vector<std::string> names = {"settings", "slot1.sav", "slot2.sav"};
  for (const std::string& name : names) home_.Save(name, "of " + name);
  home_.Folder().Change([](Descriptions& files) { files["settings"].NoUpload = "1"; });
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  // With three names, moved runs from 0 to 3. At 1, "settings" is in the work's folder and both
  // slots are still in the storage folder. At 3 all files have moved and just the old description
  // is left behind.
  for (size_t moved = 0; moved <= names.size(); ++moved) {
    SCOPED_TRACE(moved);
    StorageFolder storage(home_.root() + "/cloud_storage/"), work = home_.Folder();
    const auto records = work.Read();
    // The storage folder gets the full description each time, also for files that have already
    // moved. A record there without its file must therefore not make the save disappear.
    ASSERT_TRUE(storage.Change([&](Descriptions& files) { files = *records; }));
    for (size_t i = moved; i < names.size(); ++i) {
      // This relies on the round before: its start has brought all files back into the work's
      // folder, from where they are taken again.
      ASSERT_TRUE(
          Common::MoveFile(work.GetFileFullPath(names[i]), storage.GetFileFullPath(names[i])));
    }
    // Rounds 0 and 2 run offline, 1 and 3 online. Offline the check itself fails, yet the saves
    // must be complete afterwards.
    const bool is_offline = moved % 2 == 0;
    if (is_offline) OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
    home_.Begin();
    EXPECT_EQ(home_.Start(), is_offline ? uint32_t{kSDKErrorSyncError} : 0);
    OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
    for (const std::string& name : names) {
      EXPECT_TRUE(home_.Knows(name)) << name;
      EXPECT_EQ(home_.Load(name), "of " + name);
    }
  }
}

// A save with NoUpload set to "1" belongs to one machine. Uploads must leave it out, and downloads
// must keep both its file and its record, although they replace the description.
TEST_F(CloudSaves, ThatMustNotBeUploadedStayOnTheirMachine) {
  home_.Save("slot1.sav", "level 1");
  home_.Save("settings", "of this machine");
  home_.Folder().Change([](Descriptions& files) { files["settings"].NoUpload = "1"; });
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  away_.Save("keys", "of that machine");  // saved before the first check
  away_.Folder().Change([](Descriptions& files) { files["keys"].NoUpload = "1"; });
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  // Refuses the requests for the description, so this download fails early. The save of this
  // machine must survive that, and the next check must still ask for the download.
  SandboxHost::Instance().SetFaults(R"([{"do": "refuse", "path": "description_"}])");
  EXPECT_EQ(away_.Download(), kSDKErrorDownloadFailed);
  SandboxHost::Instance().SetFaults("[]");
  EXPECT_EQ(away_.Load("keys"), "of that machine");
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_TRUE(away_.Knows("slot1.sav"));
  EXPECT_FALSE(away_.Knows("settings"));
  EXPECT_TRUE(away_.Knows("keys"));
  EXPECT_EQ(away_.Load("keys"), "of that machine");

  away_.Save("slot1.sav", "level 2");
  // No new check is needed before this upload: away has just downloaded the newest version, so
  // nothing is overwritten unseen.
  EXPECT_EQ(away_.Upload(), 0u);
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedDownload);
  home_.Folder().Change([](Descriptions& files) {  // a stream file that still waits for its name
    // The record has no finished file behind it. The download must carry it over all the same,
    // because nothing in the cloud's description mentions it.
    files["replay"] = {.Filename = "replay", .IsStreamFile = true, .FileBlocks = {{.EndPos = 5}}};
  });
  EXPECT_EQ(home_.Download(), 0u);
  EXPECT_TRUE(home_.Knows("settings"));
  EXPECT_EQ(home_.Load("settings"), "of this machine");
  EXPECT_TRUE(home_.Knows("replay")) << "without its record the stream file never gets its name";

  home_.Save("slot1.sav", "level 3");
  EXPECT_EQ(home_.Upload(), 0u);
  // Stands for a write by the game after the last transfer. The check must leave the new time
  // stamp alone, and since the save is not for upload the answer stays 0.
  home_.Folder().Change([](Descriptions& files) { files["settings"].Timestamp = "2000"; });
  EXPECT_EQ(home_.Start(), 0u);
  EXPECT_EQ(home_.Folder().Find("settings")->Timestamp, "2000")
      << "the backup must not replace what the game has written";

  home_.Remove("settings");
  home_.Save("slot1.sav", "level 4");
  // With "lose" the servers carry out the request but the answer never arrives. Home thus counts
  // the upload as failed while the cloud already holds "level 4".
  SandboxHost::Instance().SetFaults(R"([{"do": "lose", "path": "EditSpaceWork"}])");
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed)
      << "the upload was stored, but its answer is lost";
  SandboxHost::Instance().SetFaults("[]");
  // Seen from home both sides have changed: its own saves since the last upload it knows of, and
  // the cloud by a version it never heard was stored.
  EXPECT_EQ(home_.Start(), kSDKErrorSyncConflict);
  EXPECT_EQ(home_.Download(), 0u);
  // The download keeps saves of this machine, but it must not bring back one that was removed
  // before it began.
  EXPECT_EQ(home_.Load("settings"), "") << "the game has removed this save";
}

// The two machines spell the same names differently. After the download one file and one record
// must remain for each name, not one for each spelling.
TEST_F(CloudSaves, CountAsOneWhenTheirNamesDifferOnlyInCase) {
  home_.Save("slot.sav", "home");
  home_.Save("settings", "for all");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);  // but the game begins before a download
  away_.Save("Slot.sav", "away");
  away_.Save("Settings", "of that machine");
  away_.Folder().Change([](Descriptions& files) { files["Settings"].NoUpload = "1"; });
  EXPECT_EQ(away_.Download(), 0u);
  // Four spellings come together here, "slot.sav", "Slot.sav", "settings" and "Settings", and two
  // records must be left.
  EXPECT_EQ(away_.Folder().Read()->size(), 2u);
  for (const char* name : {"slot.sav", "settings"}) {
    EXPECT_TRUE(away_.Knows(name)) << name;
    away_.Remove(name);
    // An empty answer after the removal proves that no second file in the other spelling was left
    // on the disk, where it could come back as a save.
    EXPECT_EQ(away_.Load(name), "") << name << " was removed";
  }
}

// The upload is refused until a check has reported the conflict. After that the same call goes
// through, as the player's decision.
TEST_F(CloudSaves, ConflictWhenBothMachinesHaveChangedThem) {
  home_.Save("slot1.sav", "home");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);

  home_.Save("slot1.sav", "home again");
  EXPECT_EQ(home_.Exit(), kSDKErrorSyncNeedUpload);
  away_.Save("slot1.sav", "away");
  EXPECT_EQ(away_.Exit(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(away_.Upload(), 0u);
  // The exit check above had answered that an upload was needed, but away has uploaded since. The
  // upload has to notice that by itself and must not rely on the earlier answer.
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed)
      << "the player has not seen the other machine's saves";
  EXPECT_EQ(home_.Start(), kSDKErrorSyncConflict);
  // Reporting a conflict must leave the local saves as they are, since the player may still decide
  // for them.
  EXPECT_EQ(home_.Load("slot1.sav"), "home again");
  EXPECT_EQ(home_.Upload(), 0u) << "the player has decided for these saves";
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_EQ(away_.Load("slot1.sav"), "home again");
}

TEST_F(CloudSaves, GoBackToAnOlderVersion) {
  home_.Save("slot1.sav", "first");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  home_.Save("slot1.sav", "second");
  EXPECT_EQ(home_.Upload(), 0u);
  ASSERT_TRUE(home_.saves().AsyncListRecentStorages());
  ASSERT_EQ(told_.NextCode(), 0u);
  ASSERT_EQ(told_.versions_.size(), 2u);
  // Index 0 is the older of the two versions, as the text loaded below confirms. The entry is
  // copied, so it does not depend on what later happens to the list in told_.
  const SpaceWorkVersionInfo first = told_.versions_[0];
  ASSERT_TRUE(home_.saves().AsyncRevertStorageToVersion(first));
  EXPECT_EQ(told_.NextCode(), 0u);
  EXPECT_EQ(home_.Load("slot1.sav"), "first");
  // Which other code comes back is left open. Just the download is ruled out, because the cloud's
  // newest version is still "second".
  EXPECT_NE(home_.Start(), kSDKErrorSyncNeedDownload)
      << "a download would undo the player's choice";
}

// Away has never checked or downloaded when it goes back to a version, so its own save has no
// known relation to the cloud.
TEST_F(CloudSaves, GoBackOnAMachineThatHasPlayedOffline) {
  for (const char* text : {"first", "second"}) {
    home_.Save("slot1.sav", text);
    home_.Start();
    EXPECT_EQ(home_.Upload(), 0u);
  }
  away_.Save("slot1.sav", "offline");
  ASSERT_TRUE(away_.saves().AsyncListRecentStorages());
  ASSERT_EQ(told_.NextCode(), 0u);
  // The player's choice replaces the save made offline: the last line expects "first", not
  // "offline".
  ASSERT_TRUE(away_.saves().AsyncRevertStorageToVersion(told_.versions_[0]));
  EXPECT_EQ(told_.NextCode(), 0u);
  away_.Begin();
  // The newest version in the cloud is "second" and away has not accepted it. The check has to ask
  // before "first" may go on top of it.
  EXPECT_EQ(away_.Start(), kSDKErrorSyncConflict);
  EXPECT_EQ(away_.Upload(), 0u);
  EXPECT_EQ(away_.Load("slot1.sav"), "first");
}

// Listing the versions tells the machine which one is newest, but that must not count as having
// compared the saves with it.
TEST_F(CloudSaves, AreStillComparedAfterTheirVersionsWereListed) {
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);

  home_.Save("slot1.sav", "level 2");
  home_.Begin();  // a restart between the two checks
  ASSERT_TRUE(home_.saves().AsyncListRecentStorages());
  ASSERT_EQ(told_.NextCode(), 0u);
  // The cloud still holds "level 1", which home itself uploaded, so the local change alone decides
  // and no conflict is reported.
  EXPECT_EQ(home_.Exit(), kSDKErrorSyncNeedUpload);

  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);
  away_.Save("slot1.sav", "away");
  EXPECT_EQ(away_.Upload(), 0u);
  home_.Begin();
  ASSERT_TRUE(home_.saves().AsyncListRecentStorages());
  ASSERT_EQ(told_.NextCode(), 0u);
  // Home holds "level 2" and the cloud now holds "away". If the listed version were taken for one
  // that home has seen, this would ask for an upload that buries the other machine's saves.
  EXPECT_EQ(home_.Exit(), kSDKErrorSyncConflict);
}

// Here the upload is started by the check itself, so cancelling it must end the check with an
// error instead of leaving it without an answer.
TEST_F(CloudSaves, CanBeCancelledDuringTheFirstUpload) {
  home_.Save("slot1.sav", "level 1");
  StorageFolder(home_.root() + "/cloud_storage/").Change([](Descriptions& files) {
    files["slot1.sav"].Modify = "0";  // only unchanged saves go up without a question
  });
  // The transfer would take a minute, so the run is still busy when the cancel arrives.
  SandboxHost::Instance().SetFaults(R"([{"do": "delay", "seconds": 60, "op": "upload"}])");
  home_.saves().BeginSynchronize(true, false);
  EXPECT_TRUE(PumpUntil([this] {
    // Cancelled again on each turn, since the test cannot know when the upload has begun. The
    // first code told ends the wait.
    home_.saves().CancelSync();
    CallbackMgr::Instance().PeekEvents();
    return !told_.codes_.empty();
  }));
  EXPECT_EQ(told_.NextCode(), kSDKErrorSyncError);
  SandboxHost::Instance().SetFaults("[]");
}

// Creates a save after the upload has begun and removes it before the upload has ended. The upload
// may have picked it up, so the removal has to be noticed afterwards.
TEST_F(CloudSaves, MadeAndRemovedDuringAnUploadDoNotReachOtherMachines) {
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  home_.Save("slot1.sav", "level 2");
  const SandboxHost& servers = SandboxHost::Instance();
  // Each delay holds one step of the upload for two seconds, which opens a window for the changes
  // below. With "times" at 1 each applies once, so the later transfers run normally and no reset
  // is needed.
  servers.SetFaults(R"([{"do": "delay", "seconds": 2, "times": 1, "path": "BatchGetTicket"},
                        {"do": "delay", "seconds": 2, "times": 1, "path": "EditSpaceWork"}])");
  // The first upload has already made requests of these kinds. The search starts behind the old
  // text, so that just the new ones are found.
  const size_t old_requests = servers.Ask("/sandbox/requests").size();
  const auto is_asked = [&](const char* method) {
    return PumpUntil([&] {
      return servers.Ask("/sandbox/requests").find(method, old_requests) != std::string::npos;
    });
  };
  home_.saves().SynSvrFromClient();
  EXPECT_TRUE(is_asked("BatchGetTicket"));
  home_.Save("temp.sav", "soon gone");
  EXPECT_TRUE(is_asked("EditSpaceWork"));
  home_.Remove("temp.sav");
  EXPECT_EQ(told_.NextCode(), 0u);
  // An upload that succeeded is not enough for a 0 here: the state it sent may still name
  // temp.sav, which is gone by now.
  EXPECT_EQ(home_.Exit(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_FALSE(away_.Knows("temp.sav"));
}

TEST_F(CloudSaves, CanBeCheckedAtOnceAfterACancelledUpload) {
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  const SandboxHost& servers = SandboxHost::Instance();
  servers.SetFaults(R"([{"do": "delay", "seconds": 60, "op": "upload"}])");
  home_.saves().SynSvrFromClient();
  // Waits until the content is being sent, so that the cancel hits an upload in full course and
  // not one that has yet to start.
  EXPECT_TRUE(PumpUntil(
      [&] { return servers.Ask("/sandbox/requests").find("content_") != std::string::npos; }));
  home_.saves().CancelSync();
  // Begins at once, without waiting for the cancelled upload to end. The new check must not be
  // lost or mixed up with the old run.
  home_.saves().BeginSynchronize(true, false);
  EXPECT_TRUE(PumpUntil([this] {
    home_.saves().CancelSync();  // may come at any time during the next run
    CallbackMgr::Instance().PeekEvents();
    return !told_.codes_.empty();
  }));
  // This is the first code told since the cancel. It shows that the abandoned upload reported
  // nothing of its own, and that the repeated cancels did not turn the check into an error.
  EXPECT_EQ(told_.NextCode(), kSDKErrorSyncNeedUpload);
  servers.SetFaults("[]");
}

TEST_F(CloudSaves, RemovedFromTheGamesOwnFolderStayRemoved) {
  // Index 0 belongs to home and 1 to away. The "saves" folders do not exist yet, and their parents
  // differ, so what is set aside by one machine is not found by FindAside for the other.
  const std::string own[] = {NewFolder("own") + "/saves", NewFolder("own_away") + "/saves"};
  Machine home(NewFolder("fixed"), &told_, own[0]), away(NewFolder("fixed_away"), &told_, own[1]);
  for (const char* slot : {"/slot1", "/slot2"}) {
    ASSERT_TRUE(Common::CreateParentFolder(own[0] + slot));
    ASSERT_TRUE(platform::ReplaceFile(own[0] + slot, "level 1"));
  }
  Share(home, away);

  // The file is deleted directly on the disk, as a game does that does not save through the
  // library. The upload has to find out by comparing the folder with what it knew.
  ASSERT_TRUE(platform::DeleteFile(own[0] + "/slot2"));
  EXPECT_EQ(home.Upload(), 0u);
  ASSERT_TRUE(platform::ReplaceFile(own[1] + "/slot3", "only here"));
  const std::string pictures = NewFolder("pictures");
  std::filesystem::create_directory(pictures);
  ASSERT_TRUE(platform::ReplaceFile(pictures + "/cat", "no save"));
  // The link leads out of the game's folder. When the download clears away saves that were given
  // up, it must not follow the link and remove the player's pictures.
  std::filesystem::create_directory_symlink(pictures, own[1] + "/screenshots");
  EXPECT_EQ(away.Start(), kSDKErrorSyncConflict);
  EXPECT_EQ(away.Download(), 0u);
  EXPECT_TRUE(Common::FileExists(pictures + "/cat"));
  // Removes the link itself and not the folder it leads to, so the folder is plain again for the
  // checks below.
  std::filesystem::remove(own[1] + "/screenshots");
  EXPECT_FALSE(Common::FileExists(own[1] + "/slot2"));
  EXPECT_FALSE(Common::FileExists(own[1] + "/slot3"))
      << "a save that was given up would go up again";
  // The save is given up but not destroyed: it must turn up in a folder beside the game's own.
  EXPECT_EQ(FindAside(own[1], "slot3"), "only here");
  EXPECT_EQ(away.Start(), 0u);
}

// Two machines have checked an empty folder before the first save exists. That must not count as
// two different histories, or the first real save would end in a conflict.
TEST_F(CloudSaves, InTheGamesOwnFolderAreNewAfterItWasOpenedOnTwoMachines) {
  const std::string own[] = {NewFolder("own") + "/saves", NewFolder("own_away") + "/saves"};
  Machine home(NewFolder("fixed"), &told_, own[0]), away(NewFolder("fixed_away"), &told_, own[1]);
  for (Machine* machine : {&home, &away}) {
    EXPECT_EQ(machine->Start(), 0u);
    EXPECT_EQ(machine->Exit(), 0u) << "there is nothing to upload";
  }
  EXPECT_EQ(away.Upload(), 0u);  // a launcher may do so all the same
  // Had the empty upload from away counted as a newer version, this check would ask for a
  // download.
  EXPECT_EQ(home.Start(), 0u);
  ASSERT_TRUE(platform::ReplaceFile(own[0] + "/slot1", "level 1"));
  EXPECT_EQ(home.Exit(), kSDKErrorSyncNeedUpload);
}

// The game's folder is a link to a folder that plays the disk. Moving the target away leaves the
// link in place but leading nowhere, as with a disk that was taken out.
TEST_F(CloudSaves, WaitForTheDiskOfTheGamesOwnFolder) {
  const std::string disk = NewFolder("disk"), own = NewFolder("own"),
                    away_own = NewFolder("own_away");
  std::filesystem::create_directory(disk);
  std::filesystem::create_directory_symlink(disk, own);
  Machine home(NewFolder("fixed"), &told_, own), away(NewFolder("fixed_away"), &told_, away_own);
  ASSERT_TRUE(platform::ReplaceFile(own + "/slot", "level 1"));
  Share(home, away);
  ASSERT_TRUE(platform::ReplaceFile(away_own + "/slot", "level 2"));
  EXPECT_EQ(away.Upload(), 0u);

  ASSERT_TRUE(platform::MoveFile(disk, disk + "_unplugged"));
  home.Begin();
  EXPECT_EQ(home.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(home.Download(), kSDKErrorDownloadFailed);
  // Without the disk the folder looks empty. An upload now would tell the cloud that all saves
  // were removed, so it has to fail, just like the download.
  EXPECT_EQ(home.Upload(), kSDKErrorUploadFailed);
  ASSERT_TRUE(platform::MoveFile(disk + "_unplugged", disk));
  home.Begin();
  // The failed attempts must not have been noted as done. The disk still holds "level 1" and the
  // cloud "level 2", so the download is still due.
  EXPECT_EQ(home.Start(), kSDKErrorSyncNeedDownload) << "else the old ones would go up";
  EXPECT_EQ(home.Download(), 0u);
  EXPECT_EQ(Common::ReadFileToString(disk + "/slot"), "level 2");
}

// The folder carries a note of the player it belongs to. When another id stands there, the check
// reports this before anything is moved.
TEST_F(CloudSaves, OfAnotherPlayerLeaveTheGamesOwnFolder) {
  const std::string own = NewFolder("own") + "/saves";
  Machine machine(NewFolder("fixed"), &told_, own);
  const auto write = [&](const std::string& text) {
    ASSERT_TRUE(Common::CreateParentFolder(own + "/slot1"));
    ASSERT_TRUE(platform::ReplaceFile(own + "/slot1", text));
  };
  write("Ada's");
  EXPECT_EQ(machine.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(machine.Upload(), 0u);
  EXPECT_EQ(machine.Start(), 0u);

  write("Ben's, later");
  // The text alone would look like a normal change by Ada and lead to an upload. It is the id
  // noted for the folder that makes the difference.
  ASSERT_TRUE(SaveFixedContentUser(own, kExample, kAda + 1));
  EXPECT_EQ(machine.Start(), kSDKErrorNotSamePlayer);
  EXPECT_EQ(machine.Download(), 0u);
  EXPECT_EQ(Common::ReadFileToString(own + "/slot1"), "Ada's");
  // Together with the saves the folder must get its owner back, or the next check would report
  // another player again.
  EXPECT_EQ(GetFixedContentUser(own, kExample), kAda);
  EXPECT_EQ(machine.Start(), 0u);
}

// Uploading after kSDKErrorNotSamePlayer means that the player takes the saves over. They stay in
// the folder, and a copy is set aside under the other player's id.
TEST_F(CloudSaves, OfAnotherPlayerCanBeTakenOverWithALinkThatLeadsNowhere) {
  const std::string own = NewFolder("own") + "/saves", ben = std::to_string(kAda + 1);
  Machine machine(NewFolder("fixed"), &told_, own);
  ASSERT_TRUE(Common::CreateDirectoryRecursively(own));
  ASSERT_TRUE(platform::ReplaceFile(own + "/slot1", "Ben's"));
  // The target does not exist, so following the link would fail. The copy must hold the link
  // itself, as the last line checks.
  std::filesystem::create_symlink("../../unplugged", own + "/disk");
  ASSERT_TRUE(SaveFixedContentUser(own, kExample, kAda + 1));
  EXPECT_EQ(machine.Start(), kSDKErrorNotSamePlayer);
  EXPECT_EQ(machine.Upload(), 0u);
  EXPECT_EQ(Common::ReadFileToString(own + "/slot1"), "Ben's");
  EXPECT_EQ(Common::ReadFileToString(own + '_' + ben + "/slot1"), "Ben's");
  EXPECT_TRUE(std::filesystem::is_symlink(own + '_' + ben + "/disk"));
}

TEST_F(CloudSaves, OfAnotherPlayerAreSetAsideAfterAFirstUploadThatBrokeOff) {
  const std::string own = NewFolder("own") + "/saves";
  Machine machine(NewFolder("fixed"), &told_, own);
  ASSERT_TRUE(Common::CreateDirectoryRecursively(own));
  ASSERT_TRUE(platform::ReplaceFile(own + "/slot1", "Ada's"));
  EXPECT_EQ(machine.Start(), kSDKErrorSyncNeedUpload);
  // The upload breaks off while the content is sent, so the cloud has no saves to offer later.
  SandboxHost::Instance().SetFaults(R"([{"do": "refuse", "path": "content_"}])");
  EXPECT_EQ(machine.Upload(), kSDKErrorUploadFailed);
  SandboxHost::Instance().SetFaults("[]");

  ASSERT_TRUE(platform::ReplaceFile(own + "/slot1", "Ben's"));
  ASSERT_TRUE(SaveFixedContentUser(own, kExample, kAda + 1));
  EXPECT_EQ(machine.Start(), kSDKErrorNotSamePlayer);
  // There is nothing to fetch, yet the download succeeds. What it has to do is clear the folder of
  // the other player's saves and set them aside.
  EXPECT_EQ(machine.Download(), 0u);
  EXPECT_FALSE(Common::FileExists(own + "/slot1"));
  EXPECT_EQ(Common::ReadFileToString(own + '_' + std::to_string(kAda + 1) + "/slot1"), "Ben's");
}

// Two players take turns on one machine without a connection. Each start has to put the current
// player's saves into the game's folder and set those of the other aside, although the check
// itself ends in an error.
TEST_F(CloudSaves, ChangeWithThePlayerWhileOffline) {
  const std::string own = NewFolder("own") + "/saves";
  Machine machine(NewFolder("fixed"), &told_, own);
  EXPECT_EQ(machine.Start(), 0u);
  // Asked before going offline, because the name comes from the servers.
  EXPECT_EQ(NameOfWork(machine), "orva_remote_storage_user_mod");
  ASSERT_TRUE(platform::ReplaceFile(own + "/slot1", "Ada's"));
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  machine.Begin(kAda + 1);
  EXPECT_EQ(machine.Start(), kSDKErrorSyncError);
  EXPECT_FALSE(Common::FileExists(own + "/slot1"));
  ASSERT_TRUE(platform::ReplaceFile(own + "/slot1", "Ben's"));
  machine.Begin();
  EXPECT_EQ(machine.Start(), kSDKErrorSyncError);
  // The saves come back from the place where the start for the other player had set them aside, as
  // there is no cloud to fetch them from.
  EXPECT_EQ(Common::ReadFileToString(own + "/slot1"), "Ada's");
  EXPECT_EQ(StorageHvbHelper::Instance().GetStorageID(kExample), 0u)
      << "what the game saves through the library lies elsewhere, as it does online";
}

TEST_F(CloudSaves, AreFoundOfflineAfterAFirstUploadThatBrokeOff) {
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  SandboxHost::Instance().SetFaults(R"([{"do": "refuse", "path": "content_"}])");
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed);
  SandboxHost::Instance().SetFaults("[]");
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  home_.Begin();
  EXPECT_EQ(home_.Start(), kSDKErrorSyncError);
  // The failed upload has left a work without content. Its id must not be handed out, or the game
  // would look for its saves in the wrong folder while they still lie where they were written.
  EXPECT_EQ(StorageHvbHelper::Instance().GetStorageID(kExample), 0u) << "the work has no saves yet";
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
}

TEST_F(CloudSaves, ConflictAfterAFirstUploadThatBrokeOff) {
  home_.Save("slot1.sav", "home");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  SandboxHost::Instance().SetFaults(R"([{"do": "refuse", "path": "content_"}])");
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed);
  SandboxHost::Instance().SetFaults("[]");
  away_.Save("slot1.sav", "away");
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(away_.Upload(), 0u);
  // This is the second try of an upload that home was allowed to make earlier. That permission is
  // out of date, since away has stored its saves in between.
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed)
      << "the player has not seen the other machine's saves";
  EXPECT_EQ(home_.Start(), kSDKErrorSyncConflict);
  EXPECT_EQ(home_.Upload(), 0u);
}

/// The parameter is the request that fails: then there is no work yet, or one without content.
class FirstUpload : public CloudSaves, public testing::WithParamInterface<const char*> {};
// Each test of this suite runs twice, once for each request.
INSTANTIATE_TEST_SUITE_P(BreaksOff, FirstUpload, testing::Values("CreateSpaceWork", "content_"));

TEST_P(FirstUpload, DoesNotBuryThatOfAnotherMachine) {
  home_.Save("slot1.sav", "home");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  away_.Save("slot1.sav", "away");
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedUpload);
  // The name of the request is put between two pieces of raw text. For "content_" this gives
  // [{"do": "refuse", "path": "content_"}].
  SandboxHost::Instance().SetFaults(R"([{"do": "refuse", "path": ")" + std::string(GetParam()) +
                                    R"("}])");
  EXPECT_EQ(away_.Upload(), kSDKErrorUploadFailed);
  SandboxHost::Instance().SetFaults("[]");

  EXPECT_EQ(home_.Upload(), 0u);
  away_.Save("slot1.sav", "away, later");
  // The exit check still answers with an upload here, so it is up to the upload itself to discover
  // what home has stored.
  EXPECT_EQ(away_.Exit(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(away_.Upload(), kSDKErrorUploadFailed) << "the player has not seen the saves of home";
  EXPECT_TRUE(away_.saves().AsyncListRecentStorages());
  EXPECT_EQ(told_.NextCode(), 0u);
  EXPECT_EQ(away_.Upload(), kSDKErrorUploadFailed) << "listing versions is no check";
  EXPECT_EQ(away_.Start(), kSDKErrorSyncConflict);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_EQ(away_.Load("slot1.sav"), "home");
}

// Two synchronisers share one folder and check it at the same moment. They must agree on one work,
// or the saves would be split between two.
TEST_F(CloudSaves, HaveOneWorkWhenTheyAreFirstCheckedInTwoPlacesAtOnce) {
  Machine same(home_.root(), &told_);
  // The count before the test's own calls, so that the comparison below holds whatever was asked
  // earlier.
  const auto works = CallsOf("CreateSpaceWork");
  // The delay keeps the first request unanswered for long enough that the second check starts
  // while the work is still being made.
  SandboxHost::Instance().SetFaults(
      R"([{"do": "delay", "seconds": 0.3, "path": "CreateSpaceWork"}])");
  home_.saves().BeginSynchronize(true, false);
  EXPECT_EQ(same.Start(), 0u);
  // Both checks report to told_. Each is expected to give 0, so it does not matter which of the
  // two codes was taken first.
  EXPECT_EQ(told_.NextCode(), 0u);
  SandboxHost::Instance().SetFaults("[]");
  EXPECT_EQ(CallsOf("CreateSpaceWork"), works + 1);
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(same.Exit(), kSDKErrorSyncNeedUpload);
}

TEST_F(CloudSaves, AreFoundThoughTheServersOnceAnswerThatThereAreNone) {
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  // One answer claims success but names no work. Believing it would make away look like the first
  // machine, so the question has to be asked again, and the second answer is the real one.
  SandboxHost::Instance().SetFaults(
      R"([{"do": "answer", "path": "QuerySpaceWork", "times": 1, "answer": {"retcode": 0}}])");
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
}

// The download was killed after the cloud's description was put in place but before desc_file got
// its final name. The next start must finish the job, which includes the records of saves that
// stay on their machine.
TEST_F(CloudSaves, OfAKilledDownloadAreCompletedByTheNextStart) {
  for (const char* name : {"slot1.sav", "slot2.sav", "settings"}) home_.Save(name, "level 1");
  home_.Folder().Change([](Descriptions& files) { files["settings"].NoUpload = "1"; });
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  home_.Remove("slot2.sav");
  const std::string uploaded = home_.Folder().root() + "files_description.json";
  // Read after slot2.sav was removed and before the upload, so it is the description that goes to
  // the cloud. It marks "settings", which was never sent, and it does not know "keys".
  const std::string description = Common::ReadFileToString(uploaded);
  EXPECT_EQ(home_.Upload(), 0u);
  away_.Save("keys", "of that machine");
  away_.Folder().Change([](Descriptions& files) { files["keys"].NoUpload = "1"; });
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);
  const SpaceWorkLocalPaths formal = PathsOf(away_).formal;
  const std::string installed = away_.Folder().root() + "files_description.json";
  for (const bool is_offline : {false, true}) {
    ASSERT_TRUE(platform::ReplaceFile(installed, description));
    // Under the name with "_orvanew" the file is there but not yet valid, which is how the next
    // start can tell that a download was not finished.
    ASSERT_TRUE(platform::MoveFile(formal.desc_file, formal.desc_file + "_orvanew"));
    if (is_offline) {
      OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
      // The check fails without servers, but the local repair must have been done all the same.
      EXPECT_EQ(away_.Start(), kSDKErrorSyncError);
      EXPECT_FALSE(away_.Knows("settings")) << "it is only at home";
      OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
    }
    EXPECT_EQ(away_.Start(), 0u) << "the marks are those of the other machine";
    EXPECT_FALSE(away_.Knows("settings"));
    EXPECT_TRUE(away_.Knows("keys"));
  }
}

TEST_F(CloudSaves, KeptOnTheirMachineOutliveAKilledDownload) {
  home_.Save("settings", "for all");
  Share(home_, away_);
  away_.Save("settings", "of that machine");
  away_.Folder().Change([](Descriptions& files) { files["settings"].NoUpload = "1"; });
  home_.Save("settings", "for all again");
  // Taken before the upload, as the text that the killed download is later made to leave on away.
  const std::string uploaded = Common::ReadFileToString(home_.Folder().DescriptionPath());
  EXPECT_EQ(home_.Upload(), 0u);
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_EQ(away_.Load("settings"), "of that machine");

  // The process is killed when all files are replaced.
  const std::string settings = away_.Folder().GetFileFullPath("settings");
  const StorageFolder backup(GetContentBackupPath(PathsOf(away_).formal));
  // The machine's own "settings" lies in the backup and the cloud's file has taken its place. The
  // next start has to swap them back, or the text of this machine would be lost.
  ASSERT_TRUE(Common::MoveFile(settings, backup.GetFileFullPath("settings")));
  ASSERT_TRUE(platform::ReplaceFile(settings, "for all again"));
  ASSERT_TRUE(platform::ReplaceFile(away_.Folder().DescriptionPath(), uploaded));
  away_.Begin();
  EXPECT_EQ(away_.Start(), 0u);
  EXPECT_EQ(away_.Load("settings"), "of that machine");
}

// Killed between two files: slot1 is already new, slot2 is still old and its new text waits in the
// temporary folder. All that is needed is on the disk, so the next start can finish without
// servers.
TEST_F(CloudSaves, OfAKilledDownloadAreCompletedOfflineToo) {
  const std::string own[] = {NewFolder("own") + "/saves", NewFolder("own_away") + "/saves"};
  Machine home(NewFolder("fixed"), &told_, own[0]), away(NewFolder("fixed_away"), &told_, own[1]);
  ASSERT_TRUE(Common::CreateDirectoryRecursively(own[0]));
  for (const char* slot : {"/slot1", "/slot2"}) {
    ASSERT_TRUE(platform::ReplaceFile(own[0] + slot, "level 2"));
  }
  Share(home, away);

  const WorkPaths paths = PathsOf(away);
  ASSERT_TRUE(platform::MoveFile(paths.formal.desc_file, paths.formal.desc_file + "_orvanew"));
  ASSERT_TRUE(Common::CreateDirectoryRecursively(paths.temp.content_dir));
  ASSERT_TRUE(platform::MoveFile(own[1] + "/slot2", paths.temp.content_dir + "slot2"));
  // The old text is put back into the game's folder, and the next line adds the copy in the
  // backup. Both must give way to "level 2".
  ASSERT_TRUE(platform::ReplaceFile(own[1] + "/slot2", "level 1"));
  ASSERT_TRUE(Common::CopyFile(own[1] + "/slot2", GetContentBackupPath(paths.formal) + "slot2"));
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  away.Begin();
  EXPECT_EQ(away.Start(), kSDKErrorSyncError);
  EXPECT_EQ(Common::ReadFileToString(own[1] + "/slot2"), "level 2");
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
  EXPECT_EQ(away.Start(), 0u);

  for (const char* slot : {"/slot1", "/slot2"}) ASSERT_TRUE(platform::DeleteFile(own[1] + slot));
  // With all files gone the folder counts as lost and not as cleared by the game, so the saves are
  // offered again. Compare RemovedFromTheGamesOwnFolderStayRemoved, where one of two files is
  // removed and the upload goes through.
  EXPECT_EQ(away.Exit(), kSDKErrorSyncNeedDownload);
}

// The download had noted that saves were to be given up and was killed before it set them aside.
// The next start must do that once, and a save made later under the same name must stay.
TEST_F(CloudSaves, GivenUpInAKilledDownloadDoNotComeBack) {
  const std::string own[] = {NewFolder("own") + "/saves", NewFolder("own_away") + "/saves"};
  Machine home(NewFolder("fixed"), &told_, own[0]), away(NewFolder("fixed_away"), &told_, own[1]);
  ASSERT_TRUE(Common::CreateDirectoryRecursively(own[0]));
  ASSERT_TRUE(platform::ReplaceFile(own[0] + "/slot1", "level 1"));
  Share(home, away);

  const WorkPaths paths = PathsOf(away);
  const auto installed = platform::GetFileInfo(paths.formal.desc_file);
  ASSERT_TRUE(installed);
  const auto leave = [](const std::string& file, int64_t write_time) {
    ASSERT_TRUE(platform::ReplaceFile(file, "given up"));
    ASSERT_TRUE(platform::SetFileWriteTime(file, write_time));
  };
  // The write times put the events in order: slot2 first, then the note one unit later, then the
  // copy. A save older than the note is one of those given up.
  leave(own[1] + "/slot2", installed->write_time - 2);
  leave(paths.folder + "gives_up_saves", installed->write_time - 1);
  leave(own[1] + "/.~12345678-1234-1234-1234-123456789012.copy", installed->write_time);
  away.Begin();
  EXPECT_EQ(away.Start(), 0u);
  EXPECT_EQ(FindAside(own[1], "slot2"), "given up");
  ASSERT_TRUE(platform::ReplaceFile(own[1] + "/slot2", "new"));
  // The new slot2 is a save like any other. If the note still had an effect, it would be set aside
  // as well and the check would not ask for an upload.
  EXPECT_EQ(away.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(Common::ReadFileToString(own[1] + "/slot2"), "new");
}

// The player has changed between the killed download and the next start. Finishing the download
// then would write Ada's text over Ben's saves.
TEST_F(CloudSaves, OfAnotherPlayerAreNotReplacedByAKilledDownload) {
  const std::string own[] = {NewFolder("own") + "/saves", NewFolder("own_away") + "/saves"};
  Machine home(NewFolder("fixed"), &told_, own[0]), away(NewFolder("fixed_away"), &told_, own[1]);
  ASSERT_TRUE(Common::CreateDirectoryRecursively(own[0]));
  ASSERT_TRUE(platform::ReplaceFile(own[0] + "/slot1", "Ada's"));
  Share(home, away);

  const WorkPaths paths = PathsOf(away);
  ASSERT_TRUE(platform::MoveFile(paths.formal.desc_file, paths.formal.desc_file + "_orvanew"));
  ASSERT_TRUE(Common::CreateDirectoryRecursively(paths.temp.content_dir));
  ASSERT_TRUE(platform::MoveFile(own[1] + "/slot1", paths.temp.content_dir + "slot1"));
  ASSERT_TRUE(platform::ReplaceFile(own[1] + "/slot1", "Ben's"));
  ASSERT_TRUE(SaveFixedContentUser(own[1], kExample, kAda + 1));
  away.Begin();
  EXPECT_EQ(away.Start(), kSDKErrorNotSamePlayer);
  EXPECT_EQ(Common::ReadFileToString(own[1] + "/slot1"), "Ben's");
  // Deciding for Ben's saves also ends the old download: what still waits in the temporary folder
  // must not be put in place afterwards.
  EXPECT_EQ(away.Upload(), 0u) << "she wants to go on with them";
  EXPECT_EQ(Common::ReadFileToString(own[1] + "/slot1"), "Ben's");
}

// The first transfer moves the saves from the storage folder to the work's folder, which is
// impossible under a running game. Once they have moved, an upload just reads them and is allowed,
// while a download would replace them and still is not.
TEST_F(CloudSaves, AreNotMovedWhileTheGameRuns) {
  const auto run_game = [](bool runs) {
    SyncSession::SetPlayersOf(kExample, runs ? std::set{kAda} : std::set<OrvaID>());
  };
  home_.Save("slot1.sav", "level 1");
  run_game(true);
  // The saves have yet to find their place, so even the check gives up.
  EXPECT_EQ(home_.Start(), kSDKErrorSyncError);
  run_game(false);
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  run_game(true);
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed);
  EXPECT_EQ(home_.Load("slot1.sav"), "level 1");
  run_game(false);
  EXPECT_EQ(home_.Upload(), 0u);
  run_game(true);  // by now the saves lie in the work's folder
  home_.Save("slot1.sav", "level 2");
  EXPECT_EQ(home_.Upload(), 0u);
  EXPECT_EQ(home_.Download(), kSDKErrorDownloadFailed);
  // The players are set through a static function, so the entry outlives this test and would stop
  // transfers in later ones.
  run_game(false);
}

// Here game and synchroniser share one process, so an open file takes the place of the running
// game as the reason to wait.
TEST_F(CloudSaves, AreNotMovedWhileTheGameThatCarriesThemHasOneOpen) {
  OrvaSDKGlobal::Instance().SetOrvaSDKType(kGameSide);
  CommonInfo::Instance().SetLongValue(LongKey::kGame, kExample);
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, kAda);
  StorageHvbHelper& helper = StorageHvbHelper::Instance();
  Machine game(NewFolder("game"), &told_);

  SandboxHost::Instance().SetFaults(
      R"([{"do": "delay", "seconds": 1, "times": 1, "path": "CreateSpaceWork"}])");
  game.saves().BeginSynchronize(true, false);
  // The file is created while the check waits for the servers, hence after the check has begun.
  // That check still ends with 0.
  ASSERT_TRUE(PumpUntil([] { return CallsOf("CreateSpaceWork") != 0; }));
  IOrvaFile* file = helper.CreateFile("slot1.sav", nullptr);
  ASSERT_TRUE(file != nullptr);
  EXPECT_EQ(told_.NextCode(), 0u);
  // The save is open and lies in the old folder, so it cannot be moved yet. Once it is released,
  // the same check succeeds.
  EXPECT_EQ(game.Exit(), kSDKErrorSyncError);
  EXPECT_EQ(file->Write("level 1", 7, nullptr), 7u);
  file->Release();
  EXPECT_EQ(game.Exit(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(game.Upload(), 0u);

  file = helper.OpenFile("slot1.sav", nullptr);
  ASSERT_TRUE(file != nullptr) << "it has moved to the work's folder";
  // The save is open again, but by now it lies in the work's folder and nothing has to be moved.
  EXPECT_EQ(game.Start(), 0u);
  file->Release();
  EXPECT_EQ(away_.Start(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_EQ(away_.Load("slot1.sav"), "level 1");
}

TEST_F(CloudSaves, OfACrashedGameAreReportedOnce) {
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  // A text cut short, as a crash in the middle of a write would leave it.
  home_.Save("slot1.sav", "lev");
  ASSERT_TRUE(SaveGameCrashIdentify(home_.root() + "/cloud_storage", kExample));
  // The crash takes precedence over the changed save, so the broken text is not offered for upload
  // without a word. The second call shows that reporting it uses the mark up.
  EXPECT_EQ(home_.Exit(), kSDKErrorGameCrash);
  EXPECT_EQ(home_.Exit(), kSDKErrorSyncNeedUpload) << "a crash is reported once";
}

TEST_F(CloudSaves, AreNotUploadedOnceAnotherPlayerSignsIn) {
  home_.Save("slot1.sav", "level 1");
  EXPECT_EQ(home_.Start(), kSDKErrorSyncNeedUpload);
  SandboxHost::Instance().SetFaults(R"([{"do": "delay", "seconds": 60, "op": "upload"}])");
  home_.saves().SynSvrFromClient();
  // A static call that has to reach the upload in progress. It comes before the helper forgets the
  // player, and the upload must not set the storage id again when it ends.
  OrvaRemoteStorageImpl::OnPlayerLeaves();
  StorageHvbHelperImpl::Instance().ForgetPlayer();
  EXPECT_EQ(told_.NextCode(), kSDKErrorUploadFailed);
  EXPECT_EQ(StorageHvbHelper::Instance().GetStorageID(kExample), 0u)
      << "the next player would get these saves";
  SandboxHost::Instance().SetFaults("[]");
}

// One thread keeps asking for sizes while the other keeps changing the folders. The numbers are
// not compared: the test is about both getting through without a crash or a deadlock.
TEST(LocalSavesTest, TellTheirSizeWhileTheirFolderChanges) {
  OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
  RemoteStorageGameInfo info;
  const std::string root = NewFolder("asked");
  info.game_id = kExample;
  info.user_id = kAda;
  info.file_path = root + "/cloud_storage";
  LocalSaves saves(info);
  OrvaRemoteStorage synchroniser;
  std::atomic<bool> is_over = false;
  std::thread asker([&] {
    for (uint32_t total = 0, available = 0; !is_over;) {
      saves.GetNeedUploadFilesSize();
      synchroniser.GetQuota(&total, &available);
    }
  });
  for (int round = 0; round < 200; ++round) {
    saves.UseWorkFolder(root + "/work\\");
    // EXPECT and not ASSERT: returning from here with the thread still running would end the whole
    // process.
    EXPECT_TRUE(synchroniser.Initial(info));
  }
  // Has to come before join, since the thread asks until it sees this.
  is_over = true;
  asker.join();
}

// Both folders have an entry named "slot", but the one in the storage folder is a link without a
// target. Moving it must not replace the real save.
TEST(LocalSavesTest, DoNotGiveWayToALinkThatLeadsNowhere) {
  RemoteStorageGameInfo info;
  const std::string root = NewFolder("linked"), work = root + "/work/";
  info.file_path = root + "/cloud_storage";
  std::filesystem::create_directories(root + "/cloud_storage/files");
  std::filesystem::create_directories(work + "files");
  // A test for existence that follows links would say that there is nothing here, although the
  // name is taken.
  std::filesystem::create_symlink(root + "/unplugged", root + "/cloud_storage/files/slot");
  ASSERT_TRUE(platform::ReplaceFile(work + "files/slot", "level 1"));
  ASSERT_TRUE(StorageFolder(root + "/cloud_storage/").Change([](Descriptions& files) {
    files["slot"].Filename = "slot";
  }));
  LocalSaves saves(info);
  saves.UseWorkFolder(work);
  EXPECT_TRUE(saves.CutFilesFromStorageToSpaceWork());
  EXPECT_EQ(Common::ReadFileToString(work + "files/slot"), "level 1");
}

// The end of an upload marks files as stored. A write that happens at the same time must win, or
// the change would never be uploaded.
TEST(LocalSavesTest, StayMarkedWhenTheGameWritesAtTheEndOfAnUpload) {
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);  // no server runs
  RemoteStorageGameInfo info;
  const std::string root = NewFolder("written");
  info.file_path = root + "/cloud_storage";
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, kAda);
  CommonInfo::Instance().SetWStringValue(FolderKey::kCloudRootFolder, root);
  StorageHvbHelper& helper = StorageHvbHelper::Instance();
  IOrvaFile* const log = helper.CreateFile("log", nullptr);
  log->Write("begin", 5, nullptr);
  helper.CreateFile("slot", nullptr)->Release();

  LocalSaves saves(info);
  // The fixed seed gives the same series of delays in each run.
  std::mt19937 random(7);
  for (int round = 0; round < 50; ++round) {
    // The states are taken while the lambda is made, on this thread, so they surely date from
    // before the writes below. Taken inside the new thread they could already include them.
    std::thread upload(
        [&, before = saves.GetFileStates()] { saves.SetFilesToNormal(before, 0, true); });
    // Between 0 and 1999 microseconds, so that over fifty rounds the writes can fall before,
    // during and after the marking.
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 2000));
    log->Write("on", 2, nullptr);  // the save must be marked although it is not closed
    IOrvaFile* const slot = helper.CreateFile("slot", nullptr);
    // From the second round on this is the same text as before. The save must be marked as changed
    // although neither its size nor its content tells of it.
    slot->Write("whole", 5, nullptr);
    slot->Release();
    // Joined before the assertions: the marking must be over when its result is read, and a failed
    // ASSERT must not leave a running thread behind.
    upload.join();
    ASSERT_FALSE(helper.FilePersisted("log")) << round;
    ASSERT_FALSE(helper.FilePersisted("slot")) << round;
  }
  log->Release();
}

}  // namespace
}  // namespace pelmo
