/*
 * Compares the state of this machine's saves with the cloud's and turns it into the code that the
 * player or the next transfer acts on. CompareVersion looks at owner, versions and folder status,
 * and DecideAtExit then weighs such a result against how the last run ended. RaiseVersion numbers
 * the next upload. LeftTime is the one part with state: it needs the calls of a single transfer,
 * in order.
 */
#include "cloud_saves/sync_decisions.h"

#include <algorithm>

#include "platform/file.h"

namespace pelmo {
namespace {

// For versions that differ. Changes on this machine make a conflict, unless the game's own folder
// is unchanged since the last transfer: then nothing is lost by downloading.
uint32_t CompareDifferent(const SaveVersions& versions, const std::optional<FixedFolder>& fixed) {
  const bool has_changed = versions.folder_status == kSDKErrorSyncNeedUpload;
  if (!versions.local.empty() && has_changed) {
    const bool is_unchanged = fixed && fixed->is_unchanged;
    return is_unchanged ? kSDKErrorSyncNeedDownload : kSDKErrorSyncConflict;
  }
  // Never synchronized here and nothing in the cloud: there is nothing to fetch, whatever the
  // folder's status.
  if (versions.local.empty() && versions.server_size == 0) return kSDKErrorSyncNeedUpload;
  return has_changed || versions.folder_status == kSDKErrorSyncConflict ? kSDKErrorSyncConflict
                                                                        : kSDKErrorSyncNeedDownload;
}

}  // namespace

uint32_t CompareVersion(const SaveVersions& versions, const std::optional<FixedFolder>& fixed) {
  const uint32_t status = versions.folder_status;
  const bool concerns_files =
      status == kSDKErrorSyncNeedUpload || status == kSDKErrorSyncNeedDownload;
  // Comes before the versions, since moving another player's saves would be wrong either way. A
  // status of 0 or a conflict passes on.
  if (fixed && fixed->is_anothers() && concerns_files) {
    return kSDKErrorNotSamePlayer;
  }
  if (versions.local != versions.server) return CompareDifferent(versions, fixed);
  return fixed && fixed->is_unchanged ? 0 : status;
}

uint32_t DecideAtExit(uint32_t check, uint32_t last_result) {
  if (check == kSDKErrorNotSamePlayer || last_result == kSDKErrorNotSamePlayer) {
    return kSDKErrorNotSamePlayer;
  }
  if (check == kSDKErrorSyncConflict) return check;
  const bool changed = check == kSDKErrorSyncNeedUpload;
  const bool newer = check == kSDKErrorSyncNeedDownload;
  switch (last_result) {
    case 0:
      return check;
    case kSDKErrorSyncError:
      return changed ? kSDKErrorSyncConflict : check;
    case kSDKErrorSyncNeedUpload:
    case kSDKErrorUploadFailed:
    case kSDKErrorUploadTooBig:
    case kSDKErrorUploadCanceled:
    case kSDKErrorGameCrash:
      // The last upload is still owed, so even a check that finds nothing asks for one.
      return newer ? kSDKErrorSyncConflict : kSDKErrorSyncNeedUpload;
    default:  // the cloud's saves were never fetched
      return changed ? kSDKErrorSyncConflict : kSDKErrorSyncNeedDownload;
  }
}

std::string RaiseVersion(std::string_view version) {
  const size_t last = version.rfind('.');
  if (last == version.npos) return "1.0.0.1";
  const std::string_view head = version.substr(0, last);
  const size_t before = head.rfind('.');
  if (before == head.npos) return "1.1.0.1";
  const int32_t number = platform::IniInt(head.substr(before + 1), 0);
  // Adds in 64 bits, as 2147483647 + 1 would overflow int32_t.
  return "1.0." + std::to_string(int64_t{number} + 1) + std::string(version.substr(last));
}

std::optional<uint32_t> LeftTime::Estimate(const OrvaSpaceWorkSyncProgress& progress,
                                           uint32_t last_progress, uint32_t now) {
  constexpr float kLeast = 0.001f;
  const uint64_t finished = progress.finished_bytes;
  if (progress.state == kOrvaSpaceWorkSyncStateIdle || progress.progress <= kLeast ||
      finished <= finished_bytes_) {
    return std::nullopt;
  }
  const bool is_first = finished_bytes_ == 0;
  finished_bytes_ = finished;
  if (is_first) {
    start_ = last_progress;
    return std::nullopt;
  }
  // Bytes left times milliseconds so far, divided by bytes done. At least 1, because a last_ of 0
  // means that there is no estimate yet.
  const uint64_t left =
      std::max<uint64_t>(1, (progress.total_bytes - finished) * (now - start_) / finished / 1000);
  const uint64_t shown = last_ == 0 ? left : (left + last_) / 2;
  last_ = left;
  return static_cast<uint32_t>(shown);
}

}  // namespace pelmo
