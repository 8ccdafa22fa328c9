#include <charconv>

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

std::optional<std::string> ReadIniText(const PathText& path, std::string_view section,
                                       std::string_view key) {
  KeepLastError keep;
  std::optional<std::string> file = ReadWholeFile(path);
  if (!file) return std::nullopt;

  std::string_view text = *file;
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  bool inside = false;
  for (std::string_view line : Split(text, '\n')) {
    line = Trim(line);
    if (line.empty() || line[0] == ';') continue;
    if (line[0] == '[') {
      inside = SameName(Trim(line.substr(1, line.find(']') - 1)), section);
      continue;
    }
    size_t equals = line.find('=');
    if (inside && equals != line.npos && SameName(Trim(line.substr(0, equals)), key)) {
      return std::string(Unquote(Trim(line.substr(equals + 1))));
    }
  }
  return std::nullopt;
}

int32_t IniInt(std::string_view value, int32_t fallback) {
  if (value.starts_with('+')) value.remove_prefix(1);
  int32_t number = fallback;
  const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
  if (error != std::errc::result_out_of_range) return number;
  return value.starts_with('-') ? INT32_MIN : INT32_MAX;
}

}  // namespace pelmo::platform
