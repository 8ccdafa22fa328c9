#include "http/http_client.h"

#include <utility>

#include "base/log.h"
#include "base/redact.h"
#include "http/transfer.h"

namespace pelmo {
namespace {

bool IsHttpRequestValid(const HttpClientRequest& request) {
  if (request.type != HttpClientRequest::kGet && request.type != HttpClientRequest::kPost) {
    return ORVA_FAIL(false, "[OrvaHttpClient]IsHttpRequestValid, request type is invalid");
  }
  if (request.url.empty()) {
    return ORVA_FAIL(false, "[OrvaHttpClient]IsHttpRequestValid, url is invalid");
  }
  return true;
}

}  // namespace

OrvaHttpClient& OrvaHttpClient::Instance() {
  static OrvaHttpClient client;
  return client;
}

bool OrvaHttpClient::PerformHttpRequest(const HttpClientRequest& request,
                                        HttpClientResponse* response) {
  if (!IsHttpRequestValid(request)) {
    return ORVA_FAIL(false, "[OrvaHttpClient]PerformHttpRequest, request is invalid");
  }
  ORVA_LOG(kTrace, "[OrvaHttpClient]PerformHttpRequest, type = [{}], url = [{}]",
           static_cast<int>(request.type), Redact(request.url));

  bool post = request.type == HttpClientRequest::kPost;
  const char* operation = post ? "PerformPostRequest" : "PerformGetRequest";
  TransferRequest transfer{
      .url = request.url,
      .post = post,
      .body = request.body,
      .headers = request.headers,
      .cookie = request.cookie,
      .follow_redirects = request.follow_redirects,
      .send_once = request.send_once,
      .client_certificate = request.client_certificate,
      .connect_limit = std::chrono::seconds(request.connect_timeout),
      .total_limit = std::chrono::seconds(request.total_timeout),
      .largest_reply = request.largest_reply,
  };
  if (post) transfer.headers.insert(transfer.headers.begin(), "Expect:");

  TransferResult result = Transfer(transfer);
  if (result.proxy_failed) ORVA_LOG(kError, "[OrvaHttpClient]{} Set curl proxy failed", operation);
  ORVA_LOG(kTrace, "[OrvaHttpClient]{}, rsp_code = [{}]", operation, result.status);
  response->code = 1'000'000 + result.status;
  response->curl_code = result.code;
  response->body = std::move(result.body);
  response->headers = std::move(result.header_lines);
  if (result.code != 0) {
    ORVA_LOG(kError,
             "[OrvaHttpClient]{}, curl perform failed, {}error_code = [{}], error_string = [{}], "
             "error_buf = [{}]",
             operation, post ? fmt::format("res= {}, ", result.code) : "", result.status,
             TransferErrorText(result.code), Redact(result.error));
    return false;
  }
  bool found = result.status == 302 && !request.follow_redirects;
  if (result.status == 200 || found) response->code = 0;
  return true;
}

}  // namespace pelmo
