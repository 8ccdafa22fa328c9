/*
 * Logs each failure with its full text, then shortens the text and adds the failure to one list
 * for the whole process.
 */
#include "bus/tables/error.h"

#include <utility>

#include "base/guarded.h"
#include "base/log.h"

namespace pelmo::bus {
namespace {

constexpr size_t kMaxErrors = 20, kMaxText = 255;

Guarded<std::vector<HsxError>>& List() {
  // Never deleted, so that failures can still be added while static objects are destroyed.
  static auto& list = *new Guarded<std::vector<HsxError>>;
  return list;
}

}  // namespace

std::vector<HsxError> hsx_errors() { return List().Get(); }

void hsx_add_error(HsxError error) {
  ORVA_LOG(kTrace, "[{}]failed with {}, {}", error.function, error.code, error.text);
  error.text.resize(std::min(error.text.size(), kMaxText));
  List().With([&](std::vector<HsxError>& list) {
    if (list.size() < kMaxErrors) list.push_back(std::move(error));
  });
}

}  // namespace pelmo::bus
