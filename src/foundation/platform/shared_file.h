// Files that processes of one user share as memory.
//
// Everybody who uses such a file holds a shared `flock` on it. Who gets the exclusive one knows
// that nobody is left: `DeleteFile` (platform/file.h) takes it, and so deletes no file that is in
// use. Use ends with the object, and also when a process is killed.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <span>

#include "platform/file.h"

namespace pelmo::platform {

class SharedFile {
 public:
  /// The whole of the file that is there. Waits for somebody who is about to fill or to delete it,
  /// for two seconds at most.
  static std::unique_ptr<SharedFile> Open(const PathText& path);
  /// The same, but a file that nobody uses is deleted, and then missing (`kFileNotFound`).
  static std::unique_ptr<SharedFile> OpenUsed(const PathText& path);
  /// A new file of zeros. It gets its name only when `fill` has returned, so that nobody sees it
  /// half made. Null with `kAlreadyExists` when somebody else was faster.
  static std::unique_ptr<SharedFile> Create(
      const PathText& path, size_t size,
      const std::function<void(std::span<std::byte>)>& fill = [](std::span<std::byte>) {});
  ~SharedFile();
  SharedFile(const SharedFile&) = delete;
  SharedFile& operator=(const SharedFile&) = delete;

  std::span<std::byte> bytes() const { return bytes_; }

 private:
  static std::unique_ptr<SharedFile> Hold(int descriptor);
  SharedFile(int descriptor, std::span<std::byte> bytes) : descriptor_(descriptor), bytes_(bytes) {}

  const int descriptor_;
  const std::span<std::byte> bytes_;
};

/// Where programs of this user keep what they share: the variable SystemRoot, else a folder of his
/// own among the temporary files. Empty (last error) when somebody else sits there.
std::string SystemFolder();

}  // namespace pelmo::platform
