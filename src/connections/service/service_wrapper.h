// A call to the platform's servers for the player who is signed in.
//
//   OrvaServiceWrapper service;
//   if (!service.Request("UserProfileServer.GetBatchUserProfile", request, &response)) ...
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "core/common_info.h"
#include "service/service_invoke.h"
#include "service/session_stamp.h"

namespace pelmo {

class OrvaServiceWrapper {
 public:
  /// `quiet` keeps replies out of the log, for those that carry tickets.
  explicit OrvaServiceWrapper(bool quiet = false) : quiet_(quiet) {}

  /// Stamps the request, and sends it. False without a player, and for a reply that did not come or
  /// cannot be read; an error of the server's own is true, and in `result_code`.
  template <typename RequestMessage, typename ResponseMessage>
  requires requires(RequestMessage& request) { request.mutable_stamp(); }
  bool Request(const std::string& method, RequestMessage& request, ResponseMessage* response) {
    uint64_t player = Player();
    if (player == 0) return false;
    FillSessionStamp(&request, player, CurrentGame());
    return Send(method, request, response);
  }

  /// For the web queries: the request has `ToJson(Json::Value*)`, the response
  /// `FromJson(const Json::Value&)`. The response may be null.
  template <typename RequestRecord, typename ResponseRecord>
  requires requires(const RequestRecord& request, Json::Value* json) { request.ToJson(json); }
  bool Request(const std::string& method, const RequestRecord& request, ResponseRecord* response) {
    if (Player() == 0) return false;
    Json::Value json(Json::objectValue);
    request.ToJson(&json);
    Json::Value reply;
    if (!Send(method, std::move(json), &reply)) return false;
    ok_ = response == nullptr || response->FromJson(reply);
    if (ok_) {
      ORVA_LOG(kTrace, "[OrvaServiceWrapper]Request name = {} succeed", method);
    } else {
      ORVA_LOG(kError, "[OrvaServiceWrapper]Request name = {} parse json failed", method);
    }
    return ok_;
  }

  bool ok() const { return ok_; }
  /// libcurl's result when the transfer failed, else 0.
  int32_t transfer_error() const { return transfer_error_; }
  /// 0; 1,000,000 and libcurl's result or the HTTP status; or the call's own error number.
  int32_t result_code() const { return result_code_; }

 private:
  static uint64_t Player() { return CurrentPlayer(); }

  bool Send(const std::string& method, const google::protobuf::Message& request,
            google::protobuf::Message* response);
  bool Send(const std::string& method, Json::Value request, Json::Value* reply);
  void TakeResult(const std::string& method, const InvokeResult& result);

  const bool quiet_;
  bool ok_ = false;
  int32_t transfer_error_ = 0;
  int32_t result_code_ = 0;
};

}  // namespace pelmo
