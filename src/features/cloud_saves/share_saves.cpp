/*
 * Publishes the game's saves as a new mod work and tells the game how it went. Start claims the
 * single slot in `running_`, has NewWork fill in the work, and starts its upload under a unique
 * tag. The upload's event is matched by that tag; it frees the slot and is passed on as a
 * ShareStorageToSpaceWorkResult. A kSuccess from Start means just that the upload has begun.
 */
#include "cloud_saves/share_saves.h"

#include <fmt/core.h>

#include <memory>
#include <string>
#include <utility>

#include "base/common.h"
#include "base/guarded.h"
#include "base/log.h"
#include "core/common_info.h"
#include "orva/callback_mgr.h"
#include "storage/storage_helper.h"
#include "works/user_space.h"

namespace pelmo {
namespace {

/// Lists the saves one by one, since other works and their backups may lie in the same folder.
void GiveSaves(StorageFolder& saves, SpaceWork* work) {
  OrvaArray<OrvaBaseString> paths;
  saves.ForEachFile([&](const std::string& name, const platform::FileInfo&) {
    paths.PushBack(saves.GetFileFullPath(name));
  });
  const std::string description = saves.DescriptionPath();
  // The description goes in by its own path, and a folder without one adds no missing file to the
  // list.
  if (Common::FileExists(description)) paths.PushBack(description);
  work->SetContentFileList(saves.root(), paths);
}

// The caller owns the returned work and must release it, which End does. Returns null without a
// player or a game, or when no work could be created.
SpaceWork* NewWork(const OrvaShareStorageToSpaceWorkOption& option, StorageFolder& saves) {
  UserSpaceRequiredDatas who;
  who.orva_id = CurrentPlayer();
  who.game_id = CurrentGame();
  if (who.orva_id == 0 || who.game_id == 0) return nullptr;
  const std::string folder = CommonInfo::Instance().GetWStringValue(FolderKey::kCloudRootFolder);
  if (!folder.empty()) who.userdata_path = folder + "\\cloud_storage";
  auto* const work = static_cast<SpaceWork*>(
      UserSpaceBaseHelperImpl::Instance().CreateSpaceWork(who, kOrvaSpaceWorkTypeMod));
  if (work == nullptr) return nullptr;
  work->SetName(option.name);
  work->SetDescription(option.description);
  if (!option.preview_path.empty()) work->SetPreviewImage(option.preview_path);
  work->SetVersion(option.version);
  work->SetTags(option.tags);
  GiveSaves(saves, work);
  work->SetShareLevel(static_cast<EnumOrvaSpaceWorkShareLevel>(option.share_level));
  work->SetMetadata(option.metadata_key, option.metadata_value);
  return work;
}

/// Turns the event of the work's upload into the one that the game waits for.
class SavesShare final : public IOrvaEvent {
 public:
  // Never destroyed, so the callback added in the constructor stays valid until the process ends.
  static SavesShare& Instance() {
    static SavesShare& share = *new SavesShare;
    return share;
  }

  OrvaResult Start(const OrvaShareStorageToSpaceWorkOption& option, const std::string& user_data) {
    const auto saves = StorageHvbHelperImpl::Instance().Folder();
    if (!saves) return kFailure;
    const std::string tag = Claim(user_data);
    if (tag.empty()) {
      return ORVA_FAIL(kFailure,
                       "[OrvaRemoteStorage] [StorageHvbHelper::FileShareToSpaceWork] Still in "
                       "publish");
    }
    SpaceWork* const work = NewWork(option, *saves);
    // Stored before StartSync, because the result may arrive before that returns, and End must
    // then find the work to release it. For the same reason `work` must not be used after a
    // successful start.
    running_.With([=](Share& share) { share.work = work; });
    const OrvaResult result = work != nullptr ? work->StartSync(tag) : kFailure;
    if (result == kSuccess) return kSuccess;
    End();
    return ORVA_FAIL(result,
                     "[OrvaRemoteStorage] [StorageHvbHelper::FileShareToSpaceWork] StartSync "
                     "Failed");
  }

 private:
  struct Share {
    std::string tag;  // empty while nothing is shared
    std::string user_data;
    SpaceWork* work = nullptr;
  };

  SavesShare() { CallbackMgr::Instance().AddCallback(kSyncSpaceWorkResult, this); }

  /// The tag of the new work's upload; empty while another share is under way.
  std::string Claim(const std::string& user_data) {
    return running_.With([&](Share& share) -> std::string {
      if (!share.tag.empty()) return {};
      // The counter sets shares apart: with this object at address 4096 the tags are 4096_1, then
      // 4096_2. A late event of the first doesn't match the second.
      share = {.tag = fmt::format("{}_{}", reinterpret_cast<uintptr_t>(this), ++counter_),
               .user_data = user_data};
      return share.tag;
    });
  }

  // Taking the share out and emptying the slot is one step, so the work is released once. `work`
  // is null if NewWork failed.
  Share End() {
    Share share = running_.Exchange({});
    if (share.work != nullptr) share.work->Release();
    return share;
  }

  void OnOrvaEvent(uint32_t /*event_id*/, EventBase* event) override {
    const std::string tag(event->user_data);
    // The empty tag is checked first, because the slot's tag is empty too while nothing is shared,
    // and an event without user data would match it.
    if (tag.empty() || running_.Get().tag != tag) return;
    auto result = std::make_unique<ShareStorageToSpaceWorkResult>();
    result->player = event->player;
    result->game = event->game;
    result->result = event->result;
    result->space_work_id = static_cast<SyncSpaceWorkResult*>(event)->space_work_id;
    // The game gets back its own user data, not the tag. The slot is free before the event is
    // fired, so the game can answer it with another share.
    result->user_data = End().user_data;
    CallbackMgr::Instance().FireEvent(std::move(result));
  }

  Guarded<Share> running_;
  uint32_t counter_ = 0;  // with `running_`
};

}  // namespace

OrvaResult ShareSavesToSpaceWork(const OrvaShareStorageToSpaceWorkOption& option,
                                 const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage] [StorageHvbHelper::FileShareToSpaceWork] Call");
  return SavesShare::Instance().Start(option, std::string(user_data));
}

}  // namespace pelmo
