// Brings the current version of a work, or the historic one that was chosen, into its folder: asks
// for the record, looks at what is installed, fetches the description and then the files that
// differ, checks them, and lets them take the place of the old ones.
//
// Files are fetched by the download service: of the platform's process over its pipe, or of this
// one. The run hears only the way that it has asked.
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

  // Answers of the download service. They are noted here, and the rest is posted to a worker.
  void OnReceivePlatformPackage(uint32_t pipe_id, const GameMessage& package) override;
  void OnPipeEnded(uint32_t pipe_id) override;

 private:
  /// Where the version lies in the cloud.
  struct Source {
    std::string bucket;
    std::string base_url;
    std::string sign;
    uint32_t version_id = 0;
  };
  /// A run that has begun to replace the installed files does so to its end. All others can be
  /// ended before they touch those files.
  enum class Phase { kFetching, kEnding, kReplacing };

  void Run() override;
  uint64_t GetTransferredBytes() const override { return requests_.ReceivedBytes(); }

  // The steps. Each ends the run itself when there is nothing more to do, and is false then.
  bool Proceeds();
  bool IsPathTooLong(const std::string& path) const;
  bool Refresh();
  bool FindSource();
  bool FetchDescription();
  bool LookWhatDiffers();
  bool RequestFiles();
  void Replace();

  bool Fail(OrvaResult result, SpaceWorkProcessErrorCode step = kStepNone);
  bool WriteTempDescription();
  /// False when somebody has ended the run, or is about to.
  bool BeginReplacing();
  void InstallDescription();
  /// Of the content by its path there, or `kPreview`. Also true, without a request, once the run is
  /// about to end.
  bool Request(const std::string& file);
  bool RequestContent(const std::string& file);
  bool RequestPreview();
  /// On a worker, for files that have not come.
  void RequestMissingFiles();
  bool RenewSignature();

  // What the download service is told.
  bool StartDownload(const std::string& file, const std::string& url, const std::string& path,
                     uint32_t download_type);
  bool CancelDownload(uint32_t task);
  bool Send(const GameMessage& request);

  void OnStarted(const GameMessage& package);
  void OnResult(const GameMessage& package);
  void NoteFailedFile(uint32_t error, const std::string& url);
  void GoOn(FileRequests::State state);
  /// On a worker, for which the run stays.
  void PostStep(std::function<void()> step);

  /// Comes before the run is ended early, and never waits. False when somebody else ends the run,
  /// or files are being replaced.
  bool BeginEnd();
  /// On a worker.
  void Abort();
  /// False when somebody could not be told. With thousands of files this takes longer than a frame
  /// of the game, as `CancelTasks` does.
  bool EndAsCancelled();
  bool CancelTasks();

  const uint32_t pipe_;  // 0: the service of this process
  const bool is_save_;
  WorkPaths paths_;
  Source source_;  // its signature changes under `step_lock_`
  bool is_history_ = false;
  ContentDescription download_desc_;
  ContentFiles replace_files_;  // that differ from the installed ones
  bool replace_preview_ = false;
  FileRequests requests_;
  std::mutex step_lock_;  // held while a file is asked for
  std::atomic<Phase> phase_ = Phase::kFetching;
};

}  // namespace pelmo
