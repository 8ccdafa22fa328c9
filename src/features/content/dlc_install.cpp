#include "base/log.h"
#include "content/dlc_helper.h"
#include "content/uninstall.h"
#include "core/operation.h"
#include "core/sdk_global.h"
#include "core/settings.h"
#include "orva/callback_mgr.h"
#include "platform/file.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

namespace protocol = ::orva::orva_game_protocol;

template <class Event>
void FireEnd(OrvaID player, OrvaGameID game_id, OrvaDlcID dlc_id, const std::string& user_data,
             OrvaResult result) {
  auto event = std::make_unique<Event>();
  event->player = player;
  event->game = game_id;
  event->user_data = user_data;
  event->dlc_id = dlc_id;
  event->result = result;
  CallbackMgr::Instance().FireEvent(std::move(event));
}

/// Runs the content's uninstall program, and deletes what that has left if `removes_files` is set.
/// Content without a folder, such as a licence, has no files.
bool RemoveFiles(const std::string& folder, bool removes_files, OrvaID player, OrvaDlcID dlc_id) {
  if (folder.empty()) return true;
  if (!IsInstallFolder(folder)) {
    return ORVA_FAIL(false, "[OrvaDlcHelper][DoRemoveDlc], dlc path is invalid:{}", folder);
  }
  if (!ExecuteExe(folder)) {
    return ORVA_FAIL(false,
                     "[OrvaDlcHelper][DoRemoveDlc], execute uninstall exe failedpath:{}, "
                     "remove_file_when_uninstall_:{:d}",
                     folder, removes_files);
  }
  if (!removes_files || !platform::PathExists(folder)) return true;
  if (!DeleteFiles(folder)) {
    return ORVA_FAIL(false, "[OrvaDlcHelper][DoRemoveDlc]Delete Files Failed,userid={},dlc_id:{}.",
                     player, dlc_id);
  }
  ORVA_LOG(kTrace, "[OrvaDlcHelper][DoRemoveDlc]Delete Files Ok,userid={},dlc_id:{}", player,
           dlc_id);
  return true;
}

}  // namespace

// One at a time

bool OrvaDlcHelperImpl::IsBusy(std::string_view caller) const {
  if (!operation_) return false;
  ORVA_LOG(kTrace, "[OrvaDlcHelper][{}] still in {}", caller,
           operation_->kind == Operation::kInstall ? "Installing" : "UnInstalling");
  return true;
}

std::optional<OrvaDlcHelperImpl::Operation> OrvaDlcHelperImpl::End(Operation::Kind kind,
                                                                   OrvaDlcID dlc_id) {
  ScopedCriticalSection lock(lock_);
  if (!operation_ || operation_->kind != kind || operation_->dlc_id != dlc_id) return std::nullopt;
  return std::exchange(operation_, std::nullopt);
}

// In a game

bool OrvaDlcHelperImpl::AsyncInstallDlc(OrvaDlcID dlc_id, const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][AsyncInstallDlc] Call, dlc_id:{}", dlc_id);
  GameMessage package;
  package.set_cmd(protocol::ORVA_GT_INSTALL_DLC);
  package.mutable_install_dlc()->set_dlc_id(dlc_id);
  OrvaBaseString folder;
  const bool installed = IsDlcInstalled(dlc_id, &folder) && MayHoldContent(std::string(folder));
  {
    ScopedCriticalSection lock(lock_);
    if (IsBusy("AsyncInstallDlc")) return false;
    if (installed) {
      ORVA_LOG(kTrace, "[OrvaDlcHelper][AsyncInstallDlc] Already Installed");
      FireEnd<DlcInstallFinished>(GetPlayer(), game_id_, dlc_id, {}, kSuccess);
      return true;
    }
    if (game_id_ == 0) return ORVA_FAIL(false, "[OrvaDlcHelper]AsyncInstallDlc, game id is 0");
    if (OrvaSDKGlobal::Instance().IsPlatformOffline()) {
      return ORVA_FAIL(false, "[OrvaDlcHelper]AsyncInstallDlc, PlatformOffline");
    }
    operation_ = {Operation::kInstall, dlc_id, std::string(user_data), GetPlayer()};
    package.mutable_install_dlc()->set_game_id(game_id_);
  }
  return Send("AsyncInstallDlc", kIdWording, package.install_dlc().game_id(), package) ||
         !End(Operation::kInstall, dlc_id);  // whose event has come when the platform went away
}

bool OrvaDlcHelperImpl::AsyncRemoveDlc(OrvaDlcID dlc_id, const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][AsyncRemoveDlc] Call");
  GameMessage package;
  package.set_cmd(protocol::ORVA_GT_UNINSTALL_DLC);
  package.mutable_uninstall_dlc()->set_dlc_id(dlc_id);
  {
    ScopedCriticalSection lock(lock_);
    if (IsBusy("AsyncRemoveDlc")) return false;
    if (!is_game_) {
      return ORVA_FAIL(false, "[OrvaDlcHelper]AsyncRemoveDlc, only for game, dlc_id={}", dlc_id);
    }
    if (game_id_ == 0) return ORVA_FAIL(false, "[OrvaDlcHelper]AsyncRemoveDlc, game id is 0");
    operation_ = {Operation::kRemoval, dlc_id, std::string(user_data), GetPlayer()};
    package.mutable_uninstall_dlc()->set_game_id(game_id_);
  }
  return Send("AsyncRemoveDlc", kIdWording, package.uninstall_dlc().game_id(), package) ||
         !End(Operation::kRemoval, dlc_id);  // whose event has come when the platform went away
}

void OrvaDlcHelperImpl::OnPlatformPackage(const GameMessage& package) {
  switch (package.cmd()) {
    case protocol::ORVA_TG_DLC_INFO_LIST:
      return TakeList(package);
    case protocol::ORVA_TG_INSTALL_DLC_PROGRESS: {
      const protocol::OrvaInstallDlcProgress& progress = package.install_dlc_progress();
      ScopedCriticalSection lock(lock_);
      if (OrvaDlcStateInfo* dlc = GetDlcInfoById(progress.dlc_id())) {
        dlc->finished_bytes = progress.finished_bytes();
        dlc->total_bytes = progress.total_bytes();
      }
      return;
    }
    case protocol::ORVA_TG_START_INSTALL_DLC_RESULT: {
      const protocol::OrvaStartInstallDlcResult& start = package.start_install_dlc_result();
      if (start.result() != 0) OnInstallEnded(start.dlc_id(), kErrorDlcInstallFailed);
      return;
    }
    case protocol::ORVA_TG_INSTALL_DLC_RESULT: {
      const protocol::OrvaInstallDlcResult& end = package.install_dlc_result();
      return OnInstallEnded(end.dlc_id(), end.result() == 0 ? kSuccess : kErrorDlcInstallFailed);
    }
    case protocol::ORVA_TG_UNINSTALL_DLC_RESULT: {
      const protocol::OrvaUnInstallDlcResult& end = package.uninstall_dlc_result();
      return OnRemovalEnded(end.dlc_id(), end.result() == 0 ? kSuccess : kFailure);
    }
    default:
      return;
  }
}

/// Called when an installation has ended. The game is told also when the platform has begun it by
/// itself.
void OrvaDlcHelperImpl::OnInstallEnded(OrvaDlcID dlc_id, OrvaResult result) {
  ScopedCriticalSection lock(lock_);
  if (!is_game_) return;
  const Operation ended = End(Operation::kInstall, dlc_id).value_or(Operation());
  FireEnd<DlcInstallFinished>(ended.player != 0 ? ended.player : GetPlayer(), game_id_, dlc_id,
                              ended.user_data, result);
}

void OrvaDlcHelperImpl::OnRemovalEnded(OrvaDlcID dlc_id, OrvaResult result) {
  ScopedCriticalSection lock(lock_);
  if (!is_game_) return;
  const Operation ended = End(Operation::kRemoval, dlc_id).value_or(Operation());
  FireEnd<DlcUninstallFinished>(ended.player != 0 ? ended.player : GetPlayer(), game_id_, dlc_id,
                                ended.user_data, result);
}

void OrvaDlcHelperImpl::OnPlatformGone() {
  ScopedCriticalSection lock(lock_);
  if (!is_game_ || !operation_) return;
  if (operation_->kind == Operation::kInstall) {
    OnInstallEnded(operation_->dlc_id, kErrorDlcInstallFailed);
  } else {
    // Some of the content's files may have gone. The platform's next list tells more.
    if (OrvaDlcStateInfo* dlc = GetDlcInfoById(operation_->dlc_id)) dlc->SetUninstalled();
    OnRemovalEnded(operation_->dlc_id, kFailure);
  }
}

// In the platform's program

bool OrvaDlcHelperImpl::OnInstallRequest() {
  ScopedCriticalSection lock(lock_);
  return !IsBusy("OnInstallRequest") && !IsUninstallProgramRunning();
}

/// A game may remove only its own content.
bool OrvaDlcHelperImpl::OnRemoveRequest(OrvaGameID game_id, OrvaDlcID dlc_id) {
  ScopedCriticalSection lock(lock_);
  const OrvaDlcStateInfo* dlc = GetDlcInfoById(dlc_id);
  return dlc != nullptr && dlc->game_id == game_id && RemoveDlc(dlc_id, GetCurrentOrvaId(game_id));
}

bool OrvaDlcHelperImpl::RemoveDlc(OrvaDlcID dlc_id, OrvaID player) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][RemoveDlc] Call");
  ScopedCriticalSection lock(lock_);
  if (IsBusy("RemoveDlc")) return false;
  if (is_game_) {
    return ORVA_FAIL(false, "[OrvaDlcHelper]AsyncRemoveDlc, only for platform, dlc_id={}", dlc_id);
  }
  OrvaDlcStateInfo* dlc = dlc_id != 0 ? GetDlcInfoById(dlc_id) : nullptr;
  if (dlc == nullptr) {
    return ORVA_FAIL(false, "[OrvaDlcHelper]AsyncRemoveDlc, can not find dlc info dlc_id={}",
                     dlc_id);
  }
  dlc->finished_bytes = 0;
  dlc->total_bytes = 0;
  dlc->download_version_number = 0;
  dlc->need_download = false;
  games_to_save_.insert(dlc->game_id);
  if (!dlc->IsInstalledFor(player)) {
    ORVA_LOG(kTrace,
             "[OrvaDlcHelper][AsyncRemoveDlc]dlc has not been installed "
             "befored,user_id={},dlc_id={}",
             player, dlc_id);
    return false;
  }
  const OrvaResult posted = PostOperation(
      [this, game_id = dlc->game_id, player, dlc_id] { DoRemoveDlc(game_id, player, dlc_id); });
  if (posted == kSuccess) operation_ = {Operation::kRemoval, dlc_id, {}};
  return posted == kSuccess;
}

void OrvaDlcHelperImpl::DoRemoveDlc(OrvaGameID game_id, OrvaID player, OrvaDlcID dlc_id) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][DoRemoveDlc] Call");
  const OrvaResult result = Uninstall(game_id, player, dlc_id);
  End(Operation::kRemoval, dlc_id);  // first, since the game may begin the next one when told
  FireEnd<DlcUninstallFinished>(player, game_id, dlc_id, {}, result);
  SyncDlcInfoToGame(game_id);

  GameMessage package;
  package.set_cmd(protocol::ORVA_TG_UNINSTALL_DLC_RESULT);
  protocol::OrvaUnInstallDlcResult& end = *package.mutable_uninstall_dlc_result();
  end.set_game_id(game_id);
  end.set_dlc_id(dlc_id);
  end.set_result(result == kSuccess ? 0 : 1);
  Send("DoRemoveDlc", kPipeWording, game_id, package);
}

/// Removes the content's files, which all players of the machine share. Its record says "not
/// installed" before that begins: a removal that fails or breaks off leaves damaged files, and only
/// content that isn't installed can be installed anew.
OrvaResult OrvaDlcHelperImpl::Uninstall(OrvaGameID game_id, OrvaID player, OrvaDlcID dlc_id) {
  if (!FindDataFolder("DoRemoveDlc", game_id)) return kFailure;
  const bool removes_files = SettingInt(Setting::kRemoveContentFiles) != 0;
  const std::string folder = [&] {
    ScopedCriticalSection lock(lock_);
    return GetDlcInfoById(dlc_id)->install_path;
  }();
  // The record stays then: the content's drive may be missing, and come back.
  if (!MayHoldContent(folder)) {
    return ORVA_FAIL(kSuccess, "[OrvaDlcHelper][DoRemoveDlc], dlc path not exist:{}", folder);
  }
  {
    ScopedCriticalSection lock(lock_);
    OrvaDlcStateInfo& dlc = *GetDlcInfoById(dlc_id);
    ORVA_LOG(kTrace, "[OrvaDlcHelper][DoRemoveDlc]userid={}, dlc_id:{}, just modify is_installed",
             player, dlc_id);
    dlc.SetUninstalled();
    if (!removes_files) {
      dlc.install_path.clear();
      dlc.version.clear();
      dlc.version_number = 0;
    }
  }
  const bool saved = SaveRemoval(game_id, dlc_id, folder);
  const bool removed = RemoveFiles(folder, removes_files, player, dlc_id);
  if (!saved) SaveRemoval(game_id, dlc_id, folder);  // a full disk has room for it only now
  return removed ? kSuccess : kFailure;
}

}  // namespace pelmo
