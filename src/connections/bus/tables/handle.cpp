#include "bus/tables/handle.h"

namespace pelmo::bus {

int32_t hsx_vpk_open(std::unique_ptr<HsxHandle>* handle) {
  const SegmentLock lock;
  auto index = lock.is_held() ? ObjectIndex::Mount() : nullptr;
  if (!index) return -2;
  *handle = std::make_unique<HsxHandle>();
  (*handle)->index = std::move(index);
  return 0;
}

int32_t hsx_vpk_bind_data(HsxHandle& handle, std::string_view text) {
  HsxUriError error;
  const std::optional<HsxDataUri> uri = hsx_uri_set_data(text, &error);
  if (!uri) return error == kHsxOtherScheme ? -4 : -3;
  const SegmentLock lock;
  if (!lock.is_held()) return -4;
  const std::optional<uint32_t> row = handle.index->Find(*uri);
  handle.size = row ? handle.index->SizeOf(*row) : 0;
  handle.uri = uri;
  return 0;
}

int32_t hsx_vpk_bind_size(HsxHandle& handle, uint32_t size) {
  if (size == 0) return -3;
  if (!handle.uri) return -4;
  if (handle.size != 0 && handle.size != size) return -6;
  handle.size = size;
  return 0;
}

std::optional<uint32_t> hsx_vpk_ptr(HsxHandle& handle, int flags) {
  const SegmentLock lock;
  if (!lock.is_held() || !handle.uri || handle.size == 0) return std::nullopt;
  const std::optional<uint32_t> row = handle.index->Find(*handle.uri);
  if (!row) {
    return (flags & kHsxCreate) != 0 ? handle.index->Add(*handle.uri, handle.size) : std::nullopt;
  }
  const bool is_refused = (flags & kHsxCreate) != 0 && (flags & kHsxExclusive) != 0;
  return is_refused || handle.index->SizeOf(*row) != handle.size ? std::nullopt : row;
}

std::unique_ptr<SharedObject> hsx_vpk_at(HsxHandle& handle, uint32_t row) {
  const SegmentLock lock;
  return lock.is_held() ? handle.index->Attach(row) : nullptr;
}

}  // namespace pelmo::bus
