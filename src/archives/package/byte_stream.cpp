/*
 * Gives the same offset-based access to a package whether it is a file of its own or a stored
 * entry of a ZIP file. For an entry, minizip only finds where the bytes begin and how many there
 * are; the ZIP is then opened again as an ordinary file and each read adds the start offset. A
 * nonzero `start_` marks an object as lying in a ZIP: reads are then kept within the entry, writes
 * are refused and the size is that of the entry.
 */
#include "package/byte_stream.h"

#include <minizip/unzip.h>

#include <algorithm>
#include <string>

#include "package/error.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

using platform::Access;
using platform::Disposition;
using platform::File;
using platform::Share;

struct CloseZip {
  void operator()(void* zip) const { unzClose(zip); }
};
using Zip = std::unique_ptr<void, CloseZip>;

/// Where a stored entry lies in a ZIP file.
struct ZipEntry {
  uint64_t offset = 0;
  uint64_t size = 0;
};

struct ZipFailure {
  ErrorCode code;
  const char* text;
};

ZipFailure FindInZip(const std::string& zip_path, const std::string& name, ZipEntry* entry) {
  constexpr int kIgnoreCase = 2;
  Zip zip(unzOpen64(platform::SystemPath(zip_path).c_str()));
  if (!zip) return {kErrorOpenZip, "打开ZIP文件失败"};
  if (unzLocateFile(zip.get(), name.c_str(), kIgnoreCase) != UNZ_OK) {
    return {kErrorFindInZip, "在ZIP文件中查找VFS包失败"};
  }
  unz_file_info64 info;
  // The entry must be opened before its stream position is asked for: the data begins after the
  // local header, whose length is known only once that header has been read.
  if (unzGetCurrentFileInfo64(zip.get(), &info, nullptr, 0, nullptr, 0, nullptr, 0) != UNZ_OK ||
      unzOpenCurrentFile(zip.get()) != UNZ_OK) {
    return {kErrorOpenInZip, "打开ZIP中的VFS文件失败"};
  }
  // Method 0 means stored. Only then are the bytes in the ZIP those of the package, so that an
  // offset in the package can be turned into one in the ZIP.
  if (info.compression_method != 0) {
    return {kErrorCompressedInZip, "VFS包在ZIP文件中必须为存储压缩"};
  }
  entry->offset = unzGetCurrentFileZStreamPos64(zip.get());
  entry->size = info.compressed_size;
  unzCloseCurrentFile(zip.get());
  return {kErrorNone, nullptr};
}

}  // namespace

bool VFS_IsZipEntryPath(std::u16string_view path) {
  size_t colon = path.rfind(u':');
  return colon != path.npos && colon >= 2 && platform::FileExists(path.substr(0, colon));
}

std::unique_ptr<VFS_IO> VFS_IO::OpenFile(std::u16string_view path, bool write,
                                         Disposition disposition) {
  if (VFS_IsZipEntryPath(path)) {
    return write || disposition != Disposition::kOpenExisting ? nullptr : OpenInZip(path);
  }
  // Attributes are reset before the file is replaced, since a read-only file can't be opened for
  // writing.
  if (disposition == Disposition::kCreateAlways && platform::PathExists(path) &&
      !platform::SetFileAttributes(path, platform::kAttributeNormal)) {
    SetLastError(kErrorSetAttributes);
    return nullptr;
  }
  Access access = write ? Access::kReadWrite : Access::kRead;
  std::optional<File> file = File::Open(path, access, Share::kRead, disposition);
  if (!file) {
    SetLastError(disposition == Disposition::kOpenExisting ? kErrorOpen : kErrorCreate);
    return nullptr;
  }
  return std::unique_ptr<VFS_IO>(new VFS_IO(std::move(*file)));
}

std::unique_ptr<VFS_IO> VFS_IO::OpenInZip(std::u16string_view path) {
  const size_t colon = path.rfind(u':');
  const std::string zip = platform::WideToUtf8(path.substr(0, colon));
  std::string name =
      platform::EncodeCodePage(path.substr(colon + 1), platform::kSystemCodePage).value_or("");
  // Entry names in a ZIP use "/" and have no leading one, so "\data\pkg.vfs" is looked up as
  // "data/pkg.vfs".
  std::replace(name.begin(), name.end(), '\\', '/');
  if (name.starts_with('/')) name.erase(0, 1);

  ZipEntry entry;
  ZipFailure failure = FindInZip(zip, name, &entry);
  std::optional<File> file;
  if (failure.code == kErrorNone) {
    file = File::Open(zip, Access::kRead, Share::kRead, Disposition::kOpenExisting);
    if (!file) failure = {kErrorOpen, "以普通文件方式打开ZIP文件失败"};
  }
  if (!file) {
    VFS_LogError("ZIP_IO::OpenFile() 打开ZIP文件中的VFS包失败{}: {}", platform::WideToUtf8(path),
                 failure.text);
    SetLastError(failure.code);
    return nullptr;
  }
  const uint64_t zip_size = file->Size().value_or(0);
  std::unique_ptr<VFS_IO> io(new VFS_IO(std::move(*file)));
  // Offset and size come from the ZIP's own records, so both are cut to the real file. In a ZIP of
  // 1,000 bytes, an entry at 900 that claims 300 bytes gets 100.
  io->start_ = std::min(entry.offset, zip_size);
  io->size_in_zip_ = std::min(entry.size, zip_size - io->start_);
  return io;
}

bool VFS_IO::ReadAt(uint64_t offset, std::span<std::byte> buffer) const {
  // Comparing with the remainder avoids a sum that could wrap. In an entry of 100 bytes, 20 bytes
  // at offset 90 are refused although the ZIP may go on after it. For a plain file, a short read
  // reveals the end.
  bool inside = start_ == 0 || (offset <= size_in_zip_ && buffer.size() <= size_in_zip_ - offset);
  if (inside && file_.ReadAt(start_ + offset, buffer) == buffer.size()) return true;
  return Fail(kErrorRead);
}

bool VFS_IO::ReadText(uint64_t offset, uint64_t size, std::string* text) const {
  const uint64_t end = this->size();
  if (offset > end || size > end - offset) return Fail(kErrorRead);
  text->resize(size);
  return ReadAt(offset, std::as_writable_bytes(std::span(text->data(), text->size())));
}

bool VFS_IO::WriteAt(uint64_t offset, std::span<const std::byte> bytes) {
  if (start_ != 0) return Fail(kErrorInsideZip);
  return file_.WriteAt(offset, bytes) || Fail(kErrorWrite);
}

bool VFS_IO::FlushFile() { return file_.Sync() || Fail(kErrorFlush); }
bool VFS_IO::SetEndOfFile(uint64_t size) { return file_.Truncate(size) || Fail(kErrorTruncate); }
uint64_t VFS_IO::size() const { return start_ != 0 ? size_in_zip_ : file_.Size().value_or(0); }
bool VFS_IO::CloseFile() { return file_.Close() || Fail(kErrorClose); }

}  // namespace pelmo::vfs
