// The version of a program or a library, stored in the file itself, where
// `platform::FileVersion` reads it.
#pragma once

#include <cstdint>

namespace pelmo::platform {

struct VersionNote {
  uint32_t name_size = 8;
  uint32_t content_size = 8;
  uint32_t type = 1;
  char name[8] = "orvaver";
  uint16_t numbers[4] = {};
};

}  // namespace pelmo::platform

/// At namespace scope, once in a program or library.
#define ORVA_VERSION_NOTE(a, b, c, d)                            \
  extern const ::pelmo::platform::VersionNote orva_version_note; \
  __attribute__((section(".note.orva"), used, aligned(4)))       \
  const ::pelmo::platform::VersionNote orva_version_note = {.numbers = {a, b, c, d}}
