/*
 * Tests the checker together with `MakeWordDatabase`, the index and the scrambler: databases are
 * made in memory, loaded, and searched with the same key. `Masked` turns a check into one text, so
 * that a case can be written as a pair of input and outcome.
 */
#include "words/uic_checker.h"

#include <gtest/gtest.h>

#include <string>

namespace pelmo {
namespace {

std::string Masked(const UicChecker& checker, std::string text) {
  uint32_t type = 9;
  if (checker.uic_check(&text, &type, true) != 0) return "failed";
  return text + (type == UicChecker::kDirty ? " dirty" : "");
}

TEST(UicChecker, FindsWordsInAllTheirForms) {
  UicChecker checker;
  // "Mist" and "MIST" become the same record, which must do no harm.
  const std::string database =
      MakeWordDatabase({"badword", "龙虾", "乘马", "x1", "Mist", "MIST", "ÉCLAT"});
  ASSERT_EQ(checker.LoadDatabase(UicChecker::kUtf8, database), 0);
  // Signs between the characters of a word are masked with it: "b-a d.w_o r d" has 7 letters and 6
  // signs, hence 13 asterisks, while the "!" after it stays. The last two cases stand on both
  // sides of the limit of 4096 characters.
  const std::pair<std::string, std::string> cases[] = {
      {"a BadWord here", "a ******* here dirty"},
      {"b-a d.w_o r d!", "*************! dirty"},
      {"ｂａｄＷＯＲＤ", "******* dirty"},
      {"b1a2d3w4o5r6d", "************* dirty"},
      {"龍虾 and 龍 蝦", "** and *** dirty"},
      {"乗馬", "** dirty"},
      {"x 1 is x1", "*** is ** dirty"},
      {"mist, Mist", "****, **** dirty"},
      {"Éclat", "***** dirty"},
      {"badwor d😀", "********😀 dirty"},
      {"nothing 😀 \xFF of that kind 你好", "nothing 😀 \xFF of that kind 你好"},
      {"", "failed"},
      {"cut off: \xE4\xBD", "failed"},
      {std::string(4096, 'a'), std::string(4096, 'a')},
      {std::string(4097, 'a'), "failed"}};
  for (const auto& [text, masked] : cases) EXPECT_EQ(Masked(checker, text), masked) << text;
}

TEST(UicChecker, LeavesTheTextWhenNothingIsToBeMasked) {
  UicChecker checker;
  checker.LoadDatabase(UicChecker::kUtf8, MakeWordDatabase({"bad"}));
  std::string text = "BAD";
  uint32_t type = 0;
  EXPECT_EQ(checker.uic_check(&text, &type, false), 0);
  EXPECT_EQ(type, uint32_t{UicChecker::kDirty});
  EXPECT_EQ(text, "BAD");
}

TEST(UicChecker, FailsUntilItHasADatabase) {
  UicChecker checker;
  EXPECT_EQ(Masked(checker, "x"), "failed");
  const std::string good = MakeWordDatabase({"bad"});
  std::string wrong_size = good + "x", wrong_format = good;
  wrong_format[4] = 3;
  // In turn: nothing at all, a head cut off within the format number, a size that doesn't match,
  // and an unknown format. The good database is loaded before each, to show that a failed load
  // also drops the words from before.
  for (const std::string& database : {std::string(), good.substr(0, 7), wrong_size, wrong_format}) {
    EXPECT_EQ(checker.LoadDatabase(UicChecker::kUtf8, good), 0);
    EXPECT_EQ(checker.LoadDatabase(UicChecker::kUtf8, database), -1);
    EXPECT_EQ(Masked(checker, "x"), "failed");
  }
}

TEST(UicChecker, KeepsTheWordsBeforeADamagedRecord) {
  UicChecker checker;
  std::string database = MakeWordDatabase({"one", "two", "three"});
  // The head takes 8 bytes, and the record of "one" 12 bytes of frame and 6 for its three
  // characters, so the second record starts at 26. Its length then points past the end, and
  // reading stops there.
  const size_t second = 8 + 12 + 6;
  database[second + 1] = 0x7F;  // its length
  ASSERT_EQ(checker.LoadDatabase(UicChecker::kUtf8, database), 0);
  EXPECT_EQ(Masked(checker, "one two three"), "*** two three dirty");
}

}  // namespace
}  // namespace pelmo
