#include "package/package_backup.h"

#include <algorithm>

#include "package/error.h"
#include "package/path.h"
#include "platform/error.h"
#include "platform/file.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

using platform::Disposition;

constexpr uint32_t kFreeRunSize = 12;

/// Whether the backup holds the state from before the writer that left the package dirty. A writer
/// that was killed while it wrote the mark may have left zeros in place of its identifier, and
/// older versions of the library always leave zeros.
bool IsBackupOf(const PackageHead& backup, const PackageHead& package) {
  return !backup.dirty && package.dirty && backup.uuid == package.uuid &&
         std::ranges::equal(package.writer, backup.writer,
                            [](uint8_t left, uint8_t kept) { return left == 0 || left == kept; });
}

/// Whether the file is a package that a killed writer left and that needs the backup. A file that
/// is in use can't be examined, and counts as one.
bool Needs(std::u16string_view path, const PackageHead& backup) {
  const auto io = VFS_IO::OpenFile(path, false, Disposition::kOpenExisting);
  if (!io) return platform::LastError() == platform::kSharingViolation;
  const std::optional<PackageHead> head = ReadPackageHead(*io);
  return head && IsBackupOf(backup, *head);
}

/// Whether another package needs the backup. Packages whose names differ only in their extension
/// share the place of their backups, and may be copies of each other, made at any moment.
bool IsNeededElsewhere(const VFS_IO& backup, const VFS_IO& package, std::u16string_view path) {
  const std::optional<PackageHead> kept = ReadPackageHead(backup);
  if (!kept || kept->dirty) return false;

  const std::u16string folder = VFS_GetParentPath(path), place = BackupPath(path);
  const auto needs_it = [&](const platform::FileInfo& file) {
    constexpr uint32_t kNoFile = platform::kAttributeFolder | platform::kAttributeLink;
    const std::u16string other = VFS_JoinPath(folder, platform::Utf8ToWide(file.name));
    return (file.attributes & kNoFile) == 0 && PathEqual(BackupPath(other), place) &&
           !package.IsSameFile(other) && Needs(other, *kept);
  };
  const auto files = platform::ListFolder(folder);
  return files && std::ranges::any_of(*files, needs_it);
}

bool Restore(const VFS_IO& backup, const PackageHead& head, VFS_IO* package) {
  const uint64_t names_offset = uint64_t{kHeadSize} + head.fdt_size;
  const uint64_t runs_offset = names_offset + head.name_table_size;
  std::string fdt, names, free;
  if (head.fdt_offset < kHeadSize || runs_offset > backup.size() ||
      !backup.ReadText(kHeadSize, head.fdt_size, &fdt) ||
      !backup.ReadText(names_offset, head.name_table_size, &names) ||
      !backup.ReadText(runs_offset, backup.size() - runs_offset, &free)) {
    return false;
  }
  BlockRuns runs;
  for (ByteReader in(free); in.left() >= kFreeRunSize;) {
    const uint64_t offset = in.U64();
    if (offset < kHeadSize) return false;
    runs.push_back({offset, in.U32()});
  }
  PackageHead marked = head, clean = head;
  marked.dirty = true;
  clean.writer = {};
  return package->WriteAt(0, ByteView(PackHead(marked))) &&
         package->WriteAt(head.fdt_offset, ByteView(fdt)) &&
         package->WriteAt(head.name_table_offset, ByteView(names)) &&
         WriteFreeChain(runs, package) &&
         package->SetEndOfFile(head.name_table_offset + head.name_table_size) &&
         package->FlushFile() && WriteMark(package, clean);
}

}  // namespace

std::optional<PackageHead> ReadPackageHead(const VFS_IO& io) {
  std::string bytes;
  if (!io.ReadText(0, kHeadSize, &bytes)) return std::nullopt;
  return UnpackHead(bytes);
}

bool WriteMark(VFS_IO* io, const PackageHead& head) {
  const std::string bytes = PackHead(head);
  return io->WriteAt(kDirtyOffset, ByteView(bytes).subspan(kDirtyOffset)) && io->FlushFile();
}

std::unique_ptr<VFS_IO> BackUpPackage(const VFS_IO& package, std::u16string_view path,
                                      const PackageHead& head, std::string_view fdt,
                                      std::string_view names, const BlockRuns& free_runs) {
  auto backup = VFS_IO::OpenFile(BackupPath(path), true, Disposition::kOpenAlways);
  if (!backup) return nullptr;
  const uint32_t error = GetLastError();
  const bool needed = IsNeededElsewhere(*backup, package, path);
  SetLastError(needed ? kErrorCreate : error);
  if (needed) return nullptr;

  PackageHead marked = head;
  marked.dirty = true;  // in a backup this means that it is not complete
  ByteWriter out;
  out.Bytes(PackHead(marked)).Bytes(fdt).Bytes(names);
  for (const BlockRun& run : free_runs) out.U64(run.offset).U32(run.block_count);

  const bool complete = backup->SetEndOfFile(0) && backup->WriteAt(0, ByteView(out.bytes())) &&
                        backup->FlushFile() && WriteMark(backup.get(), head);
  return complete ? std::move(backup) : nullptr;
}

bool RepairPackage(std::u16string_view path) {
  const auto package = VFS_IO::OpenFile(path, true, Disposition::kOpenExisting);
  if (!package) return false;
  const std::optional<PackageHead> head = ReadPackageHead(*package);
  if (head && !head->dirty) return true;  // another process has repaired it meanwhile

  const std::u16string backup_path = BackupPath(path);
  auto backup = VFS_IO::OpenFile(backup_path, false, Disposition::kOpenExisting);
  std::optional<PackageHead> kept;
  if (backup) kept = ReadPackageHead(*backup);
  if (!head || !kept || !IsBackupOf(*kept, *head) || !Restore(*backup, *kept, package.get())) {
    return false;
  }
  const bool needed = IsNeededElsewhere(*backup, *package, path);
  backup.reset();
  if (!needed) platform::DeleteFile(backup_path);  // the package is still open here
  return true;
}

}  // namespace pelmo::vfs
