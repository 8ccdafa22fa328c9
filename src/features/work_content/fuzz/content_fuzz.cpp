// Reads whatever a fuzzer comes up with as the description of a stranger's work (see
// CMakeLists.txt). What is accepted has to stay below its folder, and to be the same when it is
// written and read again, as it is between a download and the next look at what is installed.
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "codec/byte_reader.h"
#include "codec/json.h"
#include "work_content/content_desc.h"

namespace pelmo {
namespace {

void Expect(bool true_for_all_input) {
  if (!true_for_all_input) std::abort();
}

bool Read(const std::string& text, ContentDescription* description) {
  Json::Value value;
  return ParseJsonString(text, &value) && value.isObject() && ParseDescFromJson(value, description);
}

/// As the system sees it, for which "\" is turned into "/".
bool IsBelow(const std::string& folder, const std::string& file_path) {
  std::string path = folder + file_path;
  std::ranges::replace(path, '\\', '/');
  const std::string place = std::filesystem::path(path).lexically_normal();
  return place.starts_with(folder) && place.size() > folder.size() && !place.ends_with('/') &&
         place.find('\0') == place.npos;
}

bool IsSame(const ContentFileEntry& a, const ContentFileEntry& b) {
  return a.file_path == b.file_path && a.md5 == b.md5 && a.sha == b.sha &&
         a.file_size == b.file_size && a.is_empty == b.is_empty;
}

void TryDescription(const std::string& text) {
  ContentDescription description, again;
  if (!Read(text, &description)) return;
  for (const auto& [place, entry] : description.files) {
    Expect(IsBelow("/works/42/", entry.file_path) && IsBelow("/works/42/", place));
  }
  Expect(Read(DescToText(description), &again));
  Expect(again.version == description.version &&
         again.internal_version == description.internal_version &&
         again.is_history_version == description.is_history_version);
  Expect(std::ranges::equal(again.files, description.files, [](const auto& a, const auto& b) {
    return a.first == b.first && IsSame(a.second, b.second);
  }));
}

}  // namespace
}  // namespace pelmo

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  pelmo::TryDescription(std::string(pelmo::ByteView(data, size).text()));
  return 0;
}
