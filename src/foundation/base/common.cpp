#include "base/common.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/log.h"
#include "codec/string_encoder.h"
#include "codec/text_number.h"
#include "platform/error.h"
#include "platform/process.h"
#include "platform/random.h"
#include "platform/text.h"

namespace pelmo::Common {

bool GetFileVersion(const PathText& path, std::string* version) {
  if (!version) return ORVA_FAIL(false, "[Common][GetFileVersion]Input param is NULL");
  const auto numbers = platform::FileVersion(path);
  if (!numbers) {
    return ORVA_FAIL(false, "[Common][GetFileVersion]GetFileVersionInfoSizeW return 0, code = {}",
                     platform::LastError());
  }
  *version = fmt::format("{}", fmt::join(*numbers, "."));
  return true;
}

bool GetCurrentModuleVersion(std::string* version) {
  const std::string path = GetModulePathPart(kLibraryFile);
  if (!path.empty()) return GetFileVersion(path, version);
  return ORVA_FAIL(false, "[Common][GetCurrentModuleVersion]Can not get current module path");
}

bool VersionStringToU64(std::string_view version, uint64_t* number) {
  uint64_t result = 0;
  for (int shift = 48; shift >= 0; shift -= 16) {
    version.remove_prefix(std::min(version.find_first_not_of(". "), version.size()));
    if (version.empty()) return false;
    const std::string_view token = version.substr(0, version.find_first_of(". "));
    if (const auto part = ReadLeadingNumber(token)) result += part->value << shift;
    version.remove_prefix(token.size());
  }
  *number = result;
  return true;
}

bool IsLogCryptEnabled() {
  const std::string folder = GetModuleDirectory();
  if (folder.empty()) return true;
  std::string path = folder + "\\log.info";
  if (!FileExists(path)) path = folder + "\\config\\log.info";
  std::string text;
  if (!ReadFileW(path, &text) || !DecryptString(&text)) return true;
  return text.find("is_crypt=0") == text.npos && text.find("is_crypt 0") == text.npos;
}

bool ReplaceFirst(std::string* text, std::string_view from, std::string_view to) {
  const size_t at = text->find(from);
  if (at != text->npos) text->replace(at, from.size(), to);
  return at != text->npos && !text->empty();
}

void ReplaceAll(std::string* text, std::string_view from, std::string_view to) {
  if (from.empty() || text->find(from) == text->npos) return;
  std::string result;
  std::string_view rest = *text;
  for (size_t at; (at = rest.find(from)) != rest.npos; rest.remove_prefix(at + from.size())) {
    result.append(rest.substr(0, at)).append(to);
  }
  *text = result.append(rest);
}

bool HasNoOrvaPrefix(const char* text) {
  return text && !platform::SameName(std::string_view(text).substr(0, 4), "orva");
}

bool FormatU64(char* buffer, size_t capacity, uint64_t number) {
  const fmt::format_int text(number);
  if (!buffer || text.size() >= capacity) return false;
  std::copy_n(text.c_str(), text.size() + 1, buffer);
  return true;
}

bool StringToU64(std::string_view text, uint64_t* number) {
  const auto read = ReadLeadingNumber(text);
  if (!read || read->too_large || !platform::Trim(read->rest).empty()) return false;
  *number = read->value;
  return true;
}

int64_t FileTimeToUnixTime(int64_t file_time) {
  return (file_time - 116'444'736'000'000'000) / 10'000'000;
}

bool GetGuidString(std::string* guid) {
  const std::array<uint8_t, 16> bytes = platform::NewGuid();
  const std::string hex = BytesToHexString(bytes);
  const std::string third = BytesToLowerHexString(ByteView(&bytes[6], 2));
  *guid = fmt::format("{:.8}-{:.4}-{}-{:.4}-{}", hex, hex.substr(8), third, hex.substr(16),
                      hex.substr(20));
  return true;
}

}  // namespace pelmo::Common
