// Downloads the current version of a work, or an older one that the game has chosen. The run gets
// the record from the servers, compares the version with the installed one, downloads its
// description and the files that differ, checks them, and replaces the old files.
//
// The download service of the platform's process fetches the files, or that of this process when
// there is no pipe to the platform.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>

#include "link/named_pipe_mgr.h"
#include "work_records/signatures.h"
#include "works/file_requests.h"
#include "works/sync_run.h"

namespace pelmo {

class DownloadRun final : public SyncRun, public INamedPipeListener {
 public:
  explicit DownloadRun(SyncStart start);

  OrvaResult Cancel() override;
  void Release() override;
  OrvaSpaceWorkSyncProgress GetProgress() const override;

  // Answers of the download service. These functions only record them, and post further steps to a
  // worker.
  void OnReceivePlatformPackage(uint32_t pipe_id, const GameMessage& package) override;
  void OnPipeEnded(uint32_t pipe_id) override;

 private:
  /// The place of the version in the cloud.
  struct Source {
    std::string bucket;
    std::string base_url;
    std::string sign;
    uint32_t version_id = 0;
  };
  /// A run can be ended until it begins to replace the installed files. It always completes a
  /// replacement.
  enum class Phase { kFetching, kEnding, kReplacing };

  void Run() override;
  uint64_t GetTransferredBytes() const override { return requests_.ReceivedBytes(); }

  // The steps. Each returns false when the run has ended, which it may cause itself.
  bool Proceeds();
  bool IsPathTooLong(const std::string& path) const;
  bool Refresh();
  bool LookWhatIsInstalled();
  bool FindSource();
  bool FetchDescription();
  bool KeepInstalledContent();
  bool LookWhatDiffers();
  bool RequestFiles();
  void Replace();

  bool Fail(OrvaResult result, SpaceWorkProcessErrorCode step = kStepNone);
  bool WriteTempDescription();
  /// False when the run has ended, or is ending.
  bool BeginReplacing();
  void InstallDescription();
  /// Requests a file of the content by its path, or `kPreview`. When the run is ending, this
  /// returns true without a request.
  bool Request(const std::string& file);
  bool RequestContent(const std::string& file);
  bool RequestPreview();
  /// Requests failed files again. Runs on a worker.
  void RequestMissingFiles();
  bool RenewSignature();

  // Requests to the download service.
  bool StartDownload(const std::string& file, const std::string& url, const std::string& path,
                     uint32_t download_type);
  bool CancelDownload(uint32_t task);
  bool Send(const GameMessage& request);

  void OnStarted(const GameMessage& package);
  void OnResult(const GameMessage& package);
  void NoteFailedFile(uint32_t error, const std::string& url);
  void GoOn(FileRequests::State state);
  /// Runs a step on a worker, and keeps the run alive until then.
  void PostStep(std::function<void()> step);

  /// Must be called before the run is ended early. Never waits. False when another thread is ending
  /// the run, or files are being replaced.
  bool BeginEnd();
  /// Runs on a worker.
  void Abort();
  /// Cancels all tasks and ends the run. False when a task couldn't be cancelled. With thousands of
  /// files this and `CancelTasks` take longer than a frame of the game.
  bool EndAsCancelled();
  bool CancelTasks();

  const uint32_t pipe_;  // to the platform's process; 0 for the service of this process
  const bool is_save_;
  WorkPaths paths_;
  Source source_;  // the signature is only changed under `step_lock_`
  bool is_history_ = false;
  ContentDescription download_desc_;
  ContentFiles replace_files_;  // the files that differ from the installed ones
  bool replace_preview_ = false;
  FileRequests requests_;
  std::mutex step_lock_;  // held while a file is requested
  std::atomic<Phase> phase_ = Phase::kFetching;
};

}  // namespace pelmo
