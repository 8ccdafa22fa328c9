// Calls to the platform's servers, as every component makes them. One statement sends the request,
// checks the answer, logs both without their secrets, and reports the call's quality:
//
//   ::orva::QueryPaymentStateRequest request;
//   ::orva::QueryPaymentStateResponse response;
//   request.set_hvb_id(CurrentAccount());
//   request.set_game_id(game_id);
//   constexpr ServerCall kCall{.name = "[OrvaPayment]DoQueryOrderStatus",
//                              .method = "PaymentLogServer.QueryPaymentState",
//                              .failure = ", invoke failed, errCode = [{}]"};
//   const OrvaResult result = kCall.Ask(request, &response);
//
// The call waits for the reply, so it belongs on a worker; tagged_call.h posts one whose answer is
// a record under a tag. A request that needs a stamp gets it before, from session_stamp.h. While
// the platform is offline, every call fails at once.
#pragma once

#include <fmt/core.h>
#include <google/protobuf/message.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "orva/result.h"
#include "service/invoke_result.h"
#include "service/tickets.h"

namespace pelmo {

struct ServerCall {
  std::string_view name;  // stands at the beginning of the call's log lines
  std::string_view method;

  // The rest of the log lines for the request, the response and a failure. A line whose text is
  // empty is left out.
  fmt::format_string<std::string> request = ", req = [{}]";
  fmt::format_string<std::string> response = ", rsp = [{}]";
  fmt::format_string<int32_t> failure = ", invoke failed, result = [{}]";
  fmt::format_string<int32_t> refusal = ", invoke failed, result = [{}]";
  std::string (google::protobuf::Message::*text_form)() const =
      &google::protobuf::Message::ShortDebugString;

  uint32_t timeout = 15;                               // seconds for each transfer
  const OrvaServiceGameTicket* game_ticket = nullptr;  // else the current tickets
  /// In bytes; a larger reply is a failure. Set it when the reply can be larger than this, or is
  /// always much smaller.
  uint64_t largest_reply = 1 << 20;
  /// For a request that must not reach the servers twice, such as an order: the call fails as soon
  /// as the request may have arrived without an answer, where others are repeated.
  bool send_once = false;

  /// `kSuccess`; `kErrorBadReply` when the response contains an error; else the failure of the
  /// call.
  template <class Response>
  OrvaResult Ask(const google::protobuf::Message& question, Response* answer) const {
    const InvokeResult call = Invoke(question, answer);
    return call.ok ? Judge(ErrorIn(*answer)) : call.Result();
  }

  /// Doesn't look at errors in the response: the caller checks them.
  InvokeResult Invoke(const google::protobuf::Message& question,
                      google::protobuf::Message* answer) const;
  /// Request and answer are serialised messages, or JSON texts for the web queries.
  InvokeResult Invoke(std::string question, std::string* answer) const;

 private:
  template <class Response>
  static int32_t ErrorIn(const Response& answer) {
    if constexpr (requires { answer.retcode(); }) {
      return static_cast<int32_t>(answer.retcode());
    } else {
      return static_cast<int32_t>(answer.result());
    }
  }
  OrvaResult Judge(int32_t error_in_answer) const;
};

}  // namespace pelmo
