/*
 * Proves to the login site that the process which asked for a sign-in is the one that completes
 * it. A fresh verifier stays here while its digest goes to the site, which answers with a cookie
 * and an address for the client. The address that the client ends up at yields a code and a state,
 * and these go back with the verifier and the cookie. The steps share one QuickLoginStepData and
 * must run in this order, because the last one sends what the first two have stored.
 */
#include "account/login_challenge.h"

#include <map>

#include "account/login_site.h"
#include "base/common.h"
#include "base/log.h"
#include "base/redact.h"
#include "codec/digest.h"
#include "core/program_signer.h"
#include "core/sdk_global.h"
#include "platform/random.h"

namespace pelmo {
namespace {

// "NONE" takes the place of an empty signer in developer mode alone. In other modes an empty
// signer goes into the verifier as it is.
std::string Signer() {
  const std::string& signer = ProgramSigner();
  return signer.empty() && OrvaSDKGlobal::Instance().IsDevMode() ? "NONE" : signer;
}

/// Sends a request to the login site. A redirect is not followed, since its address is the answer.
bool Ask(const std::string& path, const std::string& cookie, HttpClientResponse* response) {
  const HttpClientRequest request{.type = HttpClientRequest::kGet,
                                  .url = LoginSiteUrl(path),
                                  .cookie = cookie,
                                  .follow_redirects = false};
  return OrvaHttpClient::Instance().PerformHttpRequest(request, response) && response->IsSuccess();
}

// When the site sets several cookies, the last header counts. Its text is kept whole, with
// attributes such as "Path".
std::string CookieOf(const HttpClientResponse& response) {
  return LastHeader(response.headers, "Set-Cookie");
}
std::string LocationOf(const HttpClientResponse& response) {
  return LastHeader(response.headers, "Location");
}

std::map<std::string, std::string> QueryOf(const std::string& url) {
  std::map<std::string, std::string> query;
  Common::ParseUrlQuery(url, &query);
  return query;
}

}  // namespace

// The random number is hashed to 32 hex digits, then the signer is hashed together with them to 32
// more, which with the "_" makes 65 characters. The random half stands in the result in the open,
// so whoever knows the signer can compute the first half again and compare.
std::string MakeCodeVerifier(const std::string& signer) {
  uint64_t number = 0;
  platform::SecureRandom(std::as_writable_bytes(std::span(&number, 1)));
  const std::string random = Md5HexOfString(std::to_string(number));
  return Md5HexOfString(signer + "_" + random) + "_" + random;
}

// The 32 bytes of the digest become 44 Base64 characters. "+" and "/" would have another meaning
// in a query, so they are exchanged; the "=" at the end stays.
std::string CodeChallenge(const std::string& verifier) {
  std::string challenge = Common::Base64Encode(Sha256OfString(verifier));
  Common::ReplaceAll(&challenge, "+", "-");
  Common::ReplaceAll(&challenge, "/", "_");
  return challenge;
}

bool SyncRequestChallenge(QuickLoginStepData* data) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]SyncRequestChallenge");
  // Each attempt draws a new verifier, and it is stored before the request: the last step has to
  // present exactly the one whose digest was sent here.
  data->code_verifier = MakeCodeVerifier(Signer());
  HttpClientResponse response;
  if (!Ask("/api/login?code_challenge=" + CodeChallenge(data->code_verifier), "", &response)) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]SyncRequestChallenge failed, {} {}",
                     response.code, response.curl_code);
  }
  // Neither header can be missed: the address is what the client opens, and the cookie has to
  // accompany the code when it is redeemed.
  data->cookie = CookieOf(response);
  data->login_location = LocationOf(response);
  if (data->cookie.empty() || data->login_location.empty()) {
    return ORVA_FAIL(false,
                     "[OrvaLoginHelperImpl]SyncRequestChallenge can found all headers needed");
  }
  Common::ReplaceAll(&data->login_location, "login/authorize", "authorize");
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]SyncRequestChallenge success, {}",
           Redact(data->login_location));
  return true;
}

bool ReadLoginLocation(const std::string& url, QuickLoginStepData* data) {
  const auto query = QueryOf(url);
  // An error outweighs a code and a state in the same address. Nothing is written to `data` until
  // both values are found, so a refused address leaves it as it was.
  if (query.contains("error")) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]login_location_url with error, {}", Redact(url));
  }
  const auto code = query.find("code"), state = query.find("state");
  if (code == query.end()) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]login_location_url no code");
  }
  if (state == query.end()) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]login_location_url no state");
  }
  data->code = code->second;
  data->state = state->second;
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncSendLoginLocationUrlToPelmo success");
  return true;
}

bool SyncCallLoginCallbackAPI(QuickLoginStepData* data) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]SyncCallLoginCallbackAPI");
  HttpClientResponse response;
  // The code and the state are inserted without escaping, because they were taken from an address
  // and still have their escapes: "c%2F1" goes out as "c%2F1".
  if (!Ask("/api/login_callback?code=" + data->code + "&state=" + data->state +
               "&code_verifier=" + data->code_verifier,
           data->cookie, &response)) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]login_callback failed {} {}", response.code,
                     response.curl_code);
  }
  const std::string location = LocationOf(response);
  if (location.empty()) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]login_callback no location");
  }
  const auto query = QueryOf(location);
  const auto result = query.find("result");
  if (result == query.end()) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]login_callback {} no result", Redact(location));
  }
  // An HTTP success isn't enough. The site reports the outcome in the query of the redirect, where
  // only the text "0" means that the code was accepted.
  if (result->second != "0") {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]login_callback return result {}", result->second);
  }
  // A cookie is taken over only from an accepted login. When the answer sets none, the one from
  // the first step stays in use.
  if (const std::string cookie = CookieOf(response); !cookie.empty()) data->cookie = cookie;
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]SyncCallLoginCallbackAPI success");
  return true;
}

}  // namespace pelmo
