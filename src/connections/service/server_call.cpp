#include "service/server_call.h"

#include "base/log.h"
#include "base/redact.h"
#include "base/redact_reply.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

/// `value` is a function, called only when the line is written.
template <typename Value>
void Log(LogLevel level, std::string_view name, fmt::string_view text, Value value) {
  if (text.size() == 0) return;
  ORVA_LOG(level, "{}{}", name, fmt::vformat(text, fmt::make_format_args(value())));
}

ServiceInvoke::CallOptions OptionsOf(const ServerCall& call) {
  return {.timeout = call.timeout,
          .game_ticket = call.game_ticket,
          .send_once = call.send_once,
          .largest_reply = call.largest_reply};
}

}  // namespace

InvokeResult ServerCall::Invoke(const google::protobuf::Message& question,
                                google::protobuf::Message* answer) const {
  const auto text_of = [this](const google::protobuf::Message& message) {
    return Redact((message.*text_form)());
  };
  Log(kTrace, name, request, [&] { return text_of(question); });
  InvokeResult result =
      ServiceInvoke::InvokeWithQos(std::string(method), question, answer, OptionsOf(*this));
  if (result.ok) {
    Log(kTrace, name, response, [&] { return text_of(*answer); });
  } else {
    Log(kError, name, failure, [&] { return result.ResultCode(); });
  }
  return result;
}

InvokeResult ServerCall::Invoke(std::string question, std::string* answer) const {
  Log(kTrace, name, request, [&] { return Redact(question); });
  InvokeResult result = ServiceInvoke::InvokeBufferWithQos(std::string(method), std::move(question),
                                                           answer, OptionsOf(*this));
  if (result.ok) {
    Log(kTrace, name, response, [&] { return RedactReply(*answer, result.credential); });
  } else {
    Log(kError, name, failure, [&] { return result.ResultCode(); });
  }
  return result;
}

OrvaResult ServerCall::Judge(int32_t error_in_answer) const {
  if (error_in_answer == 0) return kSuccess;
  Log(kError, name, refusal, [&] { return error_in_answer; });
  return kErrorBadReply;
}

}  // namespace pelmo
