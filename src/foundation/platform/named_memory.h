// Memory that processes of one user share by name.
//
// It is the file /dev/shm/orva.USER.NAME (docs/processes.md). It lives while anybody holds it,
// and is gone with its last holder, also after a crash.
#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>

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

  std::span<std::byte> bytes() const;
  /// Whether `Create` found it made already.
  bool existed() const;

 private:
  class Impl;
  explicit NamedMemory(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

}  // namespace pelmo::platform
