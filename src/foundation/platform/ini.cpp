#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

#include "platform/error.h"
#include "platform/file.h"
#include "platform/text.h"

namespace pelmo::platform {
namespace {

std::string_view Unquote(std::string_view value) {
  bool quoted = value.size() > 1 && (value.front() == '"' || value.front() == '\'') &&
                value.front() == value.back();
  return quoted ? value.substr(1, value.size() - 2) : value;
}

}  // namespace

std::optional<std::vector<IniSection>> ReadIniFile(const PathText& path) {
  std::optional<std::string> file = ReadWholeFile(path);
  if (!file) return std::nullopt;
  if (file->starts_with("\xFF\xFE")) {
    std::u16string wide((file->size() - 2) / 2, u'\0');
    std::memcpy(wide.data(), file->data() + 2, wide.size() * 2);
    file = WideToUtf8(wide);
  }

  std::string_view text = *file;
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  std::vector<IniSection> sections;
  for (std::string_view line : Split(text, '\n')) {
    line = Trim(line);
    if (line.empty() || line[0] == ';') continue;
    if (line[0] == '[') {
      sections.push_back({std::string(Trim(line.substr(1, line.find(']') - 1))), {}});
      continue;
    }
    const size_t equals = line.find('=');
    if (sections.empty() || equals == line.npos) continue;
    sections.back().values.emplace_back(Trim(line.substr(0, equals)),
                                        Unquote(Trim(line.substr(equals + 1))));
  }
  return sections;
}

std::optional<std::string> ReadIniText(const PathText& path, std::string_view section,
                                       std::string_view key) {
  KeepLastError keep;
  for (IniSection& found : ReadIniFile(path).value_or(std::vector<IniSection>())) {
    if (!SameName(found.name, section)) continue;
    if (std::string* const value = found.Find(key)) return std::move(*value);
  }
  return std::nullopt;
}

std::string* IniSection::Find(std::string_view key) {
  const auto found =
      std::ranges::find_if(values, [=](const auto& value) { return SameName(value.first, key); });
  return found == values.end() ? nullptr : &found->second;
}

std::string ReadIniPath(const PathText& path, std::string_view section, std::string_view key) {
  std::string value = ReadIniText(path, section, key).value_or("");
  if (value.empty()) return value;
  const bool is_relative = value[0] != '/' && value[0] != '\\' && value.find(':') == value.npos;
  const std::string& file = path.utf8();
  if (is_relative) value.insert(0, file, 0, file.find_last_of("/\\") + 1);
  return SystemPath(value);
}

int32_t IniInt(std::string_view value, int32_t fallback) {
  if (value.starts_with('+')) value.remove_prefix(1);
  int32_t number = fallback;
  const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
  if (error != std::errc::result_out_of_range) return number;
  return value.starts_with('-') ? INT32_MIN : INT32_MAX;
}

}  // namespace pelmo::platform
