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

/// Shared with the completion, which may come when nobody waits any more.
struct PendingReply {
  std::mutex mutex;
  std::condition_variable_any arrived;
  std::optional<int32_t> result;
  std::string data;

  void OnInvokeResponse(const CsProtocolReply* reply) {
    std::lock_guard lock(mutex);
    if (result) return;  // whoever waited takes the first answer, without the lock
    if (reply == nullptr || (reply->result == 0 && reply->data.empty())) {
      ORVA_LOG(kError, "[CsProtocolManager]Invoke result is null");
      result = CsProtocolManager::kEmptyReply;
    } else if (reply->result != 0) {
      ORVA_LOG(kError, "[CsProtocolManager]Invoke failed, error:{}", reply->result);
      result = reply->result;
    } else {
      ORVA_LOG(kTrace, "[CsProtocolManager]Invoke success");
      data = reply->data;
      result = CsProtocolManager::kDone;
    }
    arrived.notify_all();
  }

  int32_t Wait(std::chrono::seconds limit) {
    constexpr int kWaitTimedOut = 258;
    WaitsForOthers mark;
    std::unique_lock lock(mutex);
    if (arrived.wait_for(lock, LibraryStop(), limit, [this] { return result.has_value(); })) {
      return *result;
    }
    ORVA_LOG(kError, "[CsProtocolManager]Invoke, wait event time out, error:{}", kWaitTimedOut);
    return CsProtocolManager::kNoReply;
  }
};

}  // namespace

int32_t CsProtocolManager::Invoke(const std::string& method,
                                  const std::vector<std::string>& headers, const std::string& body,
                                  std::string* reply, std::chrono::seconds limit) {
  ORVA_LOG(kTrace, "[CsProtocolManager]Invoke method:{}, time_out:{}", method, limit.count());
  std::shared_ptr<ICsProtocolMessage> handler = ServiceInvoke::GetCsProtocolMessage();
  if (!handler) return kNotTaken;

  auto pending = std::make_shared<PendingReply>();
  uint32_t tag = handler->SendRequest(
      method, body, headers,
      [pending](const CsProtocolReply* record) { pending->OnInvokeResponse(record); });
  if (tag == 0) return kNotTaken;

  int32_t result = pending->Wait(limit);
  handler->RemoveRequest(tag);
  if (result == kDone && reply != nullptr) *reply = std::move(pending->data);
  return result;
}

}  // namespace pelmo
