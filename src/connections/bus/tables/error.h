// Describes why an operation on shared objects has failed: the first 20 failures of
// this process. The library's log shows all of them at its lowest levels.
//
//   return HSX_ERROR(3, "no \"://\" in {}", text);           // answers -3
//   return HSX_FAIL(std::nullopt, 5, "no more than {}", n);  // answers nothing
#pragma once

#include <fmt/core.h>

#include <string>
#include <vector>

namespace pelmo::bus {

struct HsxError {
  const char* file;
  int line;
  const char* function;
  int code;          // says something together with the function
  std::string text;  // 255 bytes at most
};

std::vector<HsxError> hsx_errors();
void hsx_add_error(HsxError error);

}  // namespace pelmo::bus

#define HSX_FAIL(result, code, ...)                                           \
  ([&, function = __func__] {                                                 \
    ::pelmo::bus::hsx_add_error(                                              \
        {__FILE_NAME__, __LINE__, function, code, fmt::format(__VA_ARGS__)}); \
    return result;                                                            \
  }())

#define HSX_ERROR(code, ...) HSX_FAIL(-(code), code, __VA_ARGS__)
