// Checks texts for the words in the platform's database.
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
  /// What happens to texts that can't be checked. The platform's servers choose it.
  enum Policy : int32_t { kPass = 0, kFail = 1, kReject = 2 };

  static WordFilter& Instance();

  /// Loads a database in place of the old one. False when it is no database: then no text can be
  /// checked.
  bool Load(std::string_view database);
  /// Whether a database has been loaded.
  bool has_database() const;

  /// False when the text can't be checked. With `replace`, words become asterisks.
  bool Check(const OrvaBaseString& text, bool replace, OrvaDirtyWordsResult* result) const;

  void SetPolicy(int32_t policy) { policy_.Set(policy); }
  /// Applies the policy to a text that can't be checked. `otherwise` is used as long as no policy
  /// was set, and `failure` is the answer when the policy is `kFail`.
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

/// Describes the outcome of `Decide` for the log.
const char* UncheckedTextOutcome(OrvaResult outcome, const OrvaDirtyWordsResult& result);

}  // namespace pelmo
