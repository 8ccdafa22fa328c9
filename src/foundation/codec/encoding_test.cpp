/*
 * Checks the text conversions in both directions, with the edges of each UTF-8 length, malformed
 * input and the system's code page, and then hex and base64. Most outputs start with some old
 * content, which shows whether a call replaces it on success and keeps it on failure. The base64
 * cases run through the strict and the loose decoder side by side, so that their difference is
 * visible in one table.
 */
#include "codec/encoding.h"

#include <gtest/gtest.h>

#include "platform/text.h"

namespace pelmo {
namespace {

TEST(Encoding, ConvertsBetweenUtf8AndUtf16) {
  const std::pair<std::string_view, std::u16string_view> cases[] = {
      {"", u""},
      {"\xE2\x82\xAC", u"\u20AC"},
      {"a\xC3\xA9\xE4\xB8\xAD", u"a\u00E9\u4E2D"},
      {"\xF0\x9F\x98\x80!", u"\U0001F600!"},
      {"\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF\xF0\x90\x80\x80\xF4\x8F\xBF\xBF",
       u"\x7F\x80\u07FF\u0800\uFFFF\U00010000\U0010FFFF"},
      {std::string_view("a\0b", 3), std::u16string_view(u"a\0b", 3)},
  };
  for (const auto& [narrow, wide] : cases) {
    std::u16string to_wide = u"old";
    std::string to_utf8 = "old";
    EXPECT_TRUE(TryUtf8ToWide(narrow, &to_wide));
    EXPECT_TRUE(TryWideToUtf8(wide, &to_utf8));
    EXPECT_EQ(to_wide, wide);
    EXPECT_EQ(to_utf8, narrow);
    EXPECT_EQ(Utf8ToWide(narrow), wide);
    EXPECT_EQ(WideToUtf8(wide), narrow);
  }
}

// ED A0 BD is 0xD83D and ED B8 80 is 0xDE00, the two halves of U+1F600.
TEST(Encoding, ReadsTheOldSpellingOfCharactersAbove16Bits) {
  std::u16string wide;
  EXPECT_TRUE(TryUtf8ToWide("\xED\xA0\xBD\xED\xB8\x80", &wide));
  EXPECT_EQ(wide, u"\U0001F600");
}

TEST(Encoding, RefusesMalformedUtf8) {
  // In order: a stray continuation byte, a sequence cut short, a wrong second byte, two overlong
  // forms of "/", a value of 0x110000, and two leads that UTF-8 does not have.
  for (std::string_view text : {"\x80", "a\xE2\x82", "\xC3(", "\xC0\xAF", "\xE0\x80\xAF",
                                "\xF4\x90\x80\x80", "\xF8\x88\x80\x80\x80", "\xFF"}) {
    std::u16string wide = u"old";
    EXPECT_FALSE(TryUtf8ToWide(text, &wide)) << BytesToHexString(text);
    EXPECT_EQ(wide, u"old");
  }
}

TEST(Encoding, UsesTheSystemCodePage) {
  // Fixed here so that the expected bytes do not depend on the machine.
  platform::SetSystemCodePage(1252);
  std::string ansi, utf8;
  EXPECT_TRUE(TryUtf8ToAnsi("caf\xC3\xA9", &ansi));
  EXPECT_EQ(ansi, "caf\xE9");
  EXPECT_TRUE(TryAnsiToUtf8(ansi, &utf8));
  EXPECT_EQ(utf8, "caf\xC3\xA9");
  // E9 announces three bytes but stands alone, so `ansi` must keep the result from above.
  EXPECT_FALSE(TryUtf8ToAnsi("\xE9", &ansi));
  EXPECT_EQ(ansi, "caf\xE9");
}

TEST(Encoding, WritesHexInBothCases) {
  EXPECT_EQ(BytesToHexString("\x01\xAF"), "01AF");
  EXPECT_EQ(BytesToLowerHexString("\x01\xAF"), "01af");
}

TEST(Base64, EncodesAndDecodes) {
  // Covers each amount of padding, and with FB FF FE the digits for 62 and 63.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""}, {"a", "YQ=="}, {"ab", "YWI="}, {"abc", "YWJj"}, {"\xFB\xFF\xFE\x80", "+//+gA=="}};
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(Common::Base64Encode(bytes), text);
    EXPECT_EQ(Common::Base64Decode(text), bytes);
    EXPECT_EQ(Common::Base64DecodeLoose(text), bytes);
  }
}

TEST(Base64, StopsAtForeignCharactersOrPassesOverThem) {
  struct {
    // `stopped` is what Base64Decode gives, `passed` what Base64DecodeLoose gives. In "YWJj=ZZZ"
    // the loose form goes on behind "=": the three Z are 18 bits, of which 16 become "e" and 0x96,
    // and two are dropped.
    std::string_view text, stopped, passed;
  } cases[] = {{"YWJj=ZZZ", "abc", "abce\x96"},
               {"YW Jj", "a", "abc"},
               {"YWJj\r\nYWJj", "abc", "abcabc"},
               {"YWJjY", "abc", "abc"},
               {"\xFF", "", ""}};
  for (const auto& c : cases) {
    EXPECT_EQ(Common::Base64Decode(c.text), c.stopped) << c.text;
    EXPECT_EQ(Common::Base64DecodeLoose(c.text), c.passed) << c.text;
  }
}

}  // namespace
}  // namespace pelmo
