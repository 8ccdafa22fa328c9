/*
 * Creates, loads, changes and closes a package. Load opens the file, repairs it first if it is
 * marked dirty, checks the key and reads the tables and free runs; for writing it also makes a
 * backup. After that, new entries and removals change only the tables in memory, while content
 * goes straight into blocks once MarkDirty has set the mark in the file. Close writes the tables
 * back through Flush, removes the mark, and lets Unload delete the backup if it is no longer
 * needed.
 */
#include "package/package.h"

#include <algorithm>
#include <utility>

#include "codec/encoding.h"
#include "package/error.h"
#include "package/package_backup.h"
#include "platform/error.h"
#include "platform/file.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

using platform::Disposition;
using platform::WideToUtf8;

constexpr uint32_t kNewestMinor = 1;

/// Whether the last file could not be opened because another process has it open.
bool IsInUse() { return platform::LastError() == platform::kSharingViolation; }

// Versions 2.0 and 2.1 can be used, 2.2 and 3.0 count as newer. Versions below 2 need no test
// here, since UnpackHead gives nothing for them.
bool IsNewer(const PackageHead& head) {
  return head.major_version > 2 || (head.major_version == 2 && head.minor_version > kNewestMinor);
}

}  // namespace

// Creating and loading

bool VFileSysBase::Create(std::u16string_view path, const PackageParameters& parameters) {
  // The zero `data_offset` and the empty key that PackageParameters allows are refused here, so
  // the caller must have replaced them by real values before.
  if (path.empty() || VFS_IsRelativePath(path) || VFS_IsZipEntryPath(path) ||
      parameters.block_size == 0 || parameters.block_size % 512 != 0 ||
      parameters.data_offset < kHeadSize || parameters.compress_type > kLzmaFilter ||
      parameters.key.empty() || parameters.key.size() > kLargestKey) {
    VFS_LogError("VFileSysBase::Create() 参数错误");
    return Fail(kErrorInvalidArgument);
  }
  if (VFS_PathExists(path)) {
    VFS_LogError("VFileSysBase::Create() 创建VFS包失败。{}已存在", WideToUtf8(path));
    return Fail(kErrorExists);
  }
  std::u16string folder = VFS_GetParentPath(path);
  if (folder.empty()) return Fail(kErrorInvalidArgument);
  if (!VFS_EnsureDirectory(folder)) {
    VFS_LogError("VFileSysBase::Create() 创建VFS包失败。{}父目录创建失败", WideToUtf8(path));
    return Fail(kErrorCreate);
  }
  // Both tables start at the data offset with a size of 0, which LoadTables takes as empty tables.
  // The first block will go to that same offset.
  PackageHead head{.block_size = parameters.block_size,
                   .data_offset = parameters.data_offset,
                   .fdt_offset = parameters.data_offset,
                   .name_table_offset = parameters.data_offset,
                   .compress_type = parameters.compress_type,
                   .key_digest = MakeKeyDigest(parameters.key),
                   .uuid = MakeUuid()};
  std::unique_ptr<VFS_IO> io = VFS_IO::OpenFile(path, true, Disposition::kCreateNew);
  if (!io) {
    VFS_LogError("VFileSysBase::Create() 创建{}文件失败", WideToUtf8(path));
    return false;
  }
  return io->WriteAt(0, ByteView(PackHead(head))) && io->CloseFile();
}

bool VFileSysBase::Load(RWFilterMgr* filters, std::u16string_view path, std::string_view key,
                        bool read_only, uint32_t* name_count) {
  *name_count = 0;
  filters_ = filters;
  path_ = path;
  // The backup lies beside the package, not beside a link to it. The real path may be no UTF-8.
  if (!VFS_IsZipEntryPath(path)) TryUtf8ToWide(platform::RealPath(path), &path_);
  bool repaired = false;
  // A dirty package is repaired even when it is loaded only for reading, because its tables cannot
  // be relied on before that.
  io_ = OpenWhole(path_, !read_only, &repaired);
  if (!io_) return false;
  // Unload is called directly, because Close does nothing until `loaded_` is set.
  if (!LoadTables(key, read_only)) {
    Unload();
    return false;
  }
  *name_count = tables_.name_count();
  loaded_ = true;
  // Set at the very end, so that no other step of the load can replace it.
  if (repaired) SetLastError(kErrorRepaired);
  return true;
}

/// Opens a package and reads its head, if this version of the library can use it.
std::unique_ptr<VFS_IO> VFileSysBase::OpenKnown(std::u16string_view path, bool write) {
  const bool in_zip = VFS_IsZipEntryPath(path);
  // A package in a ZIP is opened for reading even if writing was asked for. So an invalid or too
  // new package is reported as such before the refusal to write.
  auto io = VFS_IO::OpenFile(path, write && !in_zip, Disposition::kOpenExisting);
  // A path that does not exist goes on to the next test and is logged as an invalid package.
  if (!io && platform::PathExists(path)) {
    VFS_LogError("VFileSysBase::Load() 打开文件{}失败，终止加载VFS文件", WideToUtf8(path));
    return nullptr;
  }
  std::optional<PackageHead> head;
  if (io) head = ReadPackageHead(*io);
  if (!head) {
    VFS_LogError("VFileSysBase::Load() 无效的VFS文件{}，终止加载VFS文件", WideToUtf8(path));
    return nullptr;
  }
  if (IsNewer(*head)) {
    VFS_LogError("VFileSysBase::Load() VFS版本过低，当前版本：{}.{}，VFS文件版本：{}.{}", 2,
                 kNewestMinor, head->major_version, head->minor_version);
    SetLastError(kErrorTooNew);
    return nullptr;
  }
  if (in_zip && write) {
    VFS_LogError("VFileSysBase::Load() 不能以写模式打开ZIP中的VFS: {}文件", WideToUtf8(path));
    SetLastError(kErrorZipIsReadOnly);
    return nullptr;
  }
  // Set only after all checks have passed. OpenWhole reads the dirty mark from it right after this
  // call.
  head_ = *head;
  return io;
}

/// Opens a package whose tables are whole, if need be after a repair.
std::unique_ptr<VFS_IO> VFileSysBase::OpenWhole(std::u16string_view path, bool write,
                                                bool* repaired) {
  constexpr int kMostRepairs = 3;  // another writer may be killed right after a repair
  // Each round opens the file and reads its head again, since a repair has changed what was read
  // before.
  for (int i = 0; i < kMostRepairs; ++i) {
    std::unique_ptr<VFS_IO> io = OpenKnown(path, write);
    if (!io || !head_.dirty) return io;
    // RepairPackage gets only the path and has to open the file itself, so our own handle must not
    // stand in its way.
    io.reset();
    if (VFS_IsZipEntryPath(path)) {
      SetLastError(kErrorRepairFailed);
      return nullptr;
    }
    // Clears what an earlier call left behind, so that IsInUse below judges the repair alone.
    platform::SetLastError(platform::kNoError);
    if (!RepairPackage(path)) break;
    *repaired = true;
  }
  VFS_LogError("VFileSysBase::Load() 修复VFS包{}失败，终止加载VFS文件", WideToUtf8(path));
  SetLastError(IsInUse() ? kErrorOpen : kErrorRepairFailed);  // in use: another process repairs it
  return nullptr;
}

bool VFileSysBase::LoadTables(std::string_view key, bool read_only) {
  // Only digests are compared here. The tables are decoded with the key in `filters_`, which must
  // be the same one, and a wrong key is reported before anything is decoded with it.
  if (MakeKeyDigest(key) != head_.key_digest) {
    VFS_LogError("VFileSysBase::Load() 密钥错误，打开vfs包{}失败", WideToUtf8(path_));
    return Fail(kErrorWrongKey);
  }
  std::string names, fdt;
  if (!ReadTable(head_.name_table_offset, head_.name_table_size, &names)) {
    VFS_LogError("VFileSysBase::Load() 读取Name Table失败");
    return false;
  }
  if (!tables_.ParseNameTable(names, head_.name_table_coding, filters_->aes())) {
    VFS_LogError("VFileSysBase::Load() 解析Name Table失败");
    return false;
  }
  if (!ReadTable(head_.fdt_offset, head_.fdt_size, &fdt)) {
    VFS_LogError("VFileSysBase::Load() 读取FDT失败");
    return false;
  }
  if (!tables_.ParseFDT(fdt, filters_->aes()) || !tables_.HasParents()) {
    VFS_LogError("VFileSysBase::Load() 解析FDT失败");
    return false;
  }
  // The block area ends where the tables begin, so a new run at its end overwrites them. That is
  // why the backup must exist before the first write.
  blocks_ = BlockArea(io_.get(), head_.block_size, head_.fdt_offset);
  if (!blocks_.ReadFreeRuns(head_.fbl_offset)) {
    VFS_LogError("VFileSysBase::Load() 读取FBL失败");
    return false;
  }
  if (read_only) return true;
  // The new place of the tables and the new writer must be in the head before the backup is made
  // from it. MarkDirty later writes the same writer into the package, which ties the two together.
  PlaceTablesLast();
  head_.writer = MakeUuid();
  backup_ = BackUpPackage(*io_, path_, head_, fdt, names, blocks_.free_runs());
  if (backup_) return true;
  VFS_LogError("VFileSysBase::Load() 备份VFS到临时文件失败");
  return false;
}

bool VFileSysBase::ReadTable(uint64_t offset, uint32_t size, std::string* table) const {
  // An empty table is a success and leaves the string empty; nothing is read.
  return size == 0 || io_->ReadText(offset, size, table);
}

/// New runs overwrite the place of the tables, so no run may lie behind that. In packages that
/// early versions converted from the old format the tables may lie anywhere: they move to the end
/// then.
void VFileSysBase::PlaceTablesLast() {
  // The tables stay if they reach the end of the file and all free runs end before them. With the
  // FDT at 8192, 1000 bytes long, and 808 bytes of names, the end is 10000, which fits a file of
  // 10000 bytes but not one of 12000. A move changes only the head in memory; Flush writes the
  // tables to their new place.
  const auto is_before = [this](const BlockRun& run) {
    return run.offset + run.size(head_.block_size) <= head_.fdt_offset;
  };
  const uint64_t end = head_.fdt_offset + head_.fdt_size + head_.name_table_size;
  if (head_.fdt_offset >= kHeadSize && end >= io_->size() &&
      std::ranges::all_of(blocks_.free_runs(), is_before)) {
    return;
  }
  head_.fdt_offset = std::max(io_->size(), head_.data_offset);
  head_.name_table_offset = head_.fdt_offset + head_.fdt_size;
  blocks_.MoveEnd(head_.fdt_offset);
}

// Reading

bool VFileSysBase::LocateRuns(PackageEntry& entry) {
  const FileRecord& record = entry.record;
  // Runs are looked up once and kept in the entry until WriteFile clears them. A first run of 0
  // means there is no content, which is a success with no runs.
  if (!entry.runs.empty() || record.first_run == 0) return true;
  PlacedRuns runs;
  if (!blocks_.Locate(record.first_run, record.saved_size, &runs)) {
    VFS_LogError("VFileSysBase::InternalReadFile() 读取数据块的头部失败");
    return false;
  }
  // Stored only after success, so a failed lookup leaves the entry without runs and the next read
  // tries again.
  entry.runs = std::move(runs);
  return true;
}

bool VFileSysBase::ReadData(PackageEntry& entry, uint64_t position, std::span<std::byte> buffer) {
  if (!LocateRuns(entry)) return false;
  if (blocks_.Read(entry.runs, position, buffer)) return true;
  VFS_LogError("VFileSysBase::InternalReadFile() 读取数据块失败");
  return Fail(kErrorRead);
}

bool VFileSysBase::ReadData(PackageEntry& entry, uint64_t position, uint32_t size, Buffer* out) {
  if (!LocateRuns(entry)) return false;
  // Checked before memory is taken: 20 bytes from position 90 fail when the runs end at 100.
  // Without runs the end is 0, and only an empty read at position 0 passes.
  const uint64_t end = entry.runs.empty() ? 0 : entry.runs.back().end;
  if (position + size > end) return Fail(kErrorRead);
  return out->SetBufferSize(size) && out->SetSize(size) &&
         ReadData(entry, position, std::span(out->data(), size));
}

// Writing

/// Sets or removes the mark in the file. The backup is needed from the first attempt to set the
/// mark until the mark has surely been removed.
bool VFileSysBase::MarkDirty(bool dirty) {
  // Writers call this before each change, but only the first call touches the file.
  // `needs_backup_` is set before the attempt, because a write that reports failure may still have
  // reached the file. If removing the mark fails, both flags stay set and Unload keeps the backup.
  if (marked_dirty_ == dirty) return true;
  needs_backup_ = true;
  head_.dirty = dirty;
  if (!dirty) head_.writer = {};
  if (!WriteMark(io_.get(), head_)) return false;
  marked_dirty_ = needs_backup_ = dirty;
  return true;
}

bool VFileSysBase::CreateFile(std::u16string_view path, bool is_folder, uint8_t filter_id,
                              uint32_t piece_size) {
  // Changes only the tables in memory, so no mark is needed yet. `modified_` makes Close write
  // them.
  if (!io_) return Fail(kErrorNotFound);  // the package is closed
  const PackageTables::Entries& entries = tables_.entries();
  const std::u16string_view parent = ParentInPackage(path);
  // Only the root has no parent, and it can only be a folder.
  if (parent.empty()) {
    if (!is_folder) {
      VFS_LogError("VFileSysBase::CreateFile() 创建文件{}失败，路径为根目录", WideToUtf8(path));
      return Fail(kErrorIsFolder);
    }
  } else {
    const auto folder = entries.find(parent);
    if (folder == entries.end()) {
      VFS_LogError("VFileSysBase::CreateFile() 创建文件{}失败，父目录不存在", WideToUtf8(path));
      return Fail(kErrorNoParent);
    }
    if (!folder->second.record.is_folder()) {
      VFS_LogError("VFileSysBase::CreateFile() 创建文件{}失败，父路径为文件", WideToUtf8(path));
      return Fail(kErrorParentIsFile);
    }
  }
  if (entries.contains(path)) {
    VFS_LogError("VFileSysBase::CreateFile 创建文件{}失败，文件已经存在", WideToUtf8(path));
    return Fail(kErrorExists);
  }
  // The packed name is thrown away. The call finds out now whether the name can be stored, as a
  // failure in Flush would cost all changes instead of this one.
  if (!PackageTables::PackName(path, head_.name_table_coding, filters_->aes())) return false;

  if (is_folder) {
    tables_.Add(path, {.attributes = kFolder});
  } else {
    // A filter id of 0 means no filter. The piece size is kept even then, but FileRecord::is_split
    // ignores it.
    tables_.Add(path, {.attributes = filter_id != 0 ? kFilteredFile : kPlainFile,
                       .filter_id = filter_id,
                       .piece_size = piece_size});
  }
  modified_ = true;
  return true;
}

bool VFileSysBase::WriteFile(std::u16string_view path, std::span<const std::byte> data,
                             uint32_t content_total, uint32_t content_part) {
  // Content may arrive in several calls, and `pending_` keeps the open chain between them. A file
  // of 100000 bytes written in parts of 65536 and 34464 leaves `pending_` after the second call.
  PackageEntry* entry = tables_.FindEntry(path);
  if (entry == nullptr) return false;
  FileRecord& record = entry->record;
  if (record.is_folder()) return Fail(kErrorIsFolder);
  auto pending = pending_.find(path);
  // A file with content and no pending write is complete. To get new content of another length it
  // must be deleted and created again.
  if (pending == pending_.end() && record.first_run != 0) {
    VFS_LogError("VFileSysBase::WriteFile() 分配空间失败，文件已被分配空间");
    return Fail(kErrorFileHasContent);
  }
  // The record holds sizes in 32 bits. This check stands before MarkDirty, so a refused write does
  // not touch the file.
  if (uint64_t{record.saved_size} + data.size() > UINT32_MAX) return Fail(kErrorInvalidArgument);
  if (!MarkDirty(true)) return false;
  if (pending == pending_.end()) pending = pending_.try_emplace(std::u16string(path)).first;
  PendingWrite& write = pending->second;
  if (!blocks_.Append(&write.chain, data)) {
    VFS_LogError("VFileSysBase::WriteFile() 写数据失败");
    return false;
  }
  record.saved_size += static_cast<uint32_t>(data.size());
  record.origin_size = content_total;
  record.first_run = write.chain.first;
  // Runs kept from an earlier read do not cover the bytes just added.
  entry->runs.clear();
  write.content_done += content_part;
  if (write.content_done >= content_total) pending_.erase(pending);
  modified_ = true;
  return true;
}

bool VFileSysBase::OverwriteData(PackageEntry& entry, uint64_t position,
                                 std::span<const std::byte> data) {
  // The runs are located before the mark is set, so a broken chain leaves the file unmarked. The
  // tables do not change, but `marked_dirty_` still makes Close flush and remove the mark.
  return LocateRuns(entry) && MarkDirty(true) && blocks_.Overwrite(entry.runs, position, data);
}

bool VFileSysBase::DeleteFile(std::u16string_view path) {
  if (path == u"\\") {
    VFS_LogError("VFileSysBase::DeleteFile() 不能删除根目录");
    return Fail(kErrorRootStays);
  }
  const std::u16string_view parent = ParentInPackage(path);
  if (!tables_.entries().contains(parent)) {
    VFS_LogError("VFileSysBase::DeleteFile() 删除文件{}失败，查找父目录{}失败", WideToUtf8(path),
                 WideToUtf8(parent));
    return Fail(kErrorNotFound);
  }
  const PackageEntry* entry = tables_.FindEntry(path);
  if (entry == nullptr) return false;
  if (tables_.FindChild(path, {}) != nullptr) {
    VFS_LogError("VFileSysBase::DeleteFile() 删除目录{}失败，目录不为空", WideToUtf8(path));
    return Fail(kErrorFolderNotEmpty);
  }
  BlockRuns runs;
  // The chain is read before anything changes, so a failure here leaves the entry and its blocks
  // as they were.
  if (!blocks_.ReadChain(entry->record.first_run, entry->record.saved_size, &runs)) return false;
  blocks_.Release(runs);
  // Otherwise a new file of the same name would continue the chain of the deleted one, whose
  // blocks have been released.
  pending_.erase(std::u16string(path));
  tables_.Remove(path);
  modified_ = true;
  return true;
}

void VFileSysBase::SetKeyDigest(const KeyDigest& digest) {
  head_.key_digest = digest;
  // Makes Close write the tables again even if no file has changed.
  modified_ = true;
}

bool VFileSysBase::HasFilesWithFilter(uint8_t filter_id) const {
  return std::ranges::any_of(tables_.entries(), [=](const auto& entry) {
    return entry.second.record.is_filtered() && entry.second.record.filter_id == filter_id;
  });
}

// Closing

/// The tables come first: the head must say where they really lie.
bool VFileSysBase::Flush() {
  std::string fdt, names;
  // Both tables are built in memory before the mark is set, so a failure to build them does not
  // mark the file.
  if (!tables_.BuildFDT(filters_->aes(), &fdt) ||
      !tables_.BuildNameTable(head_.name_table_coding, filters_->aes(), &names) ||
      !MarkDirty(true)) {
    return false;
  }
  // Released runs are taken back before the end of the block area is read, and the offsets follow
  // from that end. With an end of 20480 and an FDT of 1000 bytes, the names start at 21480.
  head_.fbl_offset = blocks_.ReclaimReleased();
  head_.fdt_offset = blocks_.end();
  head_.fdt_size = static_cast<uint32_t>(fdt.size());
  head_.name_table_offset = head_.fdt_offset + fdt.size();
  head_.name_table_size = static_cast<uint32_t>(names.size());
  head_.dirty = true;
  // The head goes out with the mark still set, so a process killed during these writes leaves a
  // package that the next load repairs. Cutting the file drops remains of longer tables, and
  // FlushFile comes before Close removes the mark.
  return WriteFreeChain(blocks_.free_runs(), io_.get()) &&
         io_->WriteAt(0, ByteView(PackHead(head_))) &&
         io_->WriteAt(head_.fdt_offset, ByteView(fdt)) &&
         io_->WriteAt(head_.name_table_offset, ByteView(names)) &&
         io_->SetEndOfFile(head_.name_table_offset + names.size()) && io_->FlushFile();
}

bool VFileSysBase::Close() {
  // A second call, the destructor after a Close, and an object whose load failed all end here with
  // success.
  if (!std::exchange(loaded_, false)) return true;
  // A write that failed has changed no table, but has marked the file.
  const bool success = !(modified_ || marked_dirty_) || (Flush() && MarkDirty(false));
  // Runs after a failure too. `needs_backup_` is then still set if the file may carry the mark, so
  // the backup stays for the next load.
  Unload();
  return success;
}

void VFileSysBase::Unload() {
  // The backup's handle is closed before the file is deleted, and the flag is read before it is
  // reset below.
  if (backup_) {
    backup_.reset();
    if (!needs_backup_) platform::DeleteFile(BackupPath(path_));
  }
  io_.reset();
  tables_.Clear();
  blocks_ = {};
  pending_.clear();
  head_ = {};
  modified_ = marked_dirty_ = needs_backup_ = false;
}

// What a package says of itself

bool VFileSysBase::GetPackageInfo(VFSInfo* info) const {
  // Needs only the open file, the head and the free runs, not the tables. `customKey` compares
  // with the present default key, so SetDefaultKey can change the answer, and 5 GiB of free space
  // are reported as 4294967295.
  if (!io_) return false;
  *info = {.majorVersion = static_cast<uint16_t>(head_.major_version),
           .minorVersion = static_cast<uint16_t>(head_.minor_version),
           .compressType = head_.compress_type,
           .customKey = head_.key_digest != MakeKeyDigest(DefaultKey()),
           .blockSize = head_.block_size,
           .dataOffset = head_.data_offset,
           .freeBytes = static_cast<uint32_t>(std::min<uint64_t>(blocks_.free_bytes(), UINT32_MAX)),
           .uuid = head_.uuid};
  return true;
}

bool VFileSysBase::GetPackageInfoByPath(std::u16string_view path, VFSInfo* info) {
  // Never sets `loaded_`, so the destructor's Close writes nothing. No key is needed, because
  // neither table is read.
  VFileSysBase package;
  package.io_ = VFS_IO::OpenFile(path, false, Disposition::kOpenExisting);
  if (!package.io_) return false;
  const std::optional<PackageHead> head = ReadPackageHead(*package.io_);
  if (!head) return false;
  package.head_ = *head;
  package.blocks_ = BlockArea(package.io_.get(), head->block_size, head->fdt_offset);
  return package.blocks_.ReadFreeRuns(head->fbl_offset) && package.GetPackageInfo(info);
}

}  // namespace pelmo::vfs
