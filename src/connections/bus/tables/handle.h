// Objects in shared memory that outlive their processes, and are found by name.
//
//   std::unique_ptr<HsxHandle> handle;
//   hsx_vpk_open(&handle);
//   hsx_vpk_bind_data(*handle, "hsx-data://1/log:ring/a/b");
//   hsx_vpk_bind_size(*handle, 10'000);
//   auto object = hsx_vpk_at(*handle, *hsx_vpk_ptr(*handle, kHsxCreate));
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "bus/tables/index.h"

namespace pelmo::bus {

struct HsxHandle {
  std::unique_ptr<ObjectIndex> index;
  HsxUri uri;
  HsxUri meta;  // describes the content; of no type when nothing does
  uint32_t size = 0;
};

enum HsxFlag { kHsxCreate = 0x100, kHsxExclusive = 0x400 };

/// 0, also for one that is open, or -2 without an index.
int32_t hsx_vpk_open(std::unique_ptr<HsxHandle>* handle);
/// Also binds the size and the metadata of an object that is there. -3 for what is no name, -4 for
/// one of metadata.
int32_t hsx_vpk_bind_data(HsxHandle& handle, std::string_view uri);
/// -3 for 0, -4 without a name, -5 for another size than the metadata is for, -6 for another one
/// than is bound.
int32_t hsx_vpk_bind_size(HsxHandle& handle, uint32_t size);
/// The object's head. Nothing when it is missing and not to be made, is there and to be made by
/// this one alone, or has another size.
std::optional<uint32_t> hsx_vpk_ptr(HsxHandle& handle, int flags);
std::unique_ptr<SharedObject> hsx_vpk_at(HsxHandle& handle, uint32_t head);

}  // namespace pelmo::bus
