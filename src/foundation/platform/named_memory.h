// Memory that processes of one user share by name.
//
// It is the file NAME in the user's own folder below /dev/shm (docs/processes.md). It lives while
// anybody holds it, and is gone with its last holder, also after a crash.
#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>

#include "platform/shared_file.h"

namespace pelmo::platform {

class NamedMemory {
 public:
  /// Makes the memory, or joins the one that is there, which must not be smaller. New memory is
  /// zero.
  static std::unique_ptr<NamedMemory> Create(std::string_view name, size_t size);
  /// Null (last error `kFileNotFound`) when nobody holds memory of that name.
  static std::unique_ptr<NamedMemory> Open(std::string_view name);
  ~NamedMemory();
  NamedMemory(const NamedMemory&) = delete;
  NamedMemory& operator=(const NamedMemory&) = delete;

  std::span<std::byte> bytes() const { return bytes_; }
  /// Whether `Create` found it made already.
  bool existed() const { return existed_; }

 private:
  NamedMemory(const PathText& path, std::unique_ptr<SharedFile> file, size_t size, bool existed);

  const PathText path_;
  std::unique_ptr<SharedFile> file_;
  const std::span<std::byte> bytes_;
  const bool existed_;
};

}  // namespace pelmo::platform
