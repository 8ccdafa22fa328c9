/*
 * Follows one share from the call to the finished work. The listener signs up for the result event
 * while it lives, the test pumps tasks and events until that event arrives, and then asks for the
 * versions of the new work to see which files went into it. Results arrive only while something
 * pumps, so between the call and the wait the share stays under way.
 */
#include "cloud_saves/share_saves.h"

#include <gtest/gtest.h>

#include <optional>

#include "base/common.h"
#include "core/common_info.h"
#include "orva/callback_mgr.h"
#include "platform/process_testing.h"
#include "storage/storage_helper.h"
#include "tasks/task_testing.h"
#include "work_records/works_testing.h"
#include "works/user_space.h"

namespace pelmo {
namespace {

struct SharedTold : IOrvaEvent {
  SharedTold() { CallbackMgr::Instance().AddCallback(kShareStorageToSpaceWorkResult, this); }
  virtual ~SharedTold() {
    CallbackMgr::Instance().RemoveCallback(kShareStorageToSpaceWorkResult, this);
  }
  void OnOrvaEvent(uint32_t, EventBase* event) override {
    last = *static_cast<ShareStorageToSpaceWorkResult*>(event);
  }
  // The old result is dropped first, so a second wait needs an event of its own.
  bool Comes() {
    last.reset();
    return PumpUntil([this] { return last.has_value(); },
                     [] {
                       PumpTasks();
                       CallbackMgr::Instance().PeekEvents();
                     });
  }

  std::optional<ShareStorageToSpaceWorkResult> last;
};

TEST(SharedSaves, BecomeAWorkOfThePlayer) {
  const WorkCaller ada = AdaCalls();
  const platform::TestFolder folder;
  CommonInfo& common = CommonInfo::Instance();
  OrvaShareStorageToSpaceWorkOption option;
  option.name = "My saves";
  option.version = "1.0";
  // The test has set no folder, game or player yet, so there is nothing to share.
  EXPECT_EQ(ShareSavesToSpaceWork(option, "nobody"), kFailure);

  common.SetWStringValue(FolderKey::kCloudRootFolder, folder.path());
  common.SetLongValue(LongKey::kGame, kExample);
  common.SetLongValue(LongKey::kPlayer, kAda);
  // Each file holds the 7 bytes of "level 1". A version of 7 bytes therefore means that one of
  // them was taken; both would make 14.
  for (const char* file : {"files\\a.sav", "user_space\\7\\formal\\content\\other.sav"}) {
    const std::string path = StorageHvbHelperImpl::Instance().GetStorageRootPath() + file;
    ASSERT_TRUE(Common::CreateParentFolder(path) && platform::ReplaceFile(path, "level 1"));
  }
  SharedTold told;
  ASSERT_EQ(ShareSavesToSpaceWork(option, "mine"), kSuccess);
  EXPECT_EQ(ShareSavesToSpaceWork(option, "too early"), kFailure);
  ASSERT_TRUE(told.Comes());
  EXPECT_EQ(told.last->result, kSuccess);
  EXPECT_STREQ(told.last->user_data.text(), "mine");

  std::vector<SpaceWorkVersionInfo> versions;
  EXPECT_EQ(SyncQuerySpaceWorkVersions(ada, told.last->space_work_id, &versions), kSuccess);
  ASSERT_EQ(versions.size(), 1u);
  EXPECT_EQ(versions[0].file_size, 7u) << "one save, and no other works";

  EXPECT_EQ(ShareSavesToSpaceWork(option, "again"), kSuccess);
  EXPECT_TRUE(told.Comes());
  // `CommonInfo` is one instance for the whole process, so these values would otherwise reach
  // later tests.
  common.SetLongValue(LongKey::kPlayer, 0);
  common.Clear(FolderKey::kCloudRootFolder);
}

}  // namespace
}  // namespace pelmo
