#include "content/dlc_helper.h"

#include <iterator>

#include "base/common.h"
#include "base/log.h"
#include "content/uninstall.h"
#include "core/common_info.h"
#include "link/named_pipe_mgr.h"

namespace pelmo {

OrvaDlcHelper& OrvaDlcHelper::Instance() { return OrvaDlcHelperImpl::Instance(); }

OrvaDlcHelperImpl& OrvaDlcHelperImpl::Instance() {
  static OrvaDlcHelperImpl& helper = *new OrvaDlcHelperImpl;
  return helper;
}

bool OrvaDlcHelperImpl::Initialize(const OrvaDlcInitInfo* init) {
  if (init == nullptr) return ORVA_FAIL(false, "[OrvaDlcHelper]Initialize, no init info");
  const OrvaGameID game_id = init->game_id;
  if (init->is_platform == 0) {
    {
      ScopedCriticalSection lock(lock_);
      is_game_ = true;
      game_id_ = game_id;
      if (init->player != 0) player_id_ = init->player;
    }
    return GetDlcListFromPlatform();
  }

  // A path without a terminating zero has been cut off, and one without a parent would make the
  // root folder the place of the data: both are refused.
  const char16_t* end = std::find(std::begin(init->folder_path), std::end(init->folder_path), 0);
  const std::string data_folder =
      Common::GetFolderOfPath(platform::WideToUtf8({init->folder_path, end}));
  if (end == std::end(init->folder_path) || data_folder.empty()) {
    return ORVA_FAIL(false, "[OrvaDlcHelper]Initialize, folder path is invalid");
  }
  {
    ScopedCriticalSection lock(lock_);
    data_folders_[game_id] = data_folder;
    known_games_.insert(game_id);
  }
  return ParseDlcInstallFile(game_id, init->reload != 0);
}

OrvaID OrvaDlcHelperImpl::GetPlayer() const {
  ScopedCriticalSection lock(lock_);
  return player_id_ != 0 ? player_id_ : CurrentPlayer();
}

bool OrvaDlcHelperImpl::Send(std::string_view caller, const Wording& wording, OrvaGameID game_id,
                             const GameMessage& package) {
  const uint32_t pipe_id = static_cast<uint32_t>(game_id) + kFirstGamePipe;
  if (!NamedPipeMgr::Instance().IsGameReachable(game_id)) {
    return ORVA_FAIL(false, "[OrvaDlcHelper]{}, {}[{}] is not available", caller, wording.no_pipe,
                     pipe_id);
  }
  ORVA_LOG(kTrace, "[OrvaDlcHelper]{}, {}[{}]", caller, wording.pipe, pipe_id);
  if (!NamedPipeMgr::Instance().SendToGame(game_id, package)) {
    return ORVA_FAIL(false, "[OrvaDlcHelper]{}, send {} failed", caller, wording.data);
  }
  ORVA_LOG(kTrace, "[OrvaDlcHelper]{}, true", caller);
  return true;
}

// Queries

uint32_t OrvaDlcHelperImpl::GetDlcCount() { return GetHvbDlcCount(GetPlayer()); }

uint32_t OrvaDlcHelperImpl::GetHvbDlcCount(OrvaID) {
  ScopedCriticalSection lock(lock_);
  return static_cast<uint32_t>(dlcs_.size());
}

bool OrvaDlcHelperImpl::GetDlcInfo(uint32_t index, OrvaDlcInfo* dlc_info) {
  if (dlc_info == nullptr) {
    ORVA_LOG(kTrace, "[OrvaDlcHelper][GetDlcInfo] dlc_info is NULL");
    return false;
  }
  OrvaHvbDlcInfo info;
  if (!GetHvbDlcInfo(GetPlayer(), index, &info)) return false;
  *dlc_info = info;
  return true;
}

bool OrvaDlcHelperImpl::GetHvbDlcInfo(OrvaID player, uint32_t index, OrvaHvbDlcInfo* dlc_info) {
  if (dlc_info == nullptr) {
    ORVA_LOG(kTrace, "[OrvaDlcHelper][GetHvbDlcInfo] dlc_info is NULL");
    return false;
  }
  std::unique_lock lock(lock_);
  if (index >= dlcs_.size()) return false;
  const OrvaDlcStateInfo& dlc = dlcs_[index];
  dlc_info->dlc_id = dlc.dlc_id;
  dlc_info->game_id = dlc.game_id;
  dlc_info->version = dlc.version;
  dlc_info->name = dlc.name;
  dlc_info->description = dlc.description;
  dlc_info->original_price = dlc.original_price;
  dlc_info->discount_price = dlc.discount_price;
  dlc_info->product_id = dlc.product_id;
  dlc_info->version_number = dlc.version_number;
  dlc_info->install_path = dlc.install_path;
  dlc_info->sub_path = dlc.sub_path;
  dlc_info->total_bytes = dlc.total_bytes;
  dlc_info->finished_bytes = dlc.finished_bytes;
  dlc_info->download_version_number = dlc.download_version_number;
  dlc_info->need_download = dlc.need_download;

  const OrvaDlcUserState* state = dlc.FindPlayer(player);
  if (player == 0) {
    dlc_info->installed = false;
    dlc_info->install_time.clear();
    const auto found = std::ranges::find(dlc.players, true, &OrvaDlcUserState::installed);
    state = found != dlc.players.end() ? &*found : nullptr;
  }
  if (state != nullptr) {
    dlc_info->installed = state->installed;
    dlc_info->install_time = state->install_time;
  }
  if (is_game_ || !dlc_info->installed) return true;  // the platform's program looks for its games
  lock.unlock();
  dlc_info->installed = MayHoldContent(std::string(dlc_info->install_path));
  return true;
}

bool OrvaDlcHelperImpl::IsDlcInstalled(OrvaDlcID dlc_id, OrvaBaseString* installed_path) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][IsDlcInstalled] Call");
  std::unique_lock lock(lock_);
  for (const OrvaDlcStateInfo& dlc : dlcs_) {
    const OrvaDlcUserState* state = dlc.dlc_id == dlc_id ? dlc.FindPlayer(GetPlayer()) : nullptr;
    if (state == nullptr) continue;
    ORVA_LOG(kTrace, "[OrvaDlcHelper][IsDlcInstalled]installed={:d},dlc_id:{}", state->installed,
             dlc_id);
    if (installed_path != nullptr) *installed_path = dlc.install_path;
    if (is_game_ || !state->installed) return state->installed;
    const std::string folder = dlc.install_path;
    lock.unlock();
    return MayHoldContent(folder);
  }
  ORVA_LOG(kTrace, "[OrvaDlcHelper][IsDlcInstalled]installed=false,dlc_id:{}", dlc_id);
  return false;
}

// What is known

OrvaDlcStateInfo* OrvaDlcHelperImpl::GetDlcInfoById(OrvaDlcID dlc_id) {
  const auto found = std::ranges::find(dlcs_, dlc_id, &OrvaDlcStateInfo::dlc_id);
  return found != dlcs_.end() ? &*found : nullptr;
}

/// Members that are empty in `update` keep their values, and so does a price when the new one is 0.
void OrvaDlcHelperImpl::UpdateDlcInfo(const OrvaDlcStateInfo& update) {
  ScopedCriticalSection lock(lock_);
  for (OrvaDlcStateInfo& dlc : dlcs_) {
    if (dlc.dlc_id != update.dlc_id) continue;
    for (auto text :
         {&OrvaDlcStateInfo::install_path, &OrvaDlcStateInfo::sub_path, &OrvaDlcStateInfo::version,
          &OrvaDlcStateInfo::name, &OrvaDlcStateInfo::description}) {
      if (!(update.*text).empty()) dlc.*text = update.*text;
    }
    if (update.version_number != 0) dlc.version_number = update.version_number;
    if (update.original_price > 0) dlc.original_price = update.original_price;
    if (update.discount_price > 0) dlc.discount_price = update.discount_price;
    if (update.product_id != -1) dlc.product_id = update.product_id;
    for (const OrvaDlcUserState& state : update.players) dlc.SetPlayer(state);
  }
  if (GetDlcInfoById(update.dlc_id) == nullptr) dlcs_.push_back(update);
  ORVA_LOG(kTrace, "[OrvaDlcHelper]UpdateDlcInfo, size = [{}], update_all = [{}]", dlcs_.size(), 0);
}

/// Forgets what was read from `state_file`. The records of other players stay, since these players
/// may come back.
void OrvaDlcHelperImpl::ResetDlcInfo(OrvaGameID game_id, const std::string& state_file) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][ResetDlcInfo]game_id:{}", game_id);
  ScopedCriticalSection lock(lock_);
  for (OrvaDlcStateInfo& dlc : dlcs_) {
    const bool is_of_other_file = !dlc.state_file.empty() && dlc.state_file != state_file;
    if (dlc.game_id != game_id || is_of_other_file) continue;
    dlc.version.clear();
    dlc.version_number = 0;
    dlc.install_path.clear();
    for (const OrvaDlcUserState& state : dlc.players) {
      ORVA_LOG(kTrace, "[OrvaDlcHelper][ResetDlcInfo]reset to uninstall,dlc_id:{}, orva_id:{}",
               dlc.dlc_id, state.player);
    }
    dlc.SetUninstalled();
  }
}

bool OrvaDlcHelperImpl::RemoveDlcInfo(OrvaDlcID dlc_id) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][RemoveDlcInfo]dlc_id:{}", dlc_id);
  OrvaGameID game_id = 0;
  std::string folder;
  {
    ScopedCriticalSection lock(lock_);
    OrvaDlcStateInfo* dlc = GetDlcInfoById(dlc_id);
    if (dlc == nullptr) return false;
    ORVA_LOG(kTrace, "[OrvaDlcHelper][RemoveDlcInfo]find dlc_id:{}", dlc_id);
    game_id = dlc->game_id;
    folder = std::exchange(dlc->install_path, {});
    dlc->SetUninstalled();
  }
  return SaveRemoval(game_id, dlc_id, folder);
}

}  // namespace pelmo
