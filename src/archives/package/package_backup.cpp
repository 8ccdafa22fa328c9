#include "package/package_backup.h"

#include <algorithm>

#include "package/error.h"
#include "package/path.h"
#include "platform/file.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

using platform::Disposition;

constexpr uint32_t kFreeRunSize = 12;

std::optional<PackageHead> HeadOf(std::u16string_view path) {
  const auto io = VFS_IO::OpenFile(path, false, Disposition::kOpenExisting);
  return io ? ReadPackageHead(*io) : std::nullopt;
}

/// Packages whose names differ in their extension only have one place for their backups.
bool IsNeededElsewhere(std::u16string_view backup, std::u16string_view package,
                       const PackageUuid& uuid) {
  const std::optional<PackageHead> kept = HeadOf(backup);
  if (!kept || kept->dirty || kept->uuid == uuid) return false;

  const std::u16string folder = VFS_GetParentPath(package);
  const auto files = platform::ListFolder(folder);
  return files && std::ranges::any_of(*files, [&](const platform::FileInfo& file) {
           const std::u16string path = VFS_JoinPath(folder, platform::ToWide(file.name));
           if (file.is_folder() || !PathEqual(BackupPath(path), backup)) return false;
           const std::optional<PackageHead> head = HeadOf(path);
           return head && head->dirty && head->uuid == kept->uuid;
         });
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
  PackageHead marked = head;
  marked.dirty = true;
  return package->WriteAt(0, ByteView(PackHead(marked))) &&
         package->WriteAt(head.fdt_offset, ByteView(fdt)) &&
         package->WriteAt(head.name_table_offset, ByteView(names)) &&
         WriteFreeChain(runs, package) &&
         package->SetEndOfFile(head.name_table_offset + head.name_table_size) &&
         package->FlushFile() && WriteDirtyByte(package, false);
}

}  // namespace

std::optional<PackageHead> ReadPackageHead(const VFS_IO& io) {
  std::string bytes;
  if (!io.ReadText(0, kHeadSize, &bytes)) return std::nullopt;
  return UnpackHead(bytes);
}

bool WriteDirtyByte(VFS_IO* io, bool dirty) {
  const std::byte value{dirty};
  return io->WriteAt(kDirtyOffset, std::span(&value, 1)) && io->FlushFile();
}

std::unique_ptr<VFS_IO> BackUpPackage(std::u16string_view path, const PackageHead& head,
                                      std::string_view fdt, std::string_view names,
                                      const BlockRuns& free_runs) {
  const std::u16string backup_path = BackupPath(path);
  if (platform::PathExists(backup_path) && IsNeededElsewhere(backup_path, path, head.uuid)) {
    SetLastError(kErrorCreate);
    return nullptr;
  }
  PackageHead marked = head;
  marked.dirty = true;  // here: the backup is not complete
  ByteWriter out;
  out.Bytes(PackHead(marked)).Bytes(fdt).Bytes(names);
  for (const BlockRun& run : free_runs) out.U64(run.offset).U32(run.block_count);

  auto backup = VFS_IO::OpenFile(backup_path, true, Disposition::kCreateAlways);
  const bool complete = backup && backup->WriteAt(0, ByteView(out.bytes())) &&
                        backup->FlushFile() && WriteDirtyByte(backup.get(), false);
  return complete ? std::move(backup) : nullptr;
}

bool RepairPackage(std::u16string_view path, const PackageHead& head) {
  const std::u16string backup_path = BackupPath(path);
  auto backup = VFS_IO::OpenFile(backup_path, false, Disposition::kOpenExisting);
  std::optional<PackageHead> old_head;
  if (backup) old_head = ReadPackageHead(*backup);
  if (!old_head || old_head->dirty || old_head->uuid != head.uuid) return false;

  const auto package = VFS_IO::OpenFile(path, true, Disposition::kOpenExisting);
  if (!package) return false;
  const std::optional<PackageHead> now = ReadPackageHead(*package);
  if (now && !now->dirty) return true;  // somebody else was faster
  if (!Restore(*backup, *old_head, package.get())) return false;
  backup.reset();
  platform::DeleteFile(backup_path);  // while nobody else can begin to write the package
  return true;
}

}  // namespace pelmo::vfs
