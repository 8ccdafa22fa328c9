#include "orva/result.h"

#include <fmt/format.h>

namespace pelmo {
namespace {

constexpr struct {
  OrvaResult result;
  const char* name;
} kNamedResults[] = {
#define ORVA_RESULT(name, value) {name, #name},
#include "orva/result_codes.inc"
#undef ORVA_RESULT
};

}  // namespace

OrvaBaseString ResultText(OrvaResult result) {
  for (const auto& named : kNamedResults) {
    if (named.result == result) return named.name;
  }
  return fmt::format("the error code is: {}", static_cast<int32_t>(result));
}

}  // namespace pelmo
