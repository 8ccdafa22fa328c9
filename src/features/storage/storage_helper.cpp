#include "storage/storage_helper.h"

#include <algorithm>
#include <utility>

#include "base/catch_all.h"
#include "base/common.h"
#include "base/exit_hook.h"
#include "base/log.h"
#include "codec/text_number.h"
#include "core/common_info.h"
#include "platform/error.h"
#include "platform/thread.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using platform::LastError;

OrvaResult MapWindowsErrorToResult(uint32_t error, OrvaResult otherwise) {
  switch (error) {
    case platform::kFileNotFound:
      return kErrorFileNotFound;
    case platform::kPathNotFound:
      return kErrorFolderNotFound;
    case platform::kTooManyFiles:
      return kErrorTooManyFiles;
    case platform::kAccessDenied:
      return kErrorFileRefused;
    case platform::kInvalidHandle:
      return kErrorInvalidHandle;
    case platform::kSharingViolation:
      return kErrorFileInUse;
    case platform::kDiskFull:
      return kErrorDiskFull;
    default:
      return otherwise;
  }
}

bool IsListed(const StorageFileDescription& file) {
  return !file.IsStreamFile && !file.is_removed();
}

bool Delete(const std::string& path) {
  if (platform::DeleteFile(path)) return true;
  return ORVA_FAIL(false, "[OrvaRemoteStorage]RemoveFile,DeleteFileW failed with {} ,file_name={}",
                   LastError(), path);
}

/// When to give up waiting for what is still under way: the whole library has a second to stop.
std::chrono::steady_clock::time_point PatienceEnd() {
  return std::chrono::steady_clock::now() + std::chrono::milliseconds(800);
}

/// Deletes a save with all files that it is stored in.
OrvaResult DeleteFiles(const StorageFolder& folder, const StorageFileDescription& file) {
  const std::string path = folder.GetFileFullPath(file.Filename);
  if (path.empty() || !platform::GetFileInfo(path)) {
    return MapWindowsErrorToResult(LastError(), kErrorFileNotFound);
  }
  const auto delete_block = [&](const StorageFileBlock& block) {
    const std::string block_path = folder.GetFileFullPath(block.Filename);
    return !block_path.empty() && Delete(block_path);
  };
  return Delete(path) && std::ranges::all_of(file.FileBlocks, delete_block) ? kSuccess
                                                                            : kErrorFileDelete;
}

}  // namespace

StorageHvbHelper& StorageHvbHelper::Instance() { return StorageHvbHelperImpl::Instance(); }

StorageHvbHelperImpl& StorageHvbHelperImpl::Instance() {
  static StorageHvbHelperImpl& helper = *new StorageHvbHelperImpl;
  return helper;
}

StorageHvbHelperImpl::StorageHvbHelperImpl() {
  Async_task_mgr::Instance();  // created first so that it stops last
  AtLibraryExit(ExitStep::kStopTasks, [this] { AwaitFinishedCloses(PatienceEnd()); });
  // The files stay open, since the game may still write them in a destructor of its own.
  AtLibraryExit(ExitStep::kCloseServices,
                [this] { ForEachAtOnce(files_.Get(), &OrvaStorageFile::Pimpl::WriteOut); });
}

// ---- Places ------------------------------------------------------------------------------------

std::string StorageHvbHelperImpl::PlayerFolder() {
  OrvaID player;
  std::string folder;
  do {  // another player may sign in meanwhile
    player = CurrentPlayer();
    folder = FolderOf(player);
  } while (player != CurrentPlayer());
  return player != 0 ? folder : std::string();
}

std::string StorageHvbHelperImpl::FolderOf(OrvaID player) {
  const std::string folder = CommonInfo::Instance().GetWStringValue(FolderKey::kCloudRootFolder);
  return !folder.empty() ? folder
                         : GetModulePathPart(kProcessFolder) + '\\' + std::to_string(player);
}

std::string StorageHvbHelperImpl::GetStorageRootPath() {
  std::string root = PlayerFolder();
  if (root.empty()) return {};
  root += "\\cloud_storage\\";
  uint64_t storage_id = Settings(CurrentGame()).storage_id;
  // A game that carries its saves itself may use them before it has asked the cloud.
  if (storage_id == 0 && partners_.find_work != nullptr && !StorageFolder(root).HasDescription()) {
    storage_id = partners_.find_work(root);
  }
  if (storage_id != 0) {
    if (partners_.finish_replacement != nullptr) partners_.finish_replacement(root, storage_id);
    root += "user_space\\" + std::to_string(storage_id) + "\\formal\\content\\";
  }
  if (!platform::DirectoryExists(root) && !Common::CreateDirectoryRecursively(root)) {
    ORVA_LOG(kError, "[OrvaRemoteStorage::GetStorageRootPath] filesystem_error: {}", LastError());
  }
  return root;
}

std::shared_ptr<StorageFolder> StorageHvbHelperImpl::Folder() {
  std::string root = GetStorageRootPath();
  if (root.empty()) return nullptr;
  return place_.With([&](Place& place) {
    if (!place.folder || place.folder->root() != root) {
      place = {std::make_shared<StorageFolder>(std::move(root))};
    }
    return place.folder;
  });
}

bool StorageHvbHelperImpl::IsFolderInUse() const {
  return place_.With([](const Place& place) { return place.is_in_use; });
}

bool StorageHvbHelperImpl::HasOpenFiles() {
  return std::ranges::any_of(files_.Get(), [this](const auto& file) {
    if (file->is_closed()) {
      file->Finish();
      return false;
    }
    // An earlier player's file may still be open.
    const auto folder = Folder();
    return folder && file->IsSame(OrvaStorageFile::Pimpl(folder, std::string(file->name())));
  });
}

void StorageHvbHelperImpl::ForgetPlayer() {
  ORVA_LOG(kTrace, "[StorageHvbHelper]ForgetPlayer");
  CancelStreamFiles();
  ForgetTickets();
  CommonInfo::Instance().Clear(FolderKey::kCloudRootFolder);
  CommonInfo::Instance().SetLongValue(LongKey::kStorageQuota, 0);
  games_.Set({});
  place_.Set({});
}

// ---- Open files --------------------------------------------------------------------------------

/// Completes the waiting writes of a save that the game has closed, so that the game's next
/// operation on it sees them.
void StorageHvbHelperImpl::FinishClosed(const OrvaStorageFile::Pimpl& file) {
  const Files files = files_.With([](Files& all) {
    std::erase_if(all, [](const auto& known) { return known->is_done(); });
    return all;
  });
  for (const auto& other : files) {
    if (other->IsSame(file) && other->is_closed()) other->Finish();
  }
}

std::shared_ptr<OrvaStorageFile::Pimpl> StorageHvbHelperImpl::OpenedFile(const OrvaBaseString& name,
                                                                         bool create) {
  const auto folder = is_shut_down_ ? nullptr : Folder();
  if (!folder) {
    platform::SetLastError(platform::kNoError);  // the player may well have this save
    return nullptr;
  }
  auto file = std::make_shared<OrvaStorageFile::Pimpl>(folder, folder->NameOf(name));
  FinishClosed(*file);
  if (!(create ? file->Create() : file->Open())) return nullptr;
  place_.With([&](Place& place) { place.is_in_use |= place.folder == folder; });
  files_.With([&](Files& files) { files.push_back(file); });
  if (is_shut_down_) file->Finish();
  return file;
}

IOrvaFile* StorageHvbHelperImpl::OpenFile(const OrvaBaseString& name, OrvaResult* result) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorage][StorageHvbHelper::OpenFile]Input Param1: {}, Param2 is a Output "
           "Param",
           name.text());
  auto file = OpenedFile(name, false);
  const OrvaResult outcome =
      file ? kSuccess : MapWindowsErrorToResult(LastError(), kErrorOpenFileFailed);
  if (result != nullptr) *result = outcome;
  if (!file) {
    return ORVA_FAIL(nullptr,
                     "[OrvaRemoteStorage][StorageHvbHelper::OpenFile]orva_file->initialize "
                     "failed,error:{}",
                     static_cast<int>(outcome));
  }
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::OpenFile]OpenFile Succeed");
  return new OrvaStorageFile(std::move(file));
}

IOrvaFile* StorageHvbHelperImpl::CreateFile(const OrvaBaseString& name, OrvaResult* result) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorage][StorageHvbHelper::CreateFile]Input Param1: {}, Param2 is a Output "
           "Param",
           name.text());
  auto file = OpenedFile(name, true);
  const OrvaResult outcome =
      file ? kSuccess : MapWindowsErrorToResult(LastError(), kErrorCreateFileFailed);
  if (result != nullptr) *result = outcome;
  if (!file) {
    return ORVA_FAIL(nullptr,
                     "[OrvaRemoteStorage][StorageHvbHelper::CreateFile] orva_file->initialize "
                     "failed,error:{}",
                     static_cast<int>(outcome));
  }
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::CreateFile]CreateFile Succeed");
  return new OrvaStorageFile(std::move(file));
}

void StorageHvbHelperImpl::Shutdown() {
  const auto end = PatienceEnd();
  is_shut_down_ = true;
  ForEachAtOnce(files_.Exchange({}), &OrvaStorageFile::Pimpl::Finish);
  AwaitFinishedCloses(end);
}

/// Handles all files at the same time, since the game waits for this.
void StorageHvbHelperImpl::ForEachAtOnce(const Files& files,
                                         void (OrvaStorageFile::Pimpl::*end)()) {
  std::vector<platform::Thread> writers;
  for (const auto& file : files) {
    if (file->is_done()) continue;
    const auto finish = [=] {
      CatchAll("[StorageHvbHelper::ForEachAtOnce]", [&] { (*file.*end)(); });
    };
    if (!writers.emplace_back().Start(finish)) finish();
  }
  for (platform::Thread& writer : writers) writer.Join();
}

// ---- Files by name -----------------------------------------------------------------------------

bool StorageHvbHelperImpl::IsFileExist(const OrvaBaseString& name) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::IsFileExist] Input Param1: {}",
           name.text());
  const auto folder = Folder();
  const auto file = folder ? folder->Find(folder->NameOf(name)) : std::nullopt;
  const bool exists = file && platform::PathExists(folder->GetFileFullPath(file->Filename));
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::IsFileExist] IsFileExist:{}", exists);
  return exists;
}

bool StorageHvbHelperImpl::ListFiles(OrvaArray<OrvaBaseString>* names) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::ListFiles]Param1 is a Output Param");
  const auto folder = names != nullptr ? Folder() : nullptr;
  const auto files = folder && platform::DirectoryExists(folder->root()) ? folder->Read() : nullptr;
  if (!files) {
    return ORVA_FAIL(false,
                     "[OrvaRemoteStorage][StorageHvbHelper::ListFiles] Root Path Not Exist:{}",
                     folder ? folder->root() : "");
  }
  for (const auto& [name, file] : *files) {
    if (IsListed(file)) names->PushBack(name);
  }
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::ListFiles]ListFiles Succeed");
  return true;
}

uint32_t StorageHvbHelperImpl::GetFileCount() {
  const auto folder = Folder();
  const auto files = folder ? folder->Read() : nullptr;
  const auto is_listed = [](const auto& file) { return IsListed(file.second); };
  const auto count = files ? std::ranges::count_if(*files, is_listed) : 0;
  ORVA_LOG(kTrace, "[OrvaRemoteStorage] [StorageHvbHelper::GetFileCount] Count=:{}", count);
  return static_cast<uint32_t>(count);
}

OrvaResult StorageHvbHelperImpl::GetFileNameAndSize(uint32_t index, OrvaBaseString* name,
                                                    uint64_t* size) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage] [StorageHvbHelper::GetFileNameAndSize] Call");
  const auto folder = name != nullptr && size != nullptr ? Folder() : nullptr;
  if (!folder) return kFailure;
  const auto files = folder->Read();
  if (!files) return kFailure;
  const auto found = std::ranges::find_if(
      *files, [&](const auto& file) { return IsListed(file.second) && index-- == 0; });
  if (found == files->end()) {
    ORVA_LOG(kTrace,
             "[OrvaRemoteStorage] [StorageHvbHelper::GetFileNameAndSize]index out of range");
    return kErrorFileQueryIndexOutofRange;
  }
  *name = found->first;
  const std::string path = folder->GetFileFullPath(found->first);
  const auto info = path.empty() ? std::nullopt : platform::GetFileInfo(path);
  if (!info || info->is_folder()) {
    return ORVA_FAIL(kFailure,
                     "[OrvaRemoteStorage][StorageHvbHelper::GetFileNameAndSize]"
                     "GetFileAttributesExW: {} failed; getlastError = {};",
                     path, LastError());
  }
  *size = info->size;
  return kSuccess;
}

OrvaResult StorageHvbHelperImpl::GetFileTimestamp(const OrvaBaseString& name,
                                                  uint64_t* time_stamp) {
  const auto folder = time_stamp != nullptr ? Folder() : nullptr;
  const auto file = folder ? folder->Find(folder->NameOf(name)) : std::nullopt;
  if (!file) {
    ORVA_LOG(kTrace,
             "[OrvaRemoteStorage][StorageHvbHelper::GetFileTimestamp]GetFileTimestampCan't find "
             "file,{}",
             name.text());
    return kFailure;
  }
  const auto time = ReadLeadingNumber(file->Timestamp);
  *time_stamp = time ? time->value : 0;
  ORVA_LOG(kTrace, "[StorageHvbHelper]GetFileTimestamp,timestamp={},file_name={}", *time_stamp,
           name.text());
  return kSuccess;
}

bool StorageHvbHelperImpl::FilePersisted(const OrvaBaseString& name) {
  const auto folder = Folder();
  const auto file = folder ? folder->Find(folder->NameOf(name)) : std::nullopt;
  if (!file) {
    ORVA_LOG(kTrace,
             "[OrvaRemoteStorage][StorageHvbHelper::IsFileSyncedToCloud]IsFileSyncedToCloudCan't "
             "find file,{}",
             name.text());
  }
  return file && file->Modify == "0";
}

OrvaResult StorageHvbHelperImpl::RemoveFile(const OrvaBaseString& name) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage][StorageHvbHelper::RemoveFile]Param1 is a input Param, {}",
           name.text());
  const auto folder = Folder();
  if (!folder) return kErrorFileDelete;  // the player may well have this save
  const std::string file_name = folder->NameOf(name);
  const auto file = folder->Find(file_name);
  if (!file) {
    ORVA_LOG(kTrace,
             "[OrvaRemoteStorage]RemoveFile,file does not exist in the description file,"
             "file_name={}",
             file_name);
    return kErrorFileNotFound;
  }
  FinishClosed(OrvaStorageFile::Pimpl(folder, file_name));
  OrvaResult result = DeleteFiles(*folder, *file);
  const auto mark = [&](Descriptions& files) {
    if (const auto found = files.find(file_name); found != files.end()) found->second.Remove = '1';
  };
  if (!folder->Change(mark) && result == kSuccess) result = kErrorFileDelete;
  if (result != kSuccess) {
    return ORVA_FAIL(result, "[OrvaRemoteStorage]RemoveFile,failed with {} ,file_name={}",
                     static_cast<int>(result), file_name);
  }
  ORVA_LOG(kTrace, "[OrvaRemoteStorage]RemoveFile,file_name={}", file_name);
  return kSuccess;
}

}  // namespace pelmo
