#include "service/service_wrapper.h"

namespace pelmo {

template <typename Question, typename Answer>
bool OrvaServiceWrapper::Call(const std::string& method, Question&& question, Answer* answer) {
  constexpr uint32_t kLastCurlCode = 99;
  const std::string name = "[OrvaServiceWrapper]Request name = " + method;
  ServerCall call{.name = name,
                  .method = method,
                  .request = ", Request data = {}",
                  .response = ", Response = {}",
                  .failure = "",
                  .text_form = &google::protobuf::Message::Utf8DebugString,
                  .largest_reply = largest_reply_};
  if (quiet_) call.response = "";
  const InvokeResult result = call.Invoke(std::forward<Question>(question), answer);
  ok_ = false;
  transfer_error_ = static_cast<int32_t>(result.error <= kLastCurlCode ? result.error : 0);
  result_code_ = result.ResultCode();
  if (result.ok) return true;
  return ORVA_FAIL(false, "{} failed, curl code = {}, http code = {}", name, transfer_error_,
                   result_code_);
}

bool OrvaServiceWrapper::Succeed(const std::string& method) {
  ORVA_LOG(kTrace, "[OrvaServiceWrapper]Request name = {} succeed", method);
  return ok_ = true;
}

bool OrvaServiceWrapper::Send(const std::string& method, const google::protobuf::Message& request,
                              google::protobuf::Message* response) {
  return Call(method, request, response) && Succeed(method);
}

bool OrvaServiceWrapper::Send(const std::string& method, Json::Value request, Json::Value* reply) {
  if (!request["stamp"].isObject()) request["stamp"] = Json::Value(Json::objectValue);
  request["stamp"]["agent_client_language"] = "zh_CN";
  request["response_format"] = 0;
  std::string answer, error;
  if (!Call(method, JsonValueToString(request), &answer)) return false;
  if (ParseJsonString(answer, reply, &error)) return true;
  return ORVA_FAIL(false, "[OrvaServiceWrapper]Request name = {}, covert to json failed, {}",
                   method, error);
}

}  // namespace pelmo
