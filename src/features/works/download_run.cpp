#include "works/download_run.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "codec/json.h"
#include "core/sdk_global.h"
#include "http/http_client.h"
#include "work_content/local_content.h"
#include "work_records/work_records.h"
#include "works/space_work.h"

namespace pelmo {
namespace {

constexpr size_t kLongestPath = 260;        // of works other than saves
constexpr uint64_t kSmallFile = 1'048'576;  // smaller files are downloaded in one piece
constexpr const char* kPreview = "";        // no file of the content has this name

std::string WithSlash(std::string url) {
  if (!url.empty() && url.back() != '/') url += '/';
  return url;
}

}  // namespace

DownloadRun::DownloadRun(SyncStart start)
    : SyncRun(std::move(start)),
      pipe_(OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide
                ? 0
                : NamedPipeMgr::Instance().GetOwnPipeId()),
      is_save_(work_->type() == kOrvaSpaceWorkTypeGameSave) {}

void DownloadRun::Run() {
  if (Refresh() && LookWhatIsInstalled() && FindSource() && FetchDescription() &&
      LookWhatDiffers() && RequestFiles()) {
    GoOn(requests_.Close());
  }
}

bool DownloadRun::Fail(OrvaResult result, SpaceWorkProcessErrorCode step) {
  InnerComplete({.result = result, .step = step});
  return false;
}

/// Saves may have any length that the system allows: one save that can't be downloaded would block
/// all others.
bool DownloadRun::IsPathTooLong(const std::string& path) const {
  return is_save_ ? !platform::IsPathPossible(path) : path.size() >= kLongestPath;
}

bool DownloadRun::Proceeds() { return !HasEnded() || Fail(kFailure); }

bool DownloadRun::Refresh() {
  ORVA_LOG(kTrace, "[SpaceWork][UpdateBeforeDownload]called");
  UpdateMetaInternalOptions options;
  options.with_detail = options.query_item = true;
  // The cloud storage has refreshed the record of saves already. The player's decision is based on
  // that record.
  options.only_fresh = !is_save_;
  SpaceWorkProcessErrorCode step = kStepNone;
  SpaceWorkDownloadQos qos;
  const OrvaResult result = work_->UpdateMetadataTask(caller_, "", options, &qos, &step);
  constexpr uint32_t kFirstHttpError = 1'000'100;  // smaller numbers: no server was reached
  const bool is_cut_off = OrvaSDKGlobal::Instance().IsPlatformOffline() ||
                          (qos.call_error != 0 && qos.call_error < kFirstHttpError);
  qos_.Set(std::move(qos));
  if (result != kSuccess && is_cut_off && IsCheckNoted(work_->GetSpaceWorkID()) &&
      work_->GetSpaceWorkState() == kOrvaSpaceWorkStateInstalled) {
    // The record of a work under review isn't cached, so there is none without the servers.
    InnerComplete({});
    return false;
  }
  if (result != kSuccess) {
    ORVA_LOG(kError, "[SpaceWork][UpdateBeforeDownload]update failed or download url is empty \n{}",
             work_->GetItem().ShortDebugString());
    return Fail(kErrorUserSpaceGetWorkDetailFailed, step);
  }
  paths_ = work_->GetPaths();
  if (IsPathTooLong(paths_.temp.desc_file)) {
    ORVA_LOG(kError, "[SpaceWork][DownloadThreadProc]desc file path too long");
    return Fail(kErrorUserSpaceFilePathTooLong);
  }
  return Proceeds();
}

/// Ends the run when the version is installed already.
bool DownloadRun::LookWhatIsInstalled() {
  const auto known_version = static_cast<int32_t>(work_->GetItem().version_id());
  ContentDescription installed;
  const bool is_any_installed = !work_->GetDownloadHistoryVersion(nullptr) &&
                                ParseDescriptionJsonFile(paths_.formal.desc_file, &installed);
  if (is_any_installed && installed.internal_version == known_version &&
      QuickCheckFormalContent(installed, paths_.formal)) {
    InnerComplete({});
    return false;
  }
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) return Fail(kErrorPlatformOffline);
  if (is_save_ || !is_any_installed || installed.internal_version < known_version) return true;
  // Another process may have uploaded the files in this folder since the record was requested. An
  // older version must not replace them. The folder has at least the record's version number then.
  RemoveMetadataCache(work_->player(), work_->GetSpaceWorkID());
  return Refresh();
}

bool DownloadRun::FindSource() {
  const auto item = work_->GetItem();
  source_.version_id = item.version_id();
  source_.bucket = item.bucket_name();
  SpaceWorkVersionInfo history;
  is_history_ = work_->GetDownloadHistoryVersion(&history);
  if (is_history_) {
    source_.version_id = history.version_id;
    source_.bucket = history.bucket_name.text();
  }

  const auto ticket = GetTicket(caller_, work_->GetSpaceWorkID(), source_.bucket, SignType::kRead);
  if (!ticket) {
    ORVA_LOG(kError, "[SpaceWork][DownloadThreadProc]get ticket failed");
    return Fail(kErrorUserSpaceGetWorkDetailFailed, kStepReadTicket);
  }
  source_.base_url = WithSlash(source_.bucket.empty() ? item.download_url() : ticket->url);
  source_.sign = ticket->sign;
  return Proceeds();
}

bool DownloadRun::FetchDescription() {
  ORVA_LOG(kTrace, "[SpaceWork][DownloadDescFile]called");
  const std::string url = GetDescDownloadUrl(source_.base_url, source_.version_id);
  qos_.With([&](SpaceWorkDownloadQos& qos) { qos.desc_url = url; });
  if (url.empty()) {
    return Fail(kErrorUserSpaceGetWorkDetailFailed, kStepDescriptionAddress);
  }
  HttpClientResponse response;
  if (!OrvaHttpClient::Instance().PerformHttpRequest(
          {.type = HttpClientRequest::kGet,
           .url = fmt::format("{}?sign={}", url, source_.sign),
           .connect_timeout = 10},
          &response)) {
    qos_.With([&](SpaceWorkDownloadQos& qos) {
      qos.failed_url = url;
      qos.call_error = static_cast<uint32_t>(response.code);
    });
    return Fail(kErrorUserSpaceDescFileInvalid, kStepDescriptionFetch);
  }
  Json::Value value;
  std::string error;
  if (!ParseJsonString(response.body, &value, &error)) {
    ORVA_LOG(kError, "[SpaceWork][DownloadDescFile]parse desc file {} failed:{}",
             paths_.temp.desc_file, error);
    return Fail(kErrorUserSpaceDescFileInvalid, kStepDescriptionNoJson);
  }
  if (!value.isObject() || !ParseDescFromJson(value, &download_desc_)) {
    ORVA_LOG(kError, "[SpaceWork][DownloadDescFile]parse desc file {} failed",
             paths_.temp.desc_file);
    return Fail(kErrorUserSpaceDescFileInvalid, kStepDescriptionInvalid);
  }
  if (is_history_) download_desc_.is_history_version = true;
  // `FindSource` compares this number with the record's to recognise the installed version. The
  // number in the downloaded description may be wrong. An older version that the player has chosen
  // gets the number of the latest one.
  download_desc_.internal_version = static_cast<int32_t>(work_->GetItem().version_id());
  if (!is_save_ && !KeepInstalledContent()) return false;
  if (!WriteTempDescription()) {
    ORVA_LOG(kError, "[SpaceWork][DownloadDescFile]WriteFile file {} failed with {}",
             paths_.temp.desc_file, platform::LastError());
    return Fail(kErrorUserSpaceDescFileInvalid, kStepDescriptionInvalid);
  }
  return Proceeds();
}

/// Keeps the installed files when they are those of the version, or of an upload from the work's
/// own folder. Only the preview may be missing then. Returns false when the run has ended.
///
/// A review may refuse a version, and the next one gets the same number. So a version under review
/// is installed without a number, and an upload keeps the number that `UploadRun` has given it.
bool DownloadRun::KeepInstalledContent() {
  ContentDescription installed;
  ParseDescriptionJsonFile(paths_.formal.desc_file, &installed);
  const bool is_reviewed =
      LoadInCheckQueryList(work_->player(), work_->game()).contains(work_->GetSpaceWorkID());
  ContentDescription renumbered = installed;
  renumbered.internal_version = download_desc_.internal_version;
  // A repeated upload may use the same `root_dir` for other files.
  const bool is_current = installed.internal_version == download_desc_.internal_version ||
                          (is_reviewed && DescToText(renumbered) == DescToText(download_desc_));
  SpaceWorkLocalPaths content = paths_.formal;
  const std::string preview = std::exchange(content.preview_file, "");
  const bool is_untouched = QuickCheckFormalContent(installed, content);
  // The upload may have been cut off before it could describe the player's files.
  const bool is_uploaded = is_reviewed && !is_current && !is_untouched &&
                           CheckLocalContent(download_desc_.files, content.content_dir);
  if (is_uploaded) {
    --download_desc_.internal_version;
  } else if (is_reviewed) {
    download_desc_.internal_version = is_current ? installed.internal_version : -1;
  }
  if (!is_current || !is_untouched) return true;
  download_desc_ = std::move(installed);
  if (!preview.empty() && !Common::FileExists(preview)) return true;
  InnerComplete({});
  return false;
}

bool DownloadRun::WriteTempDescription() {
  std::lock_guard lock(step_lock_);
  if (phase_ != Phase::kFetching) return true;  // another run may use the folder now
  // A killed run may have left files of the same version there, which are used again.
  const std::string text = DescToText(download_desc_);
  if (Common::ReadFileToString(paths_.temp.desc_file) != text) RemoveDir(paths_.temp.folder);
  return Common::CreateDirectoryRecursively(paths_.temp.folder) &&
         platform::ReplaceFile(paths_.temp.desc_file, text);
}

bool DownloadRun::BeginReplacing() {
  Phase phase = Phase::kFetching;
  return Proceeds() && phase_.compare_exchange_strong(phase, Phase::kReplacing);
}

/// Ends a run whose files are all installed. Only the description is written.
void DownloadRun::InstallDescription() {
  if (!BeginReplacing()) return;
  if (!CleanInvalidFormalFiles(paths_.formal, download_desc_)) {
    Fail(kErrorUserSpaceReplaceOldFileFailed);
    return;
  }
  RewriteFormalContent(paths_.formal, download_desc_);
  InnerComplete({});
}

bool DownloadRun::LookWhatDiffers() {
  ORVA_LOG(kTrace, "[SpaceWork][DownloadContent]called");
  if (const std::string link = FindLinkInTheWay(paths_.formal, download_desc_); !link.empty()) {
    ORVA_LOG(kError, "[SpaceWork][DownloadContent]the link {} is in the way", link);
    return Fail(kErrorUserSpaceReplaceOldFileFailed);
  }
  const bool is_current = FindDifferentFiles(paths_.formal, download_desc_.files, &replace_files_);
  const std::string& preview = paths_.formal.preview_file;
  replace_preview_ = !preview.empty() && !Common::FileExists(preview);
  if (!Proceeds()) return false;
  if (is_current && !replace_preview_) {
    is_save_ ? Replace() : InstallDescription();  // saves have a backup of what is there now
    return false;
  }
  const auto is_too_long = [this](const auto& file) {
    return IsPathTooLong(paths_.formal.content_dir + file.second.file_path);
  };
  if (IsPathTooLong(preview) || std::ranges::any_of(download_desc_.files, is_too_long)) {
    ORVA_LOG(kError, "[SpaceWork][DownloadContent]path to long");
    return Fail(kErrorUserSpaceFilePathTooLong);
  }
  return true;
}

bool DownloadRun::RequestContent(const std::string& file) {
  const ContentFileEntry& entry = replace_files_.at(file);
  const platform::PathText path = ContentPath(paths_.temp.content_dir, entry.file_path);
  // This creates the file with exactly this spelling, so that "Data" and "data" are two files.
  if (!Common::CreateParentFolder(path) ||
      !platform::File::Open(path, platform::Access::kWrite, platform::Share::kAll,
                            platform::Disposition::kCreateAlways)) {
    return ORVA_FAIL(false, "[SpaceWork][DownloadFiles]create empty file {} failed with {}",
                     path.utf8(), platform::LastError());
  }
  if (entry.is_empty) return true;
  std::string name = EscapePercent(entry.file_path);
  Common::ReplaceAll(&name, "?", "%3F");  // the first "?" separates the signature
  const std::string url = source_.base_url + download_desc_.root_dir + name;
  return StartDownload(file, url + "?sign=" + source_.sign, path.utf8(),
                       entry.file_size < kSmallFile ? 1 : 0) ||
         ORVA_FAIL(false, "[SpaceWork][DownloadFiles]can not start download {} to {}", url,
                   path.utf8());
}

bool DownloadRun::RequestPreview() {
  const std::string url = work_->GetItem().preview_url();
  return url.empty() || StartDownload(kPreview, url, paths_.temp.preview_file, 1) ||
         ORVA_FAIL(false, "[SpaceWork][DownloadPreview]can not start download {} to {}", url,
                   paths_.temp.preview_file);
}

bool DownloadRun::Request(const std::string& file) {
  std::lock_guard lock(step_lock_);
  if (phase_ != Phase::kFetching) return true;
  return file == kPreview ? RequestPreview() : RequestContent(file);
}

bool DownloadRun::RequestFiles() {
  bool all_requested = true;
  for (const auto& [path, entry] : replace_files_) {
    // A killed run may have left the file. The digest is computed without the lock, so that a
    // cancel doesn't wait for it.
    if (CheckLocalContent({{path, entry}}, paths_.temp.content_dir)) continue;
    all_requested = Request(path);
    if (!all_requested || phase_ != Phase::kFetching) break;
  }
  if (replace_preview_) all_requested &= Request(kPreview);
  if (!all_requested) Abort();
  return all_requested && Proceeds();
}

void DownloadRun::RequestMissingFiles() {
  using enum FileRequests::Remedy;
  while (const auto missing = requests_.FindMissing()) {
    const bool may_come =
        missing->remedy == kAskAgain || (missing->remedy == kNewSignature && RenewSignature());
    if (!may_come || !Request(missing->file)) return Abort();
    if (phase_ != Phase::kFetching) return;
  }
}

bool DownloadRun::RenewSignature() {
  const auto ticket = GetTicket(caller_, work_->GetSpaceWorkID(), source_.bucket, SignType::kRead);
  if (!ticket) return false;
  std::lock_guard lock(step_lock_);
  source_.sign = ticket->sign;
  for (uint32_t task : requests_.BeginSignature()) CancelDownload(task);
  return true;
}

/// Replaces the installed files. Runs on a worker when all files are downloaded.
void DownloadRun::Replace() {
  if (!BeginReplacing()) return;
  ORVA_LOG(kTrace, "[SpaceWork][CheckDownloadContent]called");
  if (!CheckLocalContent(replace_files_, paths_.temp.content_dir)) {
    ORVA_LOG(kError, "[SpaceWork][CheckDownloadContent]download file invalid");
    Fail(kErrorUserSpaceDownloadError, kStepFilesDiffer);
    return;
  }
  NoteFailedFile(0, "");  // files that have failed at first are complete now
  const ContentReplacement replacement{paths_, download_desc_, replace_files_, replace_preview_};
  RestoreStatus status = kNoRestore;
  bool replaced = false;
  if (is_save_) {
    status = ReplaceStrictly(replacement, &replaced);
  } else {
    replaced = ReplaceNormally(replacement);
  }
  if (replaced) return InnerComplete({});
  ORVA_LOG(kError, "[SpaceWork][CheckDownloadContent]replace failed");
  InnerComplete({.result = kErrorUserSpaceReplaceOldFileFailed, .restore_status = status});
}

OrvaResult DownloadRun::Cancel() {
  // A run for saves can be cancelled before the first file is requested, too.
  const bool may_end = is_save_ || requests_.AwaitsFiles() || IsWaiting();
  if (!may_end || !BeginEnd()) {
    return ORVA_FAIL(kErrorUserSpaceNoSyncingNow, "[SpaceWork][CancelSync]no sync working now");
  }
  // The saves must not change any more after this returns.
  if (is_save_) return EndAsCancelled() ? kSuccess : kFailure;
  PostStep([this] { EndAsCancelled(); });
  return kSuccess;
}

void DownloadRun::Release() {
  LetNextWait();  // also while files are being replaced
  if (!BeginEnd()) return;
  PostStep([this] {
    CancelTasks();
    if (requests_.HasFinishedFiles()) {
      Fail(kErrorUserSpaceDownloadError, kStepReleased);
    } else {
      EndSilently();
    }
  });
}

OrvaSpaceWorkSyncProgress DownloadRun::GetProgress() const {
  return MakeProgress(kOrvaSpaceWorkSyncStateDownloading, requests_.PresentBytes(),
                      work_->GetItem().file_size());
}

}  // namespace pelmo
