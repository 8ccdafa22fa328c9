// Packages of version 1: what they say of themselves, and their conversion.
#include <algorithm>
#include <unordered_map>

#include "platform/file.h"
#include "platform/text.h"
#include "vfs/error.h"
#include "vfs/package.h"

namespace pelmo::vfs {
namespace {

using platform::Disposition;
using platform::ToUtf8;

constexpr uint32_t kDataTag = 0x68656164, kFreeTag = 0x66726565;
constexpr uint32_t kHeadTag = 0x68656164, kTailTag = 0x7461696C;
// The head holds the tag and the name's size, the body ends in the tail tag. An entry with a name
// of 10 bytes takes 8 + 10 + 52 = 70 bytes.
constexpr uint32_t kRecordHead = 8, kRecordBody = 52;  // around the name
constexpr uint32_t kLongestName = 510;
constexpr uint32_t kFolderFlag = 2;

// ChooseDecoder treats any value but the first two as AES.
enum EntryCoding : uint8_t { kPlain = 0, kNameCoder = 1, kAes = 2 };

// Offsets count from the start of the file. A zero offset means that there is no free chain or no
// table.
struct HeadV1 {
  uint32_t block_size = 0;
  uint32_t minor_version = 0;
  uint32_t free_block_count = 0;
  uint32_t fbl_offset = 0;
  uint32_t fdt_offset = 0;
  uint8_t compress_type = 0;
  uint8_t entry_coding = 0;
  uint8_t coder_seed_id = 0;

  // Minor version 2 overrides what compress_type says. Otherwise 0 is zlib, 1 LZMA and the rest no
  // filter. ConvertV1 applies the answer to all files of the package, as EntryV1 holds no filter
  // of its own.
  FilterId filter() const {
    constexpr uint32_t kAlwaysLzma = 2;
    if (minor_version == kAlwaysLzma || compress_type == 1) return kLzmaFilter;
    return compress_type == 0 ? kZlibFilter : kNoFilter;
  }
};

struct EntryV1 {
  std::u16string name;
  uint32_t origin_size = 0;
  uint32_t saved_size = 0;
  uint32_t flags = 0;
  uint32_t first_block = 0;
  uint32_t parent_id = 0;
};

/// Reads on from a place, piece by piece.
class Cursor {
 public:
  Cursor(const VFS_IO& io, uint64_t position) : io_(io), position_(position) {}

  bool Read(uint64_t size, std::string* bytes) {
    // Subtracting cannot wrap after the first test, as an addition of a size from the file could.
    // The check also comes before the resize, so a damaged size asks for no more memory than the
    // file is long.
    if (position_ > io_.size() || size > io_.size() - position_) return Fail(kErrorRead);
    bytes->resize(size);
    if (!io_.ReadAt(position_, std::as_writable_bytes(std::span(bytes->data(), size))))
      return false;
    position_ += size;
    return true;
  }
  bool ReadU32(uint32_t* value) {
    std::string bytes;
    if (!Read(4, &bytes)) return false;
    *value = ByteReader(bytes).U32();
    return true;
  }

 private:
  const VFS_IO& io_;
  uint64_t position_;
};

std::optional<HeadV1> ReadHeadV1(const VFS_IO& io) {
  std::string bytes;
  if (!Cursor(io, 0).Read(kHeadSize, &bytes)) return std::nullopt;
  ByteReader in(bytes);
  bool has_magic = in.Text(4) == "vfs ";
  uint32_t major_version = in.U32();
  if (!has_magic || major_version != 0) {
    SetLastError(has_magic ? kErrorOldVersion : kErrorNoPackage);
    return std::nullopt;
  }
  HeadV1 head;
  head.block_size = in.U32();
  head.minor_version = in.U32();
  head.free_block_count = in.U32();
  head.fbl_offset = in.U32();
  head.fdt_offset = in.U32();
  // Seven fields of 4 bytes make 28 so far; the three bytes wanted stand at 66, 67 and 68.
  in.Skip(66 - 28);
  head.compress_type = in.U8();
  head.entry_coding = in.U8();
  head.coder_seed_id = in.U8();
  return head;
}

/// The table of a package, entry by entry, under any of its codings.
class TableReader {
 public:
  // Keeps a reference to the head and a view of the key, so both must outlive the reader.
  // ReadCount has to come first and Read then once for each entry, since the cursor only moves
  // forward.
  TableReader(const VFS_IO& io, const HeadV1& head, bool wide_names, std::string_view key)
      : cursor_(io, head.fdt_offset), head_(head), wide_names_(wide_names), key_(key) {}

  bool ReadCount(uint32_t* count) {
    if (cursor_.ReadU32(count)) return true;
    VFS_LogError("VFileSysBase::ReadFDTV1() 读取FDT entry count失败");
    return Fail(kErrorRead);
  }

  /// `plain_size` is what the entry takes when it is not coded.
  bool Read(EntryV1* entry, uint32_t* plain_size) {
    std::string bytes;
    // Either way the bytes come out in plain form, with both tags checked and the name's whole
    // length present, so the fields below need no checks of their own.
    if (!(head_.entry_coding == kPlain ? ReadPlain(&bytes) : ReadCoded(&bytes))) return false;
    ByteReader in(bytes);
    in.Skip(4);
    uint32_t name_size = in.U32();
    entry->name = ToName(in.Text(name_size));
    entry->origin_size = in.U32();
    entry->saved_size = in.U32();
    entry->flags = in.U32();
    entry->first_block = in.U32();
    entry->parent_id = in.U32();
    *plain_size = name_size + kRecordHead + kRecordBody;
    return true;
  }

 private:
  bool ReadPlain(std::string* bytes) {
    std::string rest;
    if (!cursor_.Read(kRecordHead, bytes)) return false;
    ByteReader in(*bytes);
    if (in.U32() != kHeadTag) {
      VFS_LogError("VFileSysBase::ReadFDTV1() FDT entry的head tag不正确");
      return Fail(kErrorHeadTag);
    }
    uint32_t name_size = in.U32();
    // The limit is tested first, so the sum cannot wrap.
    if (name_size > kLongestName || !cursor_.Read(name_size + kRecordBody, &rest)) {
      return Fail(kErrorRead);
    }
    *bytes += rest;
    if (EndsInTag(*bytes)) return true;
    VFS_LogError("VFileSysBase::ReadFDTV1() FDT entry的tail tag不正确");
    return Fail(kErrorTailTag);
  }

  bool ReadCoded(std::string* bytes) {
    uint32_t saved_size = 0, origin_size = 0;
    if (!ReadSize("savedSize", &saved_size) || !ReadSize("originSize", &origin_size)) return false;
    std::string coded;
    if (!cursor_.Read(saved_size, &coded)) {
      VFS_LogError("VFileSysBase::ReadFDTV1() 读取加密fdt entry失败");
      return Fail(kErrorRead);
    }
    if (!decoder_ && !ChooseDecoder(coded)) return false;
    Buffer plain;
    if (!decoder_->Decode(ByteView(coded), &plain, 0)) {
      VFS_LogError("VFileSysBase::ReadFDTV1() 加密fdt entry解密失败");
      return false;
    }
    ByteReader in(plain);
    if (in.U32() != kHeadTag) {
      VFS_LogError("VFileSysBase::ReadFDTV1() 加密fdt entry的head_tag校验失败");
      return Fail(kErrorHeadTag);
    }
    // In 64 bits, because the size comes from the file: with 32 bits a name size of 0xFFFFFFF0
    // would give 44 and could pass the test below.
    uint64_t size = uint64_t{in.U32()} + kRecordHead + kRecordBody;
    // The decoder may deliver more than the entry; the rest is cut off, so that the tail tag is
    // looked for at the entry's own end.
    if (size <= plain.size()) bytes->assign(ByteView(plain).text().substr(0, size));
    if (size <= plain.size() && EndsInTag(*bytes)) return true;
    VFS_LogError("VFileSysBase::ReadFDTV1() 加密fdt entry的tail_tag校验失败");
    return Fail(kErrorTailTag);
  }

  bool ReadSize(const char* name, uint32_t* size) {
    if (!cursor_.ReadU32(size)) {
      VFS_LogError("VFileSysBase::ReadFDTV1() 读取加密fdt entry的{}失败", name);
      return Fail(kErrorRead);
    }
    // An entry takes at least 60 bytes, so neither size can be 0 in a sound table.
    if (*size != 0) return true;
    VFS_LogError("VFileSysBase::ReadFDTV1() 加密fdt entry的{}为0", name);
    return Fail(kErrorEmptyRecord);
  }

  /// The first entry decides for all: a zero byte behind its first symbol means wide symbols.
  bool ChooseDecoder(std::string_view coded) {
    if (head_.entry_coding == kNameCoder) {
      bool wide = coded.size() >= 2 && coded[1] == 0;
      auto coder = std::make_unique<CoderFilter>(wide);
      if (!coder->SetSeedID(head_.coder_seed_id)) {
        VFS_LogError("VFileSysBase::ReadFDTV1() CoderFilter{}::SetSeedID()失败", wide ? "W" : "A");
        return false;
      }
      decoder_ = std::move(coder);
      return true;
    }
    auto aes = std::make_unique<AESFilter>();
    if (!aes->SetKey(key_)) {
      VFS_LogError("VFileSysBase::ReadFDTV1() AESFilter::SetKey()失败");
      return false;
    }
    decoder_ = std::move(aes);
    return true;
  }

  static bool EndsInTag(std::string_view bytes) {
    return ByteReader(bytes.substr(bytes.size() - 4)).U32() == kTailTag;
  }

  std::u16string ToName(std::string_view bytes) const {
    if (!wide_names_) {
      return platform::DecodeCodePage(bytes, platform::kSystemCodePage).value_or(u"");
    }
    std::u16string name;
    for (ByteReader in(bytes); in.left() >= 2;) name += static_cast<char16_t>(in.U16());
    return name;
  }

  Cursor cursor_;
  const HeadV1& head_;
  const bool wide_names_;
  const std::string_view key_;
  std::unique_ptr<IRWFilter> decoder_;
};

/// Entries name their parents by number: their full paths, in the order of the entries.
bool BuildPaths(const std::vector<EntryV1>& entries,
                const std::unordered_map<uint32_t, size_t>& by_id,
                std::vector<std::u16string>* paths) {
  // Empty means not known yet. A finished path begins with a backslash, so the two cannot be
  // confused.
  paths->assign(entries.size(), {});
  for (size_t i = 0; i < entries.size(); ++i) {
    std::vector<size_t> open = {i};  // from the entry up to one whose path is known
    while ((*paths)[open.back()].empty() && entries[open.back()].parent_id != 0) {
      auto parent = by_id.find(entries[open.back()].parent_id);
      // A climb through more entries than there are must go in a circle. With two entries that
      // name each other, open grows to 3 and the climb is given up.
      if (parent == by_id.end() || open.size() > entries.size()) {
        VFS_LogError("VFileSysBase::ReadFDTV1() 获取文件的绝对路径失败");
        return Fail(kErrorBrokenPath);
      }
      open.push_back(parent->second);
    }
    // Starts from the known path, or from nothing below the root, and goes back down. Each entry
    // on the way gets its path, so later ones in the same folder climb one step only: \docs gives
    // \docs\a.txt.
    std::u16string path = (*paths)[open.back()];
    for (auto at = open.rbegin(); at != open.rend(); ++at) {
      if (!(*paths)[*at].empty()) continue;
      path += u"\\" + entries[*at].name;
      if (path.size() > kLargestNameRecord) return Fail(kErrorBadName);
      (*paths)[*at] = path;
    }
  }
  return true;
}

FileRecord ConvertRecord(const EntryV1& entry, FilterId filter) {
  // A folder keeps its attribute only. For a file the offset of the first block carries over,
  // since ConvertV1 copies the blocks to the same places.
  if ((entry.flags & kFolderFlag) != 0) return {.attributes = kFolder};
  return {.origin_size = entry.origin_size,
          .saved_size = entry.saved_size,
          .attributes = filter != kNoFilter ? kFilteredFile : kPlainFile,
          .first_run = entry.first_block,
          .filter_id = filter};
}

/// Gives every block head of a chain its new form. `end` grows to where the chain reaches.
bool UpgradeChain(VFS_IO* io, uint32_t first, uint32_t tag, uint32_t block_size, uint64_t* end) {
  constexpr uint32_t kOldBlockHead = 16;
  uint64_t total = 0;
  // Offset 0 ends a chain; a file without blocks starts with it and is left alone.
  for (uint32_t offset = first; offset != 0;) {
    std::string bytes;
    if (!Cursor(*io, offset).Read(kOldBlockHead, &bytes)) return false;
    ByteReader in(bytes);
    if (in.U32() != tag) return Fail(kErrorBlockTag);
    uint32_t blocks = in.U32(), next = in.U32();
    total += uint64_t{blocks} * block_size;
    if (blocks == 0 || total > io->size()) return Fail(kErrorBadBlock);  // or a loop
    // Written over the old head in place; blocks and next have been read before, so the chain can
    // still be followed.
    if (!io->WriteAt(offset, ByteView(PackBlockHead(blocks, next)))) return false;
    *end = std::max(*end, offset + uint64_t{blocks} * block_size);
    offset = next;
  }
  return true;
}

bool CopyWhole(const VFS_IO& from, VFS_IO* to) {
  constexpr uint32_t kStep = 1 << 20;
  Buffer buffer;
  for (uint64_t offset = 0; offset < from.size(); offset += buffer.size()) {
    auto size = static_cast<uint32_t>(std::min<uint64_t>(kStep, from.size() - offset));
    if (!buffer.SetBufferSize(size) || !buffer.SetSize(size) ||
        !from.ReadAt(offset, std::span(buffer.data(), size)) ||
        !to->WriteAt(offset, std::span(buffer.data(), size))) {
      return false;
    }
  }
  return true;
}

/// The listener may be absent.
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
  /// Of the chains of files.
  void AfterFile(size_t done, size_t count) {
    // Gives 2 to 97, between the 1 after the copy and the 98 after the free chain. With 200
    // entries the third one reports 2, and the fourth gives the same number and stays silent.
    auto percent = static_cast<uint32_t>(96 * done / count);
    if (percent > last_) At(percent + 1);
    last_ = std::max(last_, percent);
  }
  bool Failed(std::u16string_view text) {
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

}  // namespace

bool VFileSysBase::GetVFSInfoV1(std::u16string_view path, VFSInfo* info) {
  std::unique_ptr<VFS_IO> io = VFS_IO::OpenFile(path, false, Disposition::kOpenExisting);
  std::optional<HeadV1> head;
  if (io) head = ReadHeadV1(*io);
  if (!head) return false;
  uint8_t type = head->compress_type == 0   ? uint8_t{kZlibFilter}
                 : head->compress_type == 1 ? uint8_t{kLzmaFilter}
                                            : uint8_t{kNoFilter};
  // The product may exceed the 32 bits of freeBytes and is capped then: 2,000,000 free blocks of
  // 4,096 bytes show as UINT32_MAX.
  uint64_t free = uint64_t{head->block_size} * head->free_block_count;
  *info = {.minorVersion = static_cast<uint16_t>(head->minor_version),
           .compressType = type,
           .customKey = head->entry_coding == kAes,
           .blockSize = head->block_size,
           .dataOffset = kHeadSize,
           .freeBytes = static_cast<uint32_t>(std::min<uint64_t>(free, UINT32_MAX))};
  return true;
}

bool VFileSysBase::ReadTableV1(const VFS_IO& io, bool wide_names, std::string_view key) {
  const HeadV1 head = *ReadHeadV1(io);
  TableReader table(io, head, wide_names, key);
  uint32_t count = 0;
  if (!table.ReadCount(&count)) return false;
  // Not even the root is added, as in a package that Create has just made.
  if (count == 0) return true;

  std::vector<EntryV1> entries;
  std::unordered_map<uint32_t, size_t> by_id;  // an entry's id is where its plain form would stand
  // Starts behind the count. With the table at 8,192 the first entry has id 8,196, and if its name
  // takes 10 bytes, the second has 8,266. Coded tables use the same plain sizes, not the real
  // offsets.
  uint32_t id = head.fdt_offset + 4;
  for (uint32_t i = 0; i < count; ++i) {
    uint32_t plain_size = 0;
    entries.emplace_back();
    if (!table.Read(&entries.back(), &plain_size)) return false;
    by_id[id] = i;
    id += plain_size;
  }
  std::vector<std::u16string> paths;
  if (!BuildPaths(entries, by_id, &paths)) return false;

  auto add = [this](const std::u16string& path, FileRecord record) {
    // The index is the place in names_, so every entry gets a slot. When a path comes twice the
    // first one wins, and the later slot is marked as deleted.
    record.name_index = static_cast<uint32_t>(names_.size());
    auto [entry, is_new] = entries_.try_emplace(path, PackageEntry{record, {}});
    names_.push_back({path, is_new ? entry : entries_.end()});
  };
  // The table has no entry for the root. It gets index 0, and the entry at i gets i + 1.
  add(u"\\", {.attributes = kFolder});
  for (uint32_t i = 0; i < count; ++i) add(paths[i], ConvertRecord(entries[i], head.filter()));
  return true;
}

// Reads the old package from source and builds the new one in io_; the caller has opened that and
// set filters_. Blocks stay at their offsets and only their heads change; the tables are new and
// go behind them. The source is only read, so a failure at any step leaves it as it was.
bool VFileSysBase::ConvertV1(const VFS_IO& source, std::u16string_view path, bool wide_names,
                             std::string_view key, IVFSUpgradeListener* listener) {
  Progress progress(listener);
  std::optional<HeadV1> old_head = ReadHeadV1(source);
  if (!old_head) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 读取源VFS的VFS_HEAD失败");
    return false;
  }
  if (old_head->fdt_offset != 0 && !ReadTableV1(source, wide_names, key)) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 读取vfs文件{}的FDT失败", ToUtf8(path));
    return false;
  }
  bool is_ciphered = old_head->entry_coding != kPlain && old_head->entry_coding != kNameCoder;
  // A key given for a table without AES is not used; the new package then has the default key.
  std::string_view new_key = is_ciphered ? key : std::string_view(DefaultKey());
  std::string fdt, names;
  // The tables are built under the key the filters hold, which must be the one in key_digest
  // below. Done before the copy, so that a failure costs little time.
  if (!filters_->Init(new_key) || !BuildTables(&fdt, &names)) return false;

  progress.Start();
  if (!CopyWhole(source, io_.get())) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 写VFS_HEAD到文件{}失败", ToUtf8(path));
    return progress.Failed(u"Write VFS_HEAD to VFS file error.");
  }
  progress.At(1);
  uint64_t data_end = kHeadSize;
  size_t done = 0;
  for (const auto& [file, entry] : entries_) {
    if (!UpgradeChain(io_.get(), static_cast<uint32_t>(entry.record.first_run), kDataTag,
                      old_head->block_size, &data_end)) {
      VFS_LogError("VFileSysBase::UpgradeToVer2() 升级文件数据块链及空闲数据链到2.0格式失败");
      return progress.Failed(u"Upgrade file: " + file + u" failed.");
    }
    progress.AfterFile(++done, entries_.size());
  }
  // Free blocks count for data_end too, or the new tables could be written over them.
  if (!UpgradeChain(io_.get(), old_head->fbl_offset, kFreeTag, old_head->block_size, &data_end)) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 升级文件数据块链及空闲数据链到2.0格式失败");
    return progress.Failed(u"Upgrade FBL failed.");
  }
  progress.At(98);

  // The new tables are longer than the old ones: they may lie behind all data only.
  uint64_t fdt_offset = std::max<uint64_t>(data_end, old_head->fdt_offset);
  PackageHead head{.block_size = old_head->block_size,
                   .data_offset = kHeadSize,
                   .fbl_offset = old_head->fbl_offset,
                   .fdt_offset = fdt_offset,
                   .fdt_size = static_cast<uint32_t>(fdt.size()),
                   .name_table_offset = fdt_offset + fdt.size(),
                   .name_table_size = static_cast<uint32_t>(names.size()),
                   .compress_type = old_head->filter(),
                   .key_digest = MakeKeyDigest(new_key),
                   .uuid = MakeUuid()};
  if (!io_->WriteAt(0, ByteView(PackHead(head))) || !io_->WriteAt(fdt_offset, ByteView(fdt))) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 写VFS_FDT到文件{}失败", ToUtf8(path));
    return progress.Failed(u"Write FDT to VFS file error.");
  }
  progress.At(99);
  // The copy brought the old file's length along; whatever lies behind the names is cut off. The
  // flush comes before the copy may replace the package.
  if (!io_->WriteAt(head.name_table_offset, ByteView(names)) ||
      !io_->SetEndOfFile(head.name_table_offset + names.size()) || !io_->FlushFile()) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 写NAME TABLE到文件{}失败", ToUtf8(path));
    return progress.Failed(u"Write name table to VFS file error.");
  }
  return true;
}

bool VFileSysBase::UpgradeToVer2(std::u16string_view path, bool wide_names, std::string_view key,
                                 IVFSUpgradeListener* listener) {
  if (VFS_IsZipEntryPath(path)) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 参数错误，源VFS包在ZIP文件中");
    return false;
  }
  const std::u16string copy = std::u16string(path) + u".upgrade";
  bool success = false;
  // Open for writing, though it is only read: nobody else may have it open.
  std::unique_ptr<VFS_IO> source = VFS_IO::OpenFile(path, true, Disposition::kOpenExisting);
  if (!source) {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 打开文件失败{}", ToUtf8(path));
  } else {
    // Declared before converted and so destroyed after it, since a package needs its filters until
    // it is closed.
    RWFilterMgr filters;
    VFileSysBase converted;
    converted.filters_ = &filters;
    converted.io_ = VFS_IO::OpenFile(copy, true, Disposition::kCreateAlways);
    // The order matters: the copy takes the package's place only once it is complete and closed.
    success = converted.io_ && converted.ConvertV1(*source, path, wide_names, key, listener) &&
              converted.io_->CloseFile() && platform::MoveFile(copy, path);
    if (!success) {
      // Closes the file first, so that no open handle stands in the way of the deletion.
      converted.io_.reset();
      platform::DeleteFile(copy);
    }
  }
  if (success) {
    Progress(listener).Succeeded();
  } else {
    VFS_LogError("VFileSysBase::UpgradeToVer2() 升级vfs文件{}到2.0格式失败", ToUtf8(path));
  }
  return success;
}

}  // namespace pelmo::vfs
