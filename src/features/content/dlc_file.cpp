#include "base/common.h"
#include "base/log.h"
#include "codec/json.h"
#include "content/dlc_helper.h"
#include "content/install_file.h"
#include "platform/disk_sync.h"
#include "platform/error.h"

namespace pelmo {
namespace {

constexpr const char* kList = "dlc_install_list";

std::string FileFolder(const std::string& data_folder) { return data_folder + "\\dlc"; }
std::string FileIn(const std::string& data_folder) {
  return FileFolder(data_folder) + "\\InstallFile.conf";
}

/// Finds the data folders that may belong to other players: their paths differ from `data_folder`
/// in one of the last three names, as "PLAYERS\700001\2000123" and "PLAYERS\700002\2000123" do.
std::vector<std::string> FindNeighbours(const std::string& data_folder) {
  std::vector<std::string> folders;
  std::string folder = data_folder, below;
  for (int level = 0; level < 3; ++level) {
    const std::string parent = Common::GetFolderOfPath(folder);
    const auto entries = platform::ListFolder(parent);
    for (const platform::FileInfo& entry : entries.value_or(std::vector<platform::FileInfo>())) {
      folders.push_back(parent + '\\' + entry.name + below);
    }
    below = folder.substr(parent.size()) + below;
    folder = parent;
  }
  return folders;
}

/// Records in a player's file that the content in `install_folder` isn't installed any more. False
/// when the file doesn't list it as installed, or can't be replaced.
bool MarkUninstalled(const std::string& file, OrvaDlcID dlc_id, const std::string& install_folder) {
  Json::Value document;
  if (!ParseJsonString(Common::ReadFileToString(file), &document)) return false;
  if (!document.isObject() || !document[kList].isArray()) return false;
  bool changes = false;
  for (Json::Value& entry : document[kList]) {
    auto dlc = ReadInstallEntry(entry);
    if (!dlc || dlc->dlc_id != dlc_id || !dlc->IsInstalledForAnybody()) continue;
    if (platform::RealPath(dlc->install_path) != platform::RealPath(install_folder)) continue;
    dlc->SetUninstalled();
    entry["install_list"] = WriteInstallEntry(*dlc)["install_list"];
    changes = true;
  }
  if (!changes) return false;
  return platform::ReplaceFile(file, JsonValueToString(document)) ||
         ORVA_FAIL(false, "[OrvaDlcHelper][MarkUninstalled] write file FilePath={}error:{}", file,
                   platform::LastError());
}

}  // namespace

std::optional<std::string> OrvaDlcHelperImpl::FindDataFolder(std::string_view caller,
                                                             OrvaGameID game_id) {
  ScopedCriticalSection lock(lock_);
  const auto found = data_folders_.find(game_id);
  if (found != data_folders_.end()) return found->second;
  return ORVA_FAIL(std::nullopt, "[OrvaDlcHelper][{}] no user data path,game_id,:{}", caller,
                   game_id);
}

/// Replaces the file in one step: a reader finds the old file or the complete new one. The caller
/// holds `save_lock_`.
bool OrvaDlcHelperImpl::SaveDlcInstallFile(OrvaGameID game_id) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][SaveDlcInstallFile] Call");
  const auto data_folder = FindDataFolder("SaveDlcInstallFile", game_id);
  if (!data_folder) return false;

  Json::Value document;
  Json::Value& list = document[kList];
  {
    ScopedCriticalSection lock(lock_);
    for (const OrvaDlcStateInfo& dlc : dlcs_) {
      if (dlc.game_id == game_id) list.append(WriteInstallEntry(dlc));
    }
  }
  const std::string folder = FileFolder(*data_folder);
  if (!Common::CreateDirectoryRecursively(folder)) {
    return ORVA_FAIL(false,
                     "[OrvaDlcHelper][SaveDlcInstallFile] Ceate Directory Failed, "
                     "FilePath={}error code={}",
                     folder, platform::LastError());
  }
  const std::string file = FileIn(*data_folder), text = JsonValueToString(document);
  const bool saved = platform::ReplaceFile(file, text);
  if (!saved) {
    ORVA_LOG(kError, "[OrvaDlcHelper][SaveDlcInstallFile] write file FilePath={}error:{}", file,
             platform::LastError());
  }
  ORVA_LOG(kTrace, "[OrvaDlcHelper][SaveDlcInstallFile] ret:{:d}, write data:{}", saved, text);
  return saved;
}

/// Saves that content was removed from `install_folder`: in the game's file, and in those of the
/// machine's other players, who shared it.
bool OrvaDlcHelperImpl::SaveRemoval(OrvaGameID game_id, OrvaDlcID dlc_id,
                                    const std::string& install_folder) {
  std::lock_guard save_lock(save_lock_);
  const auto data_folder = FindDataFolder("SaveRemoval", game_id);
  if (!data_folder) return false;
  const bool saved = SaveDlcInstallFile(game_id);
  std::vector<platform::PathText> changed = {FileIn(*data_folder)};
  if (install_folder.empty()) return saved;  // other players with the same content can't be found
  std::vector<std::string> others = FindNeighbours(*data_folder);
  {
    ScopedCriticalSection lock(lock_);
    others.insert(others.end(), read_folders_.begin(), read_folders_.end());
  }
  for (const std::string& other : others) {
    if (MarkUninstalled(FileIn(other), dlc_id, install_folder)) changed.push_back(FileIn(other));
  }
  platform::SyncNamesOf(changed);
  return saved;
}

void OrvaDlcHelperImpl::SaveAllDlcInstallFiles() {
  std::lock_guard save_lock(save_lock_);
  const std::set<OrvaGameID> games = [this] {
    ScopedCriticalSection lock(lock_);
    return games_to_save_;
  }();
  for (OrvaGameID game_id : games) SaveDlcInstallFile(game_id);
}

bool OrvaDlcHelperImpl::ParseDlcInstallFile(OrvaGameID game_id, bool reload) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][ParseDlcInfoFile] Call");
  const auto data_folder = FindDataFolder("ParseDlcInstallFile", game_id);
  if (!data_folder) return false;

  ScopedCriticalSection lock(lock_);
  if (!read_folders_.insert(*data_folder).second && !reload) {
    ORVA_LOG(kTrace, "[OrvaDlcHelper][ParseDlcInfoFile] file already parsed, {}", *data_folder);
    return true;
  }
  const std::string file = FileIn(*data_folder);
  if (!platform::PathExists(file)) {
    ResetDlcInfo(game_id, file);
    return ORVA_FAIL(
        false, "[OrvaDlcHelper][ParseDlcInstallFile] file does not exist,file path is {}", file);
  }
  Json::Value document;
  if (!ParseJsonString(Common::ReadFileToString(file), &document)) {
    ResetDlcInfo(game_id, file);
    return ORVA_FAIL(
        false, "[OrvaDlcHelper][ParseDlcInstallFile] parse file failed, file path is {}", file);
  }
  const Json::Value* list = FindJsonMember(document, kList);
  if (list == nullptr || !(list->isArray() || list->isNull())) {
    return ORVA_FAIL(false, "[OrvaDlcHelper][ParseDlcInstallFile]Has No dlc DlcInstallList");
  }
  for (const Json::Value& entry : *list) {
    if (auto dlc = ReadInstallEntry(entry)) {
      dlc->game_id = game_id;
      dlc->state_file = file;
      MergeInstalled(*std::move(dlc));
    } else {
      ORVA_LOG(kError, "[OrvaDlcHelper][ParseDlcInstallFile]an entry cannot be read");
    }
  }
  return true;
}

/// Takes over what the file says of installed content. Members that only the store knows, such as
/// the price, keep their values. Content that is being removed isn't installed any more, though the
/// file may not say so yet.
void OrvaDlcHelperImpl::MergeInstalled(OrvaDlcStateInfo dlc) {
  OrvaDlcStateInfo* known = GetDlcInfoById(dlc.dlc_id);
  if (known == nullptr) known = &dlcs_.emplace_back();
  const std::vector<OrvaDlcUserState> installed = std::exchange(dlc.players, known->players);
  for (const OrvaDlcUserState& state : installed) dlc.SetPlayer(state);
  if (operation_ && operation_->dlc_id == dlc.dlc_id) dlc.SetUninstalled();
  dlc.name = std::move(known->name);
  dlc.description = std::move(known->description);
  dlc.original_price = known->original_price;
  dlc.discount_price = known->discount_price;
  *known = std::move(dlc);
}

}  // namespace pelmo
