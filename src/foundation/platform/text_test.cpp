/*
 * Checks the conversions against byte sequences written out by hand, among them malformed and cut
 * ones, and then that debug output gathers in a file. The system's code page is a setting of the
 * whole process, so the test that changes it sets UTF-8 again for those that follow.
 */
#include "platform/text.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/file.h"
#include "platform/process_testing.h"

namespace pelmo::platform {
namespace {

TEST(Text, ReplacesWhatIsMalformed) {
  const std::pair<std::string_view, std::u16string_view> cases[] = {
      {"a\xC3\xA9\xE4\xB8\xAD\xF0\x9F\x98\x80", u"a\u00E9\u4E2D\U0001F600"},
      {"\x80x", u"\uFFFDx"},
      {"\xE4\xB8", u"\uFFFD"},                  // cut
      {"\xE4\xB8x", u"\uFFFDx"},                // what follows is kept
      {"\xC0\xAF", u"\uFFFD\uFFFD"},            // "/" spelt too long
      {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},  // half a character
      {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"},
      {"\xF4\x8F\xBF\xBF", u"\U0010FFFF"},
  };
  for (const auto& [narrow, wide] : cases) EXPECT_EQ(Utf8ToWide(narrow), wide);

  // A lower half without an upper one, and an upper half at the very end, where no next unit may
  // be read.
  const char16_t halves[] = {0xDC00, 'x', 0xD83D};
  EXPECT_EQ(WideToUtf8({halves, 3}), "\xEF\xBF\xBDx\xEF\xBF\xBD");
  EXPECT_EQ(WideToUtf8(u"a\u00E9\u4E2D\U0001F600"), cases[0].first);
}

TEST(Text, KnowsOtherCodePages) {
  // Decoded, this is 6000 bytes, so the converter's buffer of 1024 has to be emptied several
  // times.
  const std::string long_text(3000, 'x');  // more than one piece of work
  EXPECT_EQ(DecodeCodePage("\xD6\xD0\xCE\xC4", 936), u"\u4E2D\u6587");
  EXPECT_EQ(EncodeCodePage(u"\u4E2D\u6587", 936), "\xD6\xD0\xCE\xC4");
  // The surrogate pair gives one '?' and not two.
  EXPECT_EQ(EncodeCodePage(u"a\u4E2D\U0001F600\u20AC", 1252), "a??\x80");
  EXPECT_EQ(EncodeCodePage(u"\U0001F600", 1252), "?");
  EXPECT_EQ(EncodeCodePage(u"\u20AC", 28605), "\xA4");
  EXPECT_EQ(EncodeCodePage(u"\U0001F600", 54936), "\x94\x39\xFC\x36");
  // D6 begins a character of two bytes whose second is missing.
  EXPECT_EQ(DecodeCodePage("x\xD6", 936), u"x\uFFFD");
  EXPECT_EQ(EncodeCodePage(*DecodeCodePage(long_text, 936), 936), long_text);
  EXPECT_EQ(DecodeCodePage("x", 4711), std::nullopt);

  EXPECT_EQ(DecodeCodePage("\xC3\xA9", kSystemCodePage), u"\u00E9");
  SetSystemCodePage(1252);
  EXPECT_EQ(DecodeCodePage("\xC3\xA9", kSystemCodePage), u"\u00C3\u00A9");
  SetSystemCodePage(kUtf8CodePage);
}

using DebugOutputTest = FolderTest;

TEST_F(DebugOutputTest, CanBeReadAlong) {
  const std::string path = Path("debug_output");
  setenv("ORVA_DEBUG_OUTPUT", path.c_str(), 1);
  DebugOutput("first");
  DebugOutput("second");
  EXPECT_EQ(ReadWholeFile(path), "first\nsecond\n");
}

}  // namespace
}  // namespace pelmo::platform
