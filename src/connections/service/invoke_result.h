// The outcome of one call to the platform's servers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "orva/result.h"

namespace pelmo {

struct InvokeResult {
  /// True when a valid reply came. The server may still have reported an error: see `error`.
  bool ok = false;
  /// 0 success; 1 to 99 libcurl's result; below 1,000,000 the HTTP status; 1030001 to 1030023 a
  /// failure on this side; from 2,000,000 the server's own error.
  uint32_t error = 0;

  int curl_code = 0;    // of the last transfer
  int http_status = 0;  // of the last transfer
  uint32_t server_code = 0;
  uint32_t attempt_count = 0;  // transfers made
  uint32_t elapsed = 0;        // milliseconds
  bool https = false;          // the last attempt went over https
  std::string method;
  std::vector<std::string> attempts;  // "target*curl code*status", one for each transfer
  std::string client_location;
  std::string credential;  // of the call; `RedactReply` hides it in the log

  /// `error` as games and logs know it: the numbers of libcurl and HTTP begin at 1,000,000.
  int32_t ResultCode() const {
    constexpr uint32_t kFirstOwnNumber = 1'000'000;
    const bool is_foreign = error != 0 && error < kFirstOwnNumber;
    return static_cast<int32_t>(is_foreign ? error + kFirstOwnNumber : error);
  }
  /// The result that the caller of an operation gets.
  OrvaResult Result() const {
    if (ok) return kSuccess;
    return error != 0 ? static_cast<OrvaResult>(ResultCode()) : kFailure;
  }
};

}  // namespace pelmo
