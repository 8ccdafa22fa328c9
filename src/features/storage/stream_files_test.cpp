/*
 * Runs stream files through their whole life against a sandbox store: opening, writing, closing,
 * listing, renaming, deleting and a change of player. The fixture registers itself for the five
 * stream events, turns each event into a short text and keeps it under the request's user data.
 * Told pumps the callbacks until that text has arrived and takes it out, so tests compare strings
 * such as "0 4+4/4". Stored shows what the store really holds, which can differ from what the
 * library lists. Faults set on the host make chosen requests fail or wait, and stay in force until
 * they are used up or replaced.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <map>

#include "core/common_info.h"
#include "core/sdk_global.h"
#include "object_store/object_store_testing.h"
#include "orva/callback_mgr.h"
#include "platform/process_testing.h"
#include "storage/storage_helper.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

constexpr OrvaGameID kGame = 2000123;
constexpr OrvaID kPlayer = 700001;
// Mode 1 starts the file anew, mode 2 appends, and the default refuses writes. With a temp object
// the bytes go to a separate object, which takes the file's name after Close.
constexpr OrvaStreamFileOption kRead{}, kAnew{.open_mode = 1}, kAppend{.open_mode = 2};
constexpr OrvaStreamFileOption kReplace{.use_temp_object = 1, .open_mode = 1};
constexpr OrvaStreamFileOption kAppendToTemp{.use_temp_object = 1, .open_mode = 2};

class StreamFilesTest : public platform::FolderTest, public IOrvaEvent {
 protected:
  StreamFilesTest() {
    OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
    CommonInfo::Instance().SetLongValue(LongKey::kGame, kGame);
    CommonInfo::Instance().SetLongValue(LongKey::kPlayer, kPlayer);
    CommonInfo::Instance().SetWStringValue(FolderKey::kCloudRootFolder, folder_);
    helper_.SetStorageID(kGame, storage_id_);
    for (uint32_t event : kEvents) CallbackMgr::Instance().AddCallback(event, this);
  }
  ~StreamFilesTest() override {
    // The host is shared by the tests, so a fault that is left over would hit the next one. The
    // callbacks are removed because they point to this object.
    host_.SetFaults("[]");
    for (uint32_t event : kEvents) CallbackMgr::Instance().RemoveCallback(event, this);
  }

  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    EXPECT_EQ(event->player + event->game, 0u);
    // The text begins with the result. A write adds offset+written/tried, so "0 8+5/5" means that
    // 5 of 5 bytes went in at offset 8. A read adds its data after a space, which is why a failed
    // one ends in a space.
    std::string told = std::to_string(event->result);
    if (event_id == kAsyncWriteStreamFileResult) {
      const auto& write = *static_cast<AsyncWriteStreamFileResult*>(event);
      told += fmt::format(" {}+{}/{}", write.offset, write.written_length, write.try_write_length);
    } else if (event_id == kAsyncReadStreamFileResult) {
      told += ' ' + std::string(static_cast<AsyncReadStreamFileResult*>(event)->data);
    } else if (event_id == kAsyncListFileResult) {
      const auto& list = *static_cast<AsyncListFileResult*>(event);
      for (const auto& file : list.file_list) {
        told += fmt::format(" {}:{}", file.filename.text(), file.file_size);
      }
      told += fmt::format(" of {}", list.all_file_num);
    } else if (event_id == kAsyncRenameStreamFileResult) {
      const auto& rename = *static_cast<AsyncRenameStreamFileResult*>(event);
      told += fmt::format(" {} {}", rename.old_filename.text(), rename.new_filename.text());
    } else {
      told += fmt::format(" {}", static_cast<AsyncDeleteStreamFileResult*>(event)->filename.text());
    }
    order_.push_back(std::string(event->user_data));
    // A second event with the same user data replaces the first, so a test that reuses a text must
    // call Told in between.
    told_[order_.back()] = told;
  }
  /// The result of the event with this user data.
  std::string Told(const std::string& user_data) {
    EXPECT_TRUE(PumpUntil([&] {
      CallbackMgr::Instance().PeekEvents();
      return told_.contains(user_data);
    })) << user_data;
    // Taking the entry out lets the next request with the same user data wait for its own event.
    // After a timeout there is no entry, and reading the empty node would be undefined behaviour.
    auto told = told_.extract(user_data);
    return told.empty() ? "nothing" : told.mapped();
  }

  using File = std::unique_ptr<IOrvaStreamFile, void (*)(IOrvaStreamFile*)>;
  // The deleter releases the file but doesn't close it, a difference that some tests rely on. A
  // refused open gives null, for which unique_ptr doesn't call the deleter.
  File Open(const std::string& name, const OrvaStreamFileOption& option) {
    return {helper_.OpenStreamFile(name, option, &result_),
            [](IOrvaStreamFile* file) { file->Release(); }};
  }
  // The bytes serve as user data, too, so a write is looked up by its own text.
  static OrvaResult Write(const File& file, const std::string& bytes) {
    return file->AsyncWrite(bytes.data(), static_cast<uint32_t>(bytes.size()), bytes);
  }
  std::string Written(const File& file, const std::string& bytes) {
    const OrvaResult result = Write(file, bytes);
    // A write that is refused at once sends no event. Waiting for one would time out, so the plain
    // error number is returned.
    return result == kSuccess ? Told(bytes) : std::to_string(result);
  }
  void Save(const std::string& name, const std::string& bytes,
            const OrvaStreamFileOption& option = kReplace) {
    const File file = Open(name, option);
    EXPECT_TRUE(Written(file, bytes).starts_with("0 ")) << bytes;
    EXPECT_EQ(file->Close(), kSuccess);
  }
  std::string Load(const std::string& name) {
    const File file = Open(name, kRead);
    EXPECT_EQ(file->AsyncRead(0, 1000, "load"), kSuccess);
    return Told("load");
  }
  std::string List(const std::string& pattern, const OrvaListStreamFileOption& option = {}) {
    EXPECT_EQ(helper_.AsyncListStreamFiles(pattern, option, "list"), kSuccess);
    return Told("list");
  }
  auto Stored() const { return StoredObjects(host_, storage_id_); }
  // Polls, because a file gets its name on a worker after Close has returned.
  bool IsStored(const std::map<std::string, uint64_t>& objects) const {
    return PumpUntil([&] { return Stored() == objects; });
  }

  static constexpr uint32_t kEvents[] = {kAsyncListFileResult, kAsyncRenameStreamFileResult,
                                         kAsyncDeleteStreamFileResult, kAsyncReadStreamFileResult,
                                         kAsyncWriteStreamFileResult};
  const SandboxHost& host_ = SandboxHost::Instance();
  // Made anew for each test, so objects of one don't show up in another. It is initialised before
  // the constructor's body, which passes it on.
  const uint64_t storage_id_ = NewStorage(kPlayer, kGame);
  StorageHvbHelperImpl& helper_ = StorageHvbHelperImpl::Instance();
  OrvaResult result_ = kFailure;
  std::map<std::string, std::string> told_;
  std::vector<std::string> order_;
};

TEST_F(StreamFilesTest, TakeTheirNamesWhenTheyAreClosed) {
  File file = Open("saves/big.bin", kReplace);
  EXPECT_EQ(file->GetFilename(), "saves%5Cbig.bin");
  for (const char* text : {"one ", "two ", "three"}) EXPECT_EQ(Write(file, text), kSuccess);
  // Waiting for the last write first shows that the earlier events have come by then. The offsets
  // add up the lengths before: 4 + 4 = 8, and 8 + 5 gives the 13 bytes stored below.
  EXPECT_EQ(Told("three"), "0 8+5/5");
  EXPECT_EQ(Told("two "), "0 4+4/4");
  EXPECT_THAT(order_, ElementsAre("one ", "two ", "three"));
  EXPECT_THAT(Stored(), ElementsAre(Pair("orva_streamfile_tmp_saves%5Cbig.bin", 13)));
  EXPECT_EQ(List("*"), "0 of 0");
  EXPECT_EQ(file->Close(), kSuccess);
  EXPECT_EQ(Load("saves\\big.bin"), "0 one two three") << "at once";
  EXPECT_THAT(Stored(), ElementsAre(Pair("saves%5Cbig.bin", 13)));
  file = Open("saves//big.bin", kRead);
  EXPECT_EQ(file->GetSize(), 13u) << "nobody has asked the store";
  EXPECT_EQ(file->AsyncRead(4, 3, "part"), kSuccess);
  // Offset 13 is the first one behind the 13 bytes, so this read fails with its event and not at
  // the call.
  EXPECT_EQ(file->AsyncRead(13, 3, "behind"), kSuccess);
  EXPECT_EQ(Told("part"), "0 two");
  EXPECT_EQ(Told("behind"), "1010001 ");
  EXPECT_EQ(Load("none"), "1011000 ");
}

TEST_F(StreamFilesTest, KeepTheOldOneUntilTheNewOneIsWhole) {
  Save("a", "old");
  const std::string temp = "orva_streamfile_tmp_a";
  // The file is a temporary that is released at the end of this statement without a Close. Its
  // temp object therefore stays, and "a" keeps the old bytes.
  EXPECT_TRUE(Written(Open("a", kReplace), "new").starts_with("0 0+"));
  EXPECT_THAT(Stored(), ElementsAre(Pair("a", 3), Pair(temp, 3))) << "released, not closed";
  EXPECT_EQ(Load("a"), "0 old");
  Save("a", "newer");
  EXPECT_EQ(Load("a"), "0 newer") << "without what was left over";

  File file = Open("a", kReplace);
  EXPECT_TRUE(Written(file, "first ").starts_with("0 "));
  // Holds the next POST for a second, so "second" is still on its way and "third" is waiting when
  // Close comes. Close cancels them and reports that the file lacks writes.
  host_.SetFaults(R"([{"do": "delay", "seconds": 1, "op": "POST", "times": 1}])");
  Write(file, "second");
  Write(file, "third");
  EXPECT_EQ(file->Close(), kErrorStreamWritesCanceled);
  EXPECT_EQ(file->Close(), kErrorStreamWritesCanceled) << "it is not whole";
  EXPECT_EQ(Load("a"), "0 newer");

  file = Open("a", kReplace);
  host_.SetFaults(R"([{"do": "status", "op": "POST", "times": 1}])");
  EXPECT_EQ(Written(file, "again"), "1010001 0+0/5");
  // Repeating the failed write with the same bytes makes up for it: it goes to offset 0 again, and
  // Close succeeds.
  EXPECT_EQ(Written(file, "again"), "0 0+5/5");
  EXPECT_EQ(file->Close(), kSuccess);
  EXPECT_EQ(Load("a"), "0 again");
}

TEST_F(StreamFilesTest, GetTheirNamesLaterWhereTheNetworkFails) {
  const std::string temp = "orva_streamfile_tmp_a";
  const auto save_without_name = [&](const char* fault, const std::string& bytes) {
    Save("a", "old");
    // Reads the old file before the fault is set, so that its own close is over and can't use up
    // the fault.
    EXPECT_EQ(Load("a"), "0 old");
    const File file = Open("a", kReplace);
    EXPECT_TRUE(Written(file, bytes).starts_with("0 "));
    host_.SetFaults(R"([{"do": "status", "times": 1, "op": ")" + std::string(fault) + "\"}]");
    // Close succeeds although the request that follows it fails, since the bytes are already whole
    // in the temp object. A later use of the name finishes the work.
    EXPECT_EQ(file->Close(), kSuccess);
    // The fault must hit this request and not the next one that uses the name.
    EXPECT_TRUE(PumpUntil([&] {
      const Json::Value requests = host_.AskJson("/sandbox/requests");
      return std::ranges::any_of(requests, [&](const Json::Value& request) {
        return request["op"] == fault && request["status"] == 500;
      });
    }));
    EXPECT_EQ(Stored()[temp], bytes.size());
  };
  save_without_name("PUT", "new");
  // Listing finishes open closes first. "old" and "new" are both 3 bytes long, so it takes the
  // Load below to tell which one is there.
  EXPECT_EQ(List("*"), "0 a:3 of 1");
  EXPECT_EQ(Load("a"), "0 new");
  save_without_name("DELETE", "newer");
  const File file = Open("a", kAppend);
  // Appending has to finish the close first, too: it goes on at offset 5, behind "newer", and
  // leaves 5 + 6 = 11 bytes under the real name.
  EXPECT_EQ(Written(file, " still"), "0 5+6/6");
  EXPECT_EQ(Load("a"), "0 newer still");
  EXPECT_THAT(Stored(), ElementsAre(Pair("a", 11)));
}

TEST_F(StreamFilesTest, BeginAsTheyAreOpened) {
  Save("a", "0123", kAnew);
  const struct {
    OrvaStreamFileOption option;
    std::string told, result;
  } cases[] = {{kAppend, "0 4+2/2", "0123ab"},
               {kAppendToTemp, "0 4+2/2", "0123ab"},
               {kAnew, "0 0+2/2", "ab"},
               {kReplace, "0 0+2/2", "ab"},
               {kRead, "1011018", "0123"}};
  // Each case starts from the same 4 bytes, so offset 4 means appended and 0 means replaced. The
  // read-only case has no event and thus yields a bare number.
  for (const auto& [option, told, result] : cases) {
    Save("a", "0123", kAnew);
    File file = Open("a", option);
    EXPECT_EQ(file->AsyncRead(0, 1, "read"), kSuccess);
    EXPECT_EQ(Told("read"), "0 0") << "which decides nothing about writes";
    EXPECT_EQ(Written(file, "ab"), told) << result;
    EXPECT_EQ(file->Close(), kSuccess);
    file.reset();
    EXPECT_EQ(Load("a"), "0 " + result);
  }

  const File file = Open("a", kAnew);
  // Fails the HEAD request made for the first write. The file isn't prepared by that, so the next
  // write prepares it again and still replaces the old contents.
  host_.SetFaults(R"([{"do": "status", "op": "HEAD", "times": 1}])");
  EXPECT_EQ(Written(file, "lost"), "1010001 0+0/4");
  EXPECT_EQ(Written(file, "new"), "0 0+3/3") << "in place of the old one";
  EXPECT_EQ(Load("a"), "0 new");
  file->Close();
  // Without "times" the fault stays, so the old object can't be removed. Both writes are refused,
  // and their offset 3 is the length of "new", which is still there.
  host_.SetFaults(R"([{"do": "status", "op": "DELETE"}])");
  const File refused = Open("a", kAnew);
  EXPECT_EQ(Written(refused, "x"), "1011019 3+0/1");
  EXPECT_EQ(Written(refused, "y"), "1011019 3+0/1");
}

TEST_F(StreamFilesTest, AreFoundByTheirNames) {
  // Each file contains its own name as the game spells it, so the sizes are those of the plain
  // names: "saves/4.sav" has 11 bytes.
  for (const char* name : {"1", "2.sav", "3.sav.bak", "saves/4.sav", "5 5.sav"}) Save(name, name);
  ASSERT_TRUE(IsStored(
      {{"1", 1}, {"2.sav", 5}, {"3.sav.bak", 9}, {"saves%5C4.sav", 11}, {"5%205.sav", 7}}));
  const struct {
    std::string pattern;
    OrvaListStreamFileOption option;
    std::string list;
  } cases[] = {{"*", {1, 2}, "0 2.sav:5 3.sav.bak:9 of 5"},
               {"*", {3}, "0 5%205.sav:7 saves%5C4.sav:11 of 5"},
               {"*.sav", {}, "0 2.sav:5 5%205.sav:7 saves%5C4.sav:11 of 3"},
               {"saves/*", {}, "0 saves%5C4.sav:11 of 1"},
               {"2.s.v", {}, "0 2.sav:5 of 1"},
               {"(", {}, "0 of 0"},
               {std::string(100'000, 'x'), {}, "0 of 0"}};
  // A dot matches any character, so "2.s.v" finds "2.sav". Patterns that are invalid or longer
  // than 1024 characters give an empty list and no error.
  for (const auto& [pattern, option, list] : cases) EXPECT_EQ(List(pattern, option), list);
  EXPECT_EQ(Load("saves%5C4.sav"), "0 saves/4.sav") << "as the list says it";

  EXPECT_EQ(helper_.AsyncRenameStreamFile("1", "new/1 1", "rename"), kSuccess);
  EXPECT_EQ(Told("rename"), "0 1 new/1 1");
  EXPECT_EQ(Load("new/1 1"), "0 1");
  EXPECT_EQ(Open("new/1 1", kRead)->GetSize(), 1u);
  EXPECT_EQ(helper_.AsyncRenameStreamFile("2.sav", "new/1 1", "rename"), kSuccess);
  EXPECT_EQ(Told("rename"), "1010001 2.sav new/1 1") << "the name is taken";

  EXPECT_EQ(helper_.AsyncDeleteStreamFile("new/1 1", "delete"), kSuccess);
  EXPECT_EQ(Told("delete"), "0 new%5C1%201");
  // Opening doesn't need an existing object, so deleting a missing file is accepted at first and
  // fails in its event.
  EXPECT_EQ(helper_.AsyncDeleteStreamFile("new/1 1", "delete"), kSuccess);
  EXPECT_EQ(Told("delete"), "1010001 new%5C1%201");
  EXPECT_EQ(List("new*"), "0 of 0");
  EXPECT_EQ(Open("new/1 1", kRead)->GetSize(), 0u);
  host_.SetFaults(R"([{"do": "status", "op": "list"}])");
  EXPECT_EQ(List("*"), "1010001 of 0");
}

TEST_F(StreamFilesTest, AreOneForAllWhoOpenThem) {
  File one = Open("a/b", kAnew), two = Open("a\\b", kRead);
  EXPECT_EQ(one.get(), two.get());
  one.reset();
  // The second opener asked for reading, but shares the object that was opened for writing.
  // Releasing the first holder doesn't end it.
  EXPECT_EQ(Written(two, "kept"), "0 0+4/4");
  EXPECT_EQ(two->Close(), kSuccess);
  EXPECT_EQ(Written(two, "late"), "1010001 4+0/4");
  one = Open("a/b", kAppend);
  // The closed file is still held here, yet the name gives a new object, which can write again.
  EXPECT_NE(one.get(), two.get());
  helper_.AsyncDeleteStreamFile("a/b", "delete");
  EXPECT_EQ(Told("delete"), "0 a%5Cb");
  EXPECT_THAT(Stored(), IsEmpty());
}

TEST_F(StreamFilesTest, RefuseWhatCannotBe) {
  EXPECT_FALSE(Open(std::string(256, 'a'), kRead));
  EXPECT_EQ(result_, kErrorStreamNameTooLong);
  for (const char* name : {"", "/", ".."}) {
    EXPECT_FALSE(Open(name, kRead)) << name;
    EXPECT_EQ(result_, kErrorOpenFileFailed);
    EXPECT_EQ(helper_.AsyncDeleteStreamFile(name, ""), kErrorStreamDeleteFailed);
    // The new name is checked before "a" is opened, so these names get the error for long names
    // and not the one for a failed rename.
    EXPECT_EQ(helper_.AsyncRenameStreamFile("a", name, ""), kErrorStreamNameTooLong);
  }
  constexpr uint32_t kTooMuch = 104'857'600;
  const File file = Open("a", kAnew);
  EXPECT_EQ(file->AsyncWrite("", 0, ""), kErrorStreamWriteArguments);
  EXPECT_EQ(file->AsyncWrite(nullptr, 1, ""), kErrorStreamWriteArguments);
  // The buffer is far shorter than the size given, so the size must be refused before the bytes
  // are touched. The limit itself is already too much.
  EXPECT_EQ(file->AsyncWrite("", kTooMuch, ""), kErrorStreamWriteArguments);
  EXPECT_EQ(file->AsyncRead(-1, 1, ""), kErrorStreamReadArguments);
  EXPECT_EQ(file->AsyncRead(0, kTooMuch, ""), kErrorStreamReadArguments);

  helper_.SetCloudStorageEnabledForPlayer(kGame, false);
  EXPECT_FALSE(Open("b", kRead));
  EXPECT_EQ(result_, kErrorStorageOffForPlayer);
  // From here on two or more reasons apply at once, which pins their order: offline comes before
  // the app's setting, and that before the player's.
  helper_.SetCloudStorageEnabledForApp(kGame, false);
  EXPECT_EQ(helper_.AsyncListStreamFiles("*", {}, ""), kErrorStorageOffForApp);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  EXPECT_FALSE(Open("b", kRead));
  EXPECT_EQ(result_, kErrorPlatformOffline);
  EXPECT_EQ(helper_.AsyncListStreamFiles("*", {}, ""), kErrorPlatformOffline);
}

TEST_F(StreamFilesTest, StayWithTheirPlayer) {
  Save("a", "Ada's");
  const File file = Open("a", kAppend), written = Open("b", kAnew);
  // Delays the requests for "b", so that its first write is under way when the player is
  // forgotten. The other two are waiting behind it, and all three must still send their events.
  host_.SetFaults(R"([{"do": "delay", "seconds": 1, "path": "/StreamFile/b"}])");
  for (const char* bytes : {"1", "2", "3"}) EXPECT_EQ(Write(written, bytes), kSuccess);
  helper_.ForgetPlayer();
  for (const char* bytes : {"1", "2", "3"}) EXPECT_EQ(Told(bytes), "1010001 0+0/1");
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, kPlayer + 1);
  // This file had no request pending, but it stays bound to the old player and fails even after
  // the new one is set.
  EXPECT_EQ(Written(file, "x"), "1010001 0+0/1") << "cancelled";
  const File others = Open("a", kRead);
  EXPECT_NE(others.get(), file.get());
  EXPECT_EQ(others->GetSize(), 0u);
  EXPECT_EQ(others->AsyncRead(0, 5, "read"), kSuccess);
  EXPECT_EQ(Told("read"), "1010001 ");
  EXPECT_TRUE(IsStored({{"a", 5}}));
}

}  // namespace
}  // namespace pelmo
