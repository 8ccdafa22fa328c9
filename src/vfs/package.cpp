#include "vfs/package.h"

#include <zlib.h>

#include <algorithm>

#include "platform/error.h"
#include "platform/file.h"
#include "platform/text.h"
#include "vfs/error.h"

namespace pelmo::vfs {
namespace {

using platform::Disposition;
using platform::ToUtf8;

constexpr uint32_t kNewestMinor = 1;
constexpr uint32_t kLargestFdtRecord = 512;
constexpr uint32_t kLargestStoredName = 510;
constexpr uint32_t kFreeRunSize = 12;

uint32_t Crc(ByteView bytes) {
  return static_cast<uint32_t>(
      crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), static_cast<uInt>(bytes.size())));
}

std::span<std::byte> Writable(std::string* text) {
  return std::as_writable_bytes(std::span(text->data(), text->size()));
}

bool ReadText(const VFS_IO& io, uint64_t offset, uint64_t size, std::string* text) {
  if (offset > io.size() || size > io.size() - offset) return Fail(kErrorRead);
  text->resize(size);
  return io.ReadAt(offset, Writable(text));
}

/// The root has no parent.
std::u16string_view ParentOf(std::u16string_view path) {
  if (path == u"\\") return {};
  size_t separator = path.rfind(u'\\');
  return separator == 0 ? u"\\" : path.substr(0, separator == path.npos ? 0 : separator);
}

bool SetDirtyByte(VFS_IO* io, bool dirty) {
  std::byte value{dirty};
  return io->WriteAt(kDirtyOffset, std::span(&value, 1)) && io->FlushFile();
}

/// Whether that is why the last file could not be opened.
bool IsInUse() { return platform::LastError() == platform::kSharingViolation; }

bool IsNewer(const PackageHead& head) {
  return head.major_version > 2 || (head.major_version == 2 && head.minor_version > kNewestMinor);
}

}  // namespace

// Creating and loading

bool VFileSysBase::Create(std::u16string_view path, const PackageParameters& parameters) {
  if (path.empty() || VFS_IsRelativePath(path) || VFS_IsZipEntryPath(path) ||
      parameters.block_size == 0 || parameters.block_size % 512 != 0 ||
      parameters.data_offset < kHeadSize || parameters.compress_type > kLzmaFilter ||
      parameters.key.empty() || parameters.key.size() > kLargestKey) {
    VFS_LogError("VFileSysBase::Create() 参数错误");
    return Fail(kErrorInvalidArgument);
  }
  if (VFS_PathExists(path)) {
    VFS_LogError("VFileSysBase::Create() 创建VFS包失败。{}已存在", ToUtf8(path));
    return Fail(kErrorExists);
  }
  std::u16string folder = VFS_GetParentPath(path);
  if (folder.empty()) return Fail(kErrorInvalidArgument);
  if (!VFS_EnsureDirectory(folder)) {
    VFS_LogError("VFileSysBase::Create() 创建VFS包失败。{}父目录创建失败", ToUtf8(path));
    return Fail(kErrorCreate);
  }
  PackageHead head{.block_size = parameters.block_size,
                   .data_offset = parameters.data_offset,
                   .fdt_offset = parameters.data_offset,
                   .name_table_offset = parameters.data_offset,
                   .compress_type = parameters.compress_type,
                   .key_digest = MakeKeyDigest(parameters.key),
                   .uuid = MakeUuid()};
  std::unique_ptr<VFS_IO> io = VFS_IO::OpenFile(path, true, Disposition::kCreateNew);
  if (!io) {
    VFS_LogError("VFileSysBase::Create() 创建{}文件失败", ToUtf8(path));
    return false;
  }
  return io->WriteAt(0, ByteView(PackHead(head))) && io->CloseFile();
}

std::optional<PackageHead> VFileSysBase::ReadHead(const VFS_IO& io) {
  std::string bytes;
  if (!ReadText(io, 0, kHeadSize, &bytes)) return std::nullopt;
  return UnpackHead(bytes);
}

bool VFileSysBase::Load(RWFilterMgr* filters, std::u16string_view path, std::string_view key,
                        bool read_only, uint32_t* name_count) {
  *name_count = 0;
  filters_ = filters;
  path_ = path;
  bool repaired = false;
  io_ = OpenWhole(path, !read_only, &repaired);
  if (!io_) return false;
  if (!LoadTables(key, read_only)) {
    Unload();
    return false;
  }
  *name_count = static_cast<uint32_t>(names_.size());
  loaded_ = true;
  if (repaired) SetLastError(kErrorRepaired);
  return true;
}

/// Opens a package and reads its head, if this version of the library can use it.
std::unique_ptr<VFS_IO> VFileSysBase::OpenKnown(std::u16string_view path, bool write) {
  const bool in_zip = VFS_IsZipEntryPath(path);
  auto io = VFS_IO::OpenFile(path, write && !in_zip, Disposition::kOpenExisting);
  if (!io && IsInUse()) {
    VFS_LogError("VFileSysBase::Load() 打开文件{}失败，终止加载VFS文件", ToUtf8(path));
    return nullptr;
  }
  std::optional<PackageHead> head;
  if (io) head = ReadHead(*io);
  if (!head) {
    VFS_LogError("VFileSysBase::Load() 无效的VFS文件{}，终止加载VFS文件", ToUtf8(path));
    return nullptr;
  }
  if (IsNewer(*head)) {
    VFS_LogError("VFileSysBase::Load() VFS版本过低，当前版本：{}.{}，VFS文件版本：{}.{}", 2,
                 kNewestMinor, head->major_version, head->minor_version);
    SetLastError(kErrorTooNew);
    return nullptr;
  }
  if (in_zip && write) {
    VFS_LogError("VFileSysBase::Load() 不能以写模式打开ZIP中的VFS: {}文件", ToUtf8(path));
    SetLastError(kErrorZipIsReadOnly);
    return nullptr;
  }
  head_ = *head;
  return io;
}

/// Opens a package whose tables are whole, if need be after a repair.
std::unique_ptr<VFS_IO> VFileSysBase::OpenWhole(std::u16string_view path, bool write,
                                                bool* repaired) {
  constexpr int kMostRepairs = 3;  // another process may die just as we look
  for (int i = 0; i < kMostRepairs; ++i) {
    std::unique_ptr<VFS_IO> io = OpenKnown(path, write);
    if (!io || !head_.dirty) return io;
    io.reset();
    if (VFS_IsZipEntryPath(path)) {
      SetLastError(kErrorRepairFailed);
      return nullptr;
    }
    platform::SetLastError(platform::kNoError);
    if (!Repair(path, head_)) break;
    *repaired = true;
  }
  VFS_LogError("VFileSysBase::Load() 修复VFS包{}失败，终止加载VFS文件", ToUtf8(path));
  SetLastError(IsInUse() ? kErrorOpen : kErrorRepairFailed);  // somebody else may be repairing it
  return nullptr;
}

/// Puts back what the backup holds. Only a complete backup of this very package will do.
bool VFileSysBase::Repair(std::u16string_view path, const PackageHead& head) {
  const std::u16string backup_path = BackupPath(path);
  auto backup = VFS_IO::OpenFile(backup_path, false, Disposition::kOpenExisting);
  std::optional<PackageHead> old_head;
  if (backup) old_head = ReadHead(*backup);
  if (!old_head || old_head->dirty || old_head->uuid != head.uuid) return false;

  auto package = VFS_IO::OpenFile(path, true, Disposition::kOpenExisting);
  if (!package) return false;
  std::optional<PackageHead> now = ReadHead(*package);
  if (now && !now->dirty) return true;  // somebody else was faster
  if (!RestoreFrom(*backup, *old_head, package.get())) return false;
  backup.reset();
  platform::DeleteFile(backup_path);  // while nobody else can begin to write the package
  return true;
}

bool VFileSysBase::RestoreFrom(const VFS_IO& backup, const PackageHead& head, VFS_IO* package) {
  PackageHead marked = head;
  marked.dirty = true;
  if (head.fdt_offset < kHeadSize) return false;
  std::string fdt, names, free;
  const uint64_t free_offset = uint64_t{kHeadSize} + head.fdt_size + head.name_table_size;
  if (!ReadText(backup, kHeadSize, head.fdt_size, &fdt) ||
      !ReadText(backup, uint64_t{kHeadSize} + head.fdt_size, head.name_table_size, &names) ||
      !ReadText(backup, free_offset, backup.size() - std::min(backup.size(), free_offset), &free)) {
    return false;
  }
  BlockRuns runs;
  for (ByteReader in(free); in.left() >= kFreeRunSize;) {
    uint64_t offset = in.U64();
    if (offset < kHeadSize) return false;
    runs.push_back({offset, in.U32()});
  }
  return package->WriteAt(0, ByteView(PackHead(marked))) &&
         package->WriteAt(head.fdt_offset, ByteView(fdt)) &&
         package->WriteAt(head.name_table_offset, ByteView(names)) &&
         WriteFreeChain(runs, package) &&
         package->SetEndOfFile(head.name_table_offset + head.name_table_size) &&
         package->FlushFile() && SetDirtyByte(package, false);
}

bool VFileSysBase::ReadTable(uint64_t offset, uint32_t size, std::string* table) const {
  return size == 0 || ReadText(*io_, offset, size, table);
}

bool VFileSysBase::LoadTables(std::string_view key, bool read_only) {
  if (MakeKeyDigest(key) != head_.key_digest) {
    VFS_LogError("VFileSysBase::Load() 密钥错误，打开vfs包{}失败", ToUtf8(path_));
    return Fail(kErrorWrongKey);
  }
  std::string names, fdt;
  if (!ReadTable(head_.name_table_offset, head_.name_table_size, &names)) {
    VFS_LogError("VFileSysBase::Load() 读取Name Table失败");
    return false;
  }
  if (!ParseNameTable(names)) {
    VFS_LogError("VFileSysBase::Load() 解析Name Table失败");
    return false;
  }
  if (!ReadTable(head_.fdt_offset, head_.fdt_size, &fdt)) {
    VFS_LogError("VFileSysBase::Load() 读取FDT失败");
    return false;
  }
  if (!ParseFDT(fdt) || !HasParents()) {
    VFS_LogError("VFileSysBase::Load() 解析FDT失败");
    return false;
  }
  if (head_.fbl_offset != 0 && !ReadRunChain(head_.fbl_offset, 0, &free_runs_)) {
    VFS_LogError("VFileSysBase::Load() 读取FBL失败");
    return false;
  }
  if (read_only) return true;
  PlaceTablesLast();
  if (WriteBackup(fdt, names)) return true;
  VFS_LogError("VFileSysBase::Load() 备份VFS到临时文件失败");
  return false;
}

bool VFileSysBase::ParseNameTable(std::string_view table) {
  Buffer plain;
  ByteReader in(table);
  while (in.left() > 0) {
    uint32_t size = in.U16();
    ByteView stored = in.Bytes(size);
    if (!in.ok() || size == 0 || size > kLargestNameRecord) return Fail(kErrorBadName);
    std::string_view name = stored.text();
    if (head_.name_table_coding == 1) {
      if (!filters_->aes().Decode(stored, &plain, 0) || plain.size() > kLargestNameRecord) {
        VFS_LogError("VFileSysBase::ParseNameTable() VFS_NAME_TABLE_ENTRY解密失败");
        return false;
      }
      name = ByteView(plain.data(), plain.size()).text();
    } else if (head_.name_table_coding != 0) {
      name = {};
    }
    names_.push_back({platform::ToWide(name), entries_.end()});
  }
  return true;
}

bool VFileSysBase::ParseFDT(std::string_view table) {
  constexpr uint32_t kRecordHead = 6;
  Buffer plain;
  ByteReader in(table);
  while (in.left() > 0) {
    uint32_t size = in.U16(), crc = in.U32();
    ByteView stored = in.Bytes(size);
    if (!in.ok() || size == 0 || size + kRecordHead > kLargestFdtRecord) {
      VFS_LogError("VFileSysBase::ParseFDT() 无效的VFS_FDT_ENTRY大小");
      return Fail(kErrorBadRecord);
    }
    if (!filters_->aes().Decode(stored, &plain, 0)) {
      VFS_LogError("VFileSysBase::ParseFDT() VFS_FDT_ENTRY解密失败");
      return false;
    }
    if (Crc(plain) != crc) {
      VFS_LogError("VFileSysBase::ParseFDT() FDT项CRC校验失败");
      return Fail(kErrorRecordChecksum);
    }
    std::optional<FileRecord> record = UnpackRecord(plain);
    if (!record) {
      VFS_LogError("VFileSysBase::ParseFDT() 无效的VFS_FDT_ENTRY大小");
      return Fail(kErrorBadRecord);
    }
    if (record->name_index >= names_.size()) {
      VFS_LogError("VFileSysBase::ParseFDT() 解析FDT失败，未在NameTable中找到项{}",
                   record->name_index);
      return Fail(kErrorRecordWithoutName);
    }
    Name& name = names_[record->name_index];
    size_t count = entries_.size();
    Entries::iterator entry =
        entries_.try_emplace(entries_.end(), name.path, PackageEntry{*record, {}});
    if (entries_.size() == count) {
      VFS_LogError("VFileSysBase::ParseFDT() 解析FDT失败，出现重名文件{}", ToUtf8(name.path));
      return Fail(kErrorSameName);
    }
    name.entry = entry;
  }
  return true;
}

/// A folder's descendants stand right behind it: so the last folder that holds an entry is found
/// among those that led to the one before.
bool VFileSysBase::HasParents() const {
  std::vector<std::u16string_view> open_folders;
  for (const auto& [path, entry] : entries_) {
    std::u16string_view parent = ParentOf(path);
    while (!open_folders.empty() && !PathEqual(open_folders.back(), parent))
      open_folders.pop_back();
    if (open_folders.empty() && !parent.empty()) return Fail(kErrorNoParent);
    if (entry.record.is_folder()) open_folders.push_back(path);
  }
  return true;
}

/// New runs go where the tables are, which should lie behind all others. In packages that were
/// converted from the old format long ago they may stand anywhere.
void VFileSysBase::PlaceTablesLast() {
  auto is_before = [this](uint64_t run) { return run < head_.fdt_offset; };
  bool are_last = head_.fdt_offset >= kHeadSize &&
                  std::ranges::all_of(free_runs_, is_before, &BlockRun::offset) &&
                  std::ranges::all_of(entries_, [&](const auto& e) {
                    return is_before(e.second.record.first_run);
                  });
  if (are_last) return;
  head_.fdt_offset = std::max(io_->size(), head_.data_offset);
  head_.name_table_offset = head_.fdt_offset + head_.fdt_size;
}

/// Packages whose names differ in their extension only have one place for their backups.
bool VFileSysBase::IsBackupNeededElsewhere(std::u16string_view backup) const {
  std::unique_ptr<VFS_IO> io = VFS_IO::OpenFile(backup, false, Disposition::kOpenExisting);
  std::optional<PackageHead> kept;
  if (io) kept = ReadHead(*io);
  if (!kept || kept->dirty || kept->uuid == head_.uuid) return false;

  std::u16string folder = VFS_GetParentPath(path_);
  auto files = platform::ListFolder(folder);
  return files && std::any_of(files->begin(), files->end(), [&](const platform::FileInfo& file) {
           std::u16string path = VFS_JoinPath(folder, platform::ToWide(file.name));
           if (file.is_folder() || !PathEqual(BackupPath(path), backup)) return false;
           auto other = VFS_IO::OpenFile(path, false, Disposition::kOpenExisting);
           std::optional<PackageHead> head;
           if (other) head = ReadHead(*other);
           return head && head->dirty && head->uuid == kept->uuid;
         });
}

bool VFileSysBase::WriteBackup(std::string_view fdt, std::string_view names) {
  std::u16string path = BackupPath(path_);
  if (platform::PathExists(path) && IsBackupNeededElsewhere(path)) return Fail(kErrorCreate);
  PackageHead head = head_;
  head.dirty = true;  // here: the backup is not complete
  ByteWriter out;
  out.Bytes(PackHead(head)).Bytes(fdt).Bytes(names);
  for (const BlockRun& run : free_runs_) out.U64(run.offset).U32(run.block_count);

  backup_ = VFS_IO::OpenFile(path, true, Disposition::kCreateAlways);
  return backup_ && backup_->WriteAt(0, ByteView(out.bytes())) && backup_->FlushFile() &&
         SetDirtyByte(backup_.get(), false);
}

// Looking up

PackageEntry* VFileSysBase::FindEntry(std::u16string_view path) {
  auto found = entries_.find(path);
  if (found != entries_.end()) return &found->second;
  SetLastError(kErrorNotFound);
  return nullptr;
}

PackageEntry* VFileSysBase::GetEntry(uint32_t name_index) {
  if (name_index < names_.size() && names_[name_index].entry != entries_.end()) {
    return &names_[name_index].entry->second;
  }
  SetLastError(kErrorNotFound);
  return nullptr;
}

bool VFileSysBase::GetFileIndex(std::u16string_view path, uint32_t* name_index) {
  const PackageEntry* entry = FindEntry(path);
  if (entry != nullptr) *name_index = entry->record.name_index;
  return entry != nullptr;
}

bool VFileSysBase::GetFileName(uint32_t name_index, std::u16string* path) const {
  if (name_index >= names_.size()) return Fail(kErrorNotFound);
  *path = names_[name_index].path;
  return true;
}

const VFileSysBase::Entries::value_type* VFileSysBase::FindChild(std::u16string_view folder,
                                                                 std::u16string_view previous) {
  auto next = entries_.upper_bound(previous.empty() ? folder : previous);
  if (!previous.empty()) {
    while (next != entries_.end() && VFS_IsSubPath(previous, next->first)) ++next;
  }
  bool inside = next != entries_.end() && PathEqual(ParentOf(next->first), folder);
  return inside ? &*next : nullptr;
}

// Reading

bool VFileSysBase::ReadRunChain(uint64_t first, uint64_t limit, BlockRuns* runs) const {
  // The last run may not be filled yet, and the file end within it.
  const uint64_t end = std::max(io_->size(), new_runs_end_);
  uint64_t payload = 0, total = 0;
  for (uint64_t offset = first; offset != 0 && (limit == 0 || payload < limit);) {
    std::array<std::byte, kBlockHeadSize> head;
    if (!io_->ReadAt(offset, head)) return false;
    ByteReader in(head);
    bool has_tag = in.Text(4) == "data";
    BlockRun run{offset, in.U32()};
    total += run.size(head_.block_size);
    // No run leaves the file, and no chain is longer than it: such a one would be a loop.
    if (!has_tag || run.block_count == 0 || total > end ||
        run.size(head_.block_size) > end - offset) {
      return Fail(kErrorBadBlock);
    }
    runs->push_back(run);
    payload += run.payload(head_.block_size);
    offset = in.U64();
  }
  return true;
}

bool VFileSysBase::LocateRuns(PackageEntry& entry) {
  if (!entry.runs.empty() || entry.record.first_run == 0) return true;
  BlockRuns runs;
  if (!ReadRunChain(entry.record.first_run, entry.record.saved_size, &runs)) {
    VFS_LogError("VFileSysBase::InternalReadFile() 读取数据块的头部失败");
    return false;
  }
  uint64_t end = 0;
  for (const BlockRun& run : runs) {
    end += run.payload(head_.block_size);
    entry.runs.push_back({end, run});
  }
  return true;
}

namespace {

/// Calls `step` with the place in the file of each part of the range, in order.
template <typename Part, typename Step>
bool ForEachPart(const std::vector<PackageEntry::PlacedRun>& runs, uint32_t block_size,
                 uint64_t position, std::span<Part> bytes, const Step& step) {
  auto placed = std::upper_bound(runs.begin(), runs.end(), position,
                                 [](uint64_t at, const auto& run) { return at < run.end; });
  while (!bytes.empty() && placed != runs.end()) {
    size_t size = std::min<uint64_t>(bytes.size(), placed->end - position);
    uint64_t start = placed->end - placed->run.payload(block_size);
    if (!step(placed->run.offset + kBlockHeadSize + (position - start), bytes.first(size))) {
      return false;
    }
    bytes = bytes.subspan(size);
    position += size;
    ++placed;
  }
  return bytes.empty() || Fail(kErrorRead);
}

}  // namespace

bool VFileSysBase::ReadData(PackageEntry& entry, uint64_t position, std::span<std::byte> buffer) {
  if (!LocateRuns(entry)) return false;
  auto read = [this](uint64_t offset, std::span<std::byte> part) {
    return io_->ReadAt(offset, part);
  };
  if (ForEachPart(entry.runs, head_.block_size, position, buffer, read)) return true;
  VFS_LogError("VFileSysBase::InternalReadFile() 读取数据块失败");
  return Fail(kErrorRead);
}

bool VFileSysBase::ReadData(PackageEntry& entry, uint64_t position, uint32_t size, Buffer* out) {
  if (!LocateRuns(entry)) return false;
  uint64_t end = entry.runs.empty() ? 0 : entry.runs.back().end;
  if (position + size > end) return Fail(kErrorRead);
  return out->SetBufferSize(size) && out->SetSize(size) &&
         ReadData(entry, position, std::span(out->data(), size));
}

// Writing

bool VFileSysBase::WriteDirtyByte(bool dirty) {
  if (!SetDirtyByte(io_.get(), dirty)) return false;
  marked_dirty_ = dirty;
  return true;
}

bool VFileSysBase::MarkDirty() { return marked_dirty_ || WriteDirtyByte(true); }

bool VFileSysBase::CreateFile(std::u16string_view path, bool is_folder, uint8_t filter_id,
                              uint32_t piece_size) {
  if (!io_) return Fail(kErrorNotFound);  // the package is closed
  std::u16string_view parent = ParentOf(path);
  if (parent.empty()) {
    if (!is_folder) {
      VFS_LogError("VFileSysBase::CreateFile() 创建文件{}失败，路径为根目录", ToUtf8(path));
      return Fail(kErrorIsFolder);
    }
  } else {
    auto folder = entries_.find(parent);
    if (folder == entries_.end()) {
      VFS_LogError("VFileSysBase::CreateFile() 创建文件{}失败，父目录不存在", ToUtf8(path));
      return Fail(kErrorNoParent);
    }
    if (!folder->second.record.is_folder()) {
      VFS_LogError("VFileSysBase::CreateFile() 创建文件{}失败，父路径为文件", ToUtf8(path));
      return Fail(kErrorParentIsFile);
    }
  }
  if (entries_.contains(path)) {
    VFS_LogError("VFileSysBase::CreateFile 创建文件{}失败，文件已经存在", ToUtf8(path));
    return Fail(kErrorExists);
  }
  if (!PackName(path)) return false;

  FileRecord record{.name_index = static_cast<uint32_t>(names_.size()),
                    .attributes = is_folder        ? kFolder
                                  : filter_id != 0 ? kFilteredFile
                                                   : kPlainFile,
                    .filter_id = is_folder ? uint8_t{0} : filter_id,
                    .piece_size = is_folder ? 0 : piece_size};
  auto entry = entries_.emplace(path, PackageEntry{record, {}}).first;
  names_.push_back({std::u16string(path), entry});
  modified_ = true;
  return true;
}

uint64_t VFileSysBase::AllocateFromFreeList(uint64_t need, BlockRuns* runs) {
  const uint32_t block = head_.block_size;
  uint64_t capacity = 0;
  size_t taken = 0;
  while (taken < free_runs_.size() && capacity < need) {
    BlockRun& free = free_runs_[taken];
    uint64_t rest = need - capacity;
    if (free.payload(block) < rest + block) {
      runs->push_back(free);
      ++taken;
    } else {  // at least one block would be left over
      auto blocks = static_cast<uint32_t>((rest + kBlockHeadSize + block - 1) / block);
      runs->push_back({free.offset, blocks});
      free.offset += uint64_t{blocks} * block;
      free.block_count -= blocks;
    }
    capacity += runs->back().payload(block);
  }
  free_runs_.erase(free_runs_.begin(), std::next(free_runs_.begin(), taken));
  return capacity;
}

/// Free runs first, then the end of the block area, which moves the tables behind it.
BlockRuns VFileSysBase::Allocate(uint64_t size, uint64_t* capacity) {
  const uint32_t block = head_.block_size;
  BlockRuns runs;
  *capacity = AllocateFromFreeList(size, &runs);
  if (*capacity < size) {
    uint64_t blocks = (size - *capacity + kBlockHeadSize + block - 1) / block;
    runs.push_back({head_.fdt_offset, static_cast<uint32_t>(blocks)});
    head_.fdt_offset += runs.back().size(block);
    new_runs_end_ = head_.fdt_offset;
    *capacity += runs.back().payload(block);
  }
  return runs;
}

bool VFileSysBase::WriteRuns(const BlockRuns& runs, std::span<const std::byte> data) {
  for (size_t i = 0; i < runs.size(); ++i) {
    size_t size = std::min<uint64_t>(runs[i].payload(head_.block_size), data.size());
    uint64_t next = i + 1 < runs.size() ? runs[i + 1].offset : 0;
    if (!io_->WriteAt(runs[i].offset, ByteView(PackBlockHead(runs[i].block_count, next))) ||
        !io_->WriteAt(runs[i].offset + kBlockHeadSize, data.first(size))) {
      return false;
    }
    data = data.subspan(size);
  }
  return data.empty();
}

bool VFileSysBase::WriteFile(std::u16string_view path, std::span<const std::byte> data,
                             uint32_t content_total, uint32_t content_part) {
  PackageEntry* entry = FindEntry(path);
  if (entry == nullptr) return false;
  FileRecord& record = entry->record;
  if (record.is_folder()) return Fail(kErrorIsFolder);
  auto pending = pending_.find(path);
  if (pending == pending_.end() && record.first_run != 0) {
    VFS_LogError("VFileSysBase::WriteFile() 分配空间失败，文件已被分配空间");
    return Fail(kErrorFileHasContent);
  }
  if (uint64_t{record.saved_size} + data.size() > UINT32_MAX) return Fail(kErrorInvalidArgument);
  if (!MarkDirty()) return false;
  if (pending == pending_.end()) pending = pending_.try_emplace(std::u16string(path)).first;
  PendingWrite& write = pending->second;

  size_t into_last = std::min<uint64_t>(write.spare, data.size());
  if (into_last > 0) {
    const BlockRun& last = write.runs.back();
    uint64_t end = last.offset + last.size(head_.block_size);
    if (!io_->WriteAt(end - write.spare, data.first(into_last))) return false;
  }
  std::span<const std::byte> rest = data.subspan(into_last);
  uint64_t spare = write.spare - into_last;
  if (!rest.empty()) {
    uint64_t capacity = 0;
    BlockRuns runs = Allocate(rest.size(), &capacity);
    bool written = WriteRuns(runs, rest);
    if (written && !write.runs.empty()) {
      const BlockRun& last = write.runs.back();
      written =
          io_->WriteAt(last.offset, ByteView(PackBlockHead(last.block_count, runs.front().offset)));
    }
    if (!written) {
      VFS_LogError("VFileSysBase::WriteFile() 写数据失败");
      return false;
    }
    write.runs.insert(write.runs.end(), runs.begin(), runs.end());
    spare = capacity - rest.size();
  }
  write.spare = spare;
  write.content_done += content_part;
  record.saved_size += static_cast<uint32_t>(data.size());
  record.origin_size = content_total;
  record.first_run = write.runs.empty() ? 0 : write.runs.front().offset;
  entry->runs.clear();
  if (write.content_done >= content_total) pending_.erase(pending);
  modified_ = true;
  return true;
}

bool VFileSysBase::OverwriteData(PackageEntry& entry, uint64_t position,
                                 std::span<const std::byte> data) {
  if (!LocateRuns(entry) || !MarkDirty()) return false;
  auto write = [this](uint64_t offset, std::span<const std::byte> part) {
    return io_->WriteAt(offset, part);
  };
  return ForEachPart(entry.runs, head_.block_size, position, data, write);
}

bool VFileSysBase::DeleteFile(std::u16string_view path) {
  if (path == u"\\") {
    VFS_LogError("VFileSysBase::DeleteFile() 不能删除根目录");
    return Fail(kErrorRootStays);
  }
  std::u16string_view parent = ParentOf(path);
  if (!entries_.contains(parent)) {
    VFS_LogError("VFileSysBase::DeleteFile() 删除文件{}失败，查找父目录{}失败", ToUtf8(path),
                 ToUtf8(parent));
    return Fail(kErrorNotFound);
  }
  auto found = entries_.find(path);
  if (found == entries_.end()) return Fail(kErrorNotFound);
  const FileRecord& record = found->second.record;
  if (FindChild(path, {}) != nullptr) {
    VFS_LogError("VFileSysBase::DeleteFile() 删除目录{}失败，目录不为空", ToUtf8(path));
    return Fail(kErrorFolderNotEmpty);
  }
  if (record.first_run != 0) {
    BlockRuns runs;
    if (!ReadRunChain(record.first_run, record.saved_size, &runs)) return false;
    released_runs_.insert(released_runs_.begin(), runs.begin(), runs.end());
  }
  names_[record.name_index].entry = entries_.end();
  pending_.erase(std::u16string(path));
  entries_.erase(found);
  modified_ = true;
  return true;
}

void VFileSysBase::SetKeyDigest(const KeyDigest& digest) {
  head_.key_digest = digest;
  modified_ = true;
}

bool VFileSysBase::HasFilesWithFilter(uint8_t filter_id) const {
  return std::any_of(entries_.begin(), entries_.end(), [=](const auto& entry) {
    return entry.second.record.is_filtered() && entry.second.record.filter_id == filter_id;
  });
}

// Closing

/// The record of a name, as the table holds it.
std::optional<std::string> VFileSysBase::PackName(std::u16string_view path) const {
  std::string name = ToUtf8(path);
  Buffer enciphered;
  if (head_.name_table_coding == 1) {
    if (!filters_->aes().Encode(ByteView(name), &enciphered)) return std::nullopt;
    name = ByteView(enciphered).text();
  }
  if (name.empty() || name.size() > kLargestStoredName) {
    SetLastError(kErrorBadName);
    return std::nullopt;
  }
  return ByteWriter().U16(static_cast<uint16_t>(name.size())).Bytes(name).Take();
}

bool VFileSysBase::BuildTables(std::string* fdt, std::string* names) const {
  Buffer enciphered;
  for (const auto& [path, entry] : entries_) {
    std::string plain = PackRecord(entry.record);
    if (!filters_->aes().Encode(ByteView(plain), &enciphered)) return false;
    *fdt += ByteWriter()
                .U16(static_cast<uint16_t>(enciphered.size()))
                .U32(Crc(plain))
                .Bytes(enciphered)
                .Take();
  }
  for (const Name& name : names_) {
    std::optional<std::string> record = PackName(name.path);
    if (!record) return false;
    *names += *record;
  }
  return fdt->size() <= UINT32_MAX && names->size() <= UINT32_MAX;
}

bool VFileSysBase::WriteFreeChain(const BlockRuns& runs, VFS_IO* io) {
  for (size_t i = 0; i < runs.size(); ++i) {
    uint64_t next = i + 1 < runs.size() ? runs[i + 1].offset : 0;
    if (!io->WriteAt(runs[i].offset, ByteView(PackBlockHead(runs[i].block_count, next))))
      return false;
  }
  return true;
}

/// The tables come first: the head must say where they really lie.
bool VFileSysBase::Flush() {
  std::string fdt, names;
  if (!BuildTables(&fdt, &names) || !MarkDirty()) return false;
  free_runs_.insert(free_runs_.begin(), released_runs_.begin(), released_runs_.end());
  released_runs_.clear();
  head_.fbl_offset = free_runs_.empty() ? 0 : free_runs_.front().offset;
  head_.fdt_size = static_cast<uint32_t>(fdt.size());
  head_.name_table_offset = head_.fdt_offset + fdt.size();
  head_.name_table_size = static_cast<uint32_t>(names.size());
  head_.dirty = true;
  return WriteFreeChain(free_runs_, io_.get()) && io_->WriteAt(0, ByteView(PackHead(head_))) &&
         io_->WriteAt(head_.fdt_offset, ByteView(fdt)) &&
         io_->WriteAt(head_.name_table_offset, ByteView(names)) &&
         io_->SetEndOfFile(head_.name_table_offset + names.size()) && io_->FlushFile();
}

bool VFileSysBase::Close() {
  if (!std::exchange(loaded_, false)) return true;
  bool success = !modified_ || (Flush() && WriteDirtyByte(false));
  Unload();
  return success;
}

void VFileSysBase::Unload() {
  if (backup_) {
    backup_.reset();
    if (!marked_dirty_) platform::DeleteFile(BackupPath(path_));
  }
  io_.reset();
  entries_.clear();
  names_.clear();
  free_runs_.clear();
  released_runs_.clear();
  pending_.clear();
  head_ = {};
  new_runs_end_ = 0;
  modified_ = marked_dirty_ = false;
}

// What a package says of itself

bool VFileSysBase::GetPackageInfo(VFSInfo* info) const {
  if (!io_) return false;
  uint64_t free = 0;
  for (const BlockRun& run : free_runs_) free += run.payload(head_.block_size);
  *info = {.majorVersion = static_cast<uint16_t>(head_.major_version),
           .minorVersion = static_cast<uint16_t>(head_.minor_version),
           .compressType = head_.compress_type,
           .customKey = head_.key_digest != MakeKeyDigest(DefaultKey()),
           .blockSize = head_.block_size,
           .dataOffset = head_.data_offset,
           .freeBytes = static_cast<uint32_t>(std::min<uint64_t>(free, UINT32_MAX)),
           .uuid = head_.uuid};
  return true;
}

bool VFileSysBase::GetPackageInfoByPath(std::u16string_view path, VFSInfo* info) {
  VFileSysBase package;
  package.io_ = VFS_IO::OpenFile(path, false, Disposition::kOpenExisting);
  if (!package.io_) return false;
  std::optional<PackageHead> head = ReadHead(*package.io_);
  if (!head) return false;
  package.head_ = *head;
  return (head->fbl_offset == 0 ||
          package.ReadRunChain(head->fbl_offset, 0, &package.free_runs_)) &&
         package.GetPackageInfo(info);
}

}  // namespace pelmo::vfs
