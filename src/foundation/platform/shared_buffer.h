// Memory without a name, which a process shares with a program that it has started.
#pragma once

#include <cstddef>
#include <memory>
#include <span>

namespace pelmo::platform {

class SharedBuffer {
 public:
  /// Memory that is filled with zeros, and whose size neither side can change. Null (last error)
  /// when there is not enough.
  static std::shared_ptr<SharedBuffer> Create(size_t size);
  ~SharedBuffer();
  SharedBuffer(const SharedBuffer&) = delete;
  SharedBuffer& operator=(const SharedBuffer&) = delete;

  std::span<std::byte> bytes() const { return bytes_; }
  /// Only for the source files beside this one, which pass the memory on to the program.
  int descriptor() const { return descriptor_; }

 private:
  SharedBuffer(int descriptor, std::span<std::byte> bytes)
      : descriptor_(descriptor), bytes_(bytes) {}

  const int descriptor_;
  const std::span<std::byte> bytes_;
};

}  // namespace pelmo::platform
