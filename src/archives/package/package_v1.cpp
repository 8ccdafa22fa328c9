/*
 * Reads packages with major version 0 and fills PackageTables from them, so that later code sees
 * the same tables as for newer packages. ReadHeadV1 comes first, as its result tells where the
 * table lies and how it is coded. ReadTablesV1 then pulls the entries in file order through a
 * TableReader, which hands over plain bytes whatever the coding. Entries know only their parent's
 * number, so the full paths are worked out once all of them are read. The last step adds them to
 * the tables and checks the tree.
 */
#include "package/package_v1.h"

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "package/error.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

constexpr uint32_t kHeadTag = 0x68656164, kTailTag = 0x7461696C;
// The head is the tag and the name size. Of the 52 bytes behind the name, the first 20 are the
// five numbers that are read, and the last 4 are the tail tag.
constexpr uint32_t kRecordHead = 8, kRecordBody = 52;  // around the name
constexpr uint32_t kLongestName = 510;
constexpr uint32_t kFolderFlag = 2;

// A `parent_id` of 0 marks an entry that lies directly in the root.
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
    if (!io_.ReadText(position_, size, bytes)) return false;
    // The position moves only after a successful read.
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

/// The table of a package, entry by entry, under any of its codings.
class TableReader {
 public:
  TableReader(const VFS_IO& io, const HeadV1& head, bool wide_names, std::string_view key)
      : cursor_(io, head.fdt_offset), head_(head), wide_names_(wide_names), key_(key) {}

  // Must be called once, before the first Read, because the count stands in front of the entries
  // and shares their cursor.
  bool ReadCount(uint32_t* count) {
    if (cursor_.ReadU32(count)) return true;
    VFS_LogError("VFileSysBase::ReadFDTV1() 读取FDT entry count失败");
    return Fail(kErrorRead);
  }

  /// `plain_size` is what the entry takes when it is not coded.
  bool Read(EntryV1* entry, uint32_t* plain_size) {
    std::string bytes;
    if (!(head_.entry_coding == 0 ? ReadPlain(&bytes) : ReadCoded(&bytes))) return false;
    ByteReader in(bytes);
    // The tag was checked when the bytes were fetched. Both ways of fetching also make sure that
    // the whole name is there.
    in.Skip(4);
    uint32_t name_size = in.U32();
    entry->name = ToName(in.Text(name_size));
    // A name that is read in the wrong coding may turn into the name of another file: so a name
    // that can't be right ends the conversion.
    constexpr std::u16string_view kNoText(u"\0\uFFFD", 2);
    // A name that fails to decode comes back empty although its size is not 0, and is caught here.
    // The set of forbidden characters is given its length because it begins with a zero, which
    // would otherwise end it.
    if (entry->name.empty() != (name_size == 0) ||
        entry->name.find_first_of(kNoText) != std::u16string::npos) {
      return Fail(kErrorBadName);
    }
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
    // The size is checked before the read, so a damaged one can't ask for a huge piece.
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
    // The decoder is made at the first coded entry, since its bytes may be needed for the choice,
    // and serves all later ones.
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
    // Deciphered data may be longer than the entry, so the length is worked out from the name
    // size: a name of 10 bytes gives 70. The sum has 64 bits, as a damaged size near the 32-bit
    // limit would otherwise wrap round to a small one.
    uint64_t size = uint64_t{in.U32()} + kRecordHead + kRecordBody;
    if (size <= plain.size()) bytes->assign(ByteView(plain).text().substr(0, size));
    // The size is tested again because `bytes` was not assigned when the entry didn't fit, and
    // EndsInTag needs at least 4 bytes.
    if (size <= plain.size() && EndsInTag(*bytes)) return true;
    VFS_LogError("VFileSysBase::ReadFDTV1() 加密fdt entry的tail_tag校验失败");
    return Fail(kErrorTailTag);
  }

  // `name` serves only the log messages. A size of 0 is an error, not an empty entry.
  bool ReadSize(const char* name, uint32_t* size) {
    if (!cursor_.ReadU32(size)) {
      VFS_LogError("VFileSysBase::ReadFDTV1() 读取加密fdt entry的{}失败", name);
      return Fail(kErrorRead);
    }
    if (*size != 0) return true;
    VFS_LogError("VFileSysBase::ReadFDTV1() 加密fdt entry的{}为0", name);
    return Fail(kErrorEmptyRecord);
  }

  /// The first entry decides for all: a zero byte behind its first symbol means wide symbols.
  bool ChooseDecoder(std::string_view coded) {
    if (head_.has_name_coder()) {
      bool wide = coded.size() >= 2 && coded[1] == 0;
      auto coder = std::make_unique<CoderFilter>(wide);
      if (!coder->SetSeedID(head_.coder_seed_id)) {
        VFS_LogError("VFileSysBase::ReadFDTV1() CoderFilter{}::SetSeedID()失败", wide ? "W" : "A");
        return false;
      }
      // Set only once the seed was accepted, so a failed setup never leaves a half-prepared
      // decoder behind.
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

  // Needs at least 4 bytes, or the subtraction wraps. Callers pass whole entries, which have at
  // least 60.
  static bool EndsInTag(std::string_view bytes) {
    return ByteReader(bytes.substr(bytes.size() - 4)).U32() == kTailTag;
  }

  std::u16string ToName(std::string_view bytes) const {
    if (!wide_names_) {
      // The result depends on the code page of the system that does the reading. A failure becomes
      // an empty name, which Read refuses.
      return platform::DecodeCodePage(bytes, platform::kSystemCodePage).value_or(u"");
    }
    std::u16string name;
    // An odd last byte is dropped, so 5 bytes give two characters.
    for (ByteReader in(bytes); in.left() >= 2;) name += static_cast<char16_t>(in.U16());
    return name;
  }

  Cursor cursor_;
  // The head is held by reference and the key as a view, so both must outlive the reader.
  const HeadV1& head_;
  const bool wide_names_;
  const std::string_view key_;
  std::unique_ptr<IRWFilter> decoder_;
};

/// Works out the full path of each entry. An entry holds its own name and the number of its parent.
bool BuildPaths(const std::vector<EntryV1>& entries,
                const std::unordered_map<uint32_t, size_t>& by_id,
                std::vector<std::u16string>* paths) {
  paths->assign(entries.size(), {});
  for (size_t i = 0; i < entries.size(); ++i) {
    std::vector<size_t> open = {i};  // from the entry up to one whose path is known
    // Climbs until a known path or an entry in the root. Parents may stand behind their children
    // in the table, so a single pass in file order would not do.
    while ((*paths)[open.back()].empty() && entries[open.back()].parent_id != 0) {
      auto parent = by_id.find(entries[open.back()].parent_id);
      // A chain without a loop holds each entry at most once. If two entries name each other as
      // parent, the chain reaches three and the search fails instead of running forever.
      if (parent == by_id.end() || open.size() > entries.size()) {
        VFS_LogError("VFileSysBase::ReadFDTV1() 获取文件的绝对路径失败");
        return Fail(kErrorBrokenPath);
      }
      open.push_back(parent->second);
    }
    std::u16string path = (*paths)[open.back()];
    for (auto at = open.rbegin(); at != open.rend(); ++at) {
      // The known path that the climb ended on is already in `path`; adding its name again would
      // double it. With "\a" known, its child "b" becomes "\a\b". Every path found on the way down
      // is kept for later entries.
      if (!(*paths)[*at].empty()) continue;
      path += u"\\" + entries[*at].name;
      if (path.size() > kLargestNameRecord) return Fail(kErrorBadName);
      (*paths)[*at] = path;
    }
  }
  return true;
}

// A folder keeps nothing but its attribute. For files the filter comes from the head, as one
// setting holds for the whole package.
FileRecord ConvertRecord(const EntryV1& entry, FilterId filter) {
  if ((entry.flags & kFolderFlag) != 0) return {.attributes = kFolder};
  return {.origin_size = entry.origin_size,
          .saved_size = entry.saved_size,
          .attributes = filter != kNoFilter ? kFilteredFile : kPlainFile,
          .first_run = entry.first_block,
          .filter_id = filter};
}

}  // namespace

FilterId HeadV1::filter() const {
  constexpr uint32_t kAlwaysLzma = 2;
  // Minor version 2 overrides the compression type. Otherwise type 1 means LZMA, 0 means zlib, and
  // any other value means no filter.
  if (minor_version == kAlwaysLzma || compress_type == 1) return kLzmaFilter;
  return compress_type == 0 ? kZlibFilter : kNoFilter;
}

std::optional<HeadV1> ReadHeadV1(const VFS_IO& io) {
  std::string bytes;
  if (!io.ReadText(0, kHeadSize, &bytes)) return std::nullopt;
  ByteReader in(bytes);
  bool has_magic = in.Text(4) == "vfs ";
  uint32_t major_version = in.U32();
  if (!has_magic || major_version != 0) {
    // Two errors keep apart a file that is no package at all and a package whose major version is
    // not the one read here.
    SetLastError(has_magic ? kErrorOldVersion : kErrorNoPackage);
    return std::nullopt;
  }
  HeadV1 head;
  head.block_size = in.U32();
  head.minor_version = in.U32();
  head.free_block_count = in.U32();
  head.fbl_offset = in.U32();
  head.fdt_offset = in.U32();
  // The tag and the six numbers before this take 28 bytes, and the next field stands at byte 66.
  in.Skip(66 - 28);
  head.compress_type = in.U8();
  head.entry_coding = in.U8();
  head.coder_seed_id = in.U8();
  return head;
}

bool ReadTablesV1(const VFS_IO& io, const HeadV1& head, bool wide_names, std::string_view key,
                  PackageTables* tables) {
  // Without a table, or with a count of 0, the call succeeds and leaves `tables` as it was,
  // without even a root.
  if (head.fdt_offset == 0) return true;
  TableReader table(io, head, wide_names, key);
  uint32_t count = 0;
  if (!table.ReadCount(&count)) return false;
  if (count == 0) return true;

  std::vector<EntryV1> entries;
  std::unordered_map<uint32_t, size_t> by_id;  // an entry's id is where its plain form would stand
  // The first entry stands behind the 4-byte count. With the table at 100 and a first name of 5
  // bytes, the ids are 104 and 169. Coded entries take other sizes in the file, but their ids
  // still advance by the plain size.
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

  // The root is added here because the paths built above start below it, and HasParents would fail
  // without it. In empty tables it takes number 0, and entry `i` gets `i` + 1.
  tables->Add(u"\\", {.attributes = kFolder});
  for (uint32_t i = 0; i < count; ++i) {
    tables->Add(paths[i], ConvertRecord(entries[i], head.filter()));
  }
  // On failure the tables are already filled, so the caller must not go on using them.
  return tables->HasParents();
}

}  // namespace pelmo::vfs
