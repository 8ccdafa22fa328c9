/*
 * Pins down the text handling around a sign-in: the verifier and its digest, the address that
 * brings the code, cookies and headers, and the addresses of pictures. The functions are called
 * directly with short texts, without a request to the login site.
 */
#include <gtest/gtest.h>

#include <string>

#include "account/login_challenge.h"
#include "account/login_site.h"
#include "account/signed_in.h"

namespace pelmo {
namespace {

TEST(LoginChallenge, TellsNothingButADigest) {
  // Has the shape of a real verifier, 32 + 1 + 32 characters, but fixed parts, so that the digest
  // can be compared with a known text.
  const std::string verifier = std::string(32, 'a') + "_" + std::string(32, 'b');
  EXPECT_EQ(CodeChallenge(verifier), "iZeKbBWaYkGkuWYi7YXXhs3z9RyOXKrUNmQMjx06K4g=");
  EXPECT_EQ(MakeCodeVerifier("NONE").size(), 65u);
  // The signer is the same in both calls, so the difference must come from the random part.
  EXPECT_NE(MakeCodeVerifier("NONE"), MakeCodeVerifier("NONE"));
}

TEST(LoginChallenge, ReadsWhereTheClientWasLed) {
  // The first case shows that escapes are kept. In the second an error outweighs a complete code
  // and state, and the others lack one or both.
  const std::pair<std::string, std::string> cases[] = {
      {"https://a/done?code=c%2F1&state=s", "c%2F1 s"},
      {"https://a/done?code=c&state=s&error=no", "refused"},
      {"https://a/done?code=c", "refused"},
      {"https://a/done?state=s", "refused"},
      {"", "refused"}};
  for (const auto& [url, expected] : cases) {
    QuickLoginStepData data;
    const bool read = ReadLoginLocation(url, &data);
    EXPECT_EQ(read ? data.code + " " + data.state : "refused", expected) << url;
  }
}

TEST(LoginSite, FindsItsCookiesAndHeaders) {
  // The old value shows that a failed search leaves the output alone, whereas an empty cookie
  // further down is found and does overwrite it.
  std::string usid = "old";
  EXPECT_FALSE(FindCookie("session=1; Path=/", "usid", &usid));
  EXPECT_EQ(usid, "old");
  // Only ";" ends a value, so the "=" inside "x.y=z" belongs to it.
  EXPECT_TRUE(FindCookie("a=b; usid=x.y=z; Path=/", "usid", &usid));
  EXPECT_EQ(usid, "x.y=z");
  EXPECT_TRUE(FindCookie("usid=", "usid", &usid));
  EXPECT_EQ(usid, "");

  // Two headers of one name differ in case and in the space after the colon. The later one must
  // win, without its line break.
  const std::vector<std::string> lines = {"Location: /one\r\n", "set-cookie: a=1\r\n",
                                          "location:/two\r\n", "Via: proxy\r\n"};
  EXPECT_EQ(LastHeader(lines, "Location"), "/two");
  EXPECT_EQ(LastHeader(lines, "Set-Cookie"), "a=1");
  EXPECT_EQ(LastHeader(lines, "Server"), "");
}

TEST(SignedIn, CompletesThePicturesAddress) {
  // A missing scheme is completed with "https", an existing "http" is kept, and an empty address
  // stays empty instead of becoming a bare scheme.
  const std::pair<std::string, std::string> cases[] = {{"//a/b.png", "https://a/b.png"},
                                                       {"a/b.png", "https://a/b.png"},
                                                       {"http://a/b.png", "http://a/b.png"},
                                                       {"", ""}};
  for (const auto& [url, expected] : cases) EXPECT_EQ(AbsoluteAvatarUrl(url), expected);
}

}  // namespace
}  // namespace pelmo
