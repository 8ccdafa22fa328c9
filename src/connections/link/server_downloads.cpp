/*
 * Carries download requests and their answers between the servers, each known by its channel, and
 * the platform. A request is kept under its command and uuid until the platform answers; a start
 * answer with a task id then makes a task, by which progress and the result find their channel.
 * When the platform goes, the kept entries serve to tell the servers of the failure. When a server
 * goes, they serve to cancel its downloads.
 */
#include "link/server_downloads.h"

#include <utility>

#include "core/common_info.h"
#include "link/named_pipe_mgr.h"
#include "orva/result.h"

namespace pelmo {

using namespace ::orva::orva_game_protocol;

namespace {

// Relies on no real channel having the number 0.
constexpr uint32_t kNobody = 0;  // in place of a server that has gone

// Whatever is no start is treated as a cancel by the callers, so only these two kinds of request
// may be passed to them.
bool IsStart(const GameMessage& request) { return request.cmd() == ORVA_GT_DOWNLOAD_START_REQUEST; }

// Made from the answer to the start, which holds all the ids needed. It isn't entered in
// `requests_`, since no server waits for its answer.
void Cancel(const OrvaDownloadStartResponse& start) {
  GameMessage package;
  package.set_cmd(ORVA_GT_DOWNLOAD_CANCEL_REQUEST);
  OrvaDownloadCancelRequest& cancel = *package.mutable_download_cancel_request();
  cancel.set_game_id(start.game_id());
  cancel.set_uuid(start.uuid());
  cancel.set_task_id(start.task_id());
  NamedPipeMgr::Instance().SendToGame(CurrentGame(), package);
}

}  // namespace

// Anyone may start a download, but only the channel that owns a task may cancel it. An unknown or
// finished task id is refused as well.
bool ServerDownloads::MayAsk(uint32_t channel_id, const GameMessage& request) const {
  if (IsStart(request)) return true;
  const auto task = tasks_.find(request.download_cancel_request().task_id());
  return task != tasks_.end() && task->second.channel_id == channel_id;
}

void ServerDownloads::Remember(uint32_t channel_id, const GameMessage& request) {
  const std::string& uuid = IsStart(request) ? request.download_start_request().uuid()
                                             : request.download_cancel_request().uuid();
  // The command is part of the key, so a start and a cancel with the same uuid stay apart. The
  // whole package is kept because `OnPlatformGone` may have to refuse it later.
  requests_.emplace(RequestKey(request.cmd(), uuid), Request{channel_id, request});
}

// Answers in place of the platform, repeating the ids of the request so that the server can match
// the failure to it.
void ServerDownloads::Refuse(uint32_t channel_id, const GameMessage& request) {
  GameMessage answer;
  if (IsStart(request)) {
    answer.set_cmd(ORVA_TG_DOWNLOAD_START_RESPONSE);
    OrvaDownloadStartResponse& response = *answer.mutable_download_start_response();
    response.set_game_id(request.download_start_request().game_id());
    response.set_uuid(request.download_start_request().uuid());
    response.set_result(kFailure);
  } else {
    answer.set_cmd(ORVA_TG_DOWNLOAD_CANCEL_RESPONSE);
    OrvaDownloadCancelResonse& response = *answer.mutable_download_cancel_response();
    response.set_game_id(request.download_cancel_request().game_id());
    response.set_uuid(request.download_cancel_request().uuid());
    response.set_task_id(request.download_cancel_request().task_id());
    response.set_result(kFailure);
  }
  NamedPipeMgr::Instance().SendToOne(channel_id, answer);
}

void ServerDownloads::OnPlatformPackage(const GameMessage& package) {
  switch (package.cmd()) {
    case ORVA_TG_DOWNLOAD_START_RESPONSE:
      // The key names the request's command, not the answer's, because `Remember` stored it that
      // way.
      return OnAnswer({ORVA_GT_DOWNLOAD_START_REQUEST, package.download_start_response().uuid()},
                      package);
    case ORVA_TG_DOWNLOAD_CANCEL_RESPONSE:
      return OnAnswer({ORVA_GT_DOWNLOAD_CANCEL_REQUEST, package.download_cancel_response().uuid()},
                      package);
    case ORVA_TG_DOWNLOAD_PROGRESS:
      return OnNotice(package.download_progress().task_id(), package);
    case ORVA_TG_DOWNLOAD_RESULT:
      // The notice goes first: once the task is erased, its channel can't be found any more.
      OnNotice(package.download_result().task_id(), package);
      tasks_.erase(package.download_result().task_id());
      return;
    default:
      return;
  }
}

void ServerDownloads::OnAnswer(const RequestKey& key, const GameMessage& answer) {
  const auto request = requests_.extract(key);
  if (!request) return;
  const uint32_t channel_id = request.mapped().channel_id;
  // Protobuf gives an empty default for a part that isn't set, so both can be read whichever
  // answer this is; `has_task_id` tells them apart.
  const OrvaDownloadStartResponse& start = answer.download_start_response();
  const OrvaDownloadCancelResonse& cancel = answer.download_cancel_response();
  if (channel_id == kNobody) {
    // The server left before its task id was known, so the download can be cancelled only now.
    if (start.has_task_id()) Cancel(start);
    return;
  }
  // Entered before the answer is sent, so that `MayAsk` already knows the task when the server
  // reacts with a cancel.
  if (start.has_task_id()) tasks_[start.task_id()] = {channel_id, start};
  // After a failed cancel the task stays, and its notices still reach the server.
  if (cancel.has_task_id() && cancel.result() == kSuccess) tasks_.erase(cancel.task_id());
  NamedPipeMgr::Instance().SendToOne(channel_id, answer);
}

void ServerDownloads::OnNotice(uint32_t task_id, const GameMessage& notice) const {
  const auto task = tasks_.find(task_id);
  if (task != tasks_.end()) NamedPipeMgr::Instance().SendToOne(task->second.channel_id, notice);
}

void ServerDownloads::OnPlatformGone() {
  // The table is emptied before anything is sent, and the loop runs over the old content. Requests
  // of servers that have gone are dropped silently.
  for (const auto& [key, request] : std::exchange(requests_, {})) {
    if (request.channel_id != kNobody) Refuse(request.channel_id, request.package);
  }
  // Each running task ends with a made-up failed result, since the platform can't send one any
  // more.
  for (const auto& [task_id, task] : std::exchange(tasks_, {})) {
    GameMessage notice;
    notice.set_cmd(ORVA_TG_DOWNLOAD_RESULT);
    OrvaDownloadResult& result = *notice.mutable_download_result();
    result.set_game_id(task.start.game_id());
    result.set_task_id(task_id);
    result.set_result(kFailure);
    result.set_remote_url(task.start.remote_url());
    result.set_local_path(task.start.local_path());
    result.set_downloaded_bytes(0);
    result.set_total_bytes(0);
    NamedPipeMgr::Instance().SendToOne(task.channel_id, notice);
  }
}

/// Called when a server has gone. Its downloads are cancelled, so that the next server can ask for
/// the same files.
void ServerDownloads::OnServerGone(uint32_t channel_id) {
  // Waiting requests are marked, not erased: without the entry, `OnAnswer` would ignore a late
  // start answer and the download would go on with no owner.
  for (auto& [key, request] : requests_) {
    if (request.channel_id == channel_id) request.channel_id = kNobody;  // until the task is known
  }
  // Cancels and forgets in one pass. If channel 4 goes while it owns task 11 and channel 5 owns
  // task 12, only 11 is cancelled.
  std::erase_if(tasks_, [&](const auto& entry) {
    if (entry.second.channel_id != channel_id) return false;
    Cancel(entry.second.start);
    return true;
  });
}

}  // namespace pelmo
