#include "service/cs_protocol.h"

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>

#include "base/log.h"
#include "service/service_invoke.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

/// Shared with the completion, which may be called after the wait has ended.
struct PendingReply {
  std::mutex mutex;
  std::condition_variable_any arrived;
  std::optional<CsProtocolManager::Outcome> outcome;
  std::string data;

  void OnInvokeResponse(const CsProtocolReply* reply) {
    std::lock_guard lock(mutex);
    if (outcome) return;  // the waiting thread reads the first answer without the lock
    if (reply == nullptr || (reply->result == 0 && reply->data.empty())) {
      ORVA_LOG(kError, "[CsProtocolManager]Invoke result is null");
      outcome = {CsProtocolManager::kEmptyReply, false};
    } else if (reply->result != 0) {
      ORVA_LOG(kError, "[CsProtocolManager]Invoke failed, error:{}", reply->result);
      outcome = {reply->result, true};
    } else {
      ORVA_LOG(kTrace, "[CsProtocolManager]Invoke success");
      data = reply->data;
      outcome = {CsProtocolManager::kDone, true};
    }
    arrived.notify_all();
  }

  CsProtocolManager::Outcome Wait(std::chrono::seconds limit) {
    constexpr int kWaitTimedOut = 258;
    WaitsForOthers mark;
    std::unique_lock lock(mutex);
    if (arrived.wait_for(lock, LibraryStop(), limit, [this] { return outcome.has_value(); })) {
      return *outcome;
    }
    ORVA_LOG(kError, "[CsProtocolManager]Invoke, wait event time out, error:{}", kWaitTimedOut);
    return {CsProtocolManager::kNoReply, true};
  }
};

}  // namespace

CsProtocolManager::Outcome CsProtocolManager::Invoke(const std::string& method,
                                                     const std::vector<std::string>& headers,
                                                     const std::string& body, std::string* reply,
                                                     std::chrono::seconds limit) {
  ORVA_LOG(kTrace, "[CsProtocolManager]Invoke method:{}, time_out:{}", method, limit.count());
  std::shared_ptr<ICsProtocolMessage> handler = ServiceInvoke::GetCsProtocolMessage();
  if (!handler) return {};

  auto pending = std::make_shared<PendingReply>();
  uint32_t tag = handler->SendRequest(
      method, body, headers,
      [pending](const CsProtocolReply* record) { pending->OnInvokeResponse(record); });
  if (tag == 0) return {};

  const Outcome outcome = pending->Wait(limit);
  handler->RemoveRequest(tag);
  if (outcome.result == kDone && reply != nullptr) *reply = std::move(pending->data);
  return outcome;
}

}  // namespace pelmo
