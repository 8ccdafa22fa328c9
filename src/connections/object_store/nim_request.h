// One request to the object store, and the store's reply.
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
  /// The reply's body is the content of an object, and so isn't searched for an error of the store.
  bool wants_content = false;
  uint64_t largest_reply = 16 << 20;
};

struct NimObjReply {
  bool HasTicketExpired() const;
  /// The decimal number in a header of the reply.
  std::optional<uint64_t> NumberIn(std::string_view header) const;

  bool failed = true;
  int status = 0;  // of HTTP; 0 when no reply came
  std::string body;
  std::vector<std::string> header_lines;
  Json::Value json;
  std::string error_code;
  std::string error_message;
  /// True when the request was sent again because no reply came. The store may have carried it out
  /// each time.
  bool was_repeated = false;
};

/// Tries up to four times to get a reply, the last time through the machine's proxy.
NimObjReply NimObjRequest(const std::string& url, const NimObjRequestContext& request);

}  // namespace pelmo
