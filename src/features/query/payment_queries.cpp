// Requests to the payment, with JSON texts on both sides.
#include <array>
#include <climits>
#include <memory>
#include <optional>

#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "query/query_protocol_mgr.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

constexpr size_t kLongestResult = sizeof(OrvaPayProductResult::result_json) - 1;

/// Numbers from 0 to 2^32 - 1. The first one is the game's, which is never 0.
template <size_t count>
std::optional<std::array<uint32_t, count>> ReadNumbers(
    const char* operation, const char* text, const std::array<const char*, count>& names) {
  Json::Value root;
  if (!ParseJsonString(text, &root) || !root.isObject()) {
    return ORVA_FAIL(std::nullopt, "[QueryProtocolMgr]{}, parse json value failed", operation);
  }
  for (const char* name : names) {
    if (root.isMember(name)) continue;
    return ORVA_FAIL(std::nullopt, "[QueryProtocolMgr]{}, no {} value in json_param", operation,
                     name);
  }
  std::array<uint32_t, count> numbers{};
  for (size_t i = 0; i < count; ++i) {
    if (ReadJsonUInt(root, names[i], &numbers[i]) && numbers[0] != 0) continue;
    return ORVA_FAIL(std::nullopt, "[QueryProtocolMgr]{}, {} is invalid", operation, names[i]);
  }
  return numbers;
}

/// The result as JSON text. When `info` is too long for the caller, it is left out as a whole, and
/// the result says so.
std::string ToResultJson(const char* name, const Json::Value& info, uint32_t result) {
  Json::Value root;
  root[name] = info;
  root["result"] = result;
  std::string text = JsonValueToString(root);
  return text.size() <= kLongestResult ? text : ToResultJson(name, "", kErrorBufferTooSmall);
}

}  // namespace

uint32_t QueryProtocolMgrImpl::PayProductRequest(const char* json_param) {
  constexpr char kOperation[] = "PayProductRequest";
  if (json_param == nullptr || *json_param == '\0') {
    return ORVA_FAIL(0, "[QueryProtocolMgr]PayProductRequest, json_param is invalid");
  }
  ORVA_LOG(kTrace, "[QueryProtocolMgr]PayProductRequest, json_param = [{}]", Redact(json_param));
  const auto numbers = ReadNumbers<4>(kOperation, json_param,
                                      {"game_id", "product_id", "product_num", "refer_price"});
  if (!numbers) return 0;
  const auto [game_id, product_id, product_num, refer_price] = *numbers;
  if (product_num > INT_MAX || refer_price > INT_MAX) {
    return ORVA_FAIL(0,
                     "[QueryProtocolMgr]PayProductRequest, product_num or refer_price is invalid");
  }
  ORVA_LOG(kTrace,
           "[QueryProtocolMgr]PayProductRequest, game_id = [{}], product_id = [{}], "
           "product_num = [{}], refer_price = [{}]",
           game_id, product_id, product_num, refer_price);
  const OrvaPayProductRequest request{game_id, product_id, static_cast<int32_t>(product_num),
                                      static_cast<int32_t>(refer_price)};
  return AskPayment(kOperation, kOrvaPayProductResponse, &pay_product_task_map_,
                    [&](uint32_t tag) { return partners_.send_pay_goods_request(request, tag); });
}

uint32_t QueryProtocolMgrImpl::QueryOrderStatus(const char* json_param) {
  constexpr char kOperation[] = "QueryOrderStatus";
  if (json_param == nullptr || *json_param == '\0') {
    return ORVA_FAIL(0, "[QueryProtocolMgr]QueryOrderStatus, js_string is invalid");
  }
  const auto numbers = ReadNumbers<1>(kOperation, json_param, {"game_id"});
  if (!numbers) return 0;
  const OrvaGameID game_id = numbers->front();
  ORVA_LOG(kTrace, "[QueryProtocolMgr]QueryOrderStatus, game_id = [{}]", game_id);
  return AskPayment(kOperation, kOrvaQueryOrderStatusResponse, &query_order_status_task_map_,
                    [&](uint32_t tag) { return partners_.query_order_status(game_id, tag); });
}

/// Registers for the answer before it sends the request, since the answer may come at once.
uint32_t QueryProtocolMgrImpl::AskPayment(const char* operation, uint32_t event_id,
                                          PendingRequests* pending,
                                          const std::function<bool(uint32_t tag)>& send) {
  if (IsStopping()) return 0;
  CallbackMgr& callbacks = CallbackMgr::Instance();
  const uint32_t payment_tag = callbacks.NextTag();
  const uint32_t tag = callbacks.NextTag();
  pending->Add(payment_tag, tag);
  callbacks.AddCallResult(event_id, this, payment_tag);
  if (send(payment_tag)) return tag;

  callbacks.RemoveCallResult(event_id, this, payment_tag);
  pending->Take(payment_tag);
  return ORVA_FAIL(0, "[QueryProtocolMgr]{}, event_tag is invalid", operation);
}

void QueryProtocolMgrImpl::OnOrvaCallResult(uint32_t event_id, void* result, uint32_t) {
  ORVA_LOG(kTrace, "[QueryProtocolMgr]OnOrvaCallResult, event_id = [{}]", event_id);
  if (result == nullptr) {
    ORVA_LOG(kError, "[QueryProtocolMgr]OnOrvaCallResult, param is invalid");
  } else if (event_id == kOrvaPayProductResponse) {
    OnPayProductRequest(*static_cast<const OrvaPayProductResponse*>(result));
  } else if (event_id == kOrvaQueryOrderStatusResponse) {
    OnQueryOrderStatus(*static_cast<const OrvaQueryOrderStatusResponse*>(result));
  }
}

void QueryProtocolMgrImpl::OnPayProductRequest(const OrvaPayProductResponse& response) {
  const auto result = static_cast<uint32_t>(response.result);
  ORVA_LOG(kTrace, "[QueryProtocolMgr]OnPayProductRequest, result = [{}]", result);
  Json::Value pay_url = "";
  if (result == 0) {
    pay_url = std::string(response.url_params);
  } else {
    ORVA_LOG(kError, "[QueryProtocolMgr]OnPayProductRequest, rsp is invalid[{}]", result);
  }
  Deliver<OrvaPayProductResult>("OnPayProductRequest", kOrvaPayProductResult,
                                &pay_product_task_map_, response.tag,
                                ToResultJson("pay_url", pay_url, result));
}

void QueryProtocolMgrImpl::OnQueryOrderStatus(const OrvaQueryOrderStatusResponse& response) {
  const auto result = static_cast<uint32_t>(response.result);
  ORVA_LOG(kTrace, "[QueryProtocolMgr]OnQueryOrderStatus, result = [{}]", result);
  Json::Value order_info = "";
  if (result == 0) {
    order_info = Json::objectValue;
    order_info["token_id"] = std::string(response.token_id);
    order_info["status"] = static_cast<int32_t>(response.payment_state);
    order_info["err_msg"] = std::string(response.err_msg);
  } else {
    ORVA_LOG(kError, "[QueryProtocolMgr]OnQueryOrderStatus, rsp is invalid[{}]", response.result);
  }
  Deliver<OrvaQueryOrderStatusResult>("OnQueryOrderStatus", kOrvaQueryOrderStatusResult,
                                      &query_order_status_task_map_, response.tag,
                                      ToResultJson("order_info", order_info, result));
}

template <class Record>
void QueryProtocolMgrImpl::Deliver(const char* operation, uint32_t event_id,
                                   PendingRequests* pending, uint32_t payment_tag,
                                   const std::string& result_json) {
  const std::optional<uint32_t> tag = pending->Take(payment_tag);
  if (!tag) {
    ORVA_LOG(kError, "[QueryProtocolMgr]{}, no such event_tag[{}]", operation, payment_tag);
    return;
  }
  auto record = std::make_shared<Record>();
  record->event_tag = *tag;
  result_json.copy(record->result_json, kLongestResult);
  CallbackMgr::Instance().FireEvent(event_id, std::move(record), *tag);
}

}  // namespace pelmo
