/*
 * Runs file downloads through one libcurl multi handle on one thread and offers them behind a
 * small C interface. A task goes from CreateTask through StartTask into waiting_, from where the
 * loop in Run makes a transfer of it, gives that to libcurl and reports until it ends. Callers on
 * other threads change tasks under lock_ and wake the loop; transfers_ belongs to the loop alone.
 * A stop therefore only marks a transfer, and the loop drops it later. StartTask needs an Init
 * before it.
 */
#include "downloader.h"

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

#include "codec/url.h"

namespace download {
namespace {

constexpr uint32_t kRefused = 0, kSuccess = 1;
constexpr std::chrono::milliseconds kPause{10}, kReportPeriod{250}, kIdle{60'000};

/// The largest number that fits stands for larger ones: reports have 32 bits.
template <typename Number>
uint32_t Capped(Number number) {
  // The comparison is made in the argument's own type, before anything is cut off: 5'000'000'000
  // gives 4'294'967'295.
  constexpr uint32_t kMost = std::numeric_limits<uint32_t>::max();
  return number < static_cast<Number>(kMost) ? static_cast<uint32_t>(number) : kMost;
}

}  // namespace

uint32_t Downloader::Init(const Vandu::VanduDlInitBlock* block) {
  // connections_ also tells whether the engine runs, so a second Init before Uninit is refused.
  if (block == nullptr || connections_ != nullptr) return kRefused;
  connections_ = curl_multi_init();
  if (connections_ == nullptr) return kRefused;
  // An earlier Uninit has left this true, and the new thread would end at once.
  is_stopping_ = false;
  if (thread_.Start([this] { Run(); })) return kSuccess;
  // Null again, so that a later Init can make another attempt.
  curl_multi_cleanup(std::exchange(connections_, nullptr));
  return kRefused;
}

void Downloader::Uninit() {
  if (connections_ == nullptr) return;
  {
    std::lock_guard lock(lock_);
    is_stopping_ = true;
    for (auto& [id, task] : tasks_) Stop(&task);
    Wake();
  }
  // The lock must be free here: Run takes it to read is_stopping_ and again to clean up, so this
  // would wait forever otherwise.
  thread_.Join();
  // Partial files stay, unlike after DeleteTask. last_task_ isn't reset, so numbers go on after
  // another Init.
  tasks_.clear();
  waiting_.clear();
}

void Downloader::Release() {
  Uninit();
  delete this;
}

uint32_t Downloader::CreateTask(const char* url, const char* local_path) {
  if (url == nullptr || local_path == nullptr || *url == 0 || *local_path == 0) {
    return Vandu::kNoDownload;
  }
  std::lock_guard lock(lock_);
  do {
    // The counter may wrap around after 4'294'967'295 tasks, hence the check for numbers that are
    // still in use.
    ++last_task_;
  } while (last_task_ == Vandu::kNoDownload || tasks_.contains(last_task_));
  tasks_[last_task_] = {url, local_path};
  return last_task_;
}

uint32_t Downloader::StartTask(uint32_t id) {
  std::lock_guard lock(lock_);
  Task* const task = Find(id);
  if (task == nullptr || connections_ == nullptr) return kRefused;
  if (task->state == State::kWaiting || task->state == State::kRunning) return kSuccess;
  task->state = State::kWaiting;
  // A task that was stopped while it waited and is started again can stand here twice.
  // NextTransfer passes over the second entry once the first has set the task running.
  waiting_.push_back(id);
  Wake();
  return kSuccess;
}

uint32_t Downloader::StopTask(uint32_t id) {
  std::lock_guard lock(lock_);
  Task* const task = Find(id);
  if (task == nullptr) return kRefused;
  Stop(task);
  Wake();
  return kSuccess;
}

/// Deleting a task that has not ended also removes the received part of its file. For a task that
/// has not begun, an earlier start of the game may have left such a part. After a failure the part
/// is kept, so that the next attempt, even of another task, can continue it.
uint32_t Downloader::DeleteTask(uint32_t id) {
  std::lock_guard lock(lock_);
  Task* const task = Find(id);
  if (task == nullptr) return kRefused;
  Stop(task);
  // Stop has taken the transfer out of the task by now. The files are left to the engine's thread,
  // which may still be writing them.
  if (task->state != State::kEnded) given_up_.push_back(std::move(*task));
  tasks_.erase(id);
  Wake();
  return kSuccess;
}

uint32_t Downloader::SetConcurrency(uint32_t most_tasks) {
  if (most_tasks == 0) return kRefused;
  std::lock_guard lock(lock_);
  // A lower number ends no transfer. With five running and a new limit of three, the next begins
  // when two are left.
  most_transfers_ = most_tasks;
  Wake();
  return kSuccess;
}

uint32_t Downloader::SetOption(uint32_t option, uint32_t value) {
  if (option == Vandu::kPeerUpload) return value == 0 ? kSuccess : kRefused;  // there is none
  if (option != Vandu::kTotalSpeedLimit) return kRefused;
  // Needs no lock, since the speed is atomic.
  allowance_.SetSpeed(value);
  return kSuccess;
}

uint32_t Downloader::SetTaskSpeedLimit(uint32_t id, uint32_t bytes_a_second) {
  std::lock_guard lock(lock_);
  Task* const task = Find(id);
  if (task == nullptr) return kRefused;
  task->speed_limit = bytes_a_second;
  // The task keeps the limit for its later transfers, to which Attach hands it.
  if (task->transfer) task->transfer->allowance().SetSpeed(bytes_a_second);
  return kSuccess;
}

void Downloader::SetProxy(Proxy proxy) {
  std::lock_guard lock(lock_);
  proxy_ = std::move(proxy);
}

Proxy Downloader::GetProxy() {
  std::lock_guard lock(lock_);
  return proxy_;
}

// Call it with lock_ held, and use the pointer no longer than that: DeleteTask may erase the task
// afterwards.
Downloader::Task* Downloader::Find(uint32_t id) {
  const auto found = tasks_.find(id);
  return found == tasks_.end() ? nullptr : &found->second;
}

// Needs lock_. New and ended tasks keep their state, and DeleteTask relies on kEnded to spare a
// finished file.
void Downloader::Stop(Task* task) {
  if (task->transfer) std::exchange(task->transfer, nullptr)->Abandon();
  if (task->state == State::kWaiting || task->state == State::kRunning) {
    task->state = State::kStopped;
  }
}

void Downloader::Wake() {
  // libcurl allows this call from any thread. The callers hold lock_, under which Run also clears
  // the handle, so it can't vanish after the check.
  if (connections_ != nullptr) curl_multi_wakeup(connections_);
}

void Downloader::Run() {
  const auto is_stopping = [this] {
    std::lock_guard lock(lock_);
    return is_stopping_;
  };
  while (!is_stopping()) {
    int running = 0;
    curl_multi_perform(connections_, &running);
    EndRequests();
    // Abandoned transfers go before given-up files are removed, and new ones start after both,
    // because a new task may want the same file.
    DropAbandoned();
    RemoveGivenUp();
    StartWaiting();
    if (Clock::now() - last_report_ >= kReportPeriod) ReportProgress();
    BeginNextRequests();
    const std::chrono::milliseconds limit = EndPauses();
    curl_multi_poll(connections_, nullptr, 0, static_cast<int>(limit.count()), nullptr);
  }
  // Tasks may have been stopped or deleted since the last round.
  DropAbandoned();
  RemoveGivenUp();
  std::lock_guard lock(lock_);
  curl_multi_cleanup(std::exchange(connections_, nullptr));
}

void Downloader::DropAbandoned() {
  std::erase_if(transfers_, [this](const auto& transfer) {
    if (transfer->is_abandoned()) curl_multi_remove_handle(connections_, transfer->easy());
    return transfer->is_abandoned();
  });
}

void Downloader::RemoveGivenUp() {
  std::vector<Task> given_up;
  {
    // Only the swap happens under the lock, so callers needn't wait for the disk.
    std::lock_guard lock(lock_);
    given_up.swap(given_up_);
  }
  for (const Task& task : given_up) {
    PartialFile file(task.path, task.url);
    file.FindRest();
    file.Remove();
  }
}

void Downloader::StartWaiting() {
  while (const std::shared_ptr<Transfer> transfer = NextTransfer()) {
    transfer->Prepare(GetProxy());
    // The task was still kWaiting during Prepare, so somebody may have stopped or deleted it.
    if (!Attach(transfer)) continue;
    if (curl_multi_add_handle(connections_, transfer->easy()) == CURLM_OK) {
      transfers_.push_back(transfer);
    } else {
      EndTransfer(transfer, CURLE_FAILED_INIT);
    }
  }
}

/// Makes the transfer of the next waiting task. Null when no task waits, or enough transfers run.
std::shared_ptr<Transfer> Downloader::NextTransfer() {
  std::unique_lock lock(lock_);
  if (!given_up_.empty()) return nullptr;  // the next task may be for a file that is still removed
  while (transfers_.size() < most_transfers_ && !waiting_.empty()) {
    const uint32_t id = waiting_.front();
    waiting_.pop_front();
    const Task* const task = Find(id);
    if (task == nullptr || task->state != State::kWaiting) continue;
    // Copies, since the task may be deleted as soon as the lock is free.
    const std::string url = task->url, path = task->path;
    lock.unlock();  // `Prepare` reads the disk
    return std::make_shared<Transfer>(id, url, path, &allowance_);
  }
  return nullptr;
}

/// False when the task was stopped meanwhile.
bool Downloader::Attach(const std::shared_ptr<Transfer>& transfer) {
  std::lock_guard lock(lock_);
  Task* const task = Find(transfer->task());
  if (task == nullptr || task->state != State::kWaiting) return false;
  task->state = State::kRunning;
  task->transfer = transfer;
  // Set under the same lock as in SetTaskSpeedLimit, so a change made during Prepare isn't lost.
  transfer->allowance().SetSpeed(task->speed_limit);
  return true;
}

void Downloader::EndRequests() {
  int left = 0;
  while (const CURLMsg* message = curl_multi_info_read(connections_, &left)) {
    CURL* const easy = message->easy_handle;
    // Read before the handle is removed, which makes the message invalid.
    const CURLcode code = message->data.result;
    curl_multi_remove_handle(connections_, easy);
    const auto found = std::ranges::find(transfers_, easy, &Transfer::easy);
    const auto [goes_on, error] = (*found)->EndRequest(code);
    // The transfer keeps its place in transfers_, and so counts towards the limit, until
    // BeginNextRequests adds its handle again.
    if (goes_on) continue;
    const std::shared_ptr<Transfer> transfer = std::move(*found);
    transfers_.erase(found);
    EndTransfer(transfer, error);
  }
}

/// Goes on with transfers whose last request didn't bring the whole file.
void Downloader::BeginNextRequests() {
  for (const auto& transfer : transfers_) {
    if (!transfer->IsNextRequestDue()) continue;
    transfer->Prepare(GetProxy());
    curl_multi_add_handle(connections_, transfer->easy());
  }
}

void Downloader::EndTransfer(const std::shared_ptr<Transfer>& transfer, uint32_t error) {
  {
    std::lock_guard lock(lock_);
    Task* const task = Find(transfer->task());
    // Comparing the transfers also covers a task that was stopped and started anew: the old
    // transfer must not end it.
    if (task == nullptr || task->transfer != transfer) return;  // stopped
    task->state = State::kEnded;
    task->transfer = nullptr;
  }
  // The lock is free from here on, so the callback may call the engine.
  if (call_back_ == nullptr) return;
  if (error != 0) {
    call_back_->OnDownloadFail(transfer->task(), error);
  } else {
    Report(*transfer, Vandu::kDownloadFinished, transfer->size());
  }
}

void Downloader::ReportProgress() {
  const Clock::time_point now = Clock::now();
  const double seconds = std::chrono::duration<double>(now - last_report_).count();
  last_report_ = now;
  // All are measured before the first report, so that time spent in a callback doesn't distort the
  // other speeds. Callbacks may stop tasks during the second loop, as that leaves transfers_
  // unchanged.
  for (const auto& transfer : transfers_) transfer->MeasureSpeed(seconds);
  for (const auto& transfer : transfers_) {
    if (call_back_ == nullptr || transfer->is_abandoned()) continue;
    Report(*transfer, Vandu::kDownloadRunning, transfer->total());
  }
}

void Downloader::Report(const Transfer& transfer, Vandu::DownloadStatus status, uint64_t total) {
  // Stored before the call, so that GetReportedSizes gives the full numbers of this very report
  // from within the callback.
  reported_size_ = transfer.size();
  reported_total_ = total;
  const Vandu::DownloadProgress progress{Capped(reported_size_), Capped(total),
                                         Capped(transfer.speed())};
  call_back_->OnDownloadTaskProgress(transfer.task(), status, &progress);
}

void Downloader::GetReportedSizes(uint64_t* downloaded, uint64_t* total) const {
  *downloaded = reported_size_;
  *total = reported_total_;
}

std::chrono::milliseconds Downloader::EndPauses() {
  if (transfers_.empty()) return kIdle;
  // All share allowance_, and the first could use it up each time. A, B, C becomes B, C, A.
  std::ranges::rotate(transfers_, transfers_.begin() + 1);  // another one comes first the next time
  for (const auto& transfer : transfers_) transfer->EndPause();
  // While one is paused the loop looks again after 10 ms, otherwise in time for the next report.
  // Network traffic or Wake ends the sleep earlier.
  return std::ranges::any_of(transfers_, &Transfer::is_paused) ? kPause : kReportPeriod;
}

}  // namespace download

#define EXPORT extern "C" __attribute__((visibility("default")))

const pelmo::CurlLibrary& pelmo::Curl() {
  // Loaded once, at the first call, even if several threads come at the same time.
  static const CurlLibrary curl = LoadCurl();
  return curl;
}

EXPORT Vandu::IDownloadObject* CreateDownloadObject() {
  if (pelmo::Curl().curl_global_init_mem == nullptr) return nullptr;  // there is no libcurl
  if (StartCurl(pelmo::Curl()) != CURLE_OK) return nullptr;
  return new (std::nothrow) download::Downloader;
}

EXPORT void SetDownloadProxy(Vandu::IDownloadObject* object, const char* address,
                             const char* user_name, const char* password) {
  download::Proxy proxy{.address = address};
  // A login needs both parts; neither pointer may be null. Each is encoded by itself, so that a
  // ':' in one isn't taken for the separator.
  if (*user_name != 0 && *password != 0) {
    proxy.login = pelmo::Common::UrlEncode(user_name) + ":" + pelmo::Common::UrlEncode(password);
  }
  static_cast<download::Downloader*>(object)->SetProxy(std::move(proxy));
}

EXPORT void GetReportedSizes(Vandu::IDownloadObject* object, uint64_t* downloaded,
                             uint64_t* total) {
  static_cast<download::Downloader*>(object)->GetReportedSizes(downloaded, total);
}
