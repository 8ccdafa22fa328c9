#include "service/service_invoke.h"

#include <google/protobuf/message.h>

#include "base/log.h"
#include "base/redact.h"
#include "codec/encoding.h"
#include "core/operation.h"
#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "orva/platform_side.h"
#include "platform/clock.h"
#include "service/qos.h"
#include "service/request_pack.h"
#include "service/service_policy.h"
#include "service/tunnel.h"
#include "tasks/stop.h"

namespace pelmo::ServiceInvoke {
namespace {

constexpr int32_t kCallQosKind = 20005;

/// One call: its attempts, its reply, and the errors that the server reports.
class Call {
 public:
  Call(const std::string& method, std::string request, const CallOptions& options,
       InvokeResult* result)
      : method_(method),
        options_(options),
        result_(result),
        pack_(method, std::move(request), options.game_ticket) {
    result->credential = pack_.credential();
  }

  /// Fills the result's flags and answers the call's own error.
  uint32_t Run(std::string* response) {
    if (pack_.error() != 0) {
      LogPackError();
      return pack_.error();
    }
    std::string reply;
    if (!Send(&reply)) return 0;
    return Receive(std::move(reply), response);
  }

  bool was_relayed() const { return was_relayed_; }

 private:
  void LogPackError() const {
    switch (pack_.error()) {
      case kClientOffline:
        ORVA_LOG(kError, "[ServiceInvoke]InvokeBuffer, offline mode for service_method = [{}]",
                 method_);
        break;
      case kClientNoCredential:
        ORVA_LOG(kError,
                 "[ServiceInvoke]InvokeBuffer, get credential_head failed, service_method = [{}]",
                 method_);
        break;
      case kClientCannotEncrypt:
        ORVA_LOG(kError, "[ServiceInvoke]InvokeBuffer, encrypt body failed, service_method = [{}]",
                 method_);
        break;
      default:
        ORVA_LOG(kError, "input message is null or service_method is empty.");
    }
  }

  /// The first attempt uses the configured scheme, later ones https, and the last one goes through
  /// the platform's client if that takes it. The first attempt is made even when the library stops:
  /// it ends at once, and its result says why. A request that must not arrive twice gets another
  /// attempt only when the last one has certainly not reached anybody.
  bool Send(std::string* reply) {
    tunnel_.SetHost(GetServiceHost());
    tunnel_.SetPort(GetServicePort());
    tunnel_.SetPath(pack_.path());
    tunnel_.SetMethod("POST");
    tunnel_.SetHeaders(pack_.headers());
    tunnel_.SetLargestReply(options_.largest_reply);
    tunnel_.SetSendOnce(options_.send_once);
    if (Request(GetServiceScheme() == "https", reply)) return true;
    for (uint32_t retry = 1; retry <= options_.retries && !IsStopping(); ++retry) {
      if (options_.send_once && tunnel_.may_have_arrived()) return false;
      const bool relays = retry == options_.retries && GetCsProtocolMessage() != nullptr;
      if (relays && Relay(reply)) return was_relayed_;
      if (Request(true, reply)) return true;
    }
    return false;
  }

  bool Request(bool https, std::string* reply) {
    result_->https = https;
    tunnel_.SetScheme(https ? "https" : "http");
    const bool succeeded =
        tunnel_.Request(pack_.body(), reply, result_, static_cast<int>(options_.timeout)) &&
        !reply->empty();
    if (succeeded) {
      ORVA_LOG(kTrace,
               "[ServiceInvoke]InvokeBuffer, request success, service_method = [{}], "
               "https forced = [{}]",
               method_, https);
    } else {
      ORVA_LOG(kError,
               "[ServiceInvoke]InvokeBuffer, request failed, service_method = [{}], "
               "https forced = [{}]",
               method_, https);
    }
    return succeeded;
  }

  /// Sends the call through the platform's client. True when the client has handled it,
  /// successfully or not.
  bool Relay(std::string* reply) {
    const auto [error, is_dealt_with] =
        CsProtocolManager::Invoke(method_, pack_.HeadersWithLength(), pack_.body(), reply,
                                  std::chrono::seconds(options_.timeout));
    was_relayed_ = error == 0;
    if (was_relayed_) {
      ORVA_LOG(kTrace, "[ServiceInvoke]InvokeBuffer by cs success, service_method = {}", method_);
    } else {
      ORVA_LOG(kError, "[ServiceInvoke]InvokeBuffer by cs failed error:{},service_method = {}",
               error, method_);
    }
    return is_dealt_with || (options_.send_once && error != CsProtocolManager::kNotTaken);
  }

  /// A header of the reply. A relayed reply has none: those in the tunnel belong to an earlier
  /// attempt.
  std::optional<std::string> ReplyHeader(std::string_view name) const {
    std::string value;
    if (was_relayed_ || !tunnel_.GetResponseHeader(name, &value)) return std::nullopt;
    return value;
  }

  uint32_t Receive(std::string reply, std::string* response) {
    uint32_t error = pack_.Unpack(std::move(reply), ReplyHeader(kCredentialHeader), response);
    if (error != 0) {
      const char* step = error == kClientCannotDecrypt       ? "decrypt body"
                         : error == kClientNoReplyCredential ? "get response header"
                                                             : "check response credential";
      return ORVA_FAIL(error, "[ServiceInvoke]InvokeBuffer, {} failed, service_method = [{}]", step,
                       method_);
    }
    result_->ok = true;
    return pack_.kind() == BodyKind::kJson ? 0 : ReadServerError();
  }

  uint32_t ReadServerError() {
    std::optional<std::string> header = ReplyHeader("X-Orva-Error");
    if (!header) {
      ORVA_LOG(kTrace,
               "[ServiceInvoke]InvokeBuffer, no server_orva_error value, service_method = [{}]",
               method_);
      return kClientNoErrorHeader;
    }
    std::string json = Common::Base64Decode(*header);
    ORVA_LOG(kTrace, "[ServiceInvoke]InvokeBuffer, server_error_code_str = [{}]", Redact(json));
    if (ParseServerErrorCode(json, &result_->server_code)) return 0;
    ORVA_LOG(kWarning,
             "[ServiceInvoke]InvokeBuffer, parse server_error_code_str failed, "
             "service_method = [{}]",
             method_);
    return kClientBadErrorHeader;
  }

  const std::string& method_;
  const CallOptions& options_;
  InvokeResult* const result_;
  const ServiceRequestPack pack_;
  HttpTunnel tunnel_;
  bool was_relayed_ = false;
};

/// The number for `InvokeResult::error`. For a relayed reply, the transfers that failed before it
/// don't count.
uint32_t ErrorNumber(uint32_t own_error, const InvokeResult& result, bool was_relayed) {
  constexpr int kStatusOk = 200;
  if (own_error != 0) return own_error;
  if (!was_relayed && result.curl_code != 0) return static_cast<uint32_t>(result.curl_code);
  if (!was_relayed && result.http_status != kStatusOk) {
    return static_cast<uint32_t>(result.http_status);
  }
  return result.ok ? result.server_code : kClientBadReply;
}

bool IsPlatformSide() { return OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide; }

/// The reply in hex for the log; "***" when the message in it contains a secret.
std::string TextOfReply(const std::string& reply, const google::protobuf::Message& message) {
  const std::string text = message.Utf8DebugString();
  return Redact(text) == text ? BytesToHexString(reply) : "***";
}

void ReportBadReply() {
  if (!IsPlatformSide()) return;
  auto event = NewEvent<ReportErrorLogEvent>();
  event->failed_game_id = event->game;
  event->error_number = kClientBadReply;
  CallbackMgr::Instance().FireEvent(std::move(event));
}

}  // namespace

void InvokeBuffer(const std::string& method, std::string request, std::string* response,
                  InvokeResult* result, CallOptions options) {
  ORVA_LOG(kTrace, "[ServiceInvoke]InvokeBuffer, service_method = [{}]", method);
  uint64_t start = platform::TickCount();
  InvokeResult unused;
  if (result == nullptr) result = &unused;
  *result = {.method = method};
  response->clear();

  Call call(method, std::move(request), options, result);
  uint32_t own_error = call.Run(response);
  result->error = ErrorNumber(own_error, *result, call.was_relayed());
  result->elapsed = static_cast<uint32_t>(platform::TickCount() - start);
  const ServicePolicy& policy = ServicePolicy::Instance();
  result->client_location = policy.GetLocation() + "#" + policy.GetClientIsp();
}

void Invoke(const std::string& method, const google::protobuf::Message& request,
            google::protobuf::Message* response, InvokeResult* result, CallOptions options) {
  InvokeResult unused;
  if (result == nullptr) result = &unused;
  if (!request.IsInitialized()) {  // serialising it would throw
    ORVA_LOG(kError, "[ServiceInvoke]Invoke, serialize string failed, service_method = [{}]",
             method);
    *result = {.error = kClientInvalidParameter, .method = method};
    return;
  }
  std::string reply;
  InvokeBuffer(method, request.SerializeAsString(), &reply, result, options);
  if (!result->ok) {
    ORVA_LOG(kError,
             "[ServiceInvoke]Invoke, invoke buffer failed, service_method = [{}], "
             "error_code = [{}]",
             method, result->error);
    return;
  }
  if (response->ParseFromString(reply)) {
    if (IsPlatformSide() && !IsPlainBodyMethod(method)) {
      ORVA_LOG(kTrace, "[ServiceInvoke]Invoke, service_method = [{}], response_buffer = [{}]",
               method, TextOfReply(reply, *response));
    }
    return;
  }

  result->ok = false;
  result->error = kClientBadReply;
  ORVA_LOG(kError,
           "[ServiceInvoke]Invoke, parse string failed, service_method = [{}], "
           "response_buffer = [{} bytes]",  // the reply may hold a secret
           method, reply.size());
  ReportBadReply();
}

void ReportCallQos(const InvokeResult& result) {
  constexpr size_t kGroup = 5;
  QosRecord record{
      .kind = kCallQosKind,
      .integers = {static_cast<int32_t>(result.error), static_cast<int32_t>(result.attempt_count),
                   static_cast<int32_t>(result.elapsed), result.https},
      .texts = {result.method, result.client_location}};
  for (size_t i = 0; i < result.attempts.size(); ++i) {
    if (i % kGroup == 0) {
      record.texts.push_back(result.attempts[i]);
    } else {
      record.texts.back() += "#" + result.attempts[i];
    }
  }
  Qos::Instance().Report(record);
}

InvokeResult InvokeWithQos(const std::string& method, const google::protobuf::Message& request,
                           google::protobuf::Message* response, CallOptions options) {
  InvokeResult result;
  Invoke(method, request, response, &result, options);
  ReportCallQos(result);
  return result;
}

InvokeResult InvokeBufferWithQos(const std::string& method, std::string request,
                                 std::string* response, CallOptions options) {
  InvokeResult result;
  InvokeBuffer(method, std::move(request), response, &result, options);
  ReportCallQos(result);
  return result;
}

}  // namespace pelmo::ServiceInvoke
