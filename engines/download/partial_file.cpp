#include "partial_file.h"

#include <functional>
#include <utility>

#include "platform/error.h"
#include "platform/replacement.h"

namespace download {

using namespace pelmo::platform;

namespace {

/// The host and path of an address: the same file may be fetched over http and https, and with
/// another signature in the query.
std::string WithoutSchemeAndQuery(std::string_view url) {
  url = url.substr(0, url.find_first_of("?#"));
  const size_t host = url.find("://");
  return std::string(host == url.npos ? url : url.substr(host + 3));
}

/// The path of a helper file in the same folder. When the ending would make the name too long, the
/// helper file gets a short name instead.
PathText Beside(const PathText& place, const char* ending) {
  std::string path = place.utf8() + ending;
  if (!IsPathPossible(path)) {
    const size_t hash = std::hash<std::string>()(place.utf8());
    path.replace(path.find_last_of("\\/") + 1, path.npos, std::to_string(hash) + ending);
  }
  return PathText::AsSpelt(path);
}

bool HasRoomFor(uint64_t bytes, const File& file) {
  if (bytes <= file.FreeRoom()) return true;
  SetLastError(kDiskFull);
  return false;
}

}  // namespace

PartialFile::PartialFile(const std::string& place, std::string_view url)
    : address_(WithoutSchemeAndQuery(url)),
      place_(PlaceBehindLinks(place)),
      part_(Beside(place_, "_orvapart")),
      tag_(Beside(place_, "_orvatag")) {}

std::optional<PartialFile::Rest> PartialFile::FindRest() {
  RemoveLeftReplacements(place_);  // the library's own downloads, of small files, leave those
  const std::optional<std::string> text = ReadWholeFile(tag_);
  has_tag_ = text.has_value();
  const uint64_t size = has_tag_ ? ReliableSize(part_) : 0;
  if (size < 2) return std::nullopt;
  const size_t end = text->find('\n');
  if (end == text->npos || text->substr(end + 1) != address_) return std::nullopt;
  return Rest{size, text->substr(0, end)};
}

void PartialFile::ForgetRest() {
  if (std::exchange(has_tag_, false)) DeleteFile(tag_);
}

void PartialFile::MakeRoom() {
  constexpr uint64_t kRoom = 64 << 20;  // enough for a player's saves
  if (size() <= kRoom || !file_.Truncate(size() - kRoom)) ForgetRest();
}

bool PartialFile::Begin(const std::string& tag, uint64_t coming) {
  auto file = File::Open(part_, Access::kWrite, Share::kRead, Disposition::kCreateAlways);
  if (!file) return false;
  file_ = std::move(*file);
  if (!HasRoomFor(coming, file_)) return false;
  if (tag.empty()) {
    ForgetRest();
    return true;
  }
  has_tag_ = true;
  auto note = File::Open(tag_, Access::kWrite, Share::kRead, Disposition::kCreateAlways);
  return note && note->Write(tag + "\n" + address_);
}

bool PartialFile::GoOn(uint64_t size, uint64_t coming) {
  auto file = File::Open(part_, Access::kWrite, Share::kRead, Disposition::kOpenExisting);
  if (!file) return false;
  if (file->Size() < size) {  // another process has begun the file anew
    SetLastError(kFileNotFound);
    return false;
  }
  if (!file->Truncate(size) || !HasRoomFor(coming, *file)) return false;
  file_ = std::move(*file);
  file_.Seek(size);
  return true;
}

bool PartialFile::TakePlace() {
  // The file is still open here, so that no other process can begin it anew before it has its name.
  if (!MoveFile(part_, place_)) return false;
  ForgetRest();
  if (file_.Close()) return true;
  KeepLastError keep;
  DeleteFile(place_);
  return false;
}

void PartialFile::Close() {
  if (!is_open()) return;
  const bool is_of_use = has_tag_ && size() != 0;
  file_ = {};
  if (!is_of_use) Remove();
}

void PartialFile::Remove() {
  if (DeleteFile(part_) || LastError() == kFileNotFound) ForgetRest();
}

}  // namespace download
