/*
 * Relays requests from a game to the platform's process and brings back the answers, matched by
 * tags. In a game, `SendRequest` keeps the completion under a new tag and sends the tag along as
 * `user_data`. In the platform's process, `OnGameRequest` leads to a task that is kept under a tag
 * of that process and to an event for the client. The client's answer takes the task out and
 * travels back over the same pipe with the game's `user_data`, by which `OnPlatformReply` finds
 * the completion. `Initialize` chooses the adaptor for the process's side once, and that adaptor
 * then stays.
 */
#include "link/cs_protocol_adaptor.h"

#include <optional>

#include "base/common.h"
#include "base/log.h"
#include "base/pending_calls.h"
#include "core/common_info.h"
#include "core/event_handlers.h"
#include "core/sdk_global.h"
#include "link/named_pipe_mgr.h"
#include "orva/callback_mgr.h"
#include "orva/query_protocol_mgr.h"
#include "platform/clock.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

/// In a game: sends requests to the platform's process.
class CsProtocolAdaptorGame : public IOrvaCsProtocolAdaptor {
 public:
  uint32_t SendRequest(const std::string& method, const std::string& body,
                       const std::vector<std::string>& headers, Completion completion) override {
    const uint32_t tag = CallbackMgr::Instance().NextTag();
    // Stored before the request goes out, since an answer that came at once would otherwise find
    // no completion.
    if (!completions_.Add(tag, std::move(completion))) return ORVA_FAIL(0, "tag already exist");
    if (SendQueryTaskToPlatform(tag, method, body, headers)) return tag;
    // The request didn't go out, so no answer would ever take the completion away. The caller
    // learns of the failure by the 0, not by a call.
    completions_.Take(tag);
    return 0;
  }

  // An answer that comes after this finds no completion and is dropped.
  void RemoveRequest(uint32_t tag) override { completions_.Take(tag); }

  void OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data,
                                        uint32_t result) override {
    ORVA_LOG(kTrace,
             "[CsProtocolAdaptorGame]OnOrvaCsProtocolQueryTaskReponse user_data:{}, rsp_size:{}, "
             "result:{}",
             tag, data.size(), result);
    const CsProtocolReply reply{tag, static_cast<int32_t>(result), data};
    // The completion is taken out and not just looked up, so a second answer with the same tag
    // does nothing.
    if (auto completion = completions_.Take(tag)) (*completion)(&reply);
  }

  void OnGameMessage(const std::string& method, const std::string&, const std::vector<std::string>&,
                     OrvaGameID game_id, const std::string&, uint32_t) override {
    ORVA_LOG(kError, "[CsProtocolAdaptorGame]OnGameMessage invalid request,game_id:{} method:{}",
             game_id, method);
  }

  void EndRequests() override {
    // The entries are taken out before the first call, so a completion may send a new request
    // without disturbing the loop. The null reply means that no answer came.
    for (const Completion& completion : completions_.TakeAll()) completion(nullptr);
  }

  void ForgetRequests(uint32_t) override {}  // a game gets no requests

 private:
  static bool SendQueryTaskToPlatform(uint32_t tag, const std::string& method,
                                      const std::string& body,
                                      const std::vector<std::string>& headers) {
    const NamedPipeMgr& pipes = NamedPipeMgr::Instance();
    // Used for the log only: the pipe is found by the game's number.
    const uint32_t pipe_id = pipes.GetOwnPipeId();
    const OrvaGameID game_id = CurrentGame();
    if (!pipes.IsGameReachable(game_id)) {
      return ORVA_FAIL(false,
                       "[CsProtocolAdaptorGame]SendQueryTaskToPlatform, pipe:{} is not available",
                       pipe_id);
    }
    OrvaGameMessage package;
    package.set_cmd(ORVA_GT_CS_PROTOCOL_REQUEST);
    OrvaCsProtocolRequest& request = *package.mutable_cs_protocol_request();
    request.set_game_id(game_id);
    request.set_method(method);
    request.set_data(body);
    for (const std::string& header : headers) request.add_heads(header);
    // The tag travels as decimal text and must come back unchanged, because `OnPlatformReply`
    // parses it to find the completion.
    request.set_user_data(std::to_string(tag));
    ORVA_LOG(kTrace, "[CsProtocolAdaptorGame]SendQueryTaskToPlatform, pipe_id:{}, user_data:{}",
             pipe_id, tag);
    if (!pipes.SendToGame(game_id, package)) {
      return ORVA_FAIL(false,
                       "[CsProtocolAdaptorGame]SendQueryTaskToPlatform, send pipe data failed");
    }
    ORVA_LOG(kTrace, "[CsProtocolAdaptorGame]SendQueryTaskToPlatform, send request success");
    return true;
  }

  PendingCalls<Completion> completions_;
};

/// In the platform's process: hands requests, its own and those of games, to the platform client.
class CsProtocolAdaptorPlatform : public IOrvaCsProtocolAdaptor {
 public:
  uint32_t SendRequest(const std::string& method, const std::string& body,
                       const std::vector<std::string>& headers, Completion completion) override {
    // `pipe_id` keeps its default of 0, which marks the request as one of this process itself. So
    // 0 must not be the number of a real pipe.
    return PushQueryTaskToOrva(method, body, headers, {.completion = std::move(completion)});
  }

  void RemoveRequest(uint32_t tag) override { tasks_.Take(tag); }

  void EndRequests() override {}  // the platform's process doesn't use a connection that could end

  void ForgetRequests(uint32_t pipe_id) override {
    // The tasks go without an answer, as nobody is left to get one. If the client answers later,
    // that is only logged. A `pipe_id` of 0 would match this process's own requests, so it must
    // not be passed.
    tasks_.TakeIf([=](const QueryTaskInfo& task) { return task.pipe_id == pipe_id; });
  }

  void OnGameMessage(const std::string& method, const std::string& data,
                     const std::vector<std::string>& heads, OrvaGameID game_id,
                     const std::string& user_data, uint32_t pipe_id) override {
    ORVA_LOG(kTrace, "[CsProtocolAdaptorPlatform]OnGameMessage game_id:{}, method:{}, user_data:{}",
             game_id, method, user_data);
    const QueryTaskInfo task{.pipe_id = pipe_id, .game_id = game_id, .user_data = user_data};
    // A request that couldn't be handed to the client is answered with a failure at once;
    // otherwise the game's completion would stay pending.
    if (PushQueryTaskToOrva(method, data, heads, task) == 0) SendToGame(task, "", kFailure);
  }

  void OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data,
                                        uint32_t result) override {
    ORVA_LOG(kTrace,
             "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse tag:{}, result:{}", tag,
             result);
    // Taken out before it is answered, so a repeated answer, or one to a task that was forgotten
    // meanwhile, ends in the error below.
    const std::optional<QueryTaskInfo> task = tasks_.Take(tag);
    if (!task) {
      ORVA_LOG(kError,
               "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse tag:{} is invalid",
               tag);
    } else if (task->pipe_id != 0) {
      SendToGame(*task, data, result);
    } else {
      const CsProtocolReply reply{tag, static_cast<int32_t>(result), data};
      task->completion(&reply);
    }
  }

 private:
  struct QueryTaskInfo {
    Completion completion;  // set for requests of this process itself

    uint32_t pipe_id = 0;  // of the game that sent the request
    OrvaGameID game_id = 0;
    std::string user_data;

    // Milliseconds. Set when the task is built, and also used as the current time when old tasks
    // are cleared out.
    uint64_t made = platform::TickCount();
  };

  /// Answers the task's tag; 0 when the platform's program doesn't handle such tasks.
  uint32_t PushQueryTaskToOrva(const std::string& method, const std::string& data,
                               const std::vector<std::string>& heads, QueryTaskInfo task) {
    // Without a handler nobody could answer, so no task is stored and the caller gets the 0
    // straight away.
    if (!HasEventHandler(kOrvaCsProtocolQueryTask)) {
      return ORVA_FAIL(0, "[CsProtocolAdaptorPlatform]PushQueryTaskToOrva method:{}, no handler",
                       method);
    }
    // Old tasks are cleared out only when a new one comes; no timer does it. This must stand
    // before the move below, while `task` still holds its values.
    ForgetOldTasks(task.made);
    const uint32_t tag = CallbackMgr::Instance().NextTag();
    if (!tasks_.Add(tag, std::move(task))) {
      return ORVA_FAIL(0, "[CsProtocolAdaptorPlatform]AddQueryTaskImpl tag:{} already exist", tag);
    }
    ORVA_LOG(kTrace, "[CsProtocolAdaptorPlatform]PushQueryTaskToOrva method:{}, event_tag:{}",
             method, tag);
    auto event = std::make_unique<OrvaCsProtocolQueryTask>();
    event->method = method;
    event->data = data;
    for (const std::string& head : heads) event->heads.PushBack(head);
    // The client has to give this tag back with its answer. It is independent of the game's tag,
    // which stays in the task's `user_data`.
    event->event_tag = tag;
    // Fired only after the task is stored, since the client may answer as soon as it sees the
    // event.
    CallbackMgr::Instance().FireEvent(std::move(event));
    return tag;
  }

  /// Removes requests that the client has not answered within ten minutes.
  void ForgetOldTasks(uint64_t now) {
    // A task made at 1'000 goes once `now` is above 601'000; at exactly 601'000 it stays. Neither
    // the game nor a completion is told.
    constexpr uint64_t kLongest = 10 * 60 * 1000;
    // A task that another thread has just added may be newer than `now`: so the limit is added, and
    // `made` isn't subtracted.
    tasks_.TakeIf([=](const QueryTaskInfo& task) { return task.made + kLongest < now; });
  }

  /// Sends an answer over the pipe that the question came from: a game may have several processes,
  /// and each of them has tags of its own.
  static void SendToGame(const QueryTaskInfo& task, const std::string& data, uint32_t result) {
    OrvaGameMessage package;
    package.set_cmd(ORVA_TG_CS_PROTOCOL_REPONSE);
    OrvaCsProtocolResponse& response = *package.mutable_cs_protocol_reponse();
    response.set_game_id(task.game_id);
    response.set_result(result);
    response.set_data(data);
    // Goes back exactly as it came: only the game that sent it reads a meaning into it.
    response.set_user_data(task.user_data);
    // The game's process may have ended while the client was at work.
    if (!NamedPipeMgr::Instance().IsOneAvailable(task.pipe_id)) {
      ORVA_LOG(kError,
               "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse, pipe:{} is not "
               "available, game_id:{}, user_data:{}",
               task.pipe_id, task.game_id, task.user_data);
    } else if (NamedPipeMgr::Instance().SendToOne(task.pipe_id, package)) {
      ORVA_LOG(kTrace,
               "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse, send response to "
               "game:{} success, user_data:{}",
               task.game_id, task.user_data);
    } else {
      ORVA_LOG(kError,
               "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse, send pipe data to "
               "game:{} failed,  user_data:{}",
               task.pipe_id, task.user_data);
      // The other fields stay, above all `user_data`, so the game can still match the failure to
      // its request and doesn't wait on. The outcome of this second try is not looked at.
      response.clear_data();  // too long for the pipe
      response.set_result(kFailure);
      NamedPipeMgr::Instance().SendToOne(task.pipe_id, package);
    }
  }

  PendingCalls<QueryTaskInfo> tasks_;
};

std::shared_ptr<IOrvaCsProtocolAdaptor> MakeAdaptor() {
  // Every type other than the platform's gets the game's adaptor.
  if (OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide) {
    ORVA_LOG(kTrace, "[CsProtocolAdaptorPlatform]Initialize");
    return std::make_shared<CsProtocolAdaptorPlatform>();
  }
  ORVA_LOG(kTrace, "[CsProtocolAdaptorGame]Initialize");
  return std::make_shared<CsProtocolAdaptorGame>();
}

}  // namespace

CsProtocolAdaptor& CsProtocolAdaptor::Instance() {
  // Never deleted, so calls that come while the process is tearing down its static objects still
  // find it.
  static CsProtocolAdaptor& adaptor = *new CsProtocolAdaptor;
  return adaptor;
}

void CsProtocolAdaptor::Initialize() {
  ServiceInvoke::SetCsProtocolMessage(adaptor_.With([](auto& adaptor) {
    // An adaptor that exists is kept, so an `Initialize` after an `Uninitialize` goes on with the
    // same table of requests.
    if (!adaptor) adaptor = MakeAdaptor();
    return adaptor;
  }));
}

void CsProtocolAdaptor::Uninitialize() {
  // New requests are cut off first, so that none comes in this way after the open ones have been
  // ended. The adaptor itself stays in `adaptor_`.
  ServiceInvoke::SetCsProtocolMessage(nullptr);
  EndRequests();
}

void CsProtocolAdaptor::EndRequests() {
  // The local shared pointer keeps the adaptor alive for the whole call, during which completions
  // may run.
  if (auto adaptor = adaptor_.Get()) adaptor->EndRequests();
}

void CsProtocolAdaptor::ForgetRequests(uint32_t pipe_id) {
  if (auto adaptor = adaptor_.Get()) adaptor->ForgetRequests(pipe_id);
}

void CsProtocolAdaptor::OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data,
                                                         uint32_t result) {
  if (auto adaptor = adaptor_.Get()) adaptor->OnOrvaCsProtocolQueryTaskReponse(tag, data, result);
}

void CsProtocolAdaptor::OnPlatformReply(const GameMessage& package) {
  const OrvaCsProtocolResponse& reply = package.cs_protocol_reponse();
  uint64_t tag = 0;
  // Only a decimal number that fits a tag is accepted. Without the upper bound, 4'294'967'301
  // would be cut to 32 bits, become 5 and complete the request with tag 5.
  if (!Common::StringToU64(reply.user_data(), &tag) || tag > UINT32_MAX) return;
  OnOrvaCsProtocolQueryTaskReponse(static_cast<uint32_t>(tag), reply.data(), reply.result());
}

void CsProtocolAdaptor::OnGameRequest(uint32_t pipe_id, const GameMessage& package) {
  const auto adaptor = adaptor_.Get();
  // Protobuf gives a default, empty message for a part that isn't set, so its presence is tested
  // before it is read. Such a package is dropped without an answer.
  if (!adaptor || !package.has_cs_protocol_request()) return;
  const OrvaCsProtocolRequest& request = package.cs_protocol_request();
  const std::vector<std::string> heads(request.heads().begin(), request.heads().end());
  adaptor->OnGameMessage(request.method(), request.data(), heads, request.game_id(),
                         request.user_data(), pipe_id);
}

}  // namespace pelmo
