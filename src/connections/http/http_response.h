// A web server's reply in the form in which a game reads it: status, headers and body.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "orva/http_session.h"

namespace pelmo {

class OrvaHttpResponse final : public IOrvaHttpResponse {
 public:
  explicit OrvaHttpResponse(std::string_view response);

  int32_t GetResponseCode() override { return code_; }
  OrvaResult GetResponseHeaderKeys(OrvaArray<OrvaBaseString>* keys) override;
  OrvaBaseString GetResponseHeaderValue(const OrvaBaseString& key) override;
  const OrvaBaseString& GetResponseBody() override { return body_; }
  int32_t GetContentLength() override;
  OrvaBaseString GetContentType() override { return GetResponseHeaderValue("Content-Type"); }
  OrvaBaseString GetContentRange() override { return GetResponseHeaderValue("Content-Range"); }
  OrvaBaseString GetContentLanguage() override {
    return GetResponseHeaderValue("Content-Language");
  }
  OrvaBaseString GetContentEncoding() override {
    return GetResponseHeaderValue("Content-Encoding");
  }
  OrvaBaseString GetLastModified() override { return GetResponseHeaderValue("Last-Modified"); }

 private:
  void ParseHttpResponseCode(std::string_view status_line);
  void ParseHttpResponseHeader(std::string_view line);

  int32_t code_ = 0;
  std::map<std::string, std::string> headers_;  // by names in small letters
  OrvaBaseString body_;
};

}  // namespace pelmo
