/*
 * Leads a handle from the index to a name, a size and an object. The calls share the handle's
 * state: it is opened first, binding a name fills in size and metadata from the index, and
 * hsx_vpk_ptr then finds or adds what is bound. Each function that uses the index takes a
 * SegmentLock for itself.
 */
#include "bus/tables/handle.h"

#include "bus/tables/error.h"

namespace pelmo::bus {

int32_t hsx_vpk_open(std::unique_ptr<HsxHandle>* handle) {
  if (*handle) return 0;
  // Held while Mount looks for the index and makes it if need be. The handle is made only after
  // that, so a failure leaves it empty.
  const SegmentLock lock;
  auto index = lock.is_held() ? ObjectIndex::Mount() : nullptr;
  if (!index) return HSX_ERROR(2, "no index");
  *handle = std::make_unique<HsxHandle>();
  (*handle)->index = std::move(index);
  return 0;
}

int32_t hsx_vpk_bind_data(HsxHandle& handle, std::string_view text) {
  HsxUri uri;
  if (hsx_uri_set(&uri, text) != 0) return HSX_ERROR(3, "no name: {}", text);
  if (uri.type != kHsxData) return HSX_ERROR(4, "no name of data: {}", text);
  const SegmentLock lock;
  if (!lock.is_held()) return HSX_ERROR(4, "the index is locked");
  const std::optional<uint32_t> head = handle.index->Find(uri);
  // For an unknown object both are reset, so that nothing remains of a name bound earlier.
  handle.size = head ? handle.index->SizeOf(*head) : 0;
  handle.meta = head ? handle.index->UriOf(*head, kHsxMeta) : HsxUri();
  handle.uri = uri.standard();
  return 0;
}

int32_t hsx_vpk_bind_size(HsxHandle& handle, uint32_t size) {
  if (size == 0) return HSX_ERROR(3, "no size");
  if (handle.uri.type == kHsxNone) return HSX_ERROR(4, "no name is bound");
  if (handle.size == size) return 0;
  if (handle.meta.type != kHsxNone) return HSX_ERROR(5, "{} has its size", handle.meta.text());
  if (handle.size != 0) return HSX_ERROR(6, "{} has {} bytes", handle.uri.text(), handle.size);
  handle.size = size;
  return 0;
}

std::optional<uint32_t> hsx_vpk_ptr(HsxHandle& handle, int flags) {
  if (handle.size == 0) return HSX_FAIL(std::nullopt, 1, "no size is bound");
  const SegmentLock lock;
  if (!lock.is_held()) return HSX_FAIL(std::nullopt, 4, "the index is locked");
  const std::optional<uint32_t> head = handle.index->Find(handle.uri);
  if (!head) {
    const bool makes = (flags & kHsxCreate) != 0;
    return makes ? handle.index->Add(handle.uri, handle.meta, handle.size) : std::nullopt;
  }
  if ((flags & kHsxCreate) != 0 && (flags & kHsxExclusive) != 0) {
    return HSX_FAIL(std::nullopt, 1, "{} is there", handle.uri.text());
  }
  // Another process may have made the object after the name was bound, with a different size.
  if (handle.index->SizeOf(*head) != handle.size) {
    return HSX_FAIL(std::nullopt, 3, "{} has another size", handle.uri.text());
  }
  return head;
}

std::unique_ptr<SharedObject> hsx_vpk_at(HsxHandle& handle, uint32_t head) {
  const SegmentLock lock;
  return lock.is_held() ? handle.index->Attach(head) : nullptr;
}

}  // namespace pelmo::bus
