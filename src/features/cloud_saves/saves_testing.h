// For tests of saves on several machines, each of which is a folder.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/common.h"
#include "cloud_saves/remote_storage.h"
#include "core/sdk_global.h"
#include "platform/process_testing.h"
#include "tasks/task_testing.h"
#include "work_records/works_testing.h"

namespace pelmo {

/// The path of a folder that does not exist yet. It is removed when the process ends.
inline std::string NewFolder(const std::string& name) {
  static const platform::TestFolder all;
  std::filesystem::remove_all(all / name);
  return all / name;
}

inline constexpr uint32_t kEvents[] = {kStorageBeginSyncResult, kStorageDownloadResult,
                                       kStorageUploadResult, kStorageListRecentVersionResult,
                                       kStorageSyncSpecifiedVersionResult};

/// Collects the codes of the synchronisers' events, in their order.
class Told : public IOrvaEvent {
 public:
  Told() {
    for (uint32_t event : kEvents) CallbackMgr::Instance().AddCallback(event, this);
  }
  virtual ~Told() {
    for (uint32_t event : kEvents) CallbackMgr::Instance().RemoveCallback(event, this);
  }

  uint32_t NextCode() {
    const bool came = PumpUntil([this] { return !codes_.empty(); },
                                [] {
                                  PumpTasks();
                                  CallbackMgr::Instance().PeekEvents();
                                });
    EXPECT_TRUE(came);
    if (!came) return UINT32_MAX;
    const uint32_t code = codes_.front();
    codes_.pop_front();
    return code;
  }

  std::deque<uint32_t> codes_;
  std::vector<SpaceWorkVersionInfo> versions_;

 private:
  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    if (event_id == kStorageBeginSyncResult) {
      codes_.push_back(static_cast<StorageBeginSyncResult*>(event)->code);
    } else if (event_id == kStorageDownloadResult) {
      codes_.push_back(static_cast<StorageDownloadResult*>(event)->code);
    } else if (event_id == kStorageUploadResult) {
      codes_.push_back(static_cast<StorageUploadResult*>(event)->code);
    } else {
      codes_.push_back(static_cast<uint32_t>(event->result));
      if (event_id != kStorageListRecentVersionResult) return;
      const auto& list = static_cast<StorageListRecentVersionResult*>(event)->versions;
      versions_.assign(list.begin(), list.end());
    }
  }
};

class Machine {
 public:
  /// `own_folder` is for a game that keeps its saves in a folder of its own.
  Machine(std::string folder, Told* told, std::string own_folder = "", OrvaID player = kAda)
      : root_(std::move(folder)), own_folder_(std::move(own_folder)), told_(*told) {
    Begin(player);
  }

  /// As after a restart of the platform's program, which knows nothing of earlier runs.
  void Begin(OrvaID player = kAda) {
    saves_ = std::make_shared<OrvaRemoteStorageImpl>();
    RemoteStorageGameInfo info;
    info.game_id = kExample;
    info.user_id = player;
    info.file_path = root_ + "/cloud_storage";
    info.total_quota = 1'000'000;
    info.fixed_file_path = own_folder_;
    info.use_fixed_path = !own_folder_.empty();
    EXPECT_TRUE(saves_->Initial(info));
  }

  uint32_t Start() { return saves_->BeginSynchronize(true, false), told_.NextCode(); }
  uint32_t Exit() { return saves_->BeginSynchronize(false, false), told_.NextCode(); }
  uint32_t Upload() { return saves_->SynSvrFromClient(), told_.NextCode(); }
  uint32_t Download() { return saves_->SynClientFromSvr(), told_.NextCode(); }
  OrvaRemoteStorageImpl& saves() { return *saves_; }
  const std::string& root() const { return root_; }

  /// The folder in which the game finds its saves: the work's, as soon as there is one.
  StorageFolder Folder() const { return StorageFolder(ContentRoot()); }
  // What the storage helper does when the game writes or removes a save.
  void Save(const std::string& name, const std::string& text) {
    StorageFolder folder(ContentRoot());
    ASSERT_TRUE(Common::CreateParentFolder(folder.GetFileFullPath(name)));
    ASSERT_TRUE(platform::ReplaceFile(folder.GetFileFullPath(name), text));
    ASSERT_TRUE(folder.Change([&](Descriptions& files) {
      files[name].Filename = name;
      files[name].Modify = "1";
    }));
  }
  void Remove(const std::string& name) {
    StorageFolder folder(ContentRoot());
    ASSERT_TRUE(platform::DeleteFile(folder.GetFileFullPath(name)));
    ASSERT_TRUE(folder.Change([&](Descriptions& files) { files[name].Remove = "1"; }));
  }
  std::string Load(const std::string& name) const {
    return Common::ReadFileToString(Folder().GetFileFullPath(name));
  }
  /// Whether the game's list of saves has this one.
  bool Knows(const std::string& name) const { return Folder().Find(name).has_value(); }

 private:
  std::string ContentRoot() const {
    const std::string root = root_ + "/cloud_storage/";
    const auto works = platform::ListFolder(root + "user_space");
    if (!works || works->empty()) return root;
    return root + "user_space/" + works->front().name + "/formal/content/";
  }

  const std::string root_, own_folder_;
  Told& told_;
  std::shared_ptr<OrvaRemoteStorageImpl> saves_;
};

}  // namespace pelmo
