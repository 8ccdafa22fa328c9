#include "orva/http_session.h"

#include <algorithm>
#include <map>
#include <string>

#include "base/log.h"
#include "base/redact.h"
#include "codec/url.h"
#include "core/operation.h"
#include "core/sdk_global.h"
#include "http/http_client.h"
#include "http/http_response.h"
#include "http/transfer.h"
#include "orva/callback_mgr.h"

namespace pelmo {
namespace {

/// The last response with its header, as the game gets it: responses that redirected the request
/// are left out.
std::string LastReply(const HttpClientResponse& response) {
  std::string reply;
  for (const std::string& line : LastHeader(response.headers)) reply += line;
  return reply + response.body;
}

void DoSendHttpSessionRequest(const HttpClientRequest& request, const std::string& user_data) {
  ORVA_LOG(kTrace, "[OrvaHttpSession][DoSendHttpSessionRequest] user_data:{},", user_data);
  auto event = std::make_unique<OrvaHttpSessionResponse>();
  event->user_data = user_data;
  event->result = kFailure;
  HttpClientResponse response;
  if (OrvaHttpClient::Instance().PerformHttpRequest(request, &response)) {
    event->response = LastReply(response);
    event->result = kSuccess;
    ORVA_LOG(kTrace, "[OrvaHttpSession][DoSendHttpSessionRequest] response_body:{},size:{}",
             Redact(event->response), event->response.length());
  } else {
    ORVA_LOG(kTrace, "[OrvaHttpSession][DoSendHttpSessionRequest] PerformHttpRequestFailed");
  }
  CallbackMgr::Instance().FireEvent(std::move(event));
}

class OrvaHttpSession final : public IOrvaHttpSession {
 public:
  OrvaResult SetRequestMethod(int32_t method) override {
    ORVA_LOG(kTrace, "[OrvaHttpSession][SetRequestMethod] method:{}", method);
    if (method != kOrvaHttpGet && method != kOrvaHttpPost) {
      return ORVA_FAIL(kFailure, "[OrvaHttpSession][SetRequestMethod] method not support:{}",
                       method);
    }
    request_.type = method == kOrvaHttpPost ? HttpClientRequest::kPost : HttpClientRequest::kGet;
    return kSuccess;
  }

  OrvaResult SetHttpSessionParameter(const OrvaArray<OrvaHttpParameter>& parameters) override {
    ORVA_LOG(kTrace, "[OrvaHttpSession][SetHttpSessionParameter] parameters size:{},",
             parameters.count());
    parameters_.clear();
    for (uint32_t i = 0; i < parameters.count(); ++i) {
      const auto& [key, value] = parameters[i];
      ORVA_LOG(kTrace, "[OrvaHttpSession][SetHttpSessionParameter]index:{}, name:{},value:{}", i,
               key.text(), RedactValue(key, value));
      parameters_[std::string(key)] = value;
    }
    return kSuccess;
  }

  OrvaResult SetPostBodyData(const OrvaBaseString& data) override {
    ORVA_LOG(kTrace, "[OrvaHttpSession][SetPostBodyData] body_data:{}, size:{}", Redact(data),
             data.length());
    if (!parameters_.empty()) {
      ORVA_LOG(kTrace, "[OrvaHttpSession][SetPostBodyData] Failed, set parameter before");
      return kHttpSessionHasParameters;
    }
    if (request_.type != HttpClientRequest::kPost) {
      ORVA_LOG(kTrace, "[OrvaHttpSession][SetPostBodyData] Failed, Type is Get ");
      return kHttpSessionIsGet;
    }
    request_.body = std::string(data);
    return kSuccess;
  }

  OrvaResult SetRequestTimeOut(int32_t seconds) override {
    ORVA_LOG(kTrace, "[OrvaHttpSession][SetRequestTimeOut] timeout_secs:{}", seconds);
    request_.total_timeout = seconds;
    return kSuccess;
  }

  OrvaResult SetRequestHeaders(const OrvaArray<OrvaBaseString>& headers) override {
    ORVA_LOG(kTrace, "[OrvaHttpSession][SetRequestHeaders] headres size:{}", headers.count());
    if (headers.empty()) {
      return ORVA_FAIL(kFailure, "[OrvaHttpSession][SetRequestHeaders] headres size 0");
    }
    request_.headers.clear();
    for (const OrvaBaseString& line : headers) {
      ORVA_LOG(kTrace, "[OrvaHttpSession][SetRequestHeaders] headres data, index:{}data:{}",
               request_.headers.size(), Redact(line));
      request_.headers.emplace_back(line);
    }
    return kSuccess;
  }

  OrvaResult AsyncSendHttpSessionRequest(const OrvaBaseString& url,
                                         const OrvaBaseString& user_data) override {
    ORVA_LOG(kTrace, "[OrvaHttpSession][AsyncSendHttpSessionRequest] url:{},user_data:{},",
             Redact(url), user_data.text());
    if (OrvaSDKGlobal::Instance().IsPlatformOffline()) return kErrorPlatformOffline;
    return PostOperation([request = MakeRequest(std::string(url)), tag = std::string(user_data)] {
      DoSendHttpSessionRequest(request, tag);
    });
  }

 private:
  HttpClientRequest MakeRequest(std::string url) const {
    HttpClientRequest request = request_;
    request.url = std::move(url);
    request.send_once = request.type == HttpClientRequest::kPost;
    if (parameters_.empty()) return request;
    if (request.type == HttpClientRequest::kPost) {
      request.body = JoinParameters([](const std::string& text) { return text; });
    } else {
      // What follows a "#" is never sent.
      request.url.resize(std::min(request.url.find('#'), request.url.size()));
      const bool has_query = request.url.find('?') != std::string::npos;
      if (!has_query) request.url += '?';
      if (has_query && !request.url.ends_with('?')) request.url += '&';
      request.url += JoinParameters(Common::UrlEncode);
    }
    return request;
  }

  template <typename Encode>
  std::string JoinParameters(Encode encode) const {
    std::string query;
    for (const auto& [key, value] : parameters_) {
      if (!query.empty()) query += '&';
      query += encode(key) + "=" + encode(value);
    }
    return query;
  }

  HttpClientRequest request_{.type = HttpClientRequest::kGet,
                             .largest_reply = 256 << 20};  // a game fetches what it likes
  std::map<std::string, std::string> parameters_;
};

class HttpSessionHelper final : public OrvaHttpSessionHelper {
 public:
  IOrvaHttpSession* CreateHttpSession() override { return new OrvaHttpSession; }
  IOrvaHttpResponse* CreateHttpResponse(const OrvaBaseString& response) override {
    return new OrvaHttpResponse(response);
  }
};

}  // namespace

OrvaHttpSessionHelper& OrvaHttpSessionHelper::Instance() {
  static HttpSessionHelper& helper = *new HttpSessionHelper;
  return helper;
}

}  // namespace pelmo
