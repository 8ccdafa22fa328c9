// A call to the platform's servers for the player who is signed in: a `ServerCall` with that
// player's stamp.
//
//   OrvaServiceWrapper service;
//   if (!service.Request("UserProfileServer.GetBatchUserProfile", request, &response)) ...
#pragma once

#include <cstdint>
#include <string>

#include "base/log.h"
#include "codec/json.h"
#include "core/common_info.h"
#include "service/server_call.h"
#include "service/session_stamp.h"

namespace pelmo {

class OrvaServiceWrapper {
 public:
  /// With `quiet` replies are not logged, for calls whose replies hold tickets.
  explicit OrvaServiceWrapper(bool quiet = false) : quiet_(quiet) {}

  /// See `ServerCall`.
  void SetLargestReply(uint64_t size) { largest_reply_ = size; }

  /// Stamps the request, and sends it. False when nobody is signed in, and when no reply came or it
  /// can't be read. When the server reports an error, the answer is true and `result_code` holds
  /// it.
  template <typename RequestMessage, typename ResponseMessage>
  requires requires(RequestMessage& request) { request.mutable_stamp(); }
  bool Request(const std::string& method, RequestMessage& request, ResponseMessage* response) {
    const uint64_t player = CurrentPlayer();
    if (player == 0) return false;
    FillSessionStamp(&request, player, CurrentGame());
    return Send(method, request, response);
  }

  /// For the web queries: the request has `ToJson(Json::Value*)`, the response
  /// `FromJson(const Json::Value&)`. The response may be null.
  template <typename RequestRecord, typename ResponseRecord>
  requires requires(const RequestRecord& request, Json::Value* json) { request.ToJson(json); }
  bool Request(const std::string& method, const RequestRecord& request, ResponseRecord* response) {
    if (CurrentPlayer() == 0) return false;
    Json::Value json(Json::objectValue), reply;
    request.ToJson(&json);
    if (!Send(method, std::move(json), &reply)) return false;
    if (response != nullptr && !response->FromJson(reply)) {
      return ORVA_FAIL(false, "[OrvaServiceWrapper]Request name = {} parse json failed", method);
    }
    return Succeed(method);
  }

  bool ok() const { return ok_; }
  /// libcurl's result when the transfer failed, else 0.
  int32_t transfer_error() const { return transfer_error_; }
  /// 0; 1,000,000 and libcurl's result or the HTTP status; or the call's own error number.
  int32_t result_code() const { return result_code_; }

 private:
  bool Send(const std::string& method, const google::protobuf::Message& request,
            google::protobuf::Message* response);
  bool Send(const std::string& method, Json::Value request, Json::Value* reply);
  template <typename Question, typename Answer>
  bool Call(const std::string& method, Question&& question, Answer* answer);
  bool Succeed(const std::string& method);

  const bool quiet_;
  uint64_t largest_reply_ = ServerCall{}.largest_reply;
  bool ok_ = false;
  int32_t transfer_error_ = 0;
  int32_t result_code_ = 0;
};

}  // namespace pelmo
