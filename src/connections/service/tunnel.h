// Sends one request to a server of the platform. It tries the address that worked last, then the
// domain's own, then those of the service policy, with three transfers at most.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "service/invoke_result.h"

namespace pelmo {

class HttpTunnel {
 public:
  HttpTunnel();

  void SetScheme(std::string scheme) { scheme_ = std::move(scheme); }
  void SetHost(std::string host) { host_ = std::move(host); }
  void SetPort(uint16_t port) { port_ = port; }
  void SetPath(std::string path) { path_ = std::move(path); }
  void SetMethod(std::string method) { method_ = std::move(method); }  // "POST" sends a body
  void SetHeaders(std::vector<std::string> headers) { headers_ = std::move(headers); }
  void SetLargestReply(uint64_t size) { largest_reply_ = size; }  // bytes
  /// For a request that must not reach the servers twice: once it may have arrived, it is tried
  /// nowhere else.
  void SetSendOnce(bool once) { send_once_ = once; }
  bool may_have_arrived() const { return may_have_arrived_; }

  /// True when the last transfer brought a status from 200 to 399. `result` receives the outcome of
  /// the last transfer and a line for each of them; it may be null.
  bool Request(std::string_view body, std::string* response, InvokeResult* result,
               int timeout_seconds);

  /// libcurl's words for the last transfer that failed.
  const std::string& GetErrorString() const { return error_text_; }
  /// A header of the last reply, whatever the case of its name. `value` may be null.
  bool GetResponseHeader(std::string_view name, std::string* value) const;

 private:
  struct Attempt {
    std::string target;
    int curl_code = 0;
    int http_status = 0;
  };

  std::string Url(std::string_view host) const;
  bool RequestHttp(const std::string& address, std::string_view body, std::string* response,
                   int timeout_seconds, std::vector<Attempt>* attempts);

  std::string scheme_ = "http";
  std::string host_;
  uint16_t port_ = 80;
  std::string path_ = "/blank";
  std::string method_ = "GET";
  std::vector<std::string> headers_;
  uint64_t largest_reply_ = 1 << 20;
  bool send_once_ = false;
  bool may_have_arrived_ = false;
  std::vector<std::string> response_headers_;  // without their ends
  std::string error_text_;
};

}  // namespace pelmo
