/*
 * Checks parsing and writing of JSON, and the functions that read members by type. Broken and very
 * deep texts must be refused without an exception and without touching the output. One test parses
 * under a global locale with a decimal comma, which is where the rewriting of numbers has to prove
 * itself. The member readers are run over one table of values, so that each row shows which of
 * them accept it and with what result.
 */
#include "codec/json.h"

#include <gtest/gtest.h>

#include <locale>

namespace pelmo {
namespace {

// Goes on after a failure with a null value, and the message then shows the text and the reader's
// error.
Json::Value Parse(std::string_view text) {
  Json::Value value;
  std::string error;
  EXPECT_TRUE(ParseJsonString(text, &value, &error)) << text << ": " << error;
  return value;
}

TEST(Json, WritesCompactTextWithRawUtf8) {
  // Members come out sorted by name, whatever their order in the text. The escaped character
  // becomes raw UTF-8, but the line break has to stay escaped.
  EXPECT_EQ(JsonValueToString(Parse(" { \"b\" : [ 1, 2.5, null ],\n \"a\" : \"\\u4e2d\\n\" } ")),
            "{\"a\":\"\xE4\xB8\xAD\\n\",\"b\":[1,2.5,null]}");
}

TEST(Json, RefusesBrokenTextsWithoutThrowing) {
  // Arrays and objects are both nested far beyond the limit, which must stop the parser before its
  // recursion uses up the stack.
  const std::string deep(100'000, '['), deep_objects = [] {
    std::string text;
    for (int i = 0; i < 5'000; ++i) text += "{\"a\":";
    return text;
  }();
  const std::string_view cases[] = {"",    "{",         "{\"a\":}", "[1,",          "\"open",
                                    "nul", "{\"a\" 1}", "\\",       "\"\\uD800x\"", "1e99999",
                                    deep,  deep_objects};
  for (std::string_view text : cases) {
    Json::Value value = "old";
    std::string error;
    EXPECT_FALSE(ParseJsonString(text, &value, &error)) << text.substr(0, 20);
    EXPECT_FALSE(error.empty());
    EXPECT_EQ(value, "old");
    // The error text is optional, so a refusal must also work without it.
    EXPECT_FALSE(ParseJsonString(text, &value));
  }
}

TEST(Json, IsTheSameInGamesThatUseTheirPlayersLocale) {
  // Point and comma have changed roles here, so a reader that follows the locale could stop at the
  // point of "9.99" or take "1.234" for 1234.
  struct German : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    std::string do_grouping() const override { return "\3"; }
  };
  // The locale owns the new facet and deletes it. The call returns the previous global locale,
  // which is put back at the end so that later tests don't run under this one.
  const std::locale old = std::locale::global(std::locale(std::locale(), new German));
  const std::pair<std::string_view, double> numbers[] = {
      {"9.99", 9.99},
      {"-0.25", -0.25},
      {"1.234", 1.234},
      {"1234567.5", 1234567.5},
      {"1.5E+3", 1500},
      {"1.5e-7", 1.5e-7},
      {"0.000000000000000000000000000012345678901234567890", 1.2345678901234567890e-29}};
  for (const auto& [text, number] : numbers) EXPECT_EQ(Parse(text).asDouble(), number) << text;

  // Escaped quotes and backslashes must not mislead the search for a string's end; otherwise a
  // "1.5" inside a string would be rewritten, or a number behind it missed.
  const std::string_view texts = R"(["1.5","\\","\"1.5",1.5,"\\\"",2.5])";
  EXPECT_EQ(JsonValueToString(Parse(texts)), texts);
  // The quotes in the comments must not open a string.
  EXPECT_EQ(JsonValueToString(Parse("/* \" *//* 1.5 */ [1.5, // \"\n 2.5]")), "[1.5,2.5]");
  // Rewriting must not turn a broken number into a good one. The last is well formed, but too
  // large for a double.
  for (const char* broken : {"[1.2.3]", "[1.5e]", "[.5]", "[1.5 .5]", "[1.5e5-3]", "1.5e999"}) {
    Json::Value value;
    EXPECT_FALSE(ParseJsonString(broken, &value)) << broken;
  }
  std::locale::global(old);
}

// The number that `reader` finds in a member, as text; "-" when the reader refuses the member.
template <typename T, typename Reader>
std::string Outcome(Reader reader, const Json::Value& object) {
  T out{};
  if (!reader(object, "x", &out)) return "-";
  if constexpr (std::is_same_v<T, std::string>) {
    return out;
  } else {
    return std::to_string(out);
  }
}

TEST(JsonMembers, AreReadByTheirType) {
  // These wrappers fix `if_missing` to false, which gives the Get functions the same three
  // parameters as the Read functions.
  const auto get_uint64 = [](const auto& o, auto n, auto* out) {
    return GetJsonUInt64(o, n, false, out);
  };
  const auto get_uint = [](const auto& o, auto n, auto* out) {
    return GetJsonUInt(o, n, false, out);
  };
  const auto get_bool = [](const auto& o, auto n, auto* out) {
    return GetJsonBool(o, n, false, out);
  };
  const auto get_string = [](const auto& o, auto n, auto* out) {
    return GetJsonString(o, n, false, out);
  };
  struct {
    // `value` is JSON text, the others are the expected outcomes. Of the quoted numbers, "-1"
    // wraps around and the one with twenty digits is cut to the limit, so both end at
    // 18446744073709551615.
    const char *value, *uint64, *uint64_text, *uint, *boolean, *text;
  } cases[] = {
      {"7", "7", "-", "7", "-", "-"},
      {"7.0", "7", "-", "7", "-", "-"},
      {"7.5", "-", "-", "-", "-", "-"},
      {"-1", "-", "-", "-", "-", "-"},
      {"4294967296", "4294967296", "-", "-", "-", "-"},
      {"18446744073709551616", "-", "-", "-", "-", "-"},
      {"true", "-", "-", "-", "1", "-"},
      {"null", "-", "-", "-", "-", "-"},
      {"[7]", "-", "-", "-", "-", "-"},
      {"{\"x\":7}", "-", "-", "-", "-", "-"},
      {"\"7\"", "7", "7", "-", "-", "7"},
      {"\" +7up\"", "7", "7", "-", "-", " +7up"},
      {"\"-1\"", "18446744073709551615", "18446744073709551615", "-", "-", "-1"},
      {"\"99999999999999999999\"", "18446744073709551615", "18446744073709551615", "-", "-",
       "99999999999999999999"},
      {"\"0\"", "0", "0", "-", "-", "0"},
      {"\"00\"", "-", "-", "-", "-", "00"},
      {"\"up\"", "-", "-", "-", "-", "up"},
      {"\"\"", "-", "-", "-", "-", ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value);
    // The value becomes member "x". In the row where it is itself an object with an "x", the inner
    // 7 must not be found.
    const Json::Value object = Parse("{\"x\":" + std::string(c.value) + "}");
    EXPECT_EQ(Outcome<uint64_t>(get_uint64, object), c.uint64);
    EXPECT_EQ(Outcome<uint64_t>(ReadJsonUInt64Text, object), c.uint64_text);
    EXPECT_EQ(Outcome<uint32_t>(get_uint, object), c.uint);
    EXPECT_EQ(Outcome<uint32_t>(ReadJsonUInt, object), c.uint);
    EXPECT_EQ(Outcome<bool>(get_bool, object), c.boolean);
    EXPECT_EQ(Outcome<std::string>(get_string, object), c.text);
    EXPECT_EQ(Outcome<std::string>(ReadJsonString, object), c.text);
  }
}

TEST(JsonMembers, MayBeMissing) {
  // One object without the member, then four values that are no objects; all of them count as
  // missing.
  for (const char* text : {"{\"y\":1}", "[1]", "\"x\"", "null", "3"}) {
    const Json::Value value = Parse(text);
    uint32_t number = 5;
    EXPECT_TRUE(GetJsonUInt(value, "x", true, &number)) << text;
    EXPECT_FALSE(GetJsonUInt(value, "x", false, &number)) << text;
    EXPECT_FALSE(ReadJsonUInt(value, "x", &number)) << text;
    // None of the three calls may have written to the output.
    EXPECT_EQ(number, 5u);
  }
}

TEST(JsonMembers, WithoutANameAreTheValueItself) {
  uint32_t number = 0;
  EXPECT_TRUE(ReadJsonUInt(Parse("3"), "", &number));
  EXPECT_EQ(number, 3u);
  // Without an output the call only checks the type.
  EXPECT_TRUE(ReadJsonUInt64Text(Parse("\"3\""), "", nullptr));
  // The empty name stands for the whole object, which is no string; its member named "" is not
  // looked up.
  EXPECT_FALSE(ReadJsonString(Parse("{\"\":\"a\"}"), "", nullptr));
}

}  // namespace
}  // namespace pelmo
