#include "download/http_task.h"

#include <curl/curl.h>

#include <chrono>
#include <condition_variable>
#include <limits>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "base/redact.h"
#include "http/http_text.h"
#include "platform/clock.h"
#include "platform/disk_sync.h"
#include "platform/error.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using platform::LastError;

constexpr int32_t kNotNew = -1, kNoTransfer = -2;

std::string Text(const char* text, const char* complaint) {
  if (text == nullptr) ORVA_LOG(kError, "[OrvaHttpTask]OrvaHttpTask,{}", complaint);
  return text == nullptr ? "" : text;
}

/// With a scheme: "//host/path" and "host/path" are addresses too.
std::string WithScheme(const std::string& url) {
  const std::string lower = LowerCase(url);
  if (lower.find("http:") != lower.npos || lower.find("https:") != lower.npos) return url;
  std::string fixed = (url.starts_with("//") ? "http:" : "http://") + url;
  ORVA_LOG(kTrace, "[OrvaHttpTask]OrvaHttpTask,Invalid url: {}, after fix:{}.", Redact(url),
           Redact(fixed));
  return fixed;
}

/// False when the task was stopped meanwhile.
bool PauseBeforeNextAttempt(const std::stop_token& stop) {
  WaitsForOthers mark;
  std::mutex mutex;
  std::condition_variable_any stopped;
  std::unique_lock lock(mutex);
  stopped.wait_for(lock, stop, std::chrono::milliseconds(500), [] { return false; });
  return !stop.stop_requested();
}

/// What the server refuses it will refuse again.
bool IsWorthAnotherAttempt(const TransferResult& result) {
  constexpr int kFirstServerError = 500;
  return result.code != CURLE_HTTP_RETURNED_ERROR || result.status >= kFirstServerError;
}

}  // namespace

OrvaHttpTask::OrvaHttpTask(uint32_t task_id, const char* url, const char* save_path,
                           std::weak_ptr<IDLEvent> sink)
    : task_id_(task_id),
      url_(WithScheme(Text(url, "Add task, URL is NULL."))),
      save_path_(Text(save_path, "Local save file path is NULL.")),
      sink_(std::move(sink)) {}

bool OrvaHttpTask::Start() {
  ORVA_LOG(kTrace, "[OrvaHttpTask][Starts] Call");
  std::lock_guard lock(lock_);
  if (state_ == kStopped) {
    return ORVA_FAIL(false, "[OrvaHttpTask][Start],Start task, status error: {}. ", +state_);
  }
  if (std::exchange(is_started_, true)) return true;
  start_tick_ = platform::TickCount();
  PostAsyncTask([self = shared_from_this()] { self->Execute(); });
  return true;
}

void OrvaHttpTask::Stop() {
  ORVA_LOG(kTrace, "[OrvaHttpTask][Stop] Call");
  std::lock_guard lock(lock_);
  if (state_ == kFinished) return;
  state_ = kStopped;
  file_.reset();
  stop_.request_stop();
}

void OrvaHttpTask::Execute() {
  {
    std::unique_lock lock(lock_);
    if (state_ != kNew) {
      const State state = state_;
      lock.unlock();
      NotifyRlt(kNotNew);
      ORVA_LOG(kError, "[OrvaHttpTask][Execute]Current state error: {} - {}.", task_id_, +state);
      return;
    }
    state_ = kTransferring;
  }
  const int32_t result = Download();
  NotifyRlt(result);
  std::lock_guard lock(lock_);
  if (state_ != kStopped) state_ = kFinished;
}

int32_t OrvaHttpTask::Download() {
  constexpr int kMostAttempts = 3;
  const std::stop_callback end_with_library(LibraryStop(), [this] { stop_.request_stop(); });
  platform::RemoveLeftReplacements(platform::PlaceBehindLinks(save_path_));
  TransferResult result = Attempt();
  for (int attempt = 1; attempt < kMostAttempts && result.code != CURLE_OK; ++attempt) {
    if (!IsWorthAnotherAttempt(result) || !PauseBeforeNextAttempt(stop_.get_token())) break;
    result = Attempt();
  }
  if (result.code == CURLE_OK) result.code = FinishFile();

  if (result.code == CURLE_OK) {
    ORVA_LOG(kTrace, "[OrvaHttpTask][Execute]Curl success, Code: {}, RspCode: {}.", result.code,
             result.status);
  } else {
    ORVA_LOG(kError, "[OrvaHttpTask][Execute]Curl error, Code: {}, RspCode : {}.", result.code,
             result.status);
  }
  if (result.code != CURLE_FAILED_INIT) return result.code;
  return ORVA_FAIL(kNoTransfer, "[OrvaHttpTask][Execute] Create CURL fail.");
}

TransferResult OrvaHttpTask::Attempt() {
  {
    std::lock_guard lock(lock_);
    file_.reset();
    bytes_written_ = 0;
  }
  ORVA_LOG(kTrace, "[OrvaHttpTask][ChangeHostIP] Call");
  constexpr std::chrono::milliseconds kAsLongAsBytesMove{0};
  TransferResult result =
      Transfer({.url = Common::CompleteUrl(url_), .total_limit = kAsLongAsBytesMove, .file = this},
               stop_.get_token());
  if (result.proxy_failed) ORVA_LOG(kError, "[OrvaHttpTask][Execute] Set curl proxy failed");
  return result;
}

/// An empty reply makes no file.
int32_t OrvaHttpTask::FinishFile() {
  std::unique_lock lock(lock_);
  if (state_ == kStopped) return CURLE_ABORTED_BY_CALLBACK;
  if (!file_) return CURLE_OK;
  const platform::PathText part = file_->replacement.path();
  lock.unlock();  // a thread that stops the task must not wait for the disk
  const bool is_synced = platform::SyncToDisk({part});
  lock.lock();
  if (state_ == kStopped) return CURLE_ABORTED_BY_CALLBACK;
  // The file is still open here: another download to the same place removes those that are not.
  const bool is_in_place = is_synced && file_->replacement.TakePlace() && file_->file.Close();
  lock.unlock();
  if (is_in_place && platform::SyncNamesOf({part})) return CURLE_OK;
  return ORVA_FAIL(CURLE_WRITE_ERROR, "[OrvaHttpTask][SaveData] Write file fail: {}.", LastError());
}

void OrvaHttpTask::NotifyRlt(int32_t result) {
  uint64_t size = 0;
  {
    std::lock_guard lock(lock_);
    file_.reset();  // removes one that is not whole
    size = bytes_written_;
  }
  ORVA_LOG(kTrace, "[OrvaHttpTask][NotifyRlt]Call :{},", result);
  if (const std::shared_ptr<IDLEvent> sink = sink_.lock()) {
    ORVA_LOG(kTrace,
             "[OrvaHttpTask][NotifyRlt]Task finish : {}, ErrCode : {}FileSize : {}, Use time : {} "
             "ms.",
             task_id_, result, size, UsedTime());
    sink->OnResult(task_id_, result, size);
  } else {
    ORVA_LOG(kError, "[OrvaHttpTask][NotifyRlt]Task finish: {}, no sink is set.", task_id_);
  }
}

uint64_t OrvaHttpTask::UsedTime() const { return platform::TickCount() - start_tick_; }

bool OrvaHttpTask::OnReceived(uint64_t received, uint64_t total) {
  if (stop_.stop_requested()) {
    return ORVA_FAIL(false, "[OrvaHttpTask][NotifyStep]Task already canceled: {}.", task_id_);
  }
  const std::shared_ptr<IDLEvent> sink = sink_.lock();
  if (!sink) return false;
  const uint64_t speed = received / std::max<uint64_t>(UsedTime(), 1);  // bytes a millisecond
  constexpr uint64_t kMostSpeed = std::numeric_limits<uint32_t>::max();
  sink->OnProgress(task_id_, received, total, static_cast<uint32_t>(std::min(speed, kMostSpeed)));
  return true;
}

bool OrvaHttpTask::SaveData(std::string_view bytes) {
  std::unique_lock lock(lock_);
  if (state_ == kStopped) return false;
  if (!CheckFile()) {
    return ORVA_FAIL(false, "[OrvaHttpTask][SaveData]Create file fail: {}.", LastError());
  }
  if (file_->file.Write(bytes)) {
    const platform::PathText part = file_->replacement.path();
    const uint64_t old_size = bytes_written_;
    bytes_written_ += bytes.size();
    lock.unlock();  // as in `FinishFile`
    if (platform::SyncWhileItGrows(part, old_size, old_size + bytes.size())) return true;
  }
  return ORVA_FAIL(false, "[OrvaHttpTask][SaveData] Write file fail: {}.", LastError());
}

bool OrvaHttpTask::CheckFile() {
  if (file_) return true;
  CheckSaveDir();
  file_.emplace(platform::PlaceBehindLinks(save_path_));
  auto file = platform::File::Open(file_->replacement.path(), platform::Access::kWrite,
                                   platform::Share::kRead, platform::Disposition::kCreateNew);
  if (!file) {
    file_.reset();
    return ORVA_FAIL(false, "[OrvaHttpTask][CheckFile] Create file failed: {}.", LastError());
  }
  file_->file = std::move(*file);
  ORVA_LOG(kTrace, "[OrvaHttpTask][CheckFile] Create file success: {}.", save_path_);
  return true;
}

void OrvaHttpTask::CheckSaveDir() const {
  const std::string folder = Common::GetFolderOfPath(save_path_);
  if (folder.empty() || Common::PathExists(folder)) return;
  ORVA_LOG(kTrace, "[OrvaHttpTask][CheckFile] Check save dir : {} not exist, create it", folder);
  if (Common::CreateDirectoryRecursively(folder)) {
    ORVA_LOG(kTrace, "[OrvaHttpTask][CheckFile] Create save directory OK : {}.", folder);
  } else {
    const uint32_t error = LastError();
    ORVA_LOG(kError, "[OrvaHttpTask][CheckFile] CheckSaveDir, create dir({})failed, last_err={}-{}",
             folder, error, error);
  }
}

}  // namespace pelmo
