#include "api/storage_link.h"

#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "account/player.h"
#include "base/guarded.h"
#include "cloud_saves/identity_files.h"
#include "cloud_saves/local_saves.h"
#include "cloud_saves/remote_storage.h"
#include "cloud_saves/share_saves.h"
#include "cloud_saves/sync_session.h"
#include "core/common_info.h"
#include "platform/file.h"
#include "storage/storage_helper.h"
#include "tasks/stop.h"
#include "tasks/task.h"
#include "work_content/installed_content.h"
#include "works/user_space.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

/// The last message of the client about saves, whoever is signed in to the game. Its lock is held
/// while the message is applied, so that no other player signs in meanwhile.
Guarded<OrvaGameInitializeInfo>& ClientInfo() {
  static auto& info = *new Guarded<OrvaGameInitializeInfo>;
  return info;
}

/// Sets the folder of the saves. It can't change while the game runs: only the first folder counts,
/// and none when the game has saves in another place already.
void ApplyPlace(const OrvaGameInitializeInfo& info) {
  CommonInfo& common = CommonInfo::Instance();
  if (!common.GetWStringValue(FolderKey::kCloudRootFolder).empty() ||
      StorageHvbHelperImpl::Instance().IsFolderInUse()) {
    return;
  }
  StorageHvbHelper::Instance().SetStorageID(info.game_id(), info.storage_id());
  if (info.user_data_path().empty()) return;
  common.SetWStringValue(FolderKey::kCloudRootFolder, info.user_data_path());
}

/// The folders of a player who has left, for when the player comes back.
struct Places {
  OrvaGameInitializeInfo saves;  // in the form in which the client tells it
  std::string user_data;         // empty when the client has named no folder
};

/// The folders of the player who leaves. Nothing when the player's saves have no place yet.
std::optional<Places> PlacesOf(OrvaID leaving) {
  const CommonInfo& common = CommonInfo::Instance();
  StorageHvbHelperImpl& helper = StorageHvbHelperImpl::Instance();
  if (leaving == 0 ||
      (common.GetWStringValue(FolderKey::kCloudRootFolder).empty() && !helper.IsFolderInUse())) {
    return std::nullopt;
  }
  OrvaGameInitializeInfo saves;
  saves.set_game_id(CurrentGame());
  saves.set_user_data_path(helper.FolderOf(leaving));
  saves.set_storage_id(helper.GetStorageID(CurrentGame()));
  saves.set_quota(common.GetLongValue(LongKey::kStorageQuota));
  saves.set_enable_storage_for_app(helper.IsCloudStorageEnabledForApp());
  saves.set_enable_storage_for_player(helper.IsCloudStorageEnabledForPlayer());
  return Places{saves, common.GetWStringValue(FolderKey::kUserDataFolder)};
}

void GiveBack(const Places& places) {
  ApplyToPlayer(places.saves);
  CommonInfo& common = CommonInfo::Instance();
  common.Clear(FolderKey::kUserDataFolder);
  if (!places.user_data.empty()) {
    common.SetWStringValue(FolderKey::kUserDataFolder, places.user_data);
  }
}

/// The number of the work with the player's saves. It is read from the disk for a game that is
/// started before the platform's program has asked the cloud.
OrvaSpaceWorkID FindStorageID(const OrvaGameInitializeInfo& info) {
  StorageHvbHelperImpl& helper = StorageHvbHelperImpl::Instance();
  const OrvaSpaceWorkID known = helper.GetStorageID(info.game_id(), info.orva_id());
  if (known != 0 || info.user_data_path().empty()) return known;
  const OrvaSpaceWorkID work = FindWorkWithSaves(info.user_data_path() + "\\cloud_storage");
  // Without the player's number, the work would count for the next player too.
  if (work != 0 && info.orva_id() != 0) {
    helper.SetStorageID(info.game_id(), info.orva_id(), work);
  }
  return work;
}

LocalSaves SavesOf(const OrvaGameInitializeInfo& info) {
  RemoteStorageGameInfo place;
  place.file_path = info.user_data_path() + "\\cloud_storage";
  return LocalSaves(place);
}

}  // namespace

void StartStorageLink() {
  StorageHvbHelperImpl::Instance().SetPartners(
      {.create_remote_storage = []() -> IOrvaStorage* { return new OrvaRemoteStorage; },
       .share_to_space_work = ShareSavesToSpaceWork,
       .finish_replacement =
           [](const std::string& cloud_storage, uint64_t storage_id) {
             FinishReplacementIfUnclaimed(storage_id,
                                          GenerateLocalPath(cloud_storage, storage_id, ""));
           },
       .find_work = FindWorkWithSaves});
}

void ChangePlayerOfSaves(OrvaID leaving, const Player& next) {
  // While the game runs, the folder of each player who was signed in stays the same.
  static auto& left = *new std::map<OrvaID, Places>;
  OrvaRemoteStorageImpl::OnPlayerLeaves();
  ClientInfo().With([&](const OrvaGameInitializeInfo& info) {
    if (auto places = PlacesOf(leaving)) left[leaving] = *std::move(places);
    StorageHvbHelperImpl::Instance().ForgetPlayer();
    CommonInfo::Instance().Clear(FolderKey::kUserDataFolder);
    if (const auto known = left.find(next.id); known != left.end()) GiveBack(known->second);
    if (IsAbout(info, next.id, next.account)) ApplyToPlayer(info);
  });
}

bool IsAbout(const OrvaGameInitializeInfo& info, OrvaID player, uint64_t account) {
  if (info.orva_id() != 0) return info.orva_id() == player;
  return info.hvb_id() != 0 && info.hvb_id() == account;
}

void ApplyToPlayer(const OrvaGameInitializeInfo& info) {
  StorageHvbHelper& helper = StorageHvbHelper::Instance();
  if (!info.user_data_path().empty()) {
    CommonInfo::Instance().SetWStringValue(FolderKey::kUserDataFolder, info.user_data_path());
    FinishReplacementsBelow(info.user_data_path());
  }
  if (info.has_quota()) {
    CommonInfo::Instance().SetLongValue(LongKey::kStorageQuota, info.quota());
  }
  if (info.has_enable_storage_for_app()) {
    helper.SetCloudStorageEnabledForApp(info.game_id(), info.enable_storage_for_app() != 0);
  }
  if (info.has_enable_storage_for_player()) {
    helper.SetCloudStorageEnabledForPlayer(info.game_id(), info.enable_storage_for_player() != 0);
  }
  ApplyPlace(info);
}

void CompleteStorageID(const OrvaGameInitializeInfo& info) {
  if (info.game_id() != CurrentGame() || !info.has_storage_id()) return;
  ClientInfo().With([&](OrvaGameInitializeInfo& last) {
    const bool names_account_alone = last.orva_id() == 0 && last.hvb_id() != 0;
    if (names_account_alone && last.hvb_id() == info.hvb_id()) {
      last.set_storage_id(info.storage_id());
    }
  });
}

void ApplyStorage(const OrvaGameInitializeInfo& info) {
  if (info.game_id() != CurrentGame()) return;
  ClientInfo().With([&](OrvaGameInitializeInfo& last) {
    last = info;
    if (IsAbout(info, CurrentPlayer(), CurrentAccount())) ApplyToPlayer(info);
  });
}

OrvaGameInitializeInfo LastClientInfo() { return ClientInfo().Get(); }

void ApplyStorageSwitches(const OrvaCloudStorageEnableInfo& info) {
  ClientInfo().With([&](OrvaGameInitializeInfo& last) {
    if (info.game_id() != last.game_id()) return;
    last.set_enable_storage_for_app(info.enable_storage_for_app());
    last.set_enable_storage_for_player(info.enable_storage_for_player());
    if (IsAbout(last, CurrentPlayer(), CurrentAccount())) ApplyToPlayer(last);
  });
}

void FillStorage(OrvaGameInitializeInfo* info) {
  StorageHvbHelperImpl& helper = StorageHvbHelperImpl::Instance();
  const OrvaGameID game_id = info->game_id();
  if (!info->has_storage_id()) {
    if (const OrvaSpaceWorkID work = FindStorageID(*info); work != 0) info->set_storage_id(work);
  }
  if (!info->has_enable_storage_for_app()) {
    info->set_enable_storage_for_app(helper.IsCloudStorageEnabledForApp(game_id) ? 1 : 0);
  }
  if (!info->has_enable_storage_for_player()) {
    info->set_enable_storage_for_player(helper.IsCloudStorageEnabledForPlayer(game_id) ? 1 : 0);
  }
}

void NotePlayers(OrvaGameID game_id, std::set<OrvaID> players) {
  SyncSession::SetPlayersOf(game_id, std::move(players));
  OrvaRemoteStorageImpl::OnGameStarts();
}

bool AreSavesMoving(const OrvaGameInitializeInfo& info) {
  return MovesSaves::IsMarked(info.game_id(), info.orva_id()) ||
         (!info.user_data_path().empty() && SavesOf(info).AreInBothFolders());
}

void AwaitSaves(const OrvaGameInitializeInfo& info) {
  const WaitsForOthers waits;  // the run that moves them needs workers
  while (MovesSaves::IsMarked(info.game_id(), info.orva_id())) {
    if (WaitForStop(std::chrono::milliseconds(5))) return;
  }
  static auto& joins = *new std::mutex;  // several processes of the game may start at once
  const std::lock_guard lock(joins);
  SavesOf(info).JoinLocalWork();
}

void NoteGameEnd(OrvaGameID game_id, const std::string& user_data_path, bool crashed) {
  if (user_data_path.empty()) return;
  const std::string saves = user_data_path + "\\cloud_storage";
  if (crashed) {
    SaveGameCrashIdentify(saves, game_id);
  } else {
    platform::DeleteFile(GameCrashIdentifyPath(saves, game_id));
  }
}

}  // namespace pelmo
