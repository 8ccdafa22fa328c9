// Memory without a name, which a process shares with a program that it has started.
#pragma once

#include <cstddef>
#include <memory>
#include <span>

namespace pelmo::platform {

class SharedBuffer {
 public:
  /// All zero. It never changes its size, whoever holds it. Null (last error) when there is no
  /// room.
  static std::shared_ptr<SharedBuffer> Create(size_t size);
  ~SharedBuffer();
  SharedBuffer(const SharedBuffer&) = delete;
  SharedBuffer& operator=(const SharedBuffer&) = delete;

  std::span<std::byte> bytes() const { return bytes_; }
  /// For this folder only.
  int descriptor() const { return descriptor_; }

 private:
  SharedBuffer(int descriptor, std::span<std::byte> bytes)
      : descriptor_(descriptor), bytes_(bytes) {}

  const int descriptor_;
  const std::span<std::byte> bytes_;
};

}  // namespace pelmo::platform
