#include "http/http_response.h"

#include <algorithm>

#include "base/log.h"
#include "base/redact.h"
#include "codec/text_number.h"
#include "http/http_text.h"

namespace pelmo {
namespace {

constexpr std::string_view kLineEnd = "\r\n", kHeaderEnd = "\r\n\r\n";

/// The number at the beginning of the text; 0 when there is none, and the nearest number that fits
/// when it is too large.
int32_t ReadInt(std::string_view text) {
  const std::optional<LeadingNumber> number = ReadLeadingNumber(text);
  if (!number) return 0;
  const bool negative = static_cast<int64_t>(number->value) < 0 && !number->too_large;
  if (negative) return static_cast<int32_t>(std::max<int64_t>(number->value, INT32_MIN));
  return static_cast<int32_t>(std::min<uint64_t>(number->value, INT32_MAX));
}

}  // namespace

OrvaHttpResponse::OrvaHttpResponse(std::string_view response) {
  ORVA_LOG(kTrace, "[OrvaHttpResponse][ParseHttpResponseData] data:{}", Redact(response));
  size_t line_end = response.find(kLineEnd);
  if (line_end == response.npos) {
    ORVA_LOG(kError, "[OrvaHttpResponse][ParseHttpResponseCode]no cr");
    return;
  }
  ParseHttpResponseCode(response.substr(0, line_end));

  const size_t header_end = response.find(kHeaderEnd);
  if (header_end == response.npos) {
    ORVA_LOG(kError, "[OrvaHttpResponse][ParseHttpResponseHeaders]no crcr");
    ORVA_LOG(kError, "[OrvaHttpResponse][ParseHttpResponseBody]no crcr");
    return;
  }
  while (line_end < header_end) {
    const size_t begin = line_end + kLineEnd.size();
    line_end = response.find(kLineEnd, begin);
    ParseHttpResponseHeader(response.substr(begin, line_end - begin));
  }
  body_ = response.substr(header_end + kHeaderEnd.size());
}

void OrvaHttpResponse::ParseHttpResponseCode(std::string_view status_line) {
  const size_t blank = status_line.find(' ');
  if (blank == status_line.npos) {
    ORVA_LOG(kError, "[OrvaHttpResponse][ParseHttpResponseCode] fistline no space");
    return;
  }
  code_ = ReadInt(status_line.substr(blank + 1));
  ORVA_LOG(kTrace, "[OrvaHttpResponse][ParseHttpResponseCode] response_code:{}", code_);
}

void OrvaHttpResponse::ParseHttpResponseHeader(std::string_view line) {
  const size_t colon = line.find(':');
  if (colon == line.npos) return;
  const std::string name = LowerCase(line.substr(0, colon));
  const std::string_view value = platform::Trim(line.substr(colon + 1), " \t");
  ORVA_LOG(kTrace, "[OrvaHttpResponse][ParseHttpResponseHeaders]header:{},value:{}", name,
           RedactValue(name, value));
  headers_[name] = value;
}

OrvaResult OrvaHttpResponse::GetResponseHeaderKeys(OrvaArray<OrvaBaseString>* keys) {
  if (keys == nullptr) {
    return ORVA_FAIL(kFailure, "[OrvaHttpResponse][GetResponseHeaderKeys]header_keys null");
  }
  for (const auto& [name, value] : headers_) keys->PushBack(name);
  return kSuccess;
}

OrvaBaseString OrvaHttpResponse::GetResponseHeaderValue(const OrvaBaseString& key) {
  auto found = headers_.find(LowerCase(key));
  if (found == headers_.end()) {
    return ORVA_FAIL(OrvaBaseString(), "[OrvaHttpResponse][GetResponseHeaderValue]no header key:{}",
                     key.text());
  }
  ORVA_LOG(kTrace, "[OrvaHttpResponse][GetResponseHeaderValue]find header key:{}value:{}",
           found->first, RedactValue(found->first, found->second));
  return found->second;
}

int32_t OrvaHttpResponse::GetContentLength() {
  return ReadInt(GetResponseHeaderValue("Content-Length"));
}

}  // namespace pelmo
