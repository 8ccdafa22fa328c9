// Brings the current version of a work, or the historic one that was chosen, into its folder: asks
// for the record, looks at what is installed, fetches the description and then the files that
// differ, checks them, and lets them take the place of the old ones.
//
// Files are fetched by the download service: of the platform's process over its pipe, or of this
// one. The run hears only the way that it has asked.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "link/named_pipe_mgr.h"
#include "works/file_requests.h"
#include "works/signatures.h"
#include "works/sync_run.h"

namespace pelmo {

class DownloadRun final : public SyncRun, public INamedPipeListener {
 public:
  explicit DownloadRun(SyncStart start) : SyncRun(std::move(start)) {}

  OrvaResult Cancel() override;
  void Release() override;
  OrvaSpaceWorkSyncProgress GetProgress() const override;

  // Answers of the download service. They are noted here, and the rest is posted to a worker.
  void OnReceivePlatformPackage(uint32_t pipe_id, const GameMessage& package) override;
  void OnPipeEnded(uint32_t pipe_id) override;

 private:
  void Run() override;

  WorkPaths paths_;
  ContentDescription download_desc_;
  ContentFiles replace_files_;  // that differ from the installed ones
  bool replace_preview_ = false;
  FileRequests requests_;
};

/// Works of type mod are installed by the platform's client.
OrvaResult SyncForDownload(const WorkCaller& caller, OrvaSpaceWorkID work);

}  // namespace pelmo
