// One request to the object store, and what the store says to it.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pelmo {

struct NimObjRequestContext {
  std::string method;                             // of HTTP
  std::map<std::string, std::string> query = {};  // an empty value: the name alone
  std::map<std::string, std::string> headers = {};
  std::string_view body = {};
  /// The reply's body is that of an object, so the store can say nothing there.
  bool wants_content = false;
  uint64_t largest_reply = 16 << 20;
};

struct NimObjReply {
  bool HasTicketExpired() const;
  /// A header's decimal number.
  std::optional<uint64_t> NumberIn(std::string_view header) const;

  bool failed = true;
  int status = 0;  // of HTTP; 0 when no reply came
  std::string body;
  std::vector<std::string> header_lines;
  Json::Value json;
  std::string error_code;
  std::string error_message;
  /// The request went out more than once, since replies did not come. The store may have served
  /// each of them.
  bool was_repeated = false;
};

/// Tries up to four times to get a reply, the last time through the machine's proxy.
NimObjReply NimObjRequest(const std::string& url, const NimObjRequestContext& request);

}  // namespace pelmo
