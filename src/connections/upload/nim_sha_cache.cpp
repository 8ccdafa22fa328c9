/*
 * Computes the digests of a stream and keeps those of files in one map for the process, by path. A
 * remembered entry counts only while its file state equals the caller's.
 */
#include "upload/nim_sha_cache.h"

#include <tuple>

#include "base/guarded.h"

namespace pelmo {
namespace {

struct Known {
  NimFileState file;
  std::shared_ptr<const NimDigests> digests;
};
using NimShaCache = Guarded<std::map<std::string, Known>>;

NimShaCache& Cache() {
  // Never deleted, so it stays usable while static objects are destroyed at exit.
  static auto& cache = *new NimShaCache;
  return cache;
}

}  // namespace

NimFileState::NimFileState(const std::string& path) : path_(path) {
  if (!path.empty()) info_ = platform::GetFileInfo(path);
  if (info_ && info_->is_folder()) info_.reset();
}

bool NimFileState::operator==(const NimFileState& other) const {
  // Two absent states are equal, so content without a file counts as unchanged.
  if (!info_ || !other.info_) return !info_ && !other.info_;
  auto fields = [](const platform::FileInfo& info) {
    return std::tie(info.attributes, info.size, info.write_time, info.create_time);
  };
  return fields(*info_) == fields(*other.info_);
}

std::shared_ptr<const NimDigests> GetNimDigests(std::istream& stream, const NimFileState& file,
                                                std::stop_token stop) {
  const std::string& path = file.path();
  auto known = Cache().With([&](auto& cache) -> std::shared_ptr<const NimDigests> {
    auto place = cache.find(path);
    return place != cache.end() && place->second.file == file ? place->second.digests : nullptr;
  });
  if (known) return known;

  auto digests = std::make_shared<NimDigests>();
  auto end_at_stop = [&](uint64_t, uint64_t) {
    // Failing the stream is how a stop ends the reading before the content does.
    if (stop.stop_requested()) stream.setstate(std::ios::failbit);
  };
  digests->whole = ComputeSliceSha1List(stream, kNimSliceSize, &digests->slices, end_at_stop);
  if (digests->whole.empty() || stop.stop_requested()) return nullptr;
  // If the file changed during the reading, the digests may mix old and new bytes, so they are
  // returned but not remembered.
  if (file.IsFile() && file.IsUnchanged()) {
    Cache().With([&](auto& cache) { cache.insert_or_assign(path, Known{file, digests}); });
  }
  return digests;
}

}  // namespace pelmo
