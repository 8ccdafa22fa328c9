#include "base/redact.h"

#include <gtest/gtest.h>

#include <utility>

#include "base/log.h"

namespace pelmo {
namespace {

TEST(Redact, HidesSecretsWhereverTheyStandBesideTheirName) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      // addresses
      {"https://h/p?usid=abc&game=7&Sign=x%2Fy#top", "https://h/p?usid=***&game=7&Sign=***#top"},
      {"/api/login_callback?code=c1&state=s&code_verifier=v",
       "/api/login_callback?code=***&state=s&code_verifier=***"},
      {"to=https%3A%2F%2Fh%3Fticket%3Dabc%26id%3D5", "to=https%3A%2F%2Fh%3Fticket%3D***%26id%3D5"},
      {"to=https%3A%2F%2Fh%3Fcode%3Dabc%26key%3Dx%26id%3D5",
       "to=https%3A%2F%2Fh%3Fcode%3D***%26key%3D***%26id%3D5"},
      {"proxy http://me:pw@host:80/", "proxy http://***@host:80/"},
      {"http://h/a?X-Amz-Signature=12ab34 failed", "http://h/a?X-Amz-Signature=*** failed"},
      {"http://h/a?sv=2&sig=12ab34", "http://h/a?sv=2&sig=***"},
      // header lines
      {"X-Orva-Credential:QUJD\r\nHost: h\r\n", "X-Orva-Credential:***\r\nHost: h\r\n"},
      {"set-cookie: a=b; Path=/\r\nLocation: /x", "set-cookie: ***\r\nLocation: /x"},
      // JSON, also inside of a JSON text
      {R"({"code":0,"skey":"a\"b","n":{"password" : 12}})",
       R"({"code":0,"skey":"***","n":{"password" : ***}})"},
      {R"({"tickets":["a","b"],"key":"name"})", R"({"tickets":***,"key":"name"})"},
      {R"("{\"ticket\":\"abc\",\"id\":5}")", R"("{\"ticket\":\"***\",\"id\":5}")"},
      {"{\"ticket\"\n:\t\"abc\",\"token\":\r\n 5}", "{\"ticket\"\n:\t\"***\",\"token\":\r\n ***}"},
      {R"({"code":2,"data":{"session":"abc"}})", R"({"code":2,"data":{"session":"***"}})"},
      // JSON in addresses and on pages
      {"p=%7B%22ticket%22%3A%22abc%22%2C%22id%22%3A5%7D",
       "p=%7B%22ticket%22%3A%22***%22%2C%22id%22%3A5%7D"},
      {"<pre>{&quot;Cookie&quot;: &quot;a=b&quot;, &quot;id&quot;: 5}",
       "<pre>{&quot;Cookie&quot;: &quot;***&quot;, &quot;id&quot;: 5}"},
      // text form of messages
      {"ticket_info { ticket: \"\\001\\\"x\" id: 5 }", "ticket_info { ticket: \"***\" id: 5 }"},
      {"gift_info_list { gift: \"AB-12\" gift_type: 1 } url_params: \"order=7\"",
       "gift_info_list { gift: \"***\" gift_type: 1 } url_params: \"***\""},
      {"result: 0 7: \"abc\" 3 { 4: \"x\" 5: 12 }", "result: 0 7: \"***\" 3 { 4: \"***\" 5: 12 }"},
      // nothing to hide
      {"[Login]ticket is missing, game_id = [7], 50% done",
       "[Login]ticket is missing, game_id = [7], 50% done"},
      {"", ""},
      {"ticket=", "ticket="},
      {"ticket=&token=%26id=5", "ticket=&token=%26id=5"},
      {"X-Token:\r\nHost: h\r\n", "X-Token:\r\nHost: h\r\n"},
      {"token: \"cut off", "token: \"***"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Redact(text), expected);

  EXPECT_EQ(RedactValue("Set-Cookie", "a=b"), "***");
  EXPECT_EQ(RedactValue("Content-Type", "a/b"), "a/b");
  EXPECT_EQ(RedactValue("Location", "https://a/b?code=1&id=2"), "https://a/b?code=***&id=2");
}

TEST(Redact, ReadsNoMoreThanTheLogKeeps) {
  const std::string filler(kMaxLogMessage - 10, '.');
  EXPECT_EQ(Redact(filler + "ticket=abcdefgh"), filler + "ticket=***");
  EXPECT_EQ(Redact(filler + "123456789\u00FC"), filler + "123456789");
}

}  // namespace
}  // namespace pelmo
