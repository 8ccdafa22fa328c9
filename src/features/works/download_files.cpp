// The run's requests to the download service, and the answers.

#include "base/catch_all.h"
#include "base/common.h"
#include "base/log.h"
#include "base/redact.h"
#include "download/download_pipe_proxy.h"
#include "orva/download.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "tasks/task.h"
#include "works/download_run.h"
#include "works/space_work.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

std::string WithoutSign(std::string url) {
  url.resize(std::min(url.find("?sign="), url.size()));
  return url;
}

}  // namespace

bool DownloadRun::Send(const GameMessage& request) {
  // Shares ownership with the run but points to its listener part, so whoever keeps this pointer
  // keeps the run alive.
  const std::shared_ptr<INamedPipeListener> self(shared_from_this(), this);
  if (pipe_ == 0) return DownloadPipeProxy::Instance().OnReceiveGamePackage(request, self);
  // The listener is added before the request is sent, or a quick answer could be missed.
  NamedPipeMgr::Instance().AddListener(self);
  return NamedPipeMgr::Instance().SendPackage(pipe_, request);
}

// True means only that the request went out; the outcome arrives later in `OnStarted` and
// `OnResult`. `RequestContent` passes type 1 for files below 1'048'576 bytes and 0 from that size
// on. `Request` holds `step_lock_` during this call, so nothing here may take it again.
bool DownloadRun::StartDownload(const std::string& file, const std::string& url,
                                const std::string& path, uint32_t download_type) {
  std::string id;
  if (!Common::GetGuidString(&id)) return false;
  requests_.Add(id, file, download_type == 1);  // the answer may come at once
  GameMessage message;
  message.set_cmd(ORVA_GT_DOWNLOAD_START_REQUEST);
  OrvaDownloadStartRequest& request = *message.mutable_download_start_request();
  request.set_game_id(work_->game());
  request.set_uuid(id);
  request.set_remote_url(url);
  request.set_local_path(path);
  request.set_download_type(download_type);
  // The address contains the signature, hence the redaction.
  ORVA_LOG(kTrace, "[SpaceWork][StartDownload]{}", Redact(message.ShortDebugString()));
  return Send(message);
}

// The new ID isn't added to `requests_`, as no answer to a cancellation is awaited. True means
// that the request was sent, not that the task has stopped.
bool DownloadRun::CancelDownload(uint32_t task) {
  std::string id;
  if (!Common::GetGuidString(&id)) return false;
  GameMessage message;
  message.set_cmd(ORVA_GT_DOWNLOAD_CANCEL_REQUEST);
  OrvaDownloadCancelRequest& request = *message.mutable_download_cancel_request();
  request.set_game_id(work_->game());
  request.set_uuid(id);
  request.set_task_id(task);
  ORVA_LOG(kTrace, "[SpaceWork][CancelDownload]{}", message.ShortDebugString());
  return Send(message);
}

void DownloadRun::OnReceivePlatformPackage(uint32_t pipe_id, const GameMessage& package) {
  // With `pipe_` 0 the service is reached inside the process, and packages are accepted whatever
  // their pipe ID.
  if (pipe_ != 0 && pipe_id != pipe_) return;
  if (package.cmd() == ORVA_TG_DOWNLOAD_START_RESPONSE) {
    OnStarted(package);
  } else if (package.cmd() == ORVA_TG_DOWNLOAD_PROGRESS) {
    const OrvaDownloadProgress& progress = package.download_progress();
    if (requests_.OnProgress(progress.task_id(), progress.downloaded_bytes())) {
      work_->NoteProgress();
    }
  } else if (package.cmd() == ORVA_TG_DOWNLOAD_RESULT) {
    OnResult(package);
  }
}

void DownloadRun::OnStarted(const GameMessage& package) {
  const OrvaDownloadStartResponse& answer = package.download_start_response();
  const bool has_started = answer.result() == 0;
  // The answer is matched by the ID given in `StartDownload`. Progress and results carry the task
  // number instead, which `requests_` learns here.
  const FileRequests::State state = requests_.OnStarted(
      answer.uuid(), has_started ? std::optional(answer.task_id()) : std::nullopt);
  if (state == FileRequests::State::kUnknown) return;
  // Nobody wants this task any more, but the service has just begun it. `GoOn` has no step for
  // this state.
  if (state == FileRequests::State::kAbandoned) CancelDownload(answer.task_id());
  if (!has_started) {
    ORVA_LOG(kError, "[SpaceWork][OnStartDownload]Start download file failed with {}",
             answer.result());
    NoteFailedFile(answer.result(), answer.remote_url());
  }
  GoOn(state);
}

void DownloadRun::OnResult(const GameMessage& package) {
  const OrvaDownloadResult& result = package.download_result();
  const bool succeeded = result.result() == 0;
  // An unknown task leaves here before its error is noted, so even a full disk reported for it
  // doesn't end this run.
  const FileRequests::State state = requests_.OnFinished(
      result.task_id(), succeeded ? std::optional(result.total_bytes()) : std::nullopt);
  if (state == FileRequests::State::kUnknown) return;
  ORVA_LOG(kTrace, "[SpaceWork][OnDownloadResult]{}", Redact(result.ShortDebugString()));
  if (!succeeded) {
    ORVA_LOG(kTrace, "[SpaceWork]Download one file failed with {}", result.result());
    NoteFailedFile(result.result(), result.remote_url());
  }
  // On a full disk, further attempts would fetch files that don't fit again and again.
  GoOn(result.result() == kDownloadDiskFull ? FileRequests::State::kFailed : state);
}

// Only notes the error for the report and doesn't end the run. A later failure overwrites it, and
// `Replace` clears it with 0 once all files are complete.
void DownloadRun::NoteFailedFile(uint32_t error, const std::string& url) {
  qos_.With([&](SpaceWorkDownloadQos& qos) {
    qos.platform_error = error;
    qos.failed_url = WithoutSign(url);
  });
}

void DownloadRun::OnPipeEnded(uint32_t pipe_id) {
  // No more answers can come through a closed pipe, so the run would wait forever.
  if (pipe_ != 0 && pipe_id == pipe_) GoOn(FileRequests::State::kFailed);
}

/// Posts the next step to a worker, since the thread that has brought the answer must not wait.
void DownloadRun::GoOn(FileRequests::State state) {
  // Other states post nothing, and the run waits for the next package. Posting also matters
  // because an answer may come while `Request` still holds `step_lock_`, which the next step may
  // need.
  if (state == FileRequests::State::kAllDone) PostStep([this] { Replace(); });
  if (state == FileRequests::State::kMissing) PostStep([this] { RequestMissingFiles(); });
  if (state == FileRequests::State::kFailed) PostStep([this] { Abort(); });
}

void DownloadRun::PostStep(std::function<void()> step) {
  // The steps capture a bare `this`; `self` keeps the run alive until they are done. A step that
  // fails with an exception ends the run here, so it can't stay open.
  PostAsyncTask([self = shared_from_this(), this, step = std::move(step)] {
    if (!CatchAll("[SpaceWork][DownloadRun]", step)) Fail(kFailure);
  });
}

bool DownloadRun::BeginEnd() {
  Phase phase = Phase::kFetching;
  // Of all that try to end the run or to begin replacing files, exactly one gets past `kFetching`.
  // Once replacing has begun, this returns false and the files are finished undisturbed.
  if (!phase_.compare_exchange_strong(phase, Phase::kEnding)) return false;
  LetNextWait();
  work_->OnSyncEnded(*this, false);
  return true;
}

void DownloadRun::Abort() {
  // Several failed files may each post an abort; the first one reports the error and the others
  // return here.
  if (!BeginEnd()) return;
  CancelTasks();
  Fail(kErrorUserSpaceDownloadError, kStepFileRequest);
}

bool DownloadRun::EndAsCancelled() {
  // If a task couldn't be cancelled, the run is reported as failed instead of cancelled.
  if (!CancelTasks()) {
    Fail(kErrorUserSpaceDownloadError, kStepFileRequest);
    return ORVA_FAIL(false, "[SpaceWork][CancelSync]cancel failed");
  }
  InnerComplete({.result = kErrorUserSpaceUserCancelSync});
  ORVA_LOG(kTrace, "[SpaceWork][CancelSync]cancel success");
  return true;
}

// `BeginEnd` must have changed the phase before. Waiting once for the lock then suffices: a
// request in progress has finished, and later ones see the new phase and send nothing.
bool DownloadRun::CancelTasks() {
  // A request that is being sent now creates another task, which must be cancelled, too.
  { const std::lock_guard last_request(step_lock_); }
  bool all_canceled = true;
  for (uint32_t task : requests_.TakeRunningTasks()) {
    // One failure doesn't stop the loop, so the remaining tasks are still cancelled.
    if (CancelDownload(task)) continue;
    ORVA_LOG(kError, "[SpaceWork][CancelSync]cancel task {} failed", task);
    all_canceled = false;
  }
  return all_canceled;
}

}  // namespace pelmo
