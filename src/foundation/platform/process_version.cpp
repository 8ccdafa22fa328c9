#include <elf.h>

#include <cstring>

#include "platform/error.h"
#include "platform/process.h"
#include "platform/version_note.h"

namespace pelmo::platform {
namespace {

constexpr size_t kMaxSegments = 256;
constexpr size_t kMaxNotes = 65536;  // bytes; real ones take some hundred

/// `count` records at a place of the file; none when it does not hold them all.
template <typename T>
std::vector<T> ReadRecords(const File& file, uint64_t offset, size_t count) {
  std::vector<T> records(count);
  const auto bytes = std::as_writable_bytes(std::span(records));
  if (offset > INT64_MAX || file.ReadAt(offset, bytes) != bytes.size()) records.clear();
  return records;
}

std::vector<Elf64_Phdr> ReadSegments(const File& file) {
  const std::vector<Elf64_Ehdr> head = ReadRecords<Elf64_Ehdr>(file, 0, 1);
  if (head.empty() || std::memcmp(head[0].e_ident, ELFMAG, SELFMAG) != 0 ||
      head[0].e_ident[EI_CLASS] != ELFCLASS64 || head[0].e_phentsize != sizeof(Elf64_Phdr) ||
      head[0].e_phnum > kMaxSegments) {
    return {};
  }
  return ReadRecords<Elf64_Phdr>(file, head[0].e_phoff, head[0].e_phnum);
}

}  // namespace

std::optional<std::array<uint16_t, 4>> FileVersion(const PathText& path) {
  const std::optional<File> file =
      File::Open(path, Access::kRead, Share::kAll, Disposition::kOpenExisting);
  if (!file) return std::nullopt;

  const VersionNote wanted;
  const std::string_view mark(reinterpret_cast<const char*>(&wanted),
                              offsetof(VersionNote, numbers));
  for (const Elf64_Phdr& segment : ReadSegments(*file)) {
    if (segment.p_type != PT_NOTE || segment.p_filesz > kMaxNotes) continue;
    const std::vector<char> notes = ReadRecords<char>(*file, segment.p_offset, segment.p_filesz);
    const std::string_view text(notes.data(), notes.size());
    const size_t at = text.find(mark);
    if (at == text.npos || text.size() - at < sizeof wanted) continue;
    std::array<uint16_t, 4> numbers;
    std::memcpy(numbers.data(), text.data() + at + mark.size(), sizeof numbers);
    return numbers;
  }
  SetLastError(kNoVersionBlock);
  return std::nullopt;
}

}  // namespace pelmo::platform
