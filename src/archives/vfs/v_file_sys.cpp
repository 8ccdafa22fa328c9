/*
 * Serves the files of one mounted package, turning stored bytes into contents and back. `Load` has
 * to succeed before files are used. A handle leads to a name index, and from there to the
 * package's entry on each call. Filtered files are decoded piece by piece, through the shared page
 * cache or past it, and both ways meet in `InternalReadFile`. Contents are written by one or more
 * calls to `FillFile`, and what has arrived so far is remembered by path until the announced size
 * is reached. `Unload` ends handles and unfinished writes alike.
 */
#include "vfs/v_file_sys.h"

#include <algorithm>
#include <cstring>

#include "package/error.h"

namespace pelmo::vfs {
namespace {

constexpr uint64_t kUsualDataOffset = 4096;

class PackageIterator : public IFileIterator {
 public:
  PackageIterator(std::u16string_view folder_path, std::u16string_view child)
      : folder(folder_path), last(child) {}

  const std::u16string folder;
  std::u16string last;  // a path and no iterator, since entries may come and go during a listing
};

void FillInfo(std::u16string_view path, const FileRecord& record, VFSFileInfo* info) {
  info->SetName(VFS_GetLastPathPart(path));
  info->size = record.origin_size;
  info->index = record.name_index;
  info->attributes = record.attributes;
  info->pieceSize = record.piece_size;
  info->filterId = record.filter_id;
}

/// Whether `stored` bytes can really hold `decoded` ones. No compressor reaches a higher ratio: a
/// package that claims one was made to use up the memory.
bool IsPossible(uint8_t filter_id, uint64_t stored, uint64_t decoded) {
  // With 1,000 stored bytes and a filter other than LZMA, up to 1,000 * 1,100 + 4,096 = 1,104,096
  // decoded bytes pass. The extra page leaves room for tiny inputs. Stored sizes have 32 bits, so
  // the product fits into 64.
  const uint64_t best_ratio = filter_id == kLzmaFilter ? 30'000 : 1'100;
  return decoded <= stored * best_ratio + kPageSize;
}

}  // namespace

// The pools and the cache are held by reference and must outlive this object, whose destructor
// still gives ids back.
VFileSys::VFileSys(IdPool& file_sys_ids, IdPool& file_ids, PageCache& cache)
    : file_sys_ids_(file_sys_ids), file_ids_(file_ids), cache_(cache) {}

VFileSys::~VFileSys() {
  if (id_ != 0 && !Unload()) Unload();  // the second time there is nothing left to write
}

// Mounting

uint32_t VFileSys::CreatePackage(std::u16string_view path, const PackageParameters& parameters) {
  PackageParameters complete = parameters;
  complete.key = KeyOrDefault(parameters.key);
  if (complete.data_offset == 0) complete.data_offset = kUsualDataOffset;
  uint32_t count = 0;
  if (!VFileSysBase::Create(path, complete) || Load(path, complete.key, false, &count) == 0)
    return 0;
  // A new package gets its root folder at once. If that fails, it is unmounted again and the
  // caller gets 0.
  if (CreateFile(u"\\", true, kNoFilter, 0)) return id_;
  Unload();
  return 0;
}

uint32_t VFileSys::Load(std::u16string_view path, std::string_view key, bool read_only,
                        uint32_t* file_count) {
  // A nonzero id means that something is mounted, and one object holds one mount at a time.
  if (path.empty() || key.size() > kLargestKey || id_ != 0) {
    VFS_LogError("VFileSys::Load() 参数错误");
    SetLastError(kErrorInvalidArgument);
    return 0;
  }
  key_ = KeyOrDefault(key);
  // The filters come first, because the package is given a pointer to them when it loads.
  if (!filters_.Init(key_)) {
    VFS_LogError("VFileSys::Load() 初始化RWFilterMgr失败");
    return 0;
  }
  if (!package_.Load(&filters_, path, key_, read_only, file_count)) {
    VFS_LogError("VFileSys::Load() 初始化VFileSysBase失败");
    return 0;
  }
  // Set last, so that after a failure above the object still counts as unmounted.
  return id_ = file_sys_ids_.Alloc();
}

bool VFileSys::Unload() {
  // Handles end here even if closing the package then fails; callers have to open their files
  // again.
  for (const auto& [file, record] : open_files_) file_ids_.Release(file);
  open_files_.clear();
  fills_.clear();
  // A mount that could not be written stays, and so does its id.
  if (!package_.Close()) return false;
  // The exchange clears the id as it is released, so a further call, such as the destructor's,
  // cannot release it twice.
  if (id_ != 0) file_sys_ids_.Release(std::exchange(id_, 0));
  return true;
}

bool VFileSys::GetPackageInfoByPath(std::u16string_view path, VFSInfo* info) {
  return VFileSysBase::GetPackageInfoByPath(path, info);
}
bool VFileSys::GetVFSInfoV1(std::u16string_view path, VFSInfo* info) {
  return VFileSysBase::GetVFSInfoV1(path, info);
}
bool VFileSys::UpgradeToVer2(std::u16string_view path, bool wide_names, std::string_view key,
                             IVFSUpgradeListener* listener) {
  return VFileSysBase::UpgradeToVer2(path, wide_names, key, listener);
}

bool VFileSys::GetPackageInfo(VFSInfo* info) const { return package_.GetPackageInfo(info); }
bool VFileSys::GetFileIndex(std::u16string_view path, uint32_t* index) {
  const PackageEntry* entry = package_.tables().FindEntry(path);
  if (entry != nullptr) *index = entry->record.name_index;
  return entry != nullptr;
}
bool VFileSys::GetFileName(uint32_t index, std::u16string* path) const {
  return package_.tables().GetFileName(index, path);
}

bool VFileSys::UpdateKey(std::string_view key) {
  key = KeyOrDefault(key);
  if (key == key_) return true;
  // Files encrypted with the old key would be unreadable under the new one, so the key is fixed as
  // long as there are some.
  if (package_.HasFilesWithFilter(kAesFilter)) return Fail(kErrorInvalidArgument);
  // The cipher has to accept the key before the stored key and the digest change; otherwise the
  // three would disagree.
  if (!filters_.aes().SetKey(key)) return false;
  key_ = key;
  package_.SetKeyDigest(MakeKeyDigest(key_));
  return true;
}

// Open files

PackageEntry* VFileSys::FileAt(std::u16string_view path) {
  PackageEntry* entry = package_.tables().FindEntry(path);
  // Folders have entries too, but callers of this method want contents.
  if (entry == nullptr || !entry->record.is_folder()) return entry;
  SetLastError(kErrorIsFolder);
  return nullptr;
}

PackageEntry* VFileSys::EntryOf(uint32_t file, OpenFileRecord** open) {
  auto found = open_files_.find(file);
  if (found == open_files_.end()) {
    SetLastError(kErrorInvalidArgument);
    return nullptr;
  }
  *open = &found->second;
  // Looked up by index on each call instead of keeping a pointer, so the result may be null even
  // for an open handle.
  return package_.tables().GetEntry(found->second.name_index);
}

uint32_t VFileSys::OpenFile(std::u16string_view path) {
  const PackageEntry* entry = FileAt(path);
  if (entry == nullptr) return 0;
  uint32_t file = file_ids_.Alloc();
  open_files_[file].name_index = entry->record.name_index;
  return file;
}

bool VFileSys::CloseFile(uint32_t file) {
  // An id that is closed twice is caught here, before it could go back to the pool a second time.
  if (open_files_.erase(file) == 0) return Fail(kErrorInvalidArgument);
  file_ids_.Release(file);
  return true;
}

uint32_t VFileSys::GetFileSizeByPath(std::u16string_view path) {
  const PackageEntry* entry = FileAt(path);
  // A size of 0 is an empty file, so failure needs a value of its own.
  return entry != nullptr ? entry->record.origin_size : kInvalidSize;
}

uint32_t VFileSys::GetFileSize(uint32_t file) {
  OpenFileRecord* open = nullptr;
  const PackageEntry* entry = EntryOf(file, &open);
  return entry != nullptr ? entry->record.origin_size : kInvalidSize;
}

int32_t VFileSys::SeekFile(uint32_t file, int32_t offset, uint32_t origin) {
  OpenFileRecord* open = nullptr;
  const PackageEntry* entry = EntryOf(file, &open);
  if (entry == nullptr) return -1;
  // The origin is an index: 0 is the beginning, 1 the current position, 2 the end. With 100 bytes,
  // origin 2 and offset -10 give 90.
  const int64_t bases[] = {0, open->position, entry->record.origin_size};
  int64_t position = origin < std::size(bases) ? bases[origin] + offset : -1;
  // The sum is made in 64 bits and so cannot wrap. A position past the end is allowed; it has to
  // fit the signed result, where -1 stands for failure.
  if (position < 0 || position > INT32_MAX) {
    SetLastError(origin < std::size(bases) ? kErrorSeek : kErrorInvalidArgument);
    return -1;
  }
  open->position = static_cast<uint32_t>(position);
  return static_cast<int32_t>(position);
}

// Reading

bool VFileSys::ReadFile(uint32_t file, std::span<std::byte> buffer, uint32_t* read) {
  *read = 0;
  OpenFileRecord* open = nullptr;
  PackageEntry* entry = EntryOf(file, &open);
  if (entry == nullptr) return false;
  const FileRecord& record = entry->record;
  // Reading at or past the end succeeds with 0 bytes. This also keeps the subtraction below from
  // wrapping.
  if (open->position >= record.origin_size) return true;
  // From position 90 of 100, a buffer of 64 bytes is cut to 10.
  buffer = buffer.first(std::min<size_t>(buffer.size(), record.origin_size - open->position));

  bool success;
  if (record.is_filtered()) {
    success = ReadDecoded(*entry, open, buffer, read);
  } else {
    success = package_.ReadData(*entry, open->position, buffer);
    if (success) *read = static_cast<uint32_t>(buffer.size());
  }
  // Advances after a failure too, by the bytes that did arrive, so position and `read` agree.
  open->position += *read;
  return success;
}

/// Through the cache, where it keeps such pieces.
bool VFileSys::ReadDecoded(PackageEntry& entry, OpenFileRecord* open, std::span<std::byte> buffer,
                           uint32_t* read) {
  const FileRecord& record = entry.record;
  // The cache wants pieces that start at the beginning of a page, which multiples of the page size
  // do. A piece size of 0 passes as well; a file that is not split is one piece from offset 0.
  const bool whole_pages = record.piece_size % kPageSize == 0;
  if (!whole_pages ||
      !cache_.Keeps(id_, record.is_split() ? record.piece_size : record.origin_size)) {
    return ReadUncached(entry, open, buffer, read);
  }
  const auto fetch = [&](uint32_t offset, Buffer* piece, uint32_t* start) {
    *start = record.piece_start_at(offset);
    return InternalReadFile(entry, open, offset, piece);
  };
  return cache_.ReadThrough(id_, open->name_index, open->position, buffer, fetch, read);
}

/// Reads a file that the cache doesn't keep. A piece that is read as a whole is decoded right into
/// the caller's buffer; otherwise the file keeps the piece that was decoded last.
bool VFileSys::ReadUncached(PackageEntry& entry, OpenFileRecord* open, std::span<std::byte> buffer,
                            uint32_t* read) {
  const FileRecord& record = entry.record;
  while (*read < buffer.size()) {
    const uint32_t position = open->position + *read;
    const std::span<std::byte> rest = buffer.subspan(*read);
    // The first test keeps the unsigned subtraction from wrapping. An empty piece holds no
    // position, so the first read gets past this condition.
    if (position < open->piece_start || position - open->piece_start >= open->piece.size()) {
      const uint32_t size = record.piece_size_at(position);
      // A read of 10 MiB from the start of a larger file in 4 MiB pieces decodes two pieces in
      // place and takes the last 2 MiB from the kept one.
      if (position == record.piece_start_at(position) && size <= rest.size()) {
        if (!ReadWholePiece(entry, open, position, rest.first(size))) return false;
        *read += size;
        continue;
      }
      if (!InternalReadFile(entry, open, position, &open->piece)) {
        // A failed attempt may have left bytes that do not belong to the old `piece_start`.
        // Emptied, the buffer cannot be taken for a decoded piece by the next read.
        open->piece.Release();
        return false;
      }
      open->piece_start = record.piece_start_at(position);
    }
    const uint32_t inside = position - open->piece_start;
    const size_t size = std::min<size_t>(open->piece.size() - inside, rest.size());
    std::memcpy(rest.data(), open->piece.data() + inside, size);
    *read += static_cast<uint32_t>(size);
  }
  return true;
}

bool VFileSys::ReadWholePiece(PackageEntry& entry, OpenFileRecord* open, uint32_t start,
                              std::span<std::byte> destination) {
  Buffer piece = Buffer::Over(destination);
  if (!InternalReadFile(entry, open, start, &piece)) return false;
  // The buffer may have ended up with memory other than the caller's, and then the bytes have to
  // be copied. The length fits, since `Decode` accepts no other size.
  if (piece.data() != destination.data()) {
    std::memcpy(destination.data(), piece.data(), piece.size());
  }
  return true;
}

/// Decodes the piece that holds `offset`: never empty, and as long as it is said to be.
bool VFileSys::InternalReadFile(PackageEntry& entry, OpenFileRecord* open, uint32_t offset,
                                Buffer* piece) {
  const FileRecord& record = entry.record;
  if (!record.is_split()) {
    if (Decode(entry, 0, record.saved_size, record.origin_size, piece)) return true;
    VFS_LogError("VFileSys::InternalReadFile() 解压未分片文件失败，srcSize:{}，destSize:{}",
                 record.saved_size, record.origin_size);
    return false;
  }
  std::vector<uint32_t>& ends = open->piece_ends;
  // The table is read once per handle, when the first piece is needed.
  if (ends.empty() && !ReadPieceTable(entry, &ends)) return false;
  const uint32_t index = offset / record.piece_size;
  // Ends count from the start of the stored bytes, and the table stands in front. Three pieces
  // stored in 50, 60 and 70 bytes have a table of 12 bytes and the ends 62, 122 and 192, so piece
  // 1 starts at 62 and takes 60.
  const uint32_t stored_start = index == 0 ? record.piece_count() * 4 : ends[index - 1];
  const uint32_t stored_size = ends[index] - stored_start;
  const uint32_t size = record.piece_size_at(offset);
  if (Decode(entry, stored_start, stored_size, size, piece)) return true;
  VFS_LogError(
      "VFileSys::InternalReadFile() 解压分片文件失败，分片索引:{}，srcSize:{}，destSize:{}", index,
      stored_size, size);
  return false;
}

bool VFileSys::ReadPieceTable(PackageEntry& entry, std::vector<uint32_t>* ends) {
  const FileRecord& record = entry.record;
  const uint64_t table_size = uint64_t{record.piece_count()} * 4;
  Buffer table;
  // Checked before reading, so that a damaged record cannot ask for a table larger than the file's
  // stored bytes.
  if (table_size > record.saved_size) return Fail(kErrorBadRecord);
  if (!package_.ReadData(entry, 0, static_cast<uint32_t>(table_size), &table)) return false;
  // Filled apart from `ends`: after a failure that stays empty, and the next read tries again
  // instead of using half a table.
  std::vector<uint32_t> found;
  uint64_t end = table_size;
  for (ByteReader in(table); in.left() > 0;) {
    const uint32_t size = in.U32();
    // The sum has 64 bits, so large sizes cannot wrap past the check. What passes it is within
    // `saved_size` and fits into 32 bits again.
    end += size;
    // No piece takes 0 stored bytes: such a table belongs to a file that is still being filled.
    if (size == 0 || end > record.saved_size) return Fail(kErrorBadRecord);
    found.push_back(static_cast<uint32_t>(end));
  }
  *ends = std::move(found);
  return true;
}

/// Decodes a part of the stored bytes to exactly `size` bytes.
bool VFileSys::Decode(PackageEntry& entry, uint32_t stored_start, uint32_t stored_size,
                      uint32_t size, Buffer* out) {
  const uint8_t filter_id = entry.record.filter_id;
  IRWFilter* filter = filters_.GetFilter(filter_id);
  Buffer stored;
  if (filter == nullptr || !package_.ReadData(entry, stored_start, stored_size, &stored)) {
    return false;
  }
  // Comes before decoding, where the claimed size would decide how much memory is needed.
  if (!IsPossible(filter_id, stored_size, size)) return Fail(kErrorFilterInput);
  return filter->Decode(stored, out, size) && (out->size() == size || Fail(kErrorFilterInput));
}

// Gives the bytes as they are stored, still encoded and, in a split file, with the piece table in
// front.
bool VFileSys::ReadStoredFile(std::u16string_view path, std::vector<std::byte>* out) {
  PackageEntry* entry = FileAt(path);
  if (entry == nullptr) return false;
  Buffer stored;
  if (!package_.ReadData(*entry, 0, entry->record.saved_size, &stored)) return false;
  out->assign(stored.begin(), stored.end());
  return true;
}

// Listing

bool VFileSys::FileExists(std::u16string_view path) {
  return package_.tables().FindEntry(path) != nullptr;
}

bool VFileSys::GetFileInfo(std::u16string_view path, VFSFileInfo* info) {
  const PackageEntry* entry = package_.tables().FindEntry(path);
  // The name is taken from the path that was asked for, so it has the caller's spelling.
  if (entry != nullptr) FillInfo(path, entry->record, info);
  return entry != nullptr;
}

std::unique_ptr<IFileIterator> VFileSys::FindFirstChild(std::u16string_view path,
                                                        VFSFileInfo* info) {
  // An empty last path asks for the first child; `FindNextChild` passes the one it gave before.
  const auto* child = package_.tables().FindChild(path, {});
  if (child == nullptr) return nullptr;
  FillInfo(child->first, child->second.record, info);
  return std::make_unique<PackageIterator>(path, child->first);
}

bool VFileSys::FindNextChild(IFileIterator& iterator, VFSFileInfo* info) {
  // Works only with iterators that `FindFirstChild` of this class has made.
  auto& listing = static_cast<PackageIterator&>(iterator);
  const auto* child = package_.tables().FindChild(listing.folder, listing.last);
  if (child == nullptr) return false;
  FillInfo(child->first, child->second.record, info);
  listing.last = child->first;
  return true;
}

// Writing

bool VFileSys::CreateFile(std::u16string_view path, bool is_folder, uint8_t filter_id,
                          uint32_t piece_size) {
  return package_.CreateFile(path, is_folder, filter_id, piece_size);
}

bool VFileSys::DeleteFile(std::u16string_view path) {
  if (!package_.DeleteFile(path)) return false;
  // An unfinished write is forgotten with the file, or a new file of this name would seem partly
  // written.
  fills_.erase(std::u16string(path));
  return true;
}

/// Filtered contents come whole, or in whole pieces; only the last one may be short.
bool VFileSys::Fits(const FileRecord& record, const FillState& state, size_t size) {
  uint64_t written = uint64_t{state.written} + size;
  if (written > state.total) return false;
  if (!record.is_filtered()) return true;
  if (!record.is_split()) return size == state.total;
  // With pieces of 4,096 bytes and a total of 10,000, parts of 8,192 and 1,808 are fine. A first
  // part of 5,000 is refused, as it would end inside a piece.
  return written == state.total || size % record.piece_size == 0;
}

bool VFileSys::FillFile(std::u16string_view path, std::span<const std::byte> data,
                        uint32_t total_size) {
  PackageEntry* entry = FileAt(path);
  if (entry == nullptr) return false;
  // The first call creates the state and fixes the total; later calls find it and must announce
  // the same total.
  const auto [fill, is_first] = fills_.try_emplace(std::u16string(path), FillState{total_size});
  FillState& state = fill->second;
  bool success = state.total == total_size && Fits(entry->record, state, data.size());
  if (success) {
    success = Fill(path, *entry, data, &state);
  } else {
    VFS_LogError("VFileSys::FillFile() 分次写入数据时，源数据大小有误或文件大小不一致，终止写入");
    SetLastError(kErrorInvalidArgument);
  }
  // After success the state goes once everything is written. After a failure it goes only if this
  // call created it, so a failed later part does not lose the count of those before.
  if (success ? state.written == state.total : is_first) fills_.erase(fill);
  return success;
}

/// Encodes and writes the next part of a file.
bool VFileSys::Fill(std::u16string_view path, PackageEntry& entry, std::span<const std::byte> data,
                    FillState* state) {
  const auto size = static_cast<uint32_t>(data.size());
  std::vector<std::byte> stored;
  // An empty file is not encoded, and nothing is stored for it.
  if (entry.record.is_filtered() && size > 0) {
    if (!EncodePieces(entry.record, data, state, &stored)) return false;
    data = stored;
  }
  // The package gets the encoded bytes, but both sizes count decoded ones.
  if (!package_.WriteFile(path, data, state->total, size)) return false;
  state->written += size;
  // Only split files collect piece sizes, and their table can be written only when the last size
  // is known.
  if (state->written < state->total || state->piece_sizes.empty()) return true;
  ByteWriter table;
  for (uint32_t piece_size : state->piece_sizes) table.U32(piece_size);
  // Overwrites the zeros that `EncodePieces` left at the front. Until then `ReadPieceTable`
  // refuses the file, as a size of 0 is not valid.
  return package_.OverwriteData(entry, 0, ByteView(table.bytes()));
}

/// The stored sizes go into the state's table. Before the first piece there is room for the table.
bool VFileSys::EncodePieces(const FileRecord& record, std::span<const std::byte> data,
                            FillState* state, std::vector<std::byte>* stored) {
  IRWFilter* filter = filters_.GetFilter(record.filter_id);
  if (filter == nullptr) return false;
  if (record.is_split() && state->written == 0) {
    // Rounded up: 10,000 bytes in pieces of 4,096 make 3 pieces and 12 bytes of table. In 64 bits
    // the sum cannot wrap for totals close to 4 GiB.
    const uint64_t count = (uint64_t{state->total} + record.piece_size - 1) / record.piece_size;
    state->piece_sizes.assign(count, 0);
    stored->resize(count * 4);
  }
  const size_t step = record.is_split() ? record.piece_size : data.size();
  Buffer encoded;
  for (size_t done = 0; done < data.size(); done += step) {
    if (!filter->Encode(data.subspan(done, std::min(step, data.size() - done)), &encoded)) {
      return false;
    }
    stored->insert(stored->end(), encoded.begin(), encoded.end());
    // `Fits` lets only whole pieces precede this part, so the division gives the right index:
    // 8,192 bytes written before and pieces of 4,096 give index 2.
    if (record.is_split()) state->piece_sizes[(state->written + done) / step] = encoded.size();
  }
  return true;
}

bool VFileSys::WriteStoredFile(std::u16string_view path, std::span<const std::byte> stored,
                               uint32_t size) {
  // The bytes are taken as already encoded and complete. The decoded size is therefore both the
  // total and the size of this part, and no fill state is kept.
  return package_.WriteFile(path, stored, size, size);
}

}  // namespace pelmo::vfs
