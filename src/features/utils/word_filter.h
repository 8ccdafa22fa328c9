// The platform's words, for all who check texts.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/guarded.h"
#include "orva/result.h"
#include "orva/utils.h"
#include "words/uic_checker.h"

namespace pelmo {

class WordFilter {
 public:
  /// What becomes of texts that cannot be checked, as the platform's servers say it.
  enum Policy : int32_t { kPass = 0, kFail = 1, kReject = 2 };

  static WordFilter& Instance();

  /// Replaces the words. False for what is no database: then no text can be checked.
  bool Load(std::string_view database);
  /// Whether there has been a database.
  bool has_database() const;

  /// False for a text that cannot be checked. Words become asterisks when `replace` is set.
  bool Check(const OrvaBaseString& text, bool replace, OrvaDirtyWordsResult* result) const;

  void SetPolicy(int32_t policy) { policy_.Set(policy); }
  /// For a text that cannot be checked. `otherwise` is the policy as long as none was set, and
  /// `failure` the answer where it is to fail.
  OrvaResult Decide(const OrvaBaseString& text, Policy otherwise, OrvaResult failure,
                    OrvaDirtyWordsResult* result) const;

 private:
  struct Words {
    UicChecker checker;
    bool has_database = false;
  };

  Guarded<Words> words_;
  Guarded<std::optional<int32_t>> policy_;
};

/// What `Decide` did, for the log.
const char* UncheckedTextOutcome(OrvaResult outcome, const OrvaDirtyWordsResult& result);

}  // namespace pelmo
