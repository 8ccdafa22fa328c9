// Saves of one player on two machines, carried by the storage service. Each machine is a folder.
#include "cloud_saves/storage_service_route.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "cloud_saves/saves_testing.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

/// A machine for the one game that uses the storage service.
class OldMachine {
 public:
  // root_ is a new folder for each machine, so two machines share nothing but the service. The
  // copy of a transfer also lands in root_, beside cloud_storage.
  OldMachine(OrvaID player, const std::string& name, Told* told)
      : root_(NewFolder("old_" + name)), folder_(root_ + "\\cloud_storage\\"), told_(*told) {
    info_.game_id = kStorageServiceGame;
    info_.user_id = player;
    info_.file_path = root_ + "/cloud_storage";
    info_.total_quota = 10'000'000;
    Begin();
  }
  ~OldMachine() { std::filesystem::remove_all(root_); }

  // Replaces the storage object on the same folder. What the old object held in memory is gone,
  // and only the saves and their description carry over.
  void Begin() {
    saves_ = std::make_shared<OrvaRemoteStorageImpl>();
    EXPECT_TRUE(saves_->Initial(info_));
  }
  /// Leaves the saves on this machine to another player, whose cloud is empty.
  void GiveTo(OrvaID player) {
    // Only the player changes. The folder keeps its saves and their marks, which say that they
    // were uploaded for the player before.
    info_.user_id = player;
    Begin();
  }
  void SetQuota(uint32_t quota) {
    info_.total_quota = quota;
    Begin();
  }

  // Starts the run, then waits for the code of its event. All machines of a test share one Told,
  // so each run has to be awaited before another machine starts one, or its code would be taken
  // for the other's.
  uint32_t Check() { return saves_->BeginSynchronize(), told_.NextCode(); }
  uint32_t Upload() { return saves_->SynSvrFromClient(), told_.NextCode(); }
  uint32_t Download() { return saves_->SynClientFromSvr(), told_.NextCode(); }
  OrvaRemoteStorageImpl& saves() { return *saves_; }

  /// What the storage helper does when the game writes a save.
  void Save(const std::string& name, const std::string& text) {
    ASSERT_TRUE(Common::CreateParentFolder(folder_.GetFileFullPath(name)));
    ASSERT_TRUE(platform::ReplaceFile(folder_.GetFileFullPath(name), text));
    // Modify "1" is what makes the next upload send the save. Remove "0" brings back a name that
    // was removed before.
    ASSERT_TRUE(folder_.Change([&](Descriptions& files) {
      files[name].Filename = name;
      files[name].Modify = "1";
      files[name].Remove = "0";
    }));
  }
  /// Older games write the save and the INI description themselves.
  void SaveByItself(const std::string& name, const std::string& text) {
    ASSERT_TRUE(Common::CreateParentFolder(folder_.GetFileFullPath(name)));
    ASSERT_TRUE(platform::ReplaceFile(folder_.GetFileFullPath(name), text));
    // Replaces the whole description, so afterwards it lists this one save only, without size or
    // digest.
    ASSERT_TRUE(platform::ReplaceFile(folder_.root() + kIniDescription,
                                      "[" + name + "]\nversion=0\nmodify=1\n"));
  }
  // Deletes the file but keeps its entry with Remove "1". An upload learns of the removal from
  // that entry; without it the save would just look unknown to this machine.
  void Remove(const std::string& name) {
    platform::DeleteFile(folder_.GetFileFullPath(name));
    ASSERT_TRUE(folder_.Change([&](Descriptions& files) { files[name].Remove = "1"; }));
  }
  /// The text of a save as the game reads it; "none" when the game can't open it.
  std::string Load(const std::string& name) {
    // Asks the description before the disk, so a file that is still there but unlisted or marked
    // as removed counts as "none". An empty save gives "" instead.
    const auto file = folder_.Find(name);
    if (!file || file->is_removed()) return "none";
    return platform::ReadWholeFile(folder_.GetFileFullPath(name)).value_or("none");
  }
  bool HasCopy() const { return Common::PathExists(root_ + "\\" + Player() + "_Copy"); }

 private:
  std::string Player() const { return std::to_string(info_.user_id); }

  const std::string root_;
  StorageFolder folder_;
  Told& told_;
  RemoteStorageGameInfo info_;
  std::shared_ptr<OrvaRemoteStorageImpl> saves_;
};

// Each test has a player of its own with two machines, home_ and away_. The ticket in use decides
// whose cloud the requests reach, so a test that changes the player must change the ticket as
// well.
class StorageServiceSaves : public testing::Test {
 protected:
  StorageServiceSaves() {
    ServiceInvoke::SetGameTicket(servers_.NewTicket<OrvaServiceGameTicket>(
        "player=" + std::to_string(player_) + "&game=" + std::to_string(kStorageServiceGame)));
    OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
  }
  // Faults and ticket outlive the fixture, so both are put back for the tests that follow.
  // old_ticket_ was read before the constructor's body set the new one.
  ~StorageServiceSaves() override {
    servers_.SetFaults("[]");
    ServiceInvoke::SetGameTicket(old_ticket_);
  }

  /// The requests to the service since the last call, such as "List QueryVersion ".
  std::string Requests() {
    // seen_ starts at 0, so the first call also returns what was requested earlier. Tests
    // therefore call this once and drop the result before the step they look at. A path that ends
    // in "StorageServer.List" adds "List ".
    const Json::Value all = servers_.AskJson("/sandbox/requests");
    std::string methods;
    for (; seen_ < all.size(); ++seen_) {
      const std::string path = all[seen_]["path"].asString();
      const size_t method = path.find("StorageServer.");
      if (method != path.npos) methods += path.substr(path.find('.', method) + 1) + ' ';
    }
    return methods;
  }

  static inline OrvaID next_player_ = 710001;  // each test begins with an empty cloud
  const OrvaID player_ = next_player_++;
  const SandboxHost& servers_ = SandboxHost::Instance();
  const OrvaServiceGameTicket old_ticket_ = *ServiceInvoke::GetGameTicket();
  Json::ArrayIndex seen_ = 0;
  Told told_;
  // Declared after player_ and told_, because members are initialized in this order and both
  // machines use them.
  OldMachine home_{player_, "home", &told_}, away_{player_, "away", &told_};
};

TEST_F(StorageServiceSaves, ReachThePlayersOtherMachine) {
  EXPECT_EQ(home_.Check(), 0u) << "neither side has saves";
  home_.Save("a.sav", "level 1");
  home_.Save("empty.sav", "");
  Requests();
  EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(Requests(), "List ");
  EXPECT_EQ(home_.Upload(), 0u);
  // No List comes before QueryVersion, since the check has left its view of the cloud for the
  // upload. The root is missing, so the first save needs two CreateDir. The empty save causes no
  // request at all.
  EXPECT_EQ(Requests(),
            "QueryVersion List CreateDir CreateDir CreateFile UploadFile "  // the save
            "List CreateDir CreateFile UploadFile "                         // its description
            "List CreateDir CreateFile ");                                  // the label
  EXPECT_EQ(home_.Check(), 0u);
  // Upload deletes the copy after sending, whether that succeeded or not.
  EXPECT_FALSE(home_.HasCopy());

  EXPECT_EQ(away_.Check(), kSDKErrorSyncNeedDownload);
  Requests();
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_EQ(Requests(), "List DownLoadFile ") << "the check has fetched the description already";
  EXPECT_EQ(away_.Load("a.sav"), "level 1");
  EXPECT_EQ(away_.Load("empty.sav"), "");
  EXPECT_EQ(away_.Check(), 0u);

  // Levels 2 to 11 make ten rounds. Compared as text, "10" would sort before "9" and the newest
  // label would be missed.
  for (int level = 2; level < 12; ++level) {  // versions are numbers: 10 comes after 9
    home_.Save("folder\\b.sav", "level " + std::to_string(level));
    EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(home_.Upload(), 0u);
    // A new storage object has to find the change from the folder and the cloud alone.
    away_.Begin();
    EXPECT_EQ(away_.Check(), kSDKErrorSyncNeedDownload) << level;
    EXPECT_EQ(away_.Download(), 0u);
    EXPECT_EQ(away_.Load("folder\\b.sav"), "level " + std::to_string(level));
  }
}

TEST_F(StorageServiceSaves, ConflictWhenBothMachinesHaveChangedThem) {
  home_.Save("a.sav", "first");
  EXPECT_EQ(home_.Upload(), 0u) << "no check is needed before the first upload";
  EXPECT_EQ(away_.Check(), kSDKErrorSyncNeedDownload);
  EXPECT_EQ(away_.Download(), 0u);

  home_.Save("a.sav", "home");
  home_.Save("only here.sav", "home");
  // This check fixes the cloud's version that the next upload from home expects to find. The
  // upload from away then makes it outdated.
  EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload);
  away_.Save("a.sav", "away");
  EXPECT_EQ(away_.Upload(), 0u);
  // The saves are sent, but CreateLabel finds a newer label than the one the check saw. It creates
  // none and forgets the view of the cloud.
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed)
      << "the player has not seen the other machine's saves";
  // Now there is no view left, so SendSaves looks at the cloud itself, finds a save to download
  // and gives up before it asks for a version.
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed);
  EXPECT_EQ(home_.Check(), kSDKErrorSyncConflict);
  EXPECT_EQ(home_.Load("a.sav"), "home");

  EXPECT_EQ(home_.Download(), 0u) << "the player has decided for the cloud's saves";
  EXPECT_EQ(home_.Load("a.sav"), "away");
  // The cloud's description doesn't list this save, so the download leaves it alone, and its mark
  // still asks for an upload.
  EXPECT_EQ(home_.Load("only here.sav"), "home");
  EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload) << "the cloud lacks 'only here.sav'";
}

TEST_F(StorageServiceSaves, WrittenWithoutTheStorageHelperAreUploaded) {
  home_.SaveByItself("a.sav", "level 1");
  // The mark alone is enough for the check. The upload fills in size, digest and time from the
  // copy.
  EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), 0u);
  EXPECT_EQ(home_.Check(), 0u);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_EQ(away_.Load("a.sav"), "level 1");
}

TEST_F(StorageServiceSaves, StayRemoved) {
  home_.Save("a.sav", "a");
  home_.Save("b.sav", "b");
  EXPECT_EQ(home_.Upload(), 0u);
  home_.Remove("a.sav");
  EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload);
  // With a.sav gone there is no save to send, only the new description. Its CreateFile fails, so
  // SetFilesToNormal isn't reached and the entry with Remove "1" stays for the next run.
  servers_.SetFaults(R"([{"do": "status", "path": "CreateFile"}])");
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed);
  servers_.SetFaults("[]");
  home_.Begin();
  EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload) << "the removal still has to reach the cloud";
  EXPECT_EQ(home_.Upload(), 0u);
  EXPECT_EQ(home_.Check(), 0u);
  EXPECT_EQ(away_.Download(), 0u);
  // Removed saves are left out of the description that is sent, so this machine never hears of
  // a.sav.
  EXPECT_EQ(away_.Load("a.sav"), "none");
  EXPECT_EQ(away_.Load("b.sav"), "b");

  home_.Remove("b.sav");
  // The cloud then has a description without saves. It still has a version, which tells it apart
  // from a cloud that never had any, so the other machine removes its save too.
  EXPECT_EQ(home_.Upload(), 0u) << "the last one, too";
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_EQ(away_.Load("b.sav"), "none");
}

TEST_F(StorageServiceSaves, AreOnlyListedWhenTheCloudHasThem) {
  for (const char* name : {"a.sav", "b.sav"}) home_.Save(name, "level 1");
  EXPECT_EQ(home_.Upload(), 0u);
  EXPECT_EQ(away_.Download(), 0u);
  away_.Remove("b.sav");
  EXPECT_EQ(away_.Upload(), 0u);
  home_.Save("a.sav", "level 2");
  // Here b.sav still lies in home's folder with Modify "0", but the cloud no longer lists it.
  // SendSaves drops such entries; otherwise the new description would bring the save back.
  EXPECT_EQ(home_.Upload(), 0u);
  EXPECT_EQ(away_.Download(), 0u);
  EXPECT_EQ(away_.Load("a.sav"), "level 2");
  EXPECT_EQ(away_.Load("b.sav"), "none") << "it was removed there";

  const OrvaID other = next_player_++;
  ServiceInvoke::SetGameTicket(servers_.NewTicket<OrvaServiceGameTicket>(
      "player=" + std::to_string(other) + "&game=" + std::to_string(kStorageServiceGame)));
  home_.GiveTo(other);
  // The cloud of this player has no version, so SendSaves marks each save that exists as changed.
  // Without that, a.sav with its Modify "0" would be dropped and nothing would be sent.
  EXPECT_EQ(home_.Upload(), 0u);
  OldMachine third(other, "third", &told_);
  EXPECT_EQ(third.Download(), 0u);
  EXPECT_EQ(third.Load("a.sav"), "level 2");
}

TEST_F(StorageServiceSaves, AreCarriedCompletelyAfterAnInterruption) {
  std::string large(1'024'001, 'x');
  // Every 997th byte gets a changing value: 0, then 229, then 202 as the low bytes of 0, 997 and
  // 1994. Parts that are swapped, repeated or shifted then show in the final comparison.
  for (size_t i = 0; i < large.size(); i += 997) large[i] = static_cast<char>(i);
  home_.Save("large.sav", large);
  // The save takes two UploadFile requests. Both pass, and the one for the description is refused,
  // so the label is never reached.
  servers_.SetFaults(R"([{"do": "refuse", "path": "UploadFile", "after": 2}])");
  EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload);
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadFailed);
  EXPECT_EQ(away_.Check(), 0u) << "an upload without its label does not count";

  servers_.SetFaults("[]");
  Requests();
  // Nothing is resumed. The copy was deleted and a new version is asked for, so both parts of the
  // save are sent again.
  EXPECT_EQ(home_.Upload(), 0u);
  const std::string requests = Requests();
  EXPECT_NE(requests.find("CreateFile UploadFile UploadFile List"), requests.npos) << requests;

  EXPECT_EQ(away_.Check(), kSDKErrorSyncNeedDownload);
  servers_.SetFaults(R"([{"do": "refuse", "path": "DownLoadFile", "after": 1}])");
  EXPECT_EQ(away_.Download(), kSDKErrorDownloadFailed);
  servers_.SetFaults("[]");
  EXPECT_EQ(away_.Download(), 0u) << "the next download begins anew";
  // EXPECT_EQ would put both long texts into the message of a failure.
  EXPECT_TRUE(away_.Load("large.sav") == large);
}

TEST_F(StorageServiceSaves, BeyondTheQuotaAreRefused) {
  home_.Save("a.sav", "level 1");
  // "level 1" has 7 bytes, so the save fills the quota exactly. SendFile compares with >=, which
  // refuses this case too. available starts at 1 so that the 0 must come from GetQuota.
  home_.SetQuota(7);
  uint32_t total = 0, available = 1;
  EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload);
  EXPECT_TRUE(home_.saves().GetQuota(&total, &available));
  EXPECT_EQ(total, 7u);
  EXPECT_EQ(available, 0u);
  EXPECT_EQ(home_.Upload(), kSDKErrorUploadTooBig);
  home_.SetQuota(UINT32_MAX);
  EXPECT_EQ(home_.Upload(), 0u);
}

TEST_F(StorageServiceSaves, AreNotUploadedOnceTheirPlayerHasLeft) {
  home_.Save("a.sav", "level 1");
  EXPECT_EQ(home_.Check(), kSDKErrorSyncNeedUpload);
  // The delay keeps the upload waiting for its version long enough for the player to leave
  // meanwhile.
  servers_.SetFaults(R"([{"do": "delay", "seconds": 1, "path": "QueryVersion", "times": 1}])");
  Requests();
  home_.saves().SynSvrFromClient();
  std::string requests;
  // Requests() returns each request once, so the loop collects them. The upload must have begun
  // before the player leaves, or the test would only show that it never started.
  EXPECT_TRUE(PumpUntil([&] { return !(requests += Requests()).empty(); }));
  OrvaRemoteStorageImpl::OnPlayerLeaves();
  EXPECT_EQ(told_.NextCode(), kSDKErrorUploadFailed);
  EXPECT_EQ(requests + Requests(), "QueryVersion ")
      << "no request may use the next player's ticket";
}

TEST_F(StorageServiceSaves, FireNoEventForAStoppedRun) {
  // Only the first List is slow, so the run is still waiting when it is stopped, and the later
  // check isn't held up.
  servers_.SetFaults(R"([{"do": "delay", "seconds": 2, "path": "List", "times": 1}])");
  home_.saves().BeginSynchronize();
  home_.saves().SetRequestStopped(true);
  // Checks are refused until the stopped run has ended. An event of that run would then be left
  // over.
  uint32_t code;
  while ((code = home_.Check()) == kSDKErrorSyncError) WaitForStop(std::chrono::milliseconds(10));
  EXPECT_EQ(code, 0u);
  EXPECT_TRUE(told_.codes_.empty());
}

}  // namespace
}  // namespace pelmo
