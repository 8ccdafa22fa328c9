#include <fmt/format.h>
#include <gmock/gmock.h>

#include <filesystem>
#include <map>

#include "base/common.h"
#include "core/common_info.h"
#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "platform/process_testing.h"
#include "storage/storage_helper.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr OrvaGameID kGame = 2000123;
constexpr OrvaID kPlayer = 700001;

/// A game with a signed-in player and an empty folder.
class StorageTest : public platform::FolderTest, public IOrvaEvent {
 protected:
  StorageTest() {
    OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);  // asks no servers
    CommonInfo::Instance().SetLongValue(LongKey::kGame, kGame);
    SignIn(kPlayer, folder_);
    for (uint32_t event : kEvents) CallbackMgr::Instance().AddCallback(event, this);
  }
  ~StorageTest() override {
    for (uint32_t event : kEvents) CallbackMgr::Instance().RemoveCallback(event, this);
  }

  static void SignIn(OrvaID player, const std::string& folder) {
    CommonInfo::Instance().SetWStringValue(FolderKey::kCloudRootFolder, folder);
    CommonInfo::Instance().SetLongValue(LongKey::kPlayer, player);
  }

  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    std::string& told = told_[std::string(event->user_data)];
    told = std::to_string(event->result);
    if (event_id == kAsyncReadFileResult) {
      const auto& read = *static_cast<AsyncReadFileResult*>(event);
      told += fmt::format(" {} {}/{}", read.data.text(), read.offset, read.try_read_length);
    } else if (event_id == kAsyncWriteFileResult) {
      const auto& write = *static_cast<AsyncWriteFileResult*>(event);
      told += fmt::format(" {}/{}", write.offset, write.written_length);
    } else {
      const auto& quota = *static_cast<AsyncQueryQuotaResult*>(event);
      told += fmt::format(" {} of {}", quota.available_quota, quota.total_quota);
    }
  }
  std::string Told(const std::string& user_data) {
    EXPECT_TRUE(PumpUntil([&] {
      CallbackMgr::Instance().PeekEvents();
      return told_.contains(user_data);
    })) << user_data;
    return told_[user_data];
  }

  using File = std::unique_ptr<IOrvaFile, void (*)(IOrvaFile*)>;
  static File Owned(IOrvaFile* file) {
    return {file, [](IOrvaFile* released) { released->Release(); }};
  }
  File Open(const std::string& name) { return Owned(helper_.OpenFile(name, &result_)); }
  File Create(const std::string& name) { return Owned(helper_.CreateFile(name, &result_)); }

  static OrvaResult Write(IOrvaFile& file, std::string_view bytes) {
    OrvaResult result;
    const uint32_t count = file.Write(bytes.data(), static_cast<uint32_t>(bytes.size()), &result);
    EXPECT_EQ(count, result == kSuccess ? bytes.size() : 0);
    return result;
  }
  static std::string Read(IOrvaFile& file, uint32_t size = 1000) {
    std::string bytes(size, '\0');
    OrvaResult result;
    bytes.resize(file.Read(bytes.data(), size, &result));
    return result == kSuccess ? bytes : "error";
  }
  OrvaResult Save(const std::string& name, std::string_view bytes) {
    const File file = Create(name);
    return file ? Write(*file, bytes) : result_;
  }
  std::string Load(const std::string& name) {
    const File file = Open(name);
    return file ? Read(*file) : std::to_string(result_);
  }

  std::vector<std::string> Names() {
    OrvaArray<OrvaBaseString> names;
    EXPECT_TRUE(helper_.ListFiles(&names));
    return {names.begin(), names.end()};
  }
  std::string Description() const {
    return Common::ReadFileToString(Path("cloud_storage/files_description.json"));
  }
  /// Marks a save as an upload does.
  void MarkStored(const std::string& name) {
    helper_.Folder()->Change([&](Descriptions& files) { files.at(name).Modify = '0'; });
  }

  static constexpr uint32_t kEvents[] = {kAsyncReadFileResult, kAsyncWriteFileResult,
                                         kAsyncQueryQuotaResult};
  StorageHvbHelperImpl& helper_ = StorageHvbHelperImpl::Instance();
  OrvaResult result_ = kFailure;
  std::map<std::string, std::string> told_;
};

TEST_F(StorageTest, KeepsSavesUnderTheirNamesWithWhatIsKnownOfThem) {
  EXPECT_EQ(Save("/saves//slot1.sav", "twenty bytes of save"), kSuccess);
  EXPECT_EQ(Common::ReadFileToString(Path("cloud_storage/files/saves/slot1.sav")),
            "twenty bytes of save");
  EXPECT_THAT(Description(),
              AllOf(HasSubstr(R"("Filename":"saves\\slot1.sav")"), HasSubstr(R"("Modify":"1")")));
  EXPECT_EQ(Load("saves\\slot1.sav"), "twenty bytes of save");

  for (const char* name : {"a.sav", "B.sav", "\uFF21.sav", "\U0001F600.sav"}) Save(name, name);
  EXPECT_THAT(Names(),
              ElementsAre("B.sav", "a.sav", "saves\\slot1.sav", "\U0001F600.sav", "\uFF21.sav"))
      << "in the order of UTF-16";
  EXPECT_EQ(helper_.GetFileCount(), 5u);
  OrvaBaseString name;
  uint64_t size = 0;
  EXPECT_EQ(helper_.GetFileNameAndSize(2, &name, &size), kSuccess);
  EXPECT_EQ(name, "saves\\slot1.sav");
  EXPECT_EQ(size, 20u);
  EXPECT_EQ(helper_.GetFileNameAndSize(5, &name, &size), kErrorFileQueryIndexOutofRange);
  uint64_t time = 0;
  EXPECT_EQ(helper_.GetFileTimestamp("a.sav", &time), kSuccess);
  EXPECT_GT(time, 1'700'000'000u);

  MarkStored("a.sav");
  EXPECT_TRUE(helper_.FilePersisted("a.sav"));
  EXPECT_EQ(helper_.SetSyncFileOption("a.sav", {.no_upload = true}), kSuccess);
  EXPECT_THAT(Description(), HasSubstr(R"("NoUpload":"1")"));
  EXPECT_EQ(helper_.SetSyncFileOption("a.sav", {}), kSuccess);
  EXPECT_FALSE(helper_.FilePersisted("a.sav")) << "it may have missed an upload";
  MarkStored("a.sav");
  EXPECT_EQ(helper_.SetSyncFileOption("none", {}), kFailure);
  Save("gone", "");
  helper_.RemoveFile("gone");
  EXPECT_EQ(helper_.SetSyncFileOption("gone", {.no_upload = true}), kFailure)
      << "the cloud would never hear that it is gone";

  EXPECT_EQ(helper_.RemoveFile("a.sav"), kSuccess);
  EXPECT_EQ(helper_.RemoveFile("none"), kErrorFileNotFound);
  EXPECT_FALSE(helper_.IsFileExist("a.sav"));
  EXPECT_TRUE(helper_.FilePersisted("a.sav")) << "what is known of it stays";
  EXPECT_EQ(helper_.GetFileCount(), 4u);
  EXPECT_EQ(Load("a.sav"), std::to_string(kErrorFileNotFound));
  EXPECT_EQ(Save("a.sav", "again"), kSuccess);
  EXPECT_EQ(helper_.GetFileCount(), 5u);
}

TEST_F(StorageTest, TakesNamesThatDifferInCaseForTheSameSave) {
  Save("saves/slot.sav", "old");
  EXPECT_EQ(Save("Saves/SLOT.sav", "new"), kSuccess);
  EXPECT_THAT(Names(), ElementsAre("saves\\slot.sav"));
  EXPECT_EQ(Load("saves/Slot.sav"), "new");
  EXPECT_TRUE(helper_.IsFileExist("SAVES/slot.sav"));
  EXPECT_EQ(helper_.RemoveFile("Saves/SLOT.sav"), kSuccess);
  EXPECT_EQ(helper_.GetFileCount(), 0u);
  Save("Saves/other.sav", "new");
  EXPECT_THAT(Names(), ElementsAre("saves\\other.sav")) << "as it lies there";
}

TEST_F(StorageTest, RefusesNamesThatLeadOutOfItsFolder) {
  for (const char* name : {"", "/", "..\\x", "a/../../x", "C:\\x", "saves/"}) {
    EXPECT_FALSE(Create(name)) << name;
    EXPECT_NE(result_, kSuccess) << name;
  }
  EXPECT_EQ(Save("..a/b..", "fine"), kSuccess);
}

TEST_F(StorageTest, RefusesNewNamesThatOtherMachinesCouldNotHave) {
  const std::string latin = "J\xFCrgen", long_name(255, 'x');
  std::string deep = "x";
  while (deep.size() <= 1000) deep += "/x";
  for (const std::string& name : {latin, deep, long_name + 'x'}) {
    EXPECT_FALSE(Create(name)) << name;
    EXPECT_NE(result_, kSuccess) << name;
  }
  for (const std::string& name : {std::string("J\u00FCrgen"), long_name}) {
    EXPECT_EQ(Save(name, "fine"), kSuccess) << name;
  }
  platform::ReplaceFile(Path("cloud_storage/files/" + latin), "from before");
  helper_.Folder()->Change([&](Descriptions& files) { files[latin].Filename = latin; });
  EXPECT_EQ(Load(latin), "from before");
}

TEST_F(StorageTest, BeginsEmptyWhereAFileIsNoSaveAnyMore) {
  Save("saves/a", "given up");
  helper_.Folder()->Change([](Descriptions& files) { files.clear(); });
  EXPECT_EQ(Load("saves/a"), std::to_string(kErrorFileNotFound)) << "else no game begins anew";
  const File file = Create("saves/a");
  EXPECT_EQ(Load("saves/a"), "") << "killed now, the old one does not come back";
  std::vector<std::string> kept;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(Path("cloud_storage"))) {
    if (entry.is_regular_file() && entry.file_size() == 8) kept.push_back(entry.path().filename());
  }
  EXPECT_THAT(kept, ElementsAre("a")) << "but nothing is deleted";
}

TEST_F(StorageTest, EndsAFileBehindTheLastWrite) {
  const struct {
    uint32_t read;
    std::string_view write;
    std::string result;
  } cases[] = {{4, "0123456789", "abcd0123456789"},
               {0, "0123", "0123"},
               {20, "0123", "abcdefghijklmnopqrst0123"},
               {4, "", "abcd"}};
  for (const auto& [read, write, result] : cases) {
    Save("a", "abcdefghijklmnopqrst");
    MarkStored("a");
    const File file = Open("a");
    Read(*file, read);
    EXPECT_EQ(Write(*file, write), kSuccess);
    EXPECT_EQ(file->GetSize(), result.size());
    EXPECT_EQ(Load("a"), result);
    EXPECT_FALSE(helper_.FilePersisted("a")) << "it has changed";
  }
}

TEST_F(StorageTest, KeepsAnOldSaveUntilTheNewOneIsThere) {
  Save("a", "old");
  File file = Create("a");
  EXPECT_EQ(file->GetSize(), 0u);
  EXPECT_EQ(Read(*file), "");
  EXPECT_EQ(Load("a"), "old") << "killed now, the player still has it";
  EXPECT_FALSE(helper_.FilePersisted("a")) << "and the cloud does not";
  EXPECT_EQ(Write(*file, "new"), kSuccess);
  EXPECT_EQ(Load("a"), "new");
  EXPECT_EQ(Write(*file, " save"), kSuccess);
  file.reset();
  EXPECT_EQ(Load("a"), "new save");

  MarkStored("a");
  Create("a")->Close();
  EXPECT_EQ(Load("a"), "") << "that is what the game wanted";
  EXPECT_FALSE(helper_.FilePersisted("a"));
  MarkStored("a");
  EXPECT_EQ(helper_.RemoveFile("a"), kSuccess);
  Create("a")->Close();
  EXPECT_FALSE(helper_.FilePersisted("a"));
}

TEST_F(StorageTest, EmptiesASaveOnlyIfNobodyHasWrittenItSince) {
  Create("tutorial_done");
  EXPECT_EQ(Load("tutorial_done"), "");
  EXPECT_EQ(helper_.Folder()->Find("tutorial_done")->Modify, "1") << "it must be uploaded";

  for (const bool appends : {false, true}) {
    Save("a", "old");
    File unwritten = Create("a");
    if (appends) {
      const File file = Open("a");
      Read(*file);
      Write(*file, " save");
    } else {
      Save("a", "new save");
    }
    unwritten.reset();
    EXPECT_EQ(Load("a"), appends ? "old save" : "new save");
  }
  Create("a");
  EXPECT_EQ(Load("a"), "");
}

TEST_F(StorageTest, LeavesTheOldSaveWholeOnAFullDisk) {
  const std::string old(40'000, 'o'), large(60'000, 'n');
  // Each process starts its own workers, which `fork` would not copy.
  platform::ChildProcess earlier([&](const auto&) {
    Save("a", old);
    Save("removed", "b");
    return helper_.RemoveFile("removed") == kSuccess ? 0 : 1;
  });
  ASSERT_EQ(earlier.Wait(), 0);
  platform::ChildProcess child([&](const auto&) {
    platform::LimitFileSizes(50'000);
    const File created = Create("a");
    if (!created || Write(*created, large) != kErrorWriteFailed) return 1;
    const File opened = Open("a");
    if (Read(*opened, 40'000) != old || Write(*opened, large) != kErrorWriteFailed) return 2;
    if (opened->GetSize() != old.size() || Write(*opened, "end") != kSuccess) return 3;
    platform::LimitFileSizes(1);  // too small for the description as well
    return Create("removed") || Open("removed") ? 4 : 0;
  });
  EXPECT_EQ(child.Wait(), 0);
  const File file = Open("a");
  EXPECT_TRUE(Read(*file, 100'000) == old + "end") << file->GetSize();
}

TEST_F(StorageTest, LetsTheLastOfTwoWritersWinWithoutMixing) {
  Save("a", "old");
  const File one = Create("a"), two = Create("a");
  Write(*one, "one ");
  Write(*two, "two ");
  Write(*one, "is whole");
  EXPECT_EQ(Load("a"), "one is whole");
  Write(*two, "is whole");
  EXPECT_EQ(Load("a"), "two is whole");
}

TEST_F(StorageTest, WritesAndReadsOnWorkersInOrder) {
  File file = Create("a");
  for (const char* text : {"one ", "two ", "three"}) {
    EXPECT_EQ(file->AsyncWrite(text, static_cast<uint32_t>(strlen(text)), text), kSuccess);
  }
  EXPECT_EQ(Told("three"), "0 8/5");
  EXPECT_EQ(Told("two "), "0 4/4");
  file = Open("a");
  EXPECT_EQ(file->AsyncRead(13, "all"), kSuccess);
  EXPECT_EQ(file->AsyncRead(13, "more"), kSuccess);
  EXPECT_EQ(Told("more"), "0  13/13");
  EXPECT_EQ(Told("all"), "0 one two three 0/13");

  constexpr uint32_t kMost = 104'857'600;
  const std::string large(kMost + 1, 'x');
  EXPECT_EQ(file->AsyncRead(0, ""), kFailure);
  EXPECT_EQ(file->AsyncRead(kMost + 1, ""), kFailure);
  EXPECT_EQ(file->AsyncRead(kMost, "most"), kSuccess);
  EXPECT_EQ(file->AsyncWrite(large.data(), kMost + 1, ""), kFailure);
  EXPECT_EQ(file->AsyncWrite(nullptr, 1, ""), kFailure);
  EXPECT_EQ(Told("most"), "0  13/104857600");
}

TEST_F(StorageTest, ReadsSavesAboveFourGigabytes) {
  Save("a", "begin");
  std::filesystem::resize_file(Path("cloud_storage/files/a"), 1ull << 32);  // sparse
  const File file = Open("a");
  EXPECT_EQ(file->GetSize(), UINT32_MAX);
  EXPECT_EQ(file->AsyncRead(5, "begin"), kSuccess);
  EXPECT_EQ(Told("begin"), "0 begin 0/5");
}

TEST_F(StorageTest, LosesNothingThatWasAcceptedBeforeTheEnd) {
  const std::string bytes(5'000'000, 'x');
  const auto size = static_cast<uint32_t>(bytes.size());
  File file = Create("closed");
  EXPECT_EQ(file->AsyncWrite(bytes.data(), size, "closed"), kSuccess);
  file->Close();
  EXPECT_EQ(file->AsyncWrite(bytes.data(), size, "late"), kFailure);
  EXPECT_EQ(file->AsyncRead(1, "late"), kFailure);
  EXPECT_EQ(Write(*file, "late"), kErrorWriteFailed);
  EXPECT_EQ(Open("closed")->GetSize(), size) << "behind what waits";
  EXPECT_EQ(Told("closed"), "0 0/5000000");

  file = Create("released");
  EXPECT_EQ(file->AsyncWrite(bytes.data(), size, "released"), kSuccess);
  file.reset();
  Save("released", "newer");
  EXPECT_EQ(Load("released"), "newer") << "what is written later is the later save";

  file = Create("open");
  EXPECT_EQ(file->AsyncWrite(bytes.data(), size, "open"), kSuccess);
  Save("old", "old");
  const File unwritten = Create("old");
  helper_.Shutdown();
  EXPECT_EQ(Common::GetFileSize(Path("cloud_storage/files/open")), size);
  EXPECT_EQ(Common::GetFileSize(Path("cloud_storage/files/old")), 3u);
  EXPECT_FALSE(Open("open"));
  EXPECT_EQ(Told("open"), "0 0/5000000");
  EXPECT_FALSE(told_.contains("released"));
}

TEST_F(StorageTest, DescribesTheFilesAnewWhereTheDescriptionIsDamaged) {
  Save("saves/a", "a");
  MarkStored("saves\\a");
  const std::string path = Path("cloud_storage/files_description.json");
  for (const char* damaged : {"", "{\"Descri", "{}", R"({"DescriptionList":[{"Size":5}]})"}) {
    platform::ReplaceFile(path, damaged);
    EXPECT_EQ(Load("saves/a"), "a") << damaged;
    EXPECT_FALSE(helper_.FilePersisted("saves/a")) << "the cloud may not have it";
  }
  EXPECT_EQ(helper_.SetSyncFileOption("saves/a", {.no_upload = true}), kSuccess);
  EXPECT_THAT(Description(), HasSubstr(R"("Filename":"saves\\a")"));

  Save("b", "b");
  MarkStored("b");
  platform::ReplaceFile(path,
                        R"({"DescriptionList":[{"Filename":"saves\\a","NoUpload":1,"Size":[]},)"
                        R"({"Filename":"b","Modify":"0","Timestamp":5,"IsStreamFile":false}]})");
  EXPECT_EQ(helper_.Folder()->Find("saves\\a")->NoUpload, "1") << "else it would go to the cloud";
  EXPECT_EQ(helper_.Folder()->Find("b")->Timestamp, "5");
  EXPECT_TRUE(helper_.FilePersisted("b"));

  platform::DeleteFile(path);
  EXPECT_EQ(Load("saves/a"), std::to_string(kErrorFileNotFound)) << "nobody has described it";
}

TEST_F(StorageTest, KeepsPlayersAndWorksApart) {
  Save("a", "of Ada");
  const File open = Open("a");
  helper_.SetStorageID(kGame, 42);
  helper_.SetStorageID(kGame, 0);
  EXPECT_EQ(helper_.GetStorageRootPath(),
            folder_ + "\\cloud_storage\\user_space\\42\\formal\\content\\");
  EXPECT_EQ(Save("a", "of the work"), kSuccess);
  EXPECT_EQ(Common::ReadFileToString(Path("cloud_storage/user_space/42/formal/content/files/a")),
            "of the work");
  helper_.SetCloudStorageEnabledForApp(kGame, false);
  EXPECT_FALSE(helper_.IsCloudStorageEnabledForApp());
  EXPECT_TRUE(helper_.IsCloudStorageEnabledForApp(kGame + 1));
  EXPECT_TRUE(helper_.IsCloudStorageEnabledForPlayer());

  EXPECT_TRUE(helper_.IsFolderInUse());
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, 0);
  helper_.ForgetPlayer();
  EXPECT_FALSE(helper_.IsFolderInUse());
  EXPECT_FALSE(Create("a"));
  EXPECT_EQ(result_, kErrorCreateFileFailed) << "nobody plays";
  EXPECT_FALSE(Open("a"));
  EXPECT_EQ(result_, kErrorOpenFileFailed) << "a new player has no save; this one may have";
  EXPECT_EQ(helper_.RemoveFile("a"), kErrorFileDelete);
  EXPECT_FALSE(helper_.ListFiles(std::make_unique<OrvaArray<OrvaBaseString>>().get()));

  SignIn(kPlayer + 1, Path("other"));
  EXPECT_TRUE(Names().empty());
  EXPECT_EQ(helper_.GetStorageID(kGame), 0u);
  EXPECT_TRUE(helper_.IsCloudStorageEnabledForApp());
  EXPECT_EQ(Write(*open, "is Ada's"), kSuccess);
  EXPECT_EQ(Common::ReadFileToString(Path("cloud_storage/files/a")), "is Ada's");
  EXPECT_TRUE(Names().empty());
}

TEST_F(StorageTest, TellsHowMuchRoomIsLeft) {
  CommonInfo::Instance().SetLongValue(LongKey::kStorageQuota, 100);
  Save("saves/a", std::string(30'000, 'x'));
  EXPECT_EQ(helper_.AsyncQueryQuota(), kErrorPlatformOffline);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
  EXPECT_EQ(helper_.AsyncQueryQuota(), kSuccess);
  EXPECT_EQ(Told(""), "0 72400 of 102400");
  platform::ReplaceFile(Path("cloud_storage/files/given up"), std::string(100'000, 'x'));
  Save("only here", std::string(100'000, 'x'));
  helper_.SetSyncFileOption("only here", {.no_upload = true});
  told_.clear();
  EXPECT_EQ(helper_.AsyncQueryQuota(), kSuccess);
  EXPECT_EQ(Told(""), "0 72400 of 102400") << "what does not go to the cloud takes no room there";
  Save("b", std::string(100'000, 'x'));
  told_.clear();
  EXPECT_EQ(helper_.AsyncQueryQuota(), kSuccess);
  EXPECT_EQ(Told(""), "1011009 0 of 102400");
}

TEST(FileDescription, IsWrittenAsOtherMachinesReadIt) {
  EXPECT_EQ(DescriptionsToText({}), R"({"DescriptionList":null})");
  Descriptions files;
  StorageFileDescription& file = files["a\\ä"];
  file.Filename = "a\\ä";
  file.Version = file.Md5 = "5";
  file.IsStreamFile = true;
  const std::string plain =
      R"({"DescriptionList":[{"FileBlocks":null,"Filename":"a\\ä","IsStreamFile":1,"Modify":"",)"
      R"("NoUpload":"0","Remove":"0","Size":"0","Timestamp":""}]})";
  EXPECT_EQ(DescriptionsToText(files), plain);
  file.FileBlocks = {{.StartPos = 1ull << 40, .EndPos = 1ull << 41, .Filename = "b", .Index = 1}};
  const std::string text = DescriptionsToText(files);
  EXPECT_THAT(text, HasSubstr(R"([{"EndPos":"2199023255552","Filename":"b","Index":1,"Modify":0,)"
                              R"("StartPos":"1099511627776"}])"));

  Descriptions read;
  EXPECT_TRUE(ParseDescriptions(text, &read));
  file.Version = "0";
  file.Md5.clear();
  EXPECT_EQ(read, files);
  EXPECT_TRUE(ParseDescriptions(
      R"({"DescriptionList":[{"Filename":"c"},{"Filename":"c","Version":"7"}]})", &read));
  EXPECT_EQ(read.size(), 2u);
  EXPECT_EQ(read["c"].Version, "7") << "the later one";
}

}  // namespace
}  // namespace pelmo
