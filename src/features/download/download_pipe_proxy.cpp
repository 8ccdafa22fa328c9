/*
 * Carries download requests to the manager and brings its notices back, both for games behind a
 * named pipe and for listeners in this process. A start request becomes a paused task, the asker
 * is noted, and only then does the task begin, so that no notice can miss its receiver. The
 * manager then calls the proxy as its event handler, and Send passes each notice on. The map in
 * pipes_ ties a task to the pipe that asked for it, until the task ends, is canceled or its pipe
 * closes.
 */
#include "download/download_pipe_proxy.h"

#include <vector>

#include "base/log.h"
#include "base/redact.h"
#include "download/download_mgr.h"
#include "orva/result.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

// Requests that come through here share this queue, in which the manager runs up to six tasks at a
// time.
constexpr uint32_t kQueueType = 1;

/// The pipe's number that listeners in this process get.
uint32_t ReplyPipe(OrvaGameID game_id) {
  // Zero stands for having no pipe number. Game 7 then gets kFirstGamePipe + 7.
  const uint32_t own = NamedPipeMgr::Instance().GetOwnPipeId();
  return own != 0 ? own : static_cast<uint32_t>(game_id) + kFirstGamePipe;
}

}  // namespace

DownloadPipeProxy& DownloadPipeProxy::Instance() {
  // The manager holds only a weak pointer, so the shared one made here keeps the proxy registered.
  // It is never deleted, which leaves the proxy usable while other statics are destroyed at exit.
  static const auto& proxy = *[] {
    auto* made = new std::shared_ptr<DownloadPipeProxy>(new DownloadPipeProxy);
    DownloadMgrImpl::Instance().RegisterEventHandler(*made);
    return made;
  }();
  return *proxy;
}

// Requests

void DownloadPipeProxy::OnReceiveGamePackage(uint32_t pipe_id, const GameMessage& package) {
  GameMessage answer;
  if (package.cmd() == ORVA_GT_DOWNLOAD_START_REQUEST) {
    ORVA_LOG(kTrace, "[DownloadPipeProxy]received start request");
    const uint32_t task_id = StartDownload(package, true, &answer);
    if (task_id != kNoDownloadTask) {
      // Must come before Begin: Send looks the pipe up here, and an early notice would otherwise
      // not reach the game.
      pipes_.With([&](auto& pipes) { pipes[task_id] = pipe_id; });
      DownloadMgrImpl::Instance().Begin(task_id);
    }
  } else if (package.cmd() == ORVA_GT_DOWNLOAD_CANCEL_REQUEST) {
    ORVA_LOG(kTrace, "[DownloadPipeProxy]received cancel request");
    const uint32_t task_id = package.download_cancel_request().task_id();
    // A pipe can cancel only what it has started. For an unknown task or one of another pipe the
    // answer is a failure, and the manager is not asked.
    const bool is_own = pipes_.With([&](const auto& pipes) {
      const auto found = pipes.find(task_id);
      return found != pipes.end() && found->second == pipe_id;
    });
    CancelDownload(package, is_own, &answer);
  } else {
    // Other commands are not for the proxy and get no answer.
    return;
  }
  NamedPipeMgr::Instance().SendToOne(pipe_id, answer);
}

// The same for an asker in this process, who is answered by a direct call. Returns false when the
// command is neither a start nor a cancel, and true even if the request itself failed.
bool DownloadPipeProxy::OnReceiveGamePackage(const GameMessage& package,
                                             std::weak_ptr<INamedPipeListener> asker) {
  GameMessage answer;
  uint32_t task_id = kNoDownloadTask;
  OrvaGameID game_id = 0;
  // Locked once for the whole call, so the asker cannot vanish between being noted and being
  // answered. If it is gone already, the answer is dropped.
  const std::shared_ptr<INamedPipeListener> listener = asker.lock();
  if (package.cmd() == ORVA_GT_DOWNLOAD_START_REQUEST) {
    ORVA_LOG(kTrace, "[DownloadPipeProxy]received start request");
    game_id = package.download_start_request().game_id();
    task_id = StartDownload(package, false, &answer);
    if (task_id != kNoDownloadTask) listeners_.Add(listener);
  } else if (package.cmd() == ORVA_GT_DOWNLOAD_CANCEL_REQUEST) {
    ORVA_LOG(kTrace, "[DownloadPipeProxy]received cancel request");
    game_id = package.download_cancel_request().game_id();
    CancelDownload(package, true, &answer);
  } else {
    return false;
  }
  // The answer goes first: it tells the listener the task's number, without which it could not
  // place the notices that follow Begin.
  if (listener) listener->OnReceivePlatformPackage(ReplyPipe(game_id), answer);
  if (task_id != kNoDownloadTask) DownloadMgrImpl::Instance().Begin(task_id);
  return true;
}

// Adds the task in a paused state and fills in the answer; the caller has to call Begin. Without
// use_game_id the task belongs to game 0, and so do its later notices, while the answer still
// names the game of the request.
uint32_t DownloadPipeProxy::StartDownload(const GameMessage& package, bool use_game_id,
                                          GameMessage* answer) {
  const OrvaDownloadStartRequest& request = package.download_start_request();
  // The text holds the address and the local path, so it goes through Redact before it is logged.
  ORVA_LOG(kTrace, "[DownloadPipeProxy][StartDownload]request {}",
           Redact(request.ShortDebugString()));
  const uint32_t task_id = DownloadMgrImpl::Instance().Add(
      {.url = request.remote_url(),
       .local_path = request.local_path(),
       .game_id = use_game_id ? request.game_id() : 0,
       .queue_type = kQueueType,
       .engine_task = {request.download_type() == 1 ? DownloadType::kHttp : DownloadType::kLibrary},
       .paused = true});

  answer->set_cmd(ORVA_TG_DOWNLOAD_START_RESPONSE);
  OrvaDownloadStartResponse& response = *answer->mutable_download_start_response();
  response.set_uuid(request.uuid());
  response.set_game_id(request.game_id());
  response.set_result(task_id != kNoDownloadTask ? kSuccess : kFailure);
  // A refused request is answered without a number, address or path, so the result has to be read
  // first.
  if (task_id != kNoDownloadTask) {
    response.set_task_id(task_id);
    response.set_remote_url(request.remote_url());
    response.set_local_path(request.local_path());
  }
  ORVA_LOG(kTrace, "[DownloadPipeProxy][StartDownload]result {}",
           Redact(response.ShortDebugString()));
  return task_id;
}

void DownloadPipeProxy::CancelDownload(const GameMessage& package, bool may_cancel,
                                       GameMessage* answer) {
  const OrvaDownloadCancelRequest& request = package.download_cancel_request();
  ORVA_LOG(kTrace, "[DownloadPipeProxy][CancelDownload]request {}", request.ShortDebugString());
  const bool is_canceled = may_cancel && DownloadMgrImpl::Instance().cancel(request.task_id());
  // A task canceled with success brings no result that would clear its entry, so that is done
  // here. If the engine cannot stop it, cancel returns false but a result still follows, and the
  // entry must stay for it to reach the pipe.
  if (is_canceled) pipes_.With([&](auto& pipes) { pipes.erase(request.task_id()); });

  answer->set_cmd(ORVA_TG_DOWNLOAD_CANCEL_RESPONSE);
  OrvaDownloadCancelResonse& response = *answer->mutable_download_cancel_response();
  response.set_uuid(request.uuid());
  response.set_game_id(request.game_id());
  response.set_task_id(request.task_id());
  response.set_result(is_canceled ? kSuccess : kFailure);
  ORVA_LOG(kTrace, "[DownloadPipeProxy][CancelDownload]result {}", response.ShortDebugString());
}

// Cancels what a closed pipe has left behind. The entries go first, so nothing more is sent to
// that pipe, and the manager is called only after the guard of the map is released.
void DownloadPipeProxy::OnPipeEnded(uint32_t pipe_id) {
  std::vector<uint32_t> tasks;
  pipes_.With([&](auto& pipes) {
    std::erase_if(pipes, [&](const auto& entry) {
      if (entry.second != pipe_id) return false;
      tasks.push_back(entry.first);
      return true;
    });
  });
  for (uint32_t task_id : tasks) DownloadMgrImpl::Instance().cancel(task_id);
}

// What the tasks bring

void DownloadPipeProxy::OnDownloadProgress(uint32_t task_id, OrvaGameID game_id,
                                           uint64_t downloaded_bytes, uint64_t total_bytes,
                                           uint32_t) {
  GameMessage notice;
  notice.set_cmd(ORVA_TG_DOWNLOAD_PROGRESS);
  OrvaDownloadProgress& progress = *notice.mutable_download_progress();
  progress.set_task_id(task_id);
  progress.set_downloaded_bytes(downloaded_bytes);
  progress.set_total_bytes(total_bytes);
  progress.set_game_id(game_id);
  ORVA_LOG(kTrace, "[DownloadPipeProxy][OnDownloadProgress]rsp {}", progress.ShortDebugString());
  Send(task_id, game_id, notice);
}

void DownloadPipeProxy::OnDownloadResult(uint32_t task_id, OrvaGameID game_id,
                                         const OrvaBaseString& url,
                                         const OrvaBaseString& local_path, uint32_t result,
                                         bool is_canceled, uint64_t downloaded_bytes,
                                         uint64_t total_bytes) {
  GameMessage notice;
  notice.set_cmd(ORVA_TG_DOWNLOAD_RESULT);
  OrvaDownloadResult& outcome = *notice.mutable_download_result();
  outcome.set_task_id(task_id);
  outcome.set_remote_url(url.text());
  outcome.set_local_path(local_path.text());
  outcome.set_result(result);
  outcome.set_is_canceled(is_canceled);
  outcome.set_downloaded_bytes(downloaded_bytes);
  outcome.set_total_bytes(total_bytes);
  outcome.set_game_id(game_id);
  ORVA_LOG(kTrace, "[DownloadPipeProxy][OnDownloadResult]rsp {}",
           Redact(outcome.ShortDebugString()));
  // Has to come before the entry is erased, or the result would find no pipe.
  Send(task_id, game_id, notice);
  pipes_.With([&](auto& pipes) { pipes.erase(task_id); });
}

// The pipe's number is copied out, so nothing is sent while the map is guarded. A task from this
// process has no entry and gives 0, which skips the pipe. Listeners hear of all tasks, also those
// of games, and must tell them apart by the task number.
void DownloadPipeProxy::Send(uint32_t task_id, OrvaGameID game_id, const GameMessage& notice) {
  const uint32_t pipe_id = pipes_.With([&](const auto& pipes) {
    const auto found = pipes.find(task_id);
    return found != pipes.end() ? found->second : 0;
  });
  if (pipe_id != 0) NamedPipeMgr::Instance().SendToOne(pipe_id, notice);
  listeners_.Tell([&](INamedPipeListener& listener) {
    listener.OnReceivePlatformPackage(ReplyPipe(game_id), notice);
  });
}

}  // namespace pelmo
