// The bytes of a package, wherever it lies: in a file of its own, or stored in a ZIP file.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "platform/file.h"

namespace pelmo::vfs {

/// Whether the path names something inside a ZIP file: "D:\a\ui.zip:pkg.vfs". A folder may have a
/// ":" in its name as well.
bool VFS_IsZipEntryPath(std::u16string_view path);

/// While this object exists, others may read the file but not write to it; while it is open for
/// writing, nobody else can open the file. Operations that fail set the last error of the archives.
class VFS_IO {
 public:
  /// Null when it cannot be opened. Inside a ZIP file there is nothing but reading.
  static std::unique_ptr<VFS_IO> OpenFile(std::u16string_view path, bool write,
                                          platform::Disposition disposition);

  /// Fills the whole buffer, or fails.
  bool ReadAt(uint64_t offset, std::span<std::byte> buffer) const;
  /// The same into a text. The text is allocated only when the file has that many bytes, whatever
  /// size a damaged package claims.
  bool ReadText(uint64_t offset, uint64_t size, std::string* text) const;
  bool WriteAt(uint64_t offset, std::span<const std::byte> bytes);
  /// Makes sure that everything is on the medium.
  bool FlushFile();
  bool SetEndOfFile(uint64_t size);
  uint64_t size() const;
  bool IsSameFile(std::u16string_view path) const { return file_.IsSameFile(path); }
  bool CloseFile();

 private:
  explicit VFS_IO(platform::File file) : file_(std::move(file)) {}
  static std::unique_ptr<VFS_IO> OpenInZip(std::u16string_view path);

  platform::File file_;
  uint64_t start_ = 0;        // within the file
  uint64_t size_in_zip_ = 0;  // of a stored entry
};

}  // namespace pelmo::vfs
