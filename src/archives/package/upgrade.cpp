// The conversion of packages of version 1.
#include <algorithm>

#include "package/error.h"
#include "package/package.h"
#include "package/package_v1.h"
#include "platform/file.h"
#include "platform/replacement.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

using platform::Disposition;
using platform::WideToUtf8;

// The tags that begin an old block head; they tell the chains of files from the chain of free
// blocks.
constexpr uint32_t kDataTag = 0x68656164, kFreeTag = 0x66726565;

/// Gives every block head of a chain its new form. `end` grows to where the chain reaches.
bool UpgradeChain(VFS_IO* io, uint32_t first, uint32_t tag, uint32_t block_size, uint64_t* end) {
  constexpr uint32_t kOldBlockHead = 16;
  uint64_t total = 0;
  // Offset 0 ends a chain, so an entry whose first run is 0 has nothing to convert.
  for (uint32_t offset = first; offset != 0;) {
    std::string bytes;
    if (!io->ReadText(offset, kOldBlockHead, &bytes)) return false;
    ByteReader in(bytes);
    if (in.U32() != tag) return Fail(kErrorBlockTag);
    // Both numbers are taken before the new head is written over them.
    uint32_t blocks = in.U32(), next = in.U32();
    total += uint64_t{blocks} * block_size;
    // Checked before anything is written. A run below kHeadSize would overwrite the package's
    // head. As each run adds at least one block, the limit on `total` also ends a chain that runs
    // in circles; the 64-bit product can't wrap.
    if (blocks == 0 || offset < kHeadSize || total > io->size()) return Fail(kErrorBadBlock);
    if (!io->WriteAt(offset, ByteView(PackBlockHead(blocks, next)))) return false;
    *end = std::max(*end, offset + uint64_t{blocks} * block_size);
    // Runs may lie in any order in the file, which is why `end` keeps the largest end and not the
    // last one.
    offset = next;
  }
  return true;
}

bool CopyWhole(const VFS_IO& from, VFS_IO* to) {
  constexpr uint32_t kStep = 1 << 20;
  Buffer buffer;
  for (uint64_t offset = 0; offset < from.size(); offset += buffer.size()) {
    auto size = static_cast<uint32_t>(std::min<uint64_t>(kStep, from.size() - offset));
    // SetBufferSize leaves the size at 0, so SetSize is needed as well: the loop advances by
    // buffer.size(). Memory is allocated in the first step only, since no later step is larger.
    if (!buffer.SetBufferSize(size) || !buffer.SetSize(size) ||
        !from.ReadAt(offset, std::span(buffer.data(), size)) ||
        !to->WriteAt(offset, std::span(buffer.data(), size))) {
      return false;
    }
  }
  return true;
}

/// Tells the listener, if there is one, how far the conversion has come.
class Progress {
 public:
  explicit Progress(IVFSUpgradeListener* listener) : listener_(listener) {}

  void Start() {
    if (listener_ != nullptr) listener_->OnStart();
    At(0);
  }
  void At(uint32_t percent) {
    if (listener_ != nullptr) listener_->OnProgress(percent);
  }
  /// The contents of `done` of `count` files have been converted.
  void AfterFile(size_t done, size_t count) {
    // Files fill the range from 1 to 97. With three entries the quotients are 32, 64 and 96,
    // reported as 33, 65 and 97. `count` is at least 1 here, as `done` already counts a file.
    auto percent = static_cast<uint32_t>(96 * done / count);
    // Many small steps give the same percentage; it is reported once.
    if (percent > last_) At(percent + 1);
    last_ = std::max(last_, percent);
  }
  // Returns false so that a caller can report and leave in one statement.
  bool Failed(std::u16string_view text) {
    // The copy ends with a null character, which a view need not have.
    if (listener_ != nullptr) listener_->OnResult(false, std::u16string(text).c_str());
    return false;
  }
  void Succeeded() {
    At(100);
    if (listener_ != nullptr) listener_->OnResult(true, u"Upgrade successful.");
  }

 private:
  IVFSUpgradeListener* const listener_;
  uint32_t last_ = 0;
};

/// Gives all chains their new form. `end` is then where the last run ends.
bool UpgradeChains(VFS_IO* io, const HeadV1& head, const PackageTables& tables, Progress* progress,
                   uint64_t* end) {
  size_t done = 0;
  for (const auto& [path, entry] : tables.entries()) {
    // Places in a package of version 1 have 32 bits, so nothing is cut off.
    const auto first = static_cast<uint32_t>(entry.record.first_run);
    if (!UpgradeChain(io, first, kDataTag, head.block_size, end)) {
      return progress->Failed(u"Upgrade file: " + path + u" failed.");
    }
    progress->AfterFile(++done, tables.entries().size());
  }
  // The free chain comes last and has a tag of its own; a package without free blocks has offset 0
  // here and passes at once.
  if (!UpgradeChain(io, head.fbl_offset, kFreeTag, head.block_size, end)) {
    return progress->Failed(u"Upgrade FBL failed.");
  }
  progress->At(98);
  return true;
}

/// The new head and tables, which replace the old ones.
struct NewTables {
  PackageHead head;
  std::string fdt;
  std::string names;

  // Builds everything except the places of the tables, which are known only when all chains have
  // been walked. `key` is used only if the old entries were enciphered with it; other packages get
  // the default key, because the new records are always enciphered.
  bool Build(const HeadV1& old_head, const PackageTables& tables, std::string_view key) {
    const std::string_view new_key = old_head.needs_key() ? key : std::string_view(DefaultKey());
    AESFilter cipher;
    if (!cipher.SetKey(new_key) || !tables.BuildFDT(cipher, &fdt) ||
        !tables.BuildNameTable(head.name_table_coding, cipher, &names)) {
      return false;
    }
    head.block_size = old_head.block_size;
    head.data_offset = kHeadSize;
    head.fbl_offset = old_head.fbl_offset;
    head.fdt_size = static_cast<uint32_t>(fdt.size());
    head.name_table_size = static_cast<uint32_t>(names.size());
    head.compress_type = old_head.filter();
    head.key_digest = MakeKeyDigest(new_key);
    head.uuid = MakeUuid();
    return true;
  }

  // The name table follows directly behind the FDT, so `fdt` must be complete by now.
  void PlaceAt(uint64_t offset) {
    head.fdt_offset = offset;
    head.name_table_offset = offset + fdt.size();
  }
};

// Reads the old package from `source` and writes only to `target`. Whatever can fail while the old
// tables are read and the new ones built comes before Progress starts, so the listener hears
// nothing of such a failure. Then the whole file is copied, the block heads are changed within the
// copy, and the new head and tables are written.
bool Convert(const VFS_IO& source, std::u16string_view path, bool wide_names, std::string_view key,
             IVFSUpgradeListener* listener, VFS_IO* target) {
  const std::optional<HeadV1> old_head = ReadHeadV1(source);
  if (!old_head) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 读取源VFS的VFS_HEAD失败");
    return false;
  }
  // A block must have room for more than its own head. This also rules out 0, on which the limit
  // in UpgradeChain could not work.
  if (old_head->block_size <= kBlockHeadSize) return Fail(kErrorBadBlock);
  PackageTables tables;
  if (!ReadTablesV1(source, *old_head, wide_names, key, &tables)) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 读取vfs文件{}的FDT失败", WideToUtf8(path));
    return false;
  }
  NewTables to_write;
  if (!to_write.Build(*old_head, tables, key)) return false;

  Progress progress(listener);
  progress.Start();
  if (!CopyWhole(source, target)) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 写VFS_HEAD到文件{}失败", WideToUtf8(path));
    return progress.Failed(u"Write VFS_HEAD to VFS file error.");
  }
  progress.At(1);
  // Starts behind the head, so that the tables of a package without any data don't land on it.
  uint64_t data_end = kHeadSize;
  if (!UpgradeChains(target, *old_head, tables, &progress, &data_end)) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 升级文件数据块链及空闲数据链到2.0格式失败");
    return false;
  }
  // The new tables are longer than the old ones: they may lie behind all data only.
  to_write.PlaceAt(std::max<uint64_t>(data_end, old_head->fdt_offset));
  const PackageHead& head = to_write.head;
  // The new head replaces the old one at the start of the copy and already names the places where
  // the tables are about to be written.
  if (!target->WriteAt(0, ByteView(PackHead(head))) ||
      !target->WriteAt(head.fdt_offset, ByteView(to_write.fdt))) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 写VFS_FDT到文件{}失败", WideToUtf8(path));
    return progress.Failed(u"Write FDT to VFS file error.");
  }
  progress.At(99);
  // The copy can be longer than the new content, for example by the rest of the old table, so the
  // file is cut right behind the names.
  if (!target->WriteAt(head.name_table_offset, ByteView(to_write.names)) ||
      !target->SetEndOfFile(head.name_table_offset + head.name_table_size) ||
      !target->FlushFile()) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 写NAME TABLE到文件{}失败", WideToUtf8(path));
    return progress.Failed(u"Write name table to VFS file error.");
  }
  return true;
}

}  // namespace

// Reads only the head, so no key is needed. `info` is left alone when the file can't be opened or
// has no head of version 1.
bool VFileSysBase::GetVFSInfoV1(std::u16string_view path, VFSInfo* info) {
  std::unique_ptr<VFS_IO> io = VFS_IO::OpenFile(path, false, Disposition::kOpenExisting);
  std::optional<HeadV1> head;
  if (io) head = ReadHeadV1(*io);
  if (!head) return false;
  constexpr FilterId kTypes[] = {kZlibFilter, kLzmaFilter};
  const FilterId type = head->compress_type < 2 ? kTypes[head->compress_type] : kNoFilter;
  // Multiplied in 64 bits and then capped: 2,000,000 free blocks of 4,096 bytes are 8,192,000,000
  // bytes, reported as 4,294,967,295.
  uint64_t free = uint64_t{head->block_size} * head->free_block_count;
  *info = {.minorVersion = static_cast<uint16_t>(head->minor_version),
           .compressType = type,
           .customKey = head->entry_coding == 2,
           .blockSize = head->block_size,
           .dataOffset = kHeadSize,
           .freeBytes = static_cast<uint32_t>(std::min<uint64_t>(free, UINT32_MAX))};
  return true;
}

bool VFileSysBase::UpgradeToVer2(std::u16string_view path, bool wide_names, std::string_view key,
                                 IVFSUpgradeListener* listener) {
  if (VFS_IsZipEntryPath(path)) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 参数错误，源VFS包在ZIP文件中");
    return false;
  }
  // The real path, so that a link to the package stays a link and the file behind it is replaced.
  // Declared before both files, `copy` is destroyed after they are closed.
  platform::Replacement copy(platform::PathText::AsSpelt(platform::RealPath(path)));
  bool success = false;
  // The package is only read, but opened for writing: so nobody else can have it open meanwhile.
  const auto source = VFS_IO::OpenFile(path, true, Disposition::kOpenExisting);
  if (!source) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 打开文件失败{}", WideToUtf8(path));
  } else if (const auto target = VFS_IO::OpenFile(platform::Utf8ToWide(copy.path().utf8()), true,
                                                  Disposition::kCreateNew)) {
    // The order matters: the copy takes the package's place only when it is fully converted and
    // closed. If a step fails, the later ones are skipped.
    success = Convert(*source, path, wide_names, key, listener, target.get()) &&
              target->CloseFile() && copy.TakePlace();
  }
  if (success) {
    // Success is reported only now that the new package is in place, which is why Convert stops at
    // 99.
    Progress(listener).Succeeded();
  } else {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 升级vfs文件{}到2.0格式失败", WideToUtf8(path));
  }
  return success;
}

}  // namespace pelmo::vfs
