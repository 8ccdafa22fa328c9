// Uploads saves to the storage service.
#include <ranges>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "cloud_saves/storage_service_route.h"
#include "codec/digest.h"
#include "service/server_time.h"

namespace pelmo {
namespace {

int64_t WriteTimeOf(const std::string& path) {
  const auto info = platform::GetFileInfo(path);
  return info ? info->write_time : 0;
}

}  // namespace

bool StorageServiceRoute::Upload(StorageUploadResult* result) {
  session_.FireSyncProgress(0, 0);
  result->code = SendSaves();
  DeleteCopy();
  if (session_.is_stopped) return false;
  session_.FireSyncProgress(100, 0);
  result->file_count = ChangedCount();
  return true;
}

uint32_t StorageServiceRoute::SendSaves() {
  const bool is_known = cloud_.has_value();
  if (!is_known) {
    const auto labels = service_.DoListRequest(kLabelFolder);
    if (labels) cloud_ = LookAtCloud(*labels);
  }
  auto local = cloud_ ? ReadLocal() : std::nullopt;
  if (!local) return kSDKErrorUploadFailed;
  // The new description may only list what the cloud has, or other machines can't fetch it. Since
  // the last upload the cloud may have lost all saves, or another machine may have removed some.
  if (cloud_->version.empty()) {
    for (auto& [name, file] : *local) {
      if (Common::FileExists(saves_.GetFileFullPath(name))) file.Modify = "1";
    }
  }
  std::erase_if(*local, [this](const auto& entry) {
    const StorageFileDescription& file = entry.second;
    return file.is_shared() && file.Modify != "1" && !cloud_->files.contains(entry.first);
  });
  const SaveDifferences differences = Differences(*local, *cloud_);
  if (!is_known && !differences.download.empty()) {
    cloud_.reset();
    return ORVA_FAIL(uint32_t{kSDKErrorUploadFailed},
                     "[OrvaRemoteStorageImpl::SynSvrFromClient] the cloud has other saves, which "
                     "the player has not seen");
  }
  if (differences.upload.empty() && !differences.has_pending_upload) {
    ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::SynSvrFromClient] FireUpload Success Directly");
    return 0;
  }
  changed_.Set(differences.upload);
  upload_version_ = service_.DoVersionRequest();
  if (upload_version_.empty()) return kSDKErrorUploadFailed;

  Descriptions files = *local;
  std::erase_if(files, [](const auto& entry) { return entry.second.is_removed(); });
  if (const uint32_t code = SendFiles(differences.upload, &files)) return code;
  if (!CreateLabel() || !WriteDescriptionFile(description_file_, files)) {
    return kSDKErrorUploadFailed;
  }
  SetFilesToNormal(files);
  cloud_.reset();
  return 0;
}

uint32_t StorageServiceRoute::SendFiles(const std::vector<std::string>& names,
                                        Descriptions* files) {
  staged_version_.clear();
  copied_.clear();
  knows_root_ = false;
  for (const std::string& name : names) {
    const std::string from = saves_.GetFileFullPath(name), to = copy_.GetFileFullPath(name);
    copied_[name] = WriteTimeOf(from);
    if (!Common::CreateParentFolder(to) || !Common::CopyFile(from, to)) {
      return ORVA_FAIL(uint32_t{kSDKErrorUploadFailed},
                       "[OrvaRemoteStorageImpl::OnVersionQequestSuccess]CopyFiles fail!");
    }
  }
  for (const std::string& name : names | std::views::reverse) {
    const std::string path = copy_.GetFileFullPath(name);
    StorageFileDescription& file = (*files)[name];
    file.Size = std::to_string(Common::GetFileSize(path));
    file.Version = upload_version_;
    file.Md5 = Md5HexOfFile(path);
    file.Modify = "0";
    file.Timestamp = std::to_string(GetServerTime());
    if (file.Size == "0") continue;  // an empty save is made from the description alone
    if (const uint32_t code = SendFile(name)) return code;
  }
  const std::string description = copy_.root() + kIniDescription;
  if (!Common::CreateParentFolder(description) || !WriteDescriptionFile(description, *files)) {
    return kSDKErrorUploadFailed;
  }
  return SendFile(kIniDescription);
}

uint32_t StorageServiceRoute::SendFile(const std::string& name) {
  const std::string path =
      name == kIniDescription ? copy_.root() + name : copy_.GetFileFullPath(name);
  const std::string server_name = EscapeServerPath(name);
  if (!cloud_->has_storage && !PrepareFolder(name)) return kSDKErrorUploadFailed;
  const auto ticket =
      service_.DoFileCreate('/' + server_name + '/', upload_version_ + '_' + server_name, path);
  if (!ticket) return kSDKErrorUploadFailed;
  if (GetUsedSize() >= session_.game.total_quota) {
    return ORVA_FAIL(uint32_t{kSDKErrorUploadTooBig},
                     "[OrvaRemoteStorageImpl::DoUploadFile] nVailableQuato <= 0");
  }
  return service_.DoUploadFile(*ticket, name, path) ? 0 : uint32_t{kSDKErrorUploadFailed};
}

/// For the first upload: later the folders are mostly there.
bool StorageServiceRoute::PrepareFolder(const std::string& name) {
  const std::string folder = '/' + EscapeServerPath(name) + '/';
  if (!std::exchange(knows_root_, true)) {
    const auto root = service_.DolistDir("/");
    if (!root) return false;
    if (!root->exists) return service_.DoDirCreate("/") && service_.DoDirCreate(folder);
  }
  const auto known = service_.DolistDir('/' + name + '/');
  return known && (known->exists || service_.DoDirCreate(folder));
}

/// With its label the upload counts. When another machine has uploaded meanwhile there is none, and
/// the next check asks the player.
bool StorageServiceRoute::CreateLabel() {
  const std::string folder = std::string("/") + kLabelFolder + '/';
  const auto labels = service_.DolistDir(folder);
  if (!labels) return false;
  if ((labels->newest ? labels->newest->version : "") != cloud_->version) {
    cloud_.reset();
    return ORVA_FAIL(false, "[OrvaRemoteStorageImpl]another machine has uploaded meanwhile");
  }
  return (labels->exists || service_.DoDirCreate(folder)) &&
         service_.DoFileCreate(folder, upload_version_ + '_' + kIniDescription,
                               copy_.root() + kIniDescription);
}

/// Marks the saves as uploaded, except those that the game has written or removed since they were
/// copied.
void StorageServiceRoute::SetFilesToNormal(const Descriptions& sent) {
  saves_.Change([&](Descriptions& files) {
    std::erase_if(files, [&](const auto& entry) {
      return entry.second.is_removed() && !sent.contains(entry.first);
    });
    for (const auto& [name, write_time] : copied_) {
      const auto file = files.find(name);
      if (file != files.end() && WriteTimeOf(saves_.GetFileFullPath(name)) == write_time) {
        file->second.Modify = "0";
      }
    }
  });
  // A game that wrote a save before this description was stored still saw its mark, and did not set
  // it again: set it now.
  saves_.Change([&](Descriptions& files) {
    for (const auto& [name, write_time] : copied_) {
      const auto file = files.find(name);
      if (file != files.end() && WriteTimeOf(saves_.GetFileFullPath(name)) != write_time) {
        file->second.Modify = "1";
      }
    }
  });
}

}  // namespace pelmo
