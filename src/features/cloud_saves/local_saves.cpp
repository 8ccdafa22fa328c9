#include "cloud_saves/local_saves.h"

#include <algorithm>
#include <set>

#include "base/common.h"
#include "base/folder_tree.h"
#include "base/log.h"
#include "cloud_saves/identity_files.h"
#include "codec/text_number.h"
#include "platform/clock.h"
#include "platform/disk_sync.h"
#include "platform/error.h"
#include "work_content/local_content.h"
#include "work_content/work_paths.h"

namespace pelmo {
namespace {

std::string WithoutEnd(std::string path) {
  while (path.size() > 1 && IsPathSeparator(path.back())) path.pop_back();
  return path;
}

/// Whether the folder has changes that the cloud lacks.
bool HasChanges(StorageFolder& folder) {
  const auto files = folder.Read();
  return files && std::ranges::any_of(*files, [&](const auto& entry) {
           const StorageFileDescription& file = entry.second;
           if (file.NoUpload == "1") return false;
           return file.is_removed() || file.is_unknown_elsewhere() ||
                  (file.Modify == "1" && Common::FileExists(folder.GetFileFullPath(entry.first)));
         });
}

/// Marks all saves that uploads include. The others keep the mark that tells whether the game has
/// changed them since the cloud had them.
void MarkAllModified(StorageFolder& folder) {
  folder.Change([](Descriptions& files) {
    for (auto& [name, file] : files) {
      if (file.NoUpload != "1") file.Modify = "1";
    }
  });
}

/// Called at the end of a synchronisation. Without it a power cut could bring back the old
/// description, whose marks would make the next start ask about unchanged saves, or replace changed
/// ones.
void SyncDescription(const StorageFolder& folder) {
  platform::SyncNamesOf({folder.DescriptionPath()});
}

/// Moves links to disks that are not plugged in, where their names are free. The saves on such a
/// disk can't be moved or copied themselves, and the game would no longer find them.
bool MoveLostLinks(const std::string& from, const std::string& to) {
  return std::ranges::all_of(ReadFolderTree(from).lost_links, [&](const std::string& link) {
    const std::string path = link.empty() ? "" : '\\' + link;  // empty for the folder itself
    return platform::GetFileInfo(to + path) || (Common::MoveFile(from + path, to + path) &&
                                                platform::SyncNamesOf({from + path, to + path}));
  });
}

std::string NameForNow() { return "files_" + std::to_string(platform::UnixSeconds()); }

bool Move(const std::string& source, const std::string& target) {
  if (Common::MoveFile(source, target)) return true;
  return ORVA_FAIL(false,
                   "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::CutFilesFromStorageToSpaceWork]"
                   "MoveFile Failed,error:{}, from:{}, to:{}",
                   platform::LastError(), source, target);
}

/// Moves saves together with their records. Where both folders have a save of the same name, in any
/// spelling, the changed one counts, and the other one is set aside. Of saves that are never
/// uploaded the one there counts, since the game has used it last.
bool MoveSaves(StorageFolder& from, StorageFolder& to) {
  const auto files = from.Read();
  if (!files || !Common::CreateDirectoryRecursively(to.root())) return false;
  const auto stays = [&](const std::string& name, const StorageFileDescription& file) {
    return Common::FileExists(to.GetFileFullPath(to.NameOf(name))) &&
           (file.Modify == "0" || file.NoUpload == "1" ||
            !Common::FileExists(from.GetFileFullPath(name)));
  };
  // The records go first: when the process is killed meanwhile, each save still has one, and
  // `HasBegunMove` tells the next run to go on.
  const bool are_known = to.Change([&](Descriptions& known) {
    for (const auto& [name, file] : *files) {
      if (stays(name, file)) continue;
      const std::string new_name = to.NameOf(name);
      (known[new_name] = file).Filename = new_name;
    }
  });
  if (!are_known) return false;
  SyncDescription(to);
  if (!MoveLostLinks(from.root() + "files", to.root() + "files")) return false;
  const std::string aside = from.root() + NameForNow() + "_replaced\\";
  std::set<std::string> gone;
  std::vector<platform::PathText> changed_names;
  for (const auto& [name, file] : *files) {
    const std::string source = from.GetFileFullPath(name);
    const std::string target = to.GetFileFullPath(to.NameOf(name));
    const bool is_here = Common::FileExists(source), is_there = Common::FileExists(target);
    const bool other_stays = stays(name, file);
    changed_names.insert(changed_names.end(), {source, target, aside + name});
    if (is_here && is_there && !Move(other_stays ? source : target, aside + name)) continue;
    if (is_here && !other_stays && !Move(source, target)) continue;  // its record stays, too
    gone.insert(name);
  }
  platform::SyncNamesOf(changed_names);  // before their records go
  return from.Change([&](Descriptions& known) {
    std::erase_if(known, [&](const auto& entry) { return gone.contains(entry.first); });
  });
}

/// Whether an earlier `MoveSaves` was cut off: then the other folder has the same records.
bool HasBegunMove(StorageFolder& from, StorageFolder& to) {
  const auto files = from.Read();
  return files && std::ranges::all_of(*files, [&](const auto& entry) {
           const auto known = to.Find(to.NameOf(entry.first));
           return known && known->Modify == entry.second.Modify &&
                  known->Timestamp == entry.second.Timestamp;
         });
}

}  // namespace

LocalSaves::LocalSaves(const RemoteStorageGameInfo& info)
    : root_(WithoutEnd(info.file_path.text())),
      is_fixed_(info.use_fixed_path),
      fixed_folder_(WithoutEnd(info.fixed_file_path.text())),
      storage_(std::make_shared<StorageFolder>(root_ + '\\')) {}

void LocalSaves::UseWorkFolder(const std::string& work_folder) {
  work_.Set(work_folder.empty() ? nullptr : std::make_shared<StorageFolder>(work_folder));
}

std::string LocalSaves::ContentRoot() const {
  return is_fixed_ ? fixed_folder_ + '\\' : Current()->root();
}

uint32_t LocalSaves::CheckCloudStorageDirStatus() {
  const bool has_changes = !is_fixed_ && storage_->HasDescription() && HasChanges(*storage_);
  return has_changes ? uint32_t{kSDKErrorSyncNeedUpload} : 0;
}

uint32_t LocalSaves::CheckFilesStatusOfFolder(uint64_t server_size) {
  if (is_fixed_) {
    if (GetDirectorySize(fixed_folder_) > 0) return kSDKErrorSyncNeedUpload;
    return server_size > 0 ? uint32_t{kSDKErrorSyncNeedDownload} : 0;
  }
  if (!JoinStorageFiles()) return kSDKErrorSyncConflict;
  if (!Current()->HasDescription()) {
    return ORVA_FAIL(kSDKErrorSyncNeedDownload,
                     "[OrvaRemoteStorage][OrvaRemoteStorage::CheckFilesStatus] no "
                     "new_path_descript_file={}",
                     Current()->root());
  }
  return HasChanges(*Current()) ? uint32_t{kSDKErrorSyncNeedUpload} : 0;
}

bool LocalSaves::JoinStorageFiles() {
  const auto work = work_.Get();
  if (work && CheckCloudStorageDirStatus() != 0 && work->HasDescription() &&
      !HasBegunMove(*storage_, *work)) {
    return false;
  }
  CutFilesFromStorageToSpaceWork();
  return true;
}

bool LocalSaves::IsReadable() {
  return is_fixed_ || Current()->Read() || platform::LastError() != platform::kAccessDenied;
}

bool LocalSaves::CutFilesFromStorageToSpaceWork() {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::CutFilesFromStorageToSpaceWork] Call");
  const auto work = work_.Get();
  if (is_fixed_ || !work) return true;
  if (storage_->HasDescription()) {
    if (!MoveSaves(*storage_, *work)) return false;
    if (const auto left = storage_->Read(); !left || !left->empty()) return false;
    platform::DeleteFile(storage_->DescriptionPath());
  }
  SetStorageFilesAside();  // files without a record
  return true;
}

void LocalSaves::SetStorageFilesAside() {
  if (is_fixed_ || !work_.Get()) return;
  bool has_files = false;
  storage_->ForEachFile([&](const auto&, const auto&) { has_files = true; });
  const std::string aside = root_ + '\\' + NameForNow();
  if (has_files && !platform::MoveFile(root_ + "\\files", aside)) {
    ORVA_LOG(kError, "[OrvaRemoteStorageImpl::CheckFilesStatus] cannot set aside {}, error:{}",
             root_, platform::LastError());
    return;
  }
  if (storage_->HasDescription()) {
    platform::MoveFile(storage_->DescriptionPath(), aside + "_description.json");
  }
}

bool LocalSaves::SetSavesAsideOf(OrvaID owner, bool copies) {
  if (!HasFiles(fixed_folder_)) return true;
  const std::string aside = AsideOf(owner);
  if (Common::DirectoryExists(aside)) {  // with older saves of the same player
    platform::MoveFile(aside, aside + '_' + std::to_string(platform::UnixSeconds()));
  }
  const bool is_kept = copies ? Common::CopyDir(fixed_folder_ + "\\*", aside + '\\') &&
                                    MoveLostLinks(fixed_folder_, aside)
                              : platform::MoveFile(fixed_folder_, aside) &&
                                    Common::CreateDirectoryRecursively(fixed_folder_);
  return is_kept || ORVA_FAIL(false, "[OrvaRemoteStorageImpl]SetSavesAsideOf {} failed, error:{}",
                              aside, platform::LastError());
}

bool LocalSaves::HasSavesAsideOf(OrvaID player) const { return HasFiles(AsideOf(player)); }

bool LocalSaves::TakeSavesBackOf(OrvaID player) {
  return !HasFiles(fixed_folder_) && Common::DeleteDirAndFile(fixed_folder_, true, true) &&
         platform::MoveFile(AsideOf(player), fixed_folder_);
}

std::vector<TreeEntry> LocalSaves::FilesOfFixedFolder() const {
  if (!is_fixed_) return {};
  std::vector<TreeEntry> files = ReadFolderTree(fixed_folder_).entries;
  std::erase_if(files, [](const TreeEntry& entry) { return entry.info.is_folder(); });
  return files;
}

void LocalSaves::DeleteUnfinishedCopies() const {
  for (const TreeEntry& file : FilesOfFixedFolder()) {
    if (!Common::IsUnfinishedCopy(file.info.name)) continue;
    platform::DeleteFile(platform::PathText::AsSpelt(fixed_folder_ + '\\' + file.path));
  }
}

void LocalSaves::SetFilesAsideOf(OrvaID player, const std::vector<std::string>& files) const {
  const std::string aside = AsideOf(player) + '_' + std::to_string(platform::UnixSeconds()) + '\\';
  for (const std::string& file : files) {
    Move(fixed_folder_ + '\\' + file, aside + file);
  }
}

OrvaSpaceWorkID LocalSaves::FindLocalWork() const {
  const OrvaSpaceWorkID work = AnalyzeSpaceworkIdFromPath(root_);
  return storage_->HasDescription() && !HasSaves(root_, work) ? 0 : work;
}

void LocalSaves::JoinLocalWork() {
  if (!AreInBothFolders()) return;
  UseWorkFolder(GenerateLocalPath(root_, FindLocalWork(), "").formal.content_dir);
  JoinStorageFiles();
}

void LocalSaves::BringBackSavesOf(OrvaSpaceWorkID lost_work) {
  if (is_fixed_) return;
  StorageFolder lost(root_ + "\\user_space\\" + std::to_string(lost_work) + "\\formal\\content\\");
  if (storage_->HasDescription() && !HasBegunMove(lost, *storage_)) return;
  MarkAllModified(lost);
  if (MoveSaves(lost, *storage_)) {
    platform::DeleteFile(lost.DescriptionPath());
  }
}

std::vector<std::string> LocalSaves::FilesToUpload() {
  std::vector<std::string> paths;
  const auto files = Current()->Read();
  if (!files) return paths;
  const auto add = [&](const std::string& name) {
    const std::string path = Current()->GetFileFullPath(name);
    if (!path.empty() && Common::FileExists(path)) paths.push_back(path);
  };
  for (const auto& [name, file] : *files) {
    if (!file.is_shared()) continue;
    if (file.FileBlocks.empty()) add(name);
    for (const StorageFileBlock& block : file.FileBlocks) add(block.Filename);
  }
  if (Current()->HasDescription()) paths.push_back(Current()->DescriptionPath());
  return paths;
}

uint64_t LocalSaves::GetNeedUploadFilesSize() {
  if (is_fixed_) return GetDirectorySize(fixed_folder_);
  return Current()->SharedSize().value_or(0);
}

uint32_t LocalSaves::GetLocalFileStamp() {
  if (is_fixed_) return static_cast<uint32_t>(GetFixedPathFileLastTimeStamp(fixed_folder_));
  uint64_t newest = 0;
  if (const auto files = Current()->Read()) {
    for (const auto& [name, file] : *files) {
      const auto time = file.is_shared() ? ReadLeadingNumber(file.Timestamp) : std::nullopt;
      if (time) newest = std::max(newest, time->value);
    }
  }
  return static_cast<uint32_t>(newest);
}

LocalSaves::FileStates LocalSaves::GetFileStates() const {
  FileStates states;
  const auto files = Current()->Read();
  if (!files) return states;
  for (const auto& [name, description] : *files) {
    if (description.waits_for_name()) {
      const auto size = ReadLeadingNumber(description.Size);
      states[name] = {size ? size->value : 0, 0};
      continue;
    }
    const auto file = platform::GetFileInfo(Current()->GetFileFullPath(name));
    if (file) states[name] = {file->size, file->write_time};
  }
  return states;
}

void LocalSaves::SetFilesToNormal(const FileStates& before, int64_t upload_time,
                                  bool knows_removals) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::SetFilesToNormal] Call");
  if (is_fixed_ || !Current()->HasDescription()) return;
  FileStates now;
  Current()->Change([&](Descriptions& files) {
    now = GetFileStates();
    const auto has_changed = [&](const std::string& name) {
      const auto old = before.find(name);
      const auto state = now.find(name);
      const bool was_there = old != before.end(), is_there = state != now.end();
      if (!was_there || !is_there) return was_there != is_there;
      const auto& [size, time] = state->second;
      return size != old->second.first ||
             (time != old->second.second && !IsSameTime(time, upload_time));
    };
    std::erase_if(files, [&](const auto& entry) {
      return knows_removals && entry.second.is_removed() && !has_changed(entry.first);
    });
    for (auto& [name, file] : files) {
      const bool is_marked = file.Modify == "1" || file.is_unknown_elsewhere();
      if (file.NoUpload == "1" || !is_marked || has_changed(name)) continue;
      // An upload leaves out saves on a disk that isn't plugged in.
      if (!file.IsStreamFile && !Common::FileExists(Current()->GetFileFullPath(name))) continue;
      file.Modify = "0";
      for (StorageFileBlock& block : file.FileBlocks) block.Modify = false;
    }
  });
  // A game that wrote a save before this description was stored still saw its mark, and did not set
  // it again: set it now.
  Current()->Change([&](Descriptions& files) {
    FileStates latest = GetFileStates();
    for (auto& [name, file] : files) {
      if (!file.IsStreamFile && latest[name] != now[name]) file.Modify = "1";
    }
  });
  SyncDescription(*Current());
}

void LocalSaves::KeepUnsharedSaves(const std::string& copy, bool right_after_download) {
  StorageFolder old(copy);
  const auto known = is_fixed_ || !old.HasDescription() ? nullptr : old.Read();
  if (!known) return;
  Current()->Change([&](Descriptions& files) {
    for (const auto& [name, file] : *known) {
      const auto now = files.find(file.IsStreamFile ? name : Current()->NameOf(name));
      const bool is_known = now != files.end();
      if (file.IsStreamFile) {
        // Once an upload has included the file's record, the record from the cloud is newer.
        const bool is_news = right_after_download && file.is_unknown_elsewhere();
        if (!file.waits_for_name() || (is_known && !is_news)) continue;
        files[name] = file;
        // The game may have deleted the file since. It must not cause an upload.
        if (!right_after_download) files[name].FileBlocks.front().Modify = false;
        continue;
      }
      const bool is_listed = is_known && !now->second.is_removed();
      const bool is_shared = (is_listed ? now->second : file).NoUpload != "1";
      // The cloud's save has replaced one that the game has changed and keeps on this machine.
      const bool is_replaced =
          right_after_download && is_shared && file.NoUpload == "1" && file.Modify == "1";
      if ((is_shared && !is_replaced) || file.is_removed()) continue;
      const std::string new_name = is_known ? now->first : name;  // may be spelt otherwise
      const std::string path = Current()->GetFileFullPath(new_name);
      const bool is_there = Common::FileExists(path);
      const bool is_games = is_known && is_listed == is_there;
      if (is_games && !right_after_download) continue;
      const bool is_back =
          (is_replaced || !is_there) && Common::MoveFile(old.GetFileFullPath(name), path);
      if (!is_there && !is_back) continue;
      StorageFileDescription& kept = files[new_name] = file;
      kept.Filename = new_name;
      // Another machine keeps the save to itself. If that machine shares it again, its save counts,
      // unless the game has changed this one by then.
      if (file.NoUpload != "1") kept.Modify = "0";
      kept.NoUpload = "1";
    }
  });
}

void LocalSaves::TakeOverDownloaded(const std::string& backup) {
  RemoveOtherSpellings();
  KeepUnsharedSaves(backup, true);
  KeepUnsharedSaves(root_ + '\\', true);
  SetStorageFilesAside();
  ForgetSavesOfOthers();
}

void LocalSaves::RemoveOtherSpellings() {
  if (is_fixed_) return;
  std::set<std::string> names;
  Current()->ForEachFile([&](const std::string& name, const auto&) { names.insert(name); });
  for (const std::string& name : names) {
    const std::string known = Current()->NameOf(name);
    if (known == name || !names.contains(known)) continue;
    platform::DeleteFile(platform::PathText::AsSpelt(Current()->GetFileFullPath(name)));
  }
}

void LocalSaves::ForgetSavesOfOthers() {
  if (is_fixed_ || storage_->HasDescription()) return;  // the saves may still be on their way
  Current()->Change([&](Descriptions& files) {
    std::erase_if(files, [&](const auto& entry) {
      const StorageFileDescription& file = entry.second;
      // The record of a removed save keeps it from coming back from the backup.
      return file.NoUpload == "1" && !file.IsStreamFile && !file.is_removed() &&
             !Common::FileExists(Current()->GetFileFullPath(entry.first));
    });
  });
}

void LocalSaves::SetFilesModified() {
  if (is_fixed_) return;
  MarkAllModified(*Current());
  SyncDescription(*Current());
}

}  // namespace pelmo
