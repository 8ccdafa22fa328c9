// Files that processes of one user share as memory.
//
// Each process that uses such a file holds a shared `flock` on it. A process that gets the
// exclusive lock knows that no other one uses the file: `DeleteFile` (platform/file.h) asks for
// that lock, and so deletes no file that is in use. The lock ends with the object, or with a killed
// process.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <span>

#include "platform/file.h"

namespace pelmo::platform {

class SharedFile {
 public:
  /// Maps an existing file as a whole. While another process is about to fill or to delete the
  /// file, this waits for two seconds at most.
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

/// This user's own folder below `parent`, which is a folder that all users may write to. It is
/// called "orva.USER", or has a further name when another user has taken that one
/// (docs/processes.md). A missing folder is made. Empty (last error) when that fails.
std::string OwnFolder(const std::string& parent);

/// The folder in which programs of this user share files: the variable SystemRoot, else the user's
/// own folder below /tmp. Empty (last error) when it can't be made.
std::string SystemFolder();

}  // namespace pelmo::platform
