#include "codec/url.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

using Query = std::map<std::string, std::string>;

TEST(Url, IsEncoded) {
  EXPECT_EQ(Common::UrlEncode("a b/c"), "a%20b/c");
  EXPECT_EQ(Common::UrlEncode("AZaz09-_.~+&=%\xE4\n"), "AZaz09-_.~%2B%26%3D%25%E4%0A");
}

TEST(Url, IsCompleted) {
  EXPECT_EQ(Common::CompleteUrl("http://[::1]/a b%20c/\xC3\xA4\r\n?d=\"e\"&f=%#g"),
            "http://[::1]/a%20b%20c/%C3%A4%0D%0A?d=%22e%22&f=%%23g");
}

TEST(Url, QueryIsParsed) {
  const std::pair<std::string_view, Query> cases[] = {
      {"x?a=1&b=2&a=3", {{"a", "1"}, {"b", "2"}}},
      {"x?k", {{"k", ""}}},
      {"x?a&b=c=d?e%20", {{"a&b", "c=d?e%20"}}},
      {"x?a=", {{"a", ""}}},
      {"a=1&b=2", {}},
      {"", {}},
  };
  for (const auto& [url, expected] : cases) {
    Query query;
    Common::ParseUrlQuery(url, &query);
    EXPECT_EQ(query, expected) << url;
  }
  Common::ParseUrlQuery("x?a=1", nullptr);
}

TEST(Url, PercentSignsAreDecoded) {
  const std::pair<std::string, std::string> good[] = {{"a%2Bb+c", "a+b c"},
                                                      {"%09%aF%Fa", "\x09\xAF\xFA"},
                                                      {"%e4%B8%ad", "\xE4\xB8\xAD"},
                                                      {"", ""},
                                                      {"%00", std::string(1, '\0')}};
  for (auto [text, decoded] : good) {
    EXPECT_TRUE(PercentDecode(&text));
    EXPECT_EQ(text, decoded);
  }
  for (std::string text : {"%", "a%2", "%G1", "%1G", "%%41"}) {
    EXPECT_FALSE(PercentDecode(&text)) << text;
  }
}

}  // namespace
}  // namespace pelmo
