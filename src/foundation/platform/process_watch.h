// Whether another process still runs.
#pragma once

#include <cstdint>
#include <memory>

namespace pelmo::platform {

class ProcessWatch {
 public:
  /// Null (last error) when there is no such process. The next process with its number is another
  /// one.
  static std::unique_ptr<ProcessWatch> Start(uint32_t process);
  ~ProcessWatch();
  ProcessWatch(const ProcessWatch&) = delete;
  ProcessWatch& operator=(const ProcessWatch&) = delete;

  /// True as soon as the process has ended, even while its parent has not collected its exit code.
  bool HasEnded() const;

 private:
  explicit ProcessWatch(int descriptor) : descriptor_(descriptor) {}
  const int descriptor_;
};

}  // namespace pelmo::platform
