#include "service/service_wrapper.h"

#include <google/protobuf/message.h>

namespace pelmo {

void OrvaServiceWrapper::TakeResult(const std::string& method, const InvokeResult& result) {
  constexpr uint32_t kLastCurlCode = 99, kFirstOwnNumber = 1'000'000;
  uint32_t error = result.error;
  transfer_error_ = static_cast<int32_t>(error <= kLastCurlCode ? error : 0);
  bool foreign = error != 0 && error < kFirstOwnNumber;
  result_code_ = static_cast<int32_t>(foreign ? error + kFirstOwnNumber : error);
  ok_ = result.ok;
  if (ok_) return;
  ORVA_LOG(kError, "[OrvaServiceWrapper]Request name = {} failed, curl code = {}, http code = {}",
           method, transfer_error_, result_code_);
}

bool OrvaServiceWrapper::Send(const std::string& method, const google::protobuf::Message& request,
                              google::protobuf::Message* response) {
  ORVA_LOG(kTrace, "[OrvaServiceWrapper]Request name = {}, Request data = {}", method,
           Redact(request.Utf8DebugString()));
  TakeResult(method, ServiceInvoke::InvokeWithQos(method, request, response));
  if (!ok_) return false;
  if (!quiet_) {
    ORVA_LOG(kTrace, "[OrvaServiceWrapper]Request name = {}, Response = {}", method,
             Redact(response->Utf8DebugString()));
  }
  ORVA_LOG(kTrace, "[OrvaServiceWrapper]Request name = {} succeed", method);
  return true;
}

bool OrvaServiceWrapper::Send(const std::string& method, Json::Value request, Json::Value* reply) {
  if (!request["stamp"].isObject()) request["stamp"] = Json::Value(Json::objectValue);
  request["stamp"]["agent_client_language"] = "zh_CN";
  request["response_format"] = 0;
  std::string text = JsonValueToString(request);
  ORVA_LOG(kTrace, "[OrvaServiceWrapper]Request name = {}, Request data = {}", method,
           Redact(text));

  std::string answer;
  TakeResult(method, ServiceInvoke::InvokeBufferWithQos(method, std::move(text), &answer));
  if (!ok_) return false;
  if (!quiet_) {
    ORVA_LOG(kTrace, "[OrvaServiceWrapper]Request name = {}, Response = {}", method,
             Redact(answer));
  }
  std::string error;
  ok_ = ParseJsonString(answer, reply, &error);
  if (!ok_) {
    ORVA_LOG(kError, "[OrvaServiceWrapper]Request name = {}, covert to json failed, {}", method,
             error);
  }
  return ok_;
}

}  // namespace pelmo
