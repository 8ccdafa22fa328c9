#include "utils/site_query.h"

#include "account/login_site.h"
#include "base/log.h"
#include "codec/json.h"

namespace pelmo {

bool AskLoginSite(std::string_view name, std::string_view path, const std::string& usid,
                  Json::Value* answer) {
  HttpClientResponse response;
  if (!OrvaHttpClient::Instance().PerformHttpRequest(
          {.type = HttpClientRequest::kGet, .url = LoginSiteUrl(path), .cookie = UsidCookie(usid)},
          &response)) {
    return ORVA_FAIL(false, "{}, request failed {}, {}", name, response.code, response.curl_code);
  }
  std::string error;
  if (!ParseJsonString(response.body, answer, &error)) {
    return ORVA_FAIL(false, "{}, parse failed {}", name, error);
  }
  const Json::Value* const result = FindJsonMember(*answer, "result");
  if (result == nullptr || !result->isInt()) {
    return ORVA_FAIL(false, "{}, result returned not int", name);
  }
  if (result->asInt() != 0) {
    return ORVA_FAIL(false, "{}, result not 0, {}", name, result->asInt());
  }
  return true;
}

}  // namespace pelmo
