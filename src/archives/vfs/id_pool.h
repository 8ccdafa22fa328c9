// Small ids from 1 upwards; 0 is never one.
#pragma once

#include <cstdint>
#include <vector>

namespace pelmo::vfs {

class IdPool {
 public:
  /// The id released last, else a new one.
  uint32_t Alloc();
  void Release(uint32_t id);

 private:
  std::vector<uint32_t> released_;
  uint32_t next_ = 1;
};

}  // namespace pelmo::vfs
