// The digests of large content, as the object store asks for them. Digests of files are remembered,
// so that an unchanged file is not read again only to find out that the store has it.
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

/// The state of a file, to find out later whether the file has changed.
class NimFileState {
 public:
  /// An empty path stands for content that is no file, and never changes.
  explicit NimFileState(const std::string& path);
  bool IsFile() const { return info_.has_value(); }
  bool IsUnchanged() const { return *this == NimFileState(path_); }
  /// Compares what changes with the content; reading a file leaves its state equal.
  bool operator==(const NimFileState& other) const;
  const std::string& path() const { return path_; }

 private:
  std::string path_;
  std::optional<platform::FileInfo> info_;
};

/// Digests of the whole stream; null when it cannot be read, or when `stop` comes first. `file` is
/// the file's state from before the stream was opened.
std::shared_ptr<const NimDigests> GetNimDigests(std::istream& stream, const NimFileState& file,
                                                std::stop_token stop);

}  // namespace pelmo
