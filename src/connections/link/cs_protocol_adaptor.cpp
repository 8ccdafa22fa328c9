#include "link/cs_protocol_adaptor.h"

#include <map>
#include <optional>

#include "base/common.h"
#include "base/log.h"
#include "core/common_info.h"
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
    uint32_t tag = CallbackMgr::Instance().NextTag();
    {
      std::lock_guard lock(lock_);
      if (!completions_.try_emplace(tag, std::move(completion)).second) {
        ORVA_LOG(kError, "tag already exist");
        return 0;
      }
    }
    SendQueryTaskToPlatform(tag, method, body, headers);
    return tag;
  }

  void RemoveRequest(uint32_t tag) override {
    std::lock_guard lock(lock_);
    completions_.erase(tag);
  }

  void OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data,
                                        uint32_t result) override {
    ORVA_LOG(kTrace,
             "[CsProtocolAdaptorGame]OnOrvaCsProtocolQueryTaskReponse user_data:{}, rsp_size:{}, "
             "result:{}",
             tag, data.size(), result);
    Completion completion;
    {
      std::lock_guard lock(lock_);
      auto found = completions_.find(tag);
      if (found == completions_.end()) return;
      completion = found->second;
    }
    CsProtocolReply reply{tag, static_cast<int32_t>(result), data};
    completion(&reply);
  }

  void OnGameMessage(const std::string& method, const std::string&, const std::vector<std::string>&,
                     uint32_t game_id, const std::string&) override {
    ORVA_LOG(kError, "[CsProtocolAdaptorGame]OnGameMessage invalid request,game_id:{} method:{}",
             game_id, method);
  }

  void EndRequests() override {
    std::map<uint32_t, Completion> completions;
    {
      std::lock_guard lock(lock_);
      completions.swap(completions_);
    }
    for (const auto& [tag, completion] : completions) completion(nullptr);
  }

 private:
  static void SendQueryTaskToPlatform(uint32_t tag, const std::string& method,
                                      const std::string& body,
                                      const std::vector<std::string>& headers) {
    const uint32_t pipe_id = NamedPipeMgr::Instance().GetOwnPipeId();
    if (!NamedPipeMgr::Instance().IsPipeAvailable(pipe_id)) {
      ORVA_LOG(kError, "[CsProtocolAdaptorGame]SendQueryTaskToPlatform, pipe:{} is not available",
               pipe_id);
      return;
    }
    OrvaGameMessage package;
    package.set_cmd(ORVA_GT_CS_PROTOCOL_REQUEST);
    OrvaCsProtocolRequest& request = *package.mutable_cs_protocol_request();
    request.set_game_id(CurrentGame());
    request.set_method(method);
    request.set_data(body);
    for (const std::string& header : headers) request.add_heads(header);
    request.set_user_data(std::to_string(tag));
    ORVA_LOG(kTrace, "[CsProtocolAdaptorGame]SendQueryTaskToPlatform, pipe_id:{}, user_data:{}",
             pipe_id, tag);
    if (NamedPipeMgr::Instance().SendPackage(pipe_id, package)) {
      ORVA_LOG(kTrace, "[CsProtocolAdaptorGame]SendQueryTaskToPlatform, send request success");
    } else {
      ORVA_LOG(kError, "[CsProtocolAdaptorGame]SendQueryTaskToPlatform, send pipe data failed");
    }
  }

  std::mutex lock_;
  std::map<uint32_t, Completion> completions_;
};

/// In the platform's process: hands requests, its own and those of games, to the platform client.
class CsProtocolAdaptorPlatform : public IOrvaCsProtocolAdaptor {
 public:
  uint32_t SendRequest(const std::string& method, const std::string& body,
                       const std::vector<std::string>& headers, Completion completion) override {
    return PushQueryTaskToOrva(method, body, headers, {.completion = std::move(completion)});
  }

  void RemoveRequest(uint32_t tag) override {
    std::lock_guard lock(lock_);
    tasks_.erase(tag);
  }

  void EndRequests() override {}  // the platform's own way does not end

  void OnGameMessage(const std::string& method, const std::string& data,
                     const std::vector<std::string>& heads, uint32_t game_id,
                     const std::string& user_data) override {
    ORVA_LOG(kTrace, "[CsProtocolAdaptorPlatform]OnGameMessage game_id:{}, method:{}, user_data:{}",
             game_id, method, user_data);
    PushQueryTaskToOrva(method, data, heads, {.game_id = game_id, .user_data = user_data});
  }

  void OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data,
                                        uint32_t result) override {
    ORVA_LOG(kTrace,
             "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse tag:{}, result:{}", tag,
             result);
    QueryTaskInfo task;
    {
      std::lock_guard lock(lock_);
      auto found = tasks_.find(tag);
      if (found == tasks_.end()) {
        ORVA_LOG(kError,
                 "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse tag:{} is invalid",
                 tag);
        return;
      }
      task = found->second;
    }
    if (task.game_id) {
      SendToGame(task, data, result);
    } else if (task.completion) {
      CsProtocolReply reply{tag, static_cast<int32_t>(result), data};
      task.completion(&reply);
    }
  }

 private:
  struct QueryTaskInfo {
    Completion completion;            // of a request of this process
    std::optional<uint32_t> game_id;  // of a request that a game sent
    std::string user_data;
    uint64_t made = platform::TickCount();
  };

  uint32_t PushQueryTaskToOrva(const std::string& method, const std::string& data,
                               const std::vector<std::string>& heads, QueryTaskInfo task) {
    uint32_t tag = CallbackMgr::Instance().NextTag();
    {
      std::lock_guard lock(lock_);
      ForgetOldTasks(task.made);
      if (!tasks_.try_emplace(tag, std::move(task)).second) {
        ORVA_LOG(kError, "[CsProtocolAdaptorPlatform]AddQueryTaskImpl tag:{} already exist", tag);
        return 0;
      }
    }
    ORVA_LOG(kTrace, "[CsProtocolAdaptorPlatform]PushQueryTaskToOrva method:{}, event_tag:{}",
             method, tag);
    auto event = std::make_unique<OrvaCsProtocolQueryTask>();
    event->method = method;
    event->data = data;
    for (const std::string& head : heads) event->heads.PushBack(head);
    event->event_tag = tag;
    CallbackMgr::Instance().FireEvent(std::move(event));
    return tag;
  }

  /// Nobody removes what a game has asked. Its answer may come twice, but not after so long.
  void ForgetOldTasks(uint64_t now) {
    constexpr uint64_t kLongest = 10 * 60 * 1000;
    // Another thread may have filed a task that was made a moment later.
    std::erase_if(tasks_, [=](const auto& task) { return task.second.made + kLongest < now; });
  }

  static void SendToGame(const QueryTaskInfo& task, const std::string& data, uint32_t result) {
    OrvaGameMessage package;
    package.set_cmd(ORVA_TG_CS_PROTOCOL_REPONSE);
    OrvaCsProtocolResponse& response = *package.mutable_cs_protocol_reponse();
    response.set_game_id(*task.game_id);
    response.set_result(result);
    response.set_data(data);
    response.set_user_data(task.user_data);
    const uint32_t pipe_id = *task.game_id + kFirstGamePipe;
    if (!NamedPipeMgr::Instance().IsPipeAvailable(pipe_id)) {
      ORVA_LOG(kError,
               "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse, pipe:{} is not "
               "available, game_id:{}, user_data:{}",
               pipe_id, *task.game_id, task.user_data);
    } else if (NamedPipeMgr::Instance().SendPackage(pipe_id, package)) {
      ORVA_LOG(kTrace,
               "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse, send response to "
               "game:{} success, user_data:{}",
               *task.game_id, task.user_data);
    } else {
      ORVA_LOG(kError,
               "[CsProtocolAdaptorPlatform]OnOrvaCsProtocolQueryTaskReponse, send pipe data to "
               "game:{} failed,  user_data:{}",
               pipe_id, task.user_data);
    }
  }

  std::mutex lock_;
  std::map<uint32_t, QueryTaskInfo> tasks_;
};

}  // namespace

CsProtocolAdaptor& CsProtocolAdaptor::Instance() {
  static CsProtocolAdaptor& adaptor = *new CsProtocolAdaptor;
  return adaptor;
}

void CsProtocolAdaptor::Initialize() {
  std::lock_guard lock(lock_);
  if (adaptor_) return;
  if (OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide) {
    ORVA_LOG(kTrace, "[CsProtocolAdaptorPlatform]Initialize");
    adaptor_ = std::make_shared<CsProtocolAdaptorPlatform>();
  } else {
    ORVA_LOG(kTrace, "[CsProtocolAdaptorGame]Initialize");
    adaptor_ = std::make_shared<CsProtocolAdaptorGame>();
  }
  ServiceInvoke::SetCsProtocolMessage(adaptor_);
}

void CsProtocolAdaptor::Uninitialize() {
  std::shared_ptr<IOrvaCsProtocolAdaptor> adaptor;
  {
    std::lock_guard lock(lock_);
    adaptor.swap(adaptor_);
    ServiceInvoke::SetCsProtocolMessage(nullptr);
  }
  if (adaptor) adaptor->EndRequests();
}

std::shared_ptr<IOrvaCsProtocolAdaptor> CsProtocolAdaptor::Adaptor() {
  std::lock_guard lock(lock_);
  return adaptor_;
}

void CsProtocolAdaptor::OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data,
                                                         uint32_t result) {
  if (auto adaptor = Adaptor()) adaptor->OnOrvaCsProtocolQueryTaskReponse(tag, data, result);
}

void CsProtocolAdaptor::OnPlatformReply(const GameMessage& package) {
  const OrvaCsProtocolResponse& reply = package.cs_protocol_reponse();
  uint64_t tag = 0;
  if (!Common::StringToU64(reply.user_data(), &tag) || tag > UINT32_MAX) return;
  OnOrvaCsProtocolQueryTaskReponse(static_cast<uint32_t>(tag), reply.data(), reply.result());
}

void CsProtocolAdaptor::OnGameRequest(const GameMessage& package) {
  if (!package.has_cs_protocol_request()) return;
  const OrvaCsProtocolRequest& request = package.cs_protocol_request();
  std::vector<std::string> heads(request.heads().begin(), request.heads().end());
  if (auto adaptor = Adaptor()) {
    adaptor->OnGameMessage(request.method(), request.data(), heads,
                           static_cast<uint32_t>(request.game_id()), request.user_data());
  }
}

}  // namespace pelmo
