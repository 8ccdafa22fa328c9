/*
 * Keeps a package's names and its records in memory, and converts both to and from their stored
 * bytes. A record refers to its path by position in names_, and each name holds an iterator to its
 * entry, so lookups work by path and by number. Loading parses the names before the records, and
 * HasParents can then check the finished tree. The iterators stay valid while other entries come
 * and go, since std::map never moves its nodes. The build methods write names_ in number order and
 * entries_ in path order.
 */
#include "package/package_tables.h"

#include <zlib.h>

#include "package/error.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

using platform::WideToUtf8;

constexpr uint32_t kLargestFdtRecord = 512;
constexpr uint32_t kLargestStoredName = 510;
constexpr uint8_t kPlainNames = 0, kEncipheredNames = 1;

uint32_t Crc(ByteView bytes) {
  return static_cast<uint32_t>(
      crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), static_cast<uInt>(bytes.size())));
}

}  // namespace

// The result is a view into `path` or a literal, so it must not outlive the argument. "\a\b" gives
// "\a", and "\a" gives "\", as its only separator is at position 0. The root and a path without a
// backslash give an empty view.
std::u16string_view ParentInPackage(std::u16string_view path) {
  if (path == u"\\") return {};
  const size_t separator = path.rfind(u'\\');
  return separator == 0 ? u"\\" : path.substr(0, separator == path.npos ? 0 : separator);
}

// From bytes

bool PackageTables::ParseNameTable(std::string_view table, uint8_t coding, AESFilter& cipher) {
  // Appends to names_, so the numbers match the table only if names_ was empty before. Names start
  // without an entry; ParseFDT links them.
  Buffer plain;
  ByteReader in(table);
  while (in.left() > 0) {
    const uint32_t size = in.U16();
    const ByteView stored = in.Bytes(size);
    if (!in.ok() || size == 0 || size > kLargestNameRecord) return Fail(kErrorBadName);
    std::string_view name;
    if (coding == kPlainNames) {
      name = stored.text();
    } else if (coding == kEncipheredNames) {
      if (!cipher.Decode(stored, &plain, 0)) {
        VFS_LogError("VFileSysBase::ParseNameTable() VFS_NAME_TABLE_ENTRY解密失败");
        return false;
      }
      name = ByteView(plain).text();
    }
    names_.push_back({platform::Utf8ToWide(name), entries_.end()});
  }
  return true;
}

bool PackageTables::ParseFDT(std::string_view table, AESFilter& cipher) {
  constexpr uint32_t kRecordHead = 6;
  Buffer plain;
  ByteReader in(table);
  while (in.left() > 0) {
    const uint32_t size = in.U16(), crc = in.U32();
    const ByteView stored = in.Bytes(size);
    // The limit counts the 6 bytes of size and checksum too, so at most 506 enciphered bytes pass.
    if (!in.ok() || size == 0 || size + kRecordHead > kLargestFdtRecord) {
      VFS_LogError("VFileSysBase::ParseFDT() 无效的VFS_FDT_ENTRY大小");
      return Fail(kErrorBadRecord);
    }
    if (!cipher.Decode(stored, &plain, 0)) {
      VFS_LogError("VFileSysBase::ParseFDT() VFS_FDT_ENTRY解密失败");
      return false;
    }
    // The checksum covers the deciphered bytes, as in BuildFDT, so it also catches a record that
    // deciphered without an error but into wrong content.
    if (Crc(plain) != crc) {
      VFS_LogError("VFileSysBase::ParseFDT() FDT项CRC校验失败");
      return Fail(kErrorRecordChecksum);
    }
    const std::optional<FileRecord> record = UnpackRecord(plain);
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
    const size_t count = entries_.size();
    // Tables that this library wrote are sorted: so the hint makes each insertion cheap.
    name.entry = entries_.try_emplace(entries_.end(), name.path, PackageEntry{*record, {}});
    // An insertion with a hint returns no flag that tells whether it inserted, so an unchanged
    // count is the sign of a path that was there already.
    if (entries_.size() == count) {
      VFS_LogError("VFileSysBase::ParseFDT() 解析FDT失败，出现重名文件{}", WideToUtf8(name.path));
      return Fail(kErrorSameName);
    }
  }
  return true;
}

/// The entries are sorted so that a folder's descendants stand right behind it. The parent of an
/// entry must therefore be one of the folders that hold the entry before it, or that entry itself.
bool PackageTables::HasParents() const {
  // After "\", "\a" and "\a\b", the entry "\c" pops "\a" and finds its parent "\" on top. Files
  // are never pushed, so an entry below a file fails as well.
  std::vector<std::u16string_view> open_folders;
  for (const auto& [path, entry] : entries_) {
    const std::u16string_view parent = ParentInPackage(path);
    while (!open_folders.empty() && !PathEqual(open_folders.back(), parent)) {
      open_folders.pop_back();
    }
    if (open_folders.empty() && !parent.empty()) return Fail(kErrorNoParent);
    if (entry.record.is_folder()) open_folders.push_back(path);
  }
  return true;
}

// Into bytes

std::optional<std::string> PackageTables::PackName(std::u16string_view path, uint8_t coding,
                                                   AESFilter& cipher) {
  std::string name = WideToUtf8(path);
  Buffer enciphered;
  if (coding == kEncipheredNames) {
    if (!cipher.Encode(ByteView(name), &enciphered)) return std::nullopt;
    name = ByteView(enciphered).text();
  }
  // The limit applies to the bytes as stored, so it is checked after enciphering, which may change
  // the size. An unknown coding ends here too.
  if (name.empty() || name.size() > kLargestStoredName || coding > kEncipheredNames) {
    SetLastError(kErrorBadName);
    return std::nullopt;
  }
  return ByteWriter().U16(static_cast<uint16_t>(name.size())).Bytes(name).Take();
}

bool PackageTables::BuildNameTable(uint8_t coding, AESFilter& cipher, std::string* table) const {
  // Names of deleted entries are written as well. Leaving one out would shift the numbers behind
  // it, and the records would point to wrong paths.
  for (const Name& name : names_) {
    const std::optional<std::string> record = PackName(name.path, coding, cipher);
    if (!record) return false;
    *table += *record;
  }
  return table->size() <= UINT32_MAX || Fail(kErrorBadName);
}

// Walks the entries in path order, which is what the insertion hint in ParseFDT counts on. The
// checksum is taken before enciphering.
bool PackageTables::BuildFDT(AESFilter& cipher, std::string* table) const {
  Buffer enciphered;
  for (const auto& [path, entry] : entries_) {
    const std::string plain = PackRecord(entry.record);
    if (!cipher.Encode(ByteView(plain), &enciphered)) return false;
    *table += ByteWriter()
                  .U16(static_cast<uint16_t>(enciphered.size()))
                  .U32(Crc(plain))
                  .Bytes(enciphered)
                  .Take();
  }
  return table->size() <= UINT32_MAX || Fail(kErrorBadRecord);
}

// Looking up

PackageEntry* PackageTables::FindEntry(std::u16string_view path) {
  // The pointer stays good while other entries are added or removed, and ends with its own entry.
  const auto found = entries_.find(path);
  if (found != entries_.end()) return &found->second;
  SetLastError(kErrorNotFound);
  return nullptr;
}

PackageEntry* PackageTables::GetEntry(uint32_t name_index) {
  // A name has no entry after Remove, or when Add met a path that already had one. Both count as
  // not found.
  if (name_index < names_.size() && names_[name_index].entry != entries_.end()) {
    return &names_[name_index].entry->second;
  }
  SetLastError(kErrorNotFound);
  return nullptr;
}

bool PackageTables::GetFileName(uint32_t name_index, std::u16string* path) const {
  if (name_index >= names_.size()) return Fail(kErrorNotFound);
  *path = names_[name_index].path;
  return true;
}

const PackageTables::Entries::value_type* PackageTables::FindChild(
    std::u16string_view folder, std::u16string_view previous) const {
  // In this order a backslash comes before all other characters, and a zero comes next. So the path
  // `previous` with a zero behind it stands right behind all that lies below `previous`.
  const auto next = previous.empty() ? entries_.upper_bound(folder)
                                     : entries_.lower_bound(std::u16string(previous) + u'\0');
  // With "\a", "\a\x" and "\b" in the root, the search behind "\a" skips "\a\x" and lands on "\b".
  // Past the last child, it lands on an entry with another parent or on the end, and the result is
  // null.
  const bool inside = next != entries_.end() && PathEqual(ParentInPackage(next->first), folder);
  return inside ? &*next : nullptr;
}

// Changing

void PackageTables::Add(std::u16string_view path, FileRecord record) {
  // The number must be taken before names_ grows, since it is the position where the new name will
  // stand.
  record.name_index = name_count();
  const auto [entry, is_new] = entries_.try_emplace(std::u16string(path), PackageEntry{record, {}});
  names_.push_back({std::u16string(path), is_new ? entry : entries_.end()});
}

void PackageTables::Remove(std::u16string_view path) {
  const auto found = entries_.find(path);
  if (found == entries_.end()) return;
  // The link is cut first, because erasing would leave the name with a dangling iterator. Only
  // this entry goes; whatever lies below a folder stays and must be removed separately.
  names_[found->second.record.name_index].entry = entries_.end();
  entries_.erase(found);
}

void PackageTables::Clear() {
  entries_.clear();
  names_.clear();
}

}  // namespace pelmo::vfs
