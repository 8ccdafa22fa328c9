// Equal pieces of memory for the messages of the pipes. Freed pieces are used again, so that
// steady traffic allocates nothing. Any thread may take and free them.
#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <vector>

namespace pelmo {

class FixedMemPool {
 public:
  static constexpr size_t kPieceSize = 102400;

  /// Null when memory runs out.
  void* Alloc();
  void Free(void* piece);

  /// Gives all memory back. No piece is valid after it.
  void Destroy();

 private:
  std::mutex mutex_;
  std::vector<std::unique_ptr<std::byte[]>> pieces_;
  std::vector<void*> free_;
};

}  // namespace pelmo
