#include "platform/shared_buffer.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include "platform/file_descriptor.h"

namespace pelmo::platform {

std::shared_ptr<SharedBuffer> SharedBuffer::Create(size_t size) {
  Descriptor file(memfd_create("orva", MFD_CLOEXEC | MFD_ALLOW_SEALING));
  // The seals keep both sides from making the memory smaller, which would crash the other side.
  if (!file || ftruncate(file.get(), static_cast<off_t>(size)) != 0 ||
      fcntl(file.get(), F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL) != 0) {
    FailWith();
    return nullptr;
  }
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0);
  if (memory == MAP_FAILED) {
    FailWith();
    return nullptr;
  }
  return std::shared_ptr<SharedBuffer>(
      new SharedBuffer(file.Release(), {static_cast<std::byte*>(memory), size}));
}

SharedBuffer::~SharedBuffer() {
  munmap(bytes_.data(), bytes_.size());
  close(descriptor_);
}

}  // namespace pelmo::platform
