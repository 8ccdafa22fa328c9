/*
 * Record gives each package a small number at its first opening and keeps pairs of package number
 * and file index, without repeats. WriteFile turns the numbers back into uuids and writes the
 * pairs as groups.
 */
#include "vfs/file_sequence.h"

#include <algorithm>

#include "codec/byte_reader.h"
#include "package/byte_stream.h"
#include "package/error.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

constexpr std::string_view kMark = "DATA";
// The numbers are stored in a uint8_t, so 0 to 255 is all they can tell apart.
constexpr size_t kMaxPackages = 256;

}  // namespace

void FileSequence::Record(const PackageUuid& package, uint32_t file_index) {
  const auto known = packages_.find(package);
  // Once 256 packages are known, files of further ones are left out, while known packages still
  // gain records.
  if (known == packages_.end() && packages_.size() == kMaxPackages) return;
  const auto number = known != packages_.end()
                          ? known->second
                          : packages_.emplace(package, packages_.size()).first->second;
  const SequenceRecord record(number, file_index);
  if (known_.insert(record).second) records_.push_back(record);
}

bool FileSequence::WriteFile(std::u16string_view path, bool group_by_package) const {
  std::vector<const PackageUuid*> uuids(packages_.size());
  // Numbers are given from 0 without gaps, so this fills every slot.
  for (const auto& [uuid, number] : packages_) uuids[number] = &uuid;

  auto records = records_;
  if (group_by_package) {
    // Stable, so that files of one package stay in opening order: a5 a7 b3 a9 becomes a5 a7 a9 b3.
    std::stable_sort(records.begin(), records.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });
  }

  ByteWriter content;
  for (auto first = records.begin(); first != records.end();) {
    const uint8_t package = first->first;
    const auto last = std::find_if(first, records.end(),
                                   [&](const auto& record) { return record.first != package; });
    content.Bytes(*uuids[package]).U32(static_cast<uint32_t>(last - first));
    for (; first != last; ++first) content.U32(first->second);
  }

  const auto io = VFS_IO::OpenFile(path, true, platform::Disposition::kCreateAlways);
  // The content goes behind the space for the mark and is flushed first. A write that fails before
  // the mark leaves a file without "DATA" at its start.
  if (io && io->WriteAt(kMark.size(), ByteView(content.bytes())) && io->FlushFile() &&
      io->WriteAt(0, ByteView(kMark)) && io->CloseFile()) {
    return true;
  }
  VFS_LogError("FileSequence::WriteFile() 输出文件访问序列到文件{}失败",
               platform::WideToUtf8(path));
  return false;
}

void FileSequence::Clear() {
  records_.clear();
  known_.clear();
  packages_.clear();
}

}  // namespace pelmo::vfs
