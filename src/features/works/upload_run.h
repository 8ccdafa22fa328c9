// Brings a game's changes to the platform: makes the work there if it is new, puts files,
// description and previews into the object store, and then changes the record.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "works/signatures.h"
#include "works/sync_run.h"
#include "works/work_edits.h"

namespace pelmo {

class UploadRun final : public SyncRun {
 public:
  UploadRun(SyncStart start, SpaceWorkEdits edits)
      : SyncRun(std::move(start)), edits_(std::move(edits)) {}

  /// Ends a run at once that still waits for its turn.
  OrvaResult Cancel() override;
  void Release() override;
  OrvaSpaceWorkSyncProgress GetProgress() const override;

 private:
  void Run() override;

  SpaceWorkEdits edits_;
  ContentDescription upload_desc_;
  std::atomic<bool> stop_requested_ = false;
  std::atomic<uint64_t> total_bytes_ = 0;
  std::atomic<uint64_t> stored_bytes_ = 0;   // of objects that are in the store
  std::atomic<uint64_t> current_bytes_ = 0;  // of the one under way
};

}  // namespace pelmo
