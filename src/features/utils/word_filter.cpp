/*
 * Answers whether a text contains a word of the loaded database, and what becomes of a text for
 * which that can't be told. `Load` and `Check` share one checker, which they reach through
 * `words_.With`. The policy is a value apart from it, so `Decide` works without a database.
 */
#include "utils/word_filter.h"

#include <string>

namespace pelmo {

WordFilter& WordFilter::Instance() {
  // Never deleted, so calls made while the program ends still find it.
  static WordFilter& filter = *new WordFilter;
  return filter;
}

bool WordFilter::Load(std::string_view database) {
  return words_.With([=](Words& words) {
    words.has_database = true;
    return words.checker.LoadDatabase(UicChecker::kUtf8, database) == 0;
  });
}

bool WordFilter::has_database() const {
  return words_.With([](const Words& words) { return words.has_database; });
}

bool WordFilter::Check(const OrvaBaseString& text, bool replace,
                       OrvaDirtyWordsResult* result) const {
  std::string checked = text.text();
  uint32_t type = 0;
  const int error = words_.With(
      [&](const Words& words) { return words.checker.uic_check(&checked, &type, replace); });
  // `result` is left as it was here.
  if (error != 0) return false;
  result->dirty_type = type;
  result->replace_string = checked;
  return true;
}

OrvaResult WordFilter::Decide(const OrvaBaseString& text, Policy otherwise, OrvaResult failure,
                              OrvaDirtyWordsResult* result) const {
  // `SetPolicy` takes any number, so one outside the enum, such as 7, ends in the default branch
  // like `kFail`.
  switch (policy_.Get().value_or(otherwise)) {
    case kPass:
      result->dirty_type = 0;
      result->replace_string = text;
      return kSuccess;
    case kReject:
      result->dirty_type = 1;
      result->replace_string = "";
      return kSuccess;
    default:
      return failure;
  }
}

const char* UncheckedTextOutcome(OrvaResult outcome, const OrvaDirtyWordsResult& result) {
  if (outcome != kSuccess) return "return fail";
  return result.dirty_type == 0 ? "check OK" : "check evil";
}

}  // namespace pelmo
