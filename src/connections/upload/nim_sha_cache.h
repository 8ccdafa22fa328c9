// The digests of large content, as the object store wants them. Those of files are remembered, so
// that an unchanged file is not read again only to be compared.
#pragma once

#include <cstdint>
#include <istream>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "codec/digest.h"
#include "platform/file.h"

namespace pelmo {

inline constexpr uint32_t kNimSliceSize = 1 << 20;

struct NimDigests {
  std::map<uint64_t, SliceSha1> slices;  // by their offsets
  std::string whole;                     // 40 lower-case digits
};

/// Tells whether a file is still the one that was read.
class NimFileState {
 public:
  /// An empty path stands for content that is no file, and never changes.
  explicit NimFileState(const std::string& path);
  bool IsFile() const { return info_.has_value(); }
  bool IsUnchanged() const { return *this == NimFileState(path_); }
  /// When the file was last read does not count.
  bool operator==(const NimFileState& other) const;
  const std::string& path() const { return path_; }

 private:
  std::string path_;
  std::optional<platform::FileInfo> info_;
};

/// Digests of the whole stream; null when it cannot be read, or when `stop` comes first. `file` is
/// its state from before.
std::shared_ptr<const NimDigests> GetNimDigests(std::istream& stream, const NimFileState& file,
                                                std::stop_token stop);

}  // namespace pelmo
