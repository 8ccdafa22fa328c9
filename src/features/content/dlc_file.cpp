#include "base/common.h"
#include "base/log.h"
#include "codec/json.h"
#include "content/dlc_helper.h"
#include "content/install_file.h"
#include "platform/error.h"

namespace pelmo {
namespace {

constexpr const char* kList = "dlc_install_list";

std::string FileFolder(const std::string& data_folder) { return data_folder + "\\dlc"; }

}  // namespace

std::optional<std::string> OrvaDlcHelperImpl::FindDataFolder(std::string_view caller,
                                                             OrvaGameID game_id) {
  ScopedCriticalSection lock(lock_);
  const auto found = data_folders_.find(game_id);
  if (found != data_folders_.end()) return found->second;
  return ORVA_FAIL(std::nullopt, "[OrvaDlcHelper][{}] no user data path,game_id,:{}", caller,
                   game_id);
}

/// Replaces the file in one step: a reader finds the old file or the complete new one.
bool OrvaDlcHelperImpl::SaveDlcInstallFile(OrvaGameID game_id) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][SaveDlcInstallFile] Call");
  const auto data_folder = FindDataFolder("SaveDlcInstallFile", game_id);
  if (!data_folder) return false;

  ScopedCriticalSection lock(lock_);
  Json::Value document;
  Json::Value& list = document[kList];
  for (const OrvaDlcStateInfo& dlc : dlcs_) {
    if (dlc.game_id == game_id) list.append(WriteInstallEntry(dlc));
  }
  const std::string folder = FileFolder(*data_folder);
  if (!Common::CreateDirectoryRecursively(folder)) {
    return ORVA_FAIL(false,
                     "[OrvaDlcHelper][SaveDlcInstallFile] Ceate Directory Failed, "
                     "FilePath={}error code={}",
                     folder, platform::LastError());
  }
  const std::string file = folder + "\\InstallFile.conf", text = JsonValueToString(document);
  const bool saved = platform::ReplaceFile(file, text);
  if (!saved) {
    ORVA_LOG(kError, "[OrvaDlcHelper][SaveDlcInstallFile] write file FilePath={}error:{}", file,
             platform::LastError());
  }
  ORVA_LOG(kTrace, "[OrvaDlcHelper][SaveDlcInstallFile] ret:{:d}, write data:{}", saved, text);
  return saved;
}

void OrvaDlcHelperImpl::SaveAllDlcInstallFiles() {
  ScopedCriticalSection lock(lock_);
  for (OrvaGameID game_id : games_to_save_) SaveDlcInstallFile(game_id);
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
  const std::string file = FileFolder(*data_folder) + "\\InstallFile.conf";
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
/// the price, keep their values.
void OrvaDlcHelperImpl::MergeInstalled(OrvaDlcStateInfo dlc) {
  OrvaDlcStateInfo* known = GetDlcInfoById(dlc.dlc_id);
  if (known == nullptr) {
    dlcs_.push_back(std::move(dlc));
    return;
  }
  if (!dlc.install_path.empty() && !platform::DirectoryExists(dlc.install_path))
    dlc.SetUninstalled();
  const std::vector<OrvaDlcUserState> installed = std::exchange(dlc.players, known->players);
  for (const OrvaDlcUserState& state : installed) dlc.SetPlayer(state);
  dlc.name = std::move(known->name);
  dlc.description = std::move(known->description);
  dlc.original_price = known->original_price;
  dlc.discount_price = known->discount_price;
  *known = std::move(dlc);
}

}  // namespace pelmo
