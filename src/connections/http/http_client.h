// Plain HTTP: one GET or POST for each call, which blocks until it is done.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace pelmo {

struct HttpClientRequest {
  enum Type { kNone = 0, kGet = 1, kPost = 2 };

  Type type = kNone;
  std::string url;
  std::string body;
  std::vector<std::string> headers;  // whole lines without their ends
  int connect_timeout = 15;          // seconds
  int total_timeout = 30;
  std::string cookie;
  bool client_certificate = false;
  bool follow_redirects = true;
  bool send_once = false;             // as in `TransferRequest`
  uint64_t largest_reply = 64 << 20;  // of its body
};

struct HttpClientResponse {
  /// 0 for status 200, and for 302 when redirects are not followed; else 1,000,000 plus the status.
  int code = -1;
  int curl_code = 0;
  std::string body;
  std::vector<std::string> headers;  // as received, with their ends, of all responses of a chain

  bool IsSuccess() const { return code == 0; }
};

class OrvaHttpClient {
 public:
  static OrvaHttpClient& Instance();

  /// True when a reply came, whatever its status, which stands in `response->code`. When the
  /// request itself is invalid, `response` stays as it was.
  bool PerformHttpRequest(const HttpClientRequest& request, HttpClientResponse* response);
};

}  // namespace pelmo
