// Decides whether saves must be uploaded or downloaded, or are in conflict. The functions depend on
// their arguments only.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "orva/remote_storage.h"

namespace pelmo {

struct SaveVersions {
  std::string local;   // of this machine's last upload or download
  std::string server;  // of the saves in the cloud
  uint64_t server_size = 0;
  /// The state of this machine's files without regard to versions: 0, `kSDKErrorSyncConflict`,
  /// `...NeedDownload` or `...NeedUpload`.
  uint32_t folder_status = 0;
};

/// The state of a game's own folder with its saves.
struct FixedFolder {
  OrvaID owner = 0;           // the player whose saves lie there; 0 when unknown
  OrvaID player = 0;          // the current player
  bool is_unchanged = false;  // since the last transfer

  bool is_anothers() const { return owner != 0 && owner != player; }
};

uint32_t CompareVersion(const SaveVersions& versions, const std::optional<FixedFolder>& fixed);

/// Returns the result of the check after a game. `check` is the result of the comparison, and
/// `last_result` that of the last check or transfer.
uint32_t DecideAtExit(uint32_t check, uint32_t last_result);

/// Returns the version of the next upload.
std::string RaiseVersion(std::string_view version);

/// Estimates the remaining time of a transfer.
class LeftTime {
 public:
  /// Returns the remaining seconds. Returns nothing for the first bytes, and when no more have been
  /// transferred since the last call. `last_progress` is the tick of the work's last progress.
  std::optional<uint32_t> Estimate(const OrvaSpaceWorkSyncProgress& progress,
                                   uint32_t last_progress, uint32_t now);

 private:
  uint64_t finished_bytes_ = 0;  // when they last grew
  uint32_t start_ = 0;           // the tick from which the speed is counted
  uint64_t last_ = 0;            // the last estimate
};

}  // namespace pelmo
