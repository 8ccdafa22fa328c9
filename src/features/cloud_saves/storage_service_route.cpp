/*
 * Compares the saves on this machine with those in the storage service, and fetches what is newer
 * there. A check finds the newest label, loads the description that belongs to it and compares it
 * with the local one. A download repeats this, gathers the files in a copy folder beside the
 * saves, tests their digests, and only then moves them into place. `cloud_`, `changed_` and
 * `staged_version_` carry results between calls, so totals and sizes speak of the last check or
 * download.
 */
#include "cloud_saves/storage_service_route.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "codec/digest.h"
#include "codec/text_number.h"
#include "platform/disk_sync.h"
#include "platform/error.h"

namespace pelmo {
namespace {

// Paths are built by appending a separator, so those at the end are cut off: `D:\saves\` becomes
// `D:\saves`. A single separator stays.
std::string RootOf(const RemoteStorageGameInfo& info) {
  std::string root = info.file_path.text();
  while (root.size() > 1 && IsPathSeparator(root.back())) root.pop_back();
  return root;
}

// Text that does not begin with a number counts as 0.
uint64_t NumberIn(const std::string& text) {
  const auto number = ReadLeadingNumber(text);
  return number ? number->value : 0;
}

// A file without a digest never matches, not even a description whose own MD5 is empty.
bool HasSameContent(const std::string& path, const StorageFileDescription& file) {
  const std::string md5 = Md5HexOfFile(path);
  return !md5.empty() && platform::SameName(md5, file.Md5);
}

}  // namespace

// The service keeps a reference to `session` for its end check, so the session must outlive this
// object. `copy_` and `description_file_` are built from other members, which must be initialised
// before them.
StorageServiceRoute::StorageServiceRoute(const SyncSession& session)
    : session_(session),
      service_(session.game.user_id, session.game.game_id,
               [&session] { return session.is_stopped || session.HasPlayerLeft(); }),
      saves_(RootOf(session.game) + '\\'),
      copy_root_(Common::GetParentFolder(RootOf(session.game)) + '\\' +
                 std::to_string(session.game.user_id) + "_Copy"),
      copy_(copy_root_ + "\\cloud_storage\\"),
      description_file_(saves_.root() + kIniDescription) {}

// ---- Both sides --------------------------------------------------------------------------------

/// A name in a description may come from anywhere. It must not lead out of the folder of the saves,
/// nor mean something else in the INI file.
void StorageServiceRoute::DropUnfitNames(Descriptions* files) const {
  std::erase_if(*files, [this](const auto& entry) {
    const std::string& name = entry.first;
    // The name of the description itself is refused too, since such a save would take the place of
    // the description.
    if (IsIniName(name) && name != kIniDescription && !saves_.GetFileFullPath(name).empty()) {
      return false;
    }
    return ORVA_FAIL(true, "[OrvaRemoteStorageImpl]a save cannot have this name: {}", name);
  });
}

// Takes the INI description as the base and lays the records of `saves_` over it: waiting changes,
// removals and the ban on uploads. The result exists in memory only; nothing is written here.
std::optional<Descriptions> StorageServiceRoute::ReadLocal() {
  auto files = ReadDescriptionFile(description_file_);
  const auto written = saves_.Read();
  if (!files || !written) {
    return ORVA_FAIL(std::nullopt,
                     "[OrvaRemoteStorageImpl::OnCompareResult] read description file failed");
  }
  for (const auto& [name, file] : *written) {
    const bool waits = file.Modify == "1" || file.is_removed();
    // A record with nothing waiting may update an entry of the INI description, but does not add
    // one. Stream files stay out in both cases.
    if (file.IsStreamFile || (!waits && !files->contains(name))) continue;
    StorageFileDescription& known = (*files)[name];
    known.Remove = file.is_removed() ? "1" : "0";
    known.NoUpload = file.NoUpload;
    if (!waits) continue;
    known.Modify = "1";
    known.Timestamp = file.Timestamp;
  }
  // Has to come before the sizes are read, because paths are made from these names.
  DropUnfitNames(&*files);
  for (auto& [name, file] : *files) {
    uint64_t size = 0;
    if (file.Modify != "1") continue;
    // A changed save gets its size from the disk. A removed one, whose file is gone, loses its
    // `Modify` here but keeps `Remove`, so the comparison still learns of the removal.
    if (Common::QueryFileSize(saves_.GetFileFullPath(name), &size)) {
      file.Size = std::to_string(size);
    } else {
      file.Modify = "0";  // there is nothing to upload
    }
  }
  return files;
}

// Loads the description only once per version: a download right after a check finds it in the copy
// folder.
std::optional<StorageServiceRoute::Cloud> StorageServiceRoute::FetchDescription(
    const StorageService::Object& newest) {
  const std::string path = copy_.root() + kIniDescription;
  if (staged_version_ != newest.version || !Common::FileExists(path)) {
    // Cleared before the request, because a failed download may leave part of a file, which must
    // not pass for the staged version.
    staged_version_.clear();
    if (!service_.DoDownloadFile(kIniDescription, newest.version, newest.size, path)) {
      return std::nullopt;
    }
    staged_version_ = newest.version;
  }
  auto files = ReadDescriptionFile(path);
  if (!files) return std::nullopt;
  DropUnfitNames(&*files);
  return Cloud{.has_storage = true, .version = newest.version, .files = *std::move(files)};
}

SaveDifferences StorageServiceRoute::Differences(const Descriptions& local, const Cloud& cloud) {
  SaveDifferences differences = CompareDescriptions(local, cloud.files);
  // No machine can fetch saves without a version: only an upload helps.
  if (cloud.has_storage && cloud.version.empty()) differences.has_pending_upload = true;
  return differences;
}

void StorageServiceRoute::DeleteCopy() {
  // The version must not outlive the file that it stands for.
  staged_version_.clear();
  Common::DeleteDirAndFile(copy_root_, true, true);
}

// ---- Is there something to do? -----------------------------------------------------------------

std::optional<StorageServiceRoute::Cloud> StorageServiceRoute::LookAtCloud(
    const StorageService::Folder& labels) {
  // No label means an empty cloud, which is an answer. No value is kept for a description that
  // could not be fetched.
  if (!labels.newest) {
    ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::OnCompareResult] stroage file is not in srv");
    return Cloud();
  }
  // A label without a version gives a storage without files, which `Differences` turns into a
  // waiting upload.
  if (!labels.newest->version.empty()) return FetchDescription(*labels.newest);
  return Cloud{.has_storage = true, .version = {}, .files = {}};
}

// `Compare` must run first, because it sets `cloud_`, from which the cloud's totals are taken.
// False means that the run was stopped and the totals were not filled in.
bool StorageServiceRoute::CheckStatus(StorageBeginSyncResult* result) {
  result->code = Compare();
  if (session_.is_stopped) return false;
  const Totals cloud = CloudTotals(), local = LocalTotals();
  result->has_server_file = cloud.has_files;
  result->server_file_size = cloud.size;
  result->server_time_stamp = cloud.time_stamp;
  result->has_local_file = local.has_files;
  result->local_file_size = local.size;
  return true;
}

uint32_t StorageServiceRoute::Compare() {
  // Emptied first, so that a failed check leaves no names of an earlier one for `GetUsedSize`.
  changed_.Set({});
  const auto labels = service_.DoListRequest(kLabelFolder);
  if (!labels) return kSDKErrorSyncError;
  cloud_ = LookAtCloud(*labels);
  if (!cloud_) return kSDKErrorDownloadFailed;
  const auto local = ReadLocal();
  if (!local) return kSDKErrorSyncError;
  const SaveDifferences differences = Differences(*local, *cloud_);
  changed_.Set(differences.changed);
  const uint32_t code = differences.Code();
  // With work left to do the copy folder stays, so that a download can use the staged description
  // again.
  if (code != 0) return code;
  // Entries of removed saves can leave the INI description now, since the comparison found nothing
  // to do for them.
  if (differences.has_forgotten) {
    Descriptions left = *local;
    std::erase_if(left, [](const auto& entry) { return entry.second.is_removed(); });
    WriteDescriptionFile(description_file_, left);
  }
  DeleteCopy();
  return 0;
}

// Counts only saves that take part in the exchange. Sizes of "100" and "50" with times of "7" and
// "9" give 150 bytes and the time 9.
StorageServiceRoute::Totals StorageServiceRoute::TotalsOf(const Descriptions& files) {
  Totals totals;
  for (const auto& [name, file] : files) {
    if (file.NoUpload == "1" || file.Remove == "1") continue;
    totals.has_files = true;
    totals.size += NumberIn(file.Size);
    totals.time_stamp =
        std::max(totals.time_stamp, static_cast<uint32_t>(NumberIn(file.Timestamp)));
  }
  return totals;
}

// Reads the descriptions anew; if that fails, the totals are those of no saves.
StorageServiceRoute::Totals StorageServiceRoute::LocalTotals() {
  return TotalsOf(ReadLocal().value_or(Descriptions()));
}

// Without a finished look at the cloud, or after a download, the totals are empty.
StorageServiceRoute::Totals StorageServiceRoute::CloudTotals() const {
  return cloud_ ? TotalsOf(cloud_->files) : Totals();
}

// Measures the files as they are on the disk now, not by the sizes in a description.
uint64_t StorageServiceRoute::GetUsedSize() const {
  uint64_t size = 0;
  for (const std::string& name : changed_.Get()) {
    size += Common::GetFileSize(saves_.GetFileFullPath(name));
  }
  return size;
}

// ---- Download ----------------------------------------------------------------------------------

bool StorageServiceRoute::Download(StorageDownloadResult* result) {
  session_.FireSyncProgress(0, 0);
  // Set in advance, so that a running game and each failure below give this answer.
  result->code = kSDKErrorDownloadFailed;
  if (!session_.IsGameRunning()) {
    if (FetchSaves()) {
      // The download has changed the local side, so the earlier look at the cloud no longer
      // counts.
      cloud_.reset();
      result->code = 0;
    }
    // Runs after a failure as well, so the next attempt starts with an empty copy folder.
    DeleteCopy();
  }
  if (session_.is_stopped) return false;
  session_.FireSyncProgress(100, 0);
  result->file_count = ChangedCount();
  return true;
}

// Plans the download, then has it fetched and taken over. True also when the cloud holds nothing,
// because then there is nothing to fetch.
bool StorageServiceRoute::FetchSaves() {
  auto folder = service_.DoListRequest(kLabelFolder);
  if (folder && !folder->newest) {
    ORVA_LOG(kTrace,
             "[OrvaRemoteStorageImpl::OnListRequstSuccess] lable file not exist in srv,list "
             "descript file dir");
    // Without a label, the folder of the description itself can still show an upload.
    folder = service_.DoListRequest(kIniDescription);
  }
  if (!folder) return false;
  if (!folder->newest) {
    return ORVA_FAIL(true, "[OrvaRemoteStorageImpl::OnListRequstSuccess]svr has not storage file");
  }
  // An upload that was broken off must not replace saves here.
  if (folder->newest->version.empty() || !folder->newest->is_complete) {
    return ORVA_FAIL(
        false, "[OrvaRemoteStorageImpl::OnListRequstSuccess] last upload file is not complete");
  }
  service_.ReportDownloadStarts();
  const auto cloud = FetchDescription(*folder->newest);
  const auto local = cloud ? ReadLocal() : std::nullopt;
  if (!local) return false;

  std::vector<std::string> names = Differences(*local, *cloud).download;
  for (const auto& [name, file] : cloud->files) {  // saves that were removed here come back
    if (file.NoUpload != "1" && !Common::FileExists(saves_.GetFileFullPath(name)) &&
        std::ranges::find(names, name) == names.end()) {
      names.push_back(name);
    }
  }
  // Set before the list shrinks below, so saves that turn out to be the same still count as
  // changed.
  changed_.Set(names);

  // Becomes the new local description: the cloud's entries, except that a save which waits here or
  // is never uploaded keeps its local entry, unless it is about to be fetched.
  Descriptions files = cloud->files;
  for (const auto& [name, file] : *local) {  // saves that only this machine has wait for an upload
    const bool stays = !file.is_removed() && (file.Modify == "1" || file.NoUpload == "1");
    if (stays && std::ranges::find(names, name) == names.end()) files[name] = file;
  }
  // What is on the disk with the right content already needs no transfer, but keeps its entry in
  // `files`.
  std::erase_if(names, [&](const std::string& name) {
    return HasSameContent(saves_.GetFileFullPath(name), files[name]);
  });
  return FetchFiles(names, files) && TakeSaves(names, std::move(files));
}

// Writes to the copy folder only. Each name needs an entry in `files`, as `at` throws without one.
bool StorageServiceRoute::FetchFiles(const std::vector<std::string>& names,
                                     const Descriptions& files) {
  for (const std::string& name : names | std::views::reverse) {
    const StorageFileDescription& file = files.at(name);
    const std::string path = copy_.GetFileFullPath(name);
    if (!service_.DoDownloadFile(name, file.Version, NumberIn(file.Size), path)) return false;
  }
  // The digests are tested before a single save is touched, so one damaged file stops the whole
  // download with the old saves in place.
  return std::ranges::all_of(names, [&](const std::string& name) {
    return HasSameContent(copy_.GetFileFullPath(name), files.at(name)) ||
           ORVA_FAIL(false, "[OrvaRemoteStorageImpl::CheckFileMD5]{} is damaged", name);
  });
}

/// The INI description is written last: after a failure the next check finds the same saves to
/// fetch.
bool StorageServiceRoute::TakeSaves(const std::vector<std::string>& names, Descriptions files) {
  const MovesSaves mark(session_);
  // Asked again, because the game may have started while the files were being fetched.
  if (session_.IsGameRunning()) return false;
  std::vector<platform::PathText> fetched, places;
  for (const std::string& name : names) {
    fetched.push_back(copy_.GetFileFullPath(name));
    places.push_back(saves_.GetFileFullPath(name));
  }
  // The content must be on the disk before the moves, or a power cut could leave a save's name on
  // an incomplete file.
  if (!platform::SyncToDisk(fetched)) return false;
  for (const std::string& name : names) {
    const std::string from = copy_.GetFileFullPath(name), to = saves_.GetFileFullPath(name);
    // Saves that were moved before a failure stay in their new place; the descriptions are not
    // touched then.
    if (!Common::MoveFile(from, to)) {
      return ORVA_FAIL(false, "[OrvaRemoteStorageImpl::CopyFiles]copy FullFile:{} result: {}", from,
                       platform::LastError());
    }
  }
  // The new names must last before a description speaks of them.
  if (!platform::SyncNamesOf(places)) return false;
  // Picks the records that the new description replaces. Stream files stay, and so do saves that
  // only this machine has, unless they were removed.
  const auto is_gone = [](const auto& entry) {
    const StorageFileDescription& file = entry.second;
    const bool is_only_here = file.Modify == "1" || file.NoUpload == "1";
    return !file.IsStreamFile && (!is_only_here || file.is_removed());
  };
  Common::CreateDirectoryRecursively(saves_.root());
  const bool is_described = saves_.Change([&](Descriptions& known) {
    std::erase_if(known, is_gone);
    for (const auto& [name, file] : files) {
      // An entry whose file is not on this machine gets no record, though it stays in the INI
      // description.
      if (!Common::FileExists(saves_.GetFileFullPath(name))) continue;
      known[name] = file;
      known[name].Filename = name;
    }
  });
  // If the records could not be changed, the INI description keeps its old state too.
  return is_described && WriteDescriptionFile(description_file_, files);
}

}  // namespace pelmo
