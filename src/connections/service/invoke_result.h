// What became of one call to the platform's servers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace pelmo {

struct InvokeResult {
  /// A reply came and is good. Ask `error` as well: the server may report one of its own.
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
};

}  // namespace pelmo
