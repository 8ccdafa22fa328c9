// What is to be done with saves that lie here and in the cloud. Nothing in here asks anybody.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "orva/remote_storage.h"

namespace pelmo {

/// What is known of both sides.
struct SaveVersions {
  std::string local;   // the version that this machine last had from the cloud, or gave it
  std::string server;  // the cloud's
  uint64_t server_size = 0;
  /// Of this machine's files alone: 0, `kSDKErrorSyncConflict`, `...NeedDownload` or
  /// `...NeedUpload`.
  uint32_t folder_status = 0;
};

/// For a game that keeps its saves in a folder of its own.
struct FixedFolder {
  OrvaID owner = 0;  // whose saves lie there; 0: nobody knows
  OrvaID player = 0;
  bool is_unchanged = false;  // since the last transfer

  bool is_anothers() const { return owner != 0 && owner != player; }
};

uint32_t CompareVersion(const SaveVersions& versions, const std::optional<FixedFolder>& fixed);

/// After the game, with the outcome of the last thing that was done.
uint32_t DecideAtExit(uint32_t check, uint32_t last_result);

/// The version behind this one.
std::string RaiseVersion(std::string_view version);

/// How long a transfer still takes.
class LeftTime {
 public:
  /// Seconds; nothing while there is no news, or nothing to compare them with. Ticks are those of
  /// the clock, `last_progress` that of the work's last news.
  std::optional<uint32_t> Estimate(const OrvaSpaceWorkSyncProgress& progress,
                                   uint32_t last_progress, uint32_t now);

 private:
  uint64_t finished_bytes_ = 0;  // when there was news last
  uint32_t start_ = 0;
  uint64_t last_ = 0;
};

}  // namespace pelmo
