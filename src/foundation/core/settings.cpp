#include "core/settings.h"

#include <string_view>

#include "base/path.h"
#include "platform/process.h"
#include "platform/text.h"

namespace pelmo {
namespace {

constexpr struct Row {
  const char* section;
  const char* key;
  const char* fallback;
} kRows[] = {
#define ORVA_SETTING(name, section, key, value) {section, key, value},
#include "core/settings.inc"
#undef ORVA_SETTING
};

std::string SettingsFile() {
  return Common::GetPathDirectory(platform::LibraryPath()) + "orva.cfg";
}

}  // namespace

std::vector<std::string> ReadSettings(const platform::PathText& file) {
  std::vector<std::string> values;
  for (const Row& row : kRows) {
    values.push_back(platform::ReadIniText(file, row.section, row.key).value_or(row.fallback));
  }
  return values;
}

const std::string& SettingText(Setting setting) {
  static const auto& values = *new std::vector<std::string>(ReadSettings(SettingsFile()));
  return values[static_cast<size_t>(setting)];
}

int32_t SettingInt(Setting setting) {
  const int32_t fallback = platform::IniInt(kRows[static_cast<size_t>(setting)].fallback, 0);
  return platform::IniInt(SettingText(setting), fallback);
}

std::string SettingPath(Setting setting) {
  const Row& row = kRows[static_cast<size_t>(setting)];
  return platform::ReadIniPath(SettingsFile(), row.section, row.key);
}

std::string GameSettingText(uint64_t game_id, const char* key) {
  const std::string section = "game " + std::to_string(game_id);
  return platform::ReadIniText(SettingsFile(), section, key).value_or("");
}

std::vector<std::string> SettingList(Setting setting) {
  std::vector<std::string> parts;
  for (std::string_view part : platform::Split(SettingText(setting), ',')) {
    if (!part.empty()) parts.emplace_back(part);
  }
  return parts;
}

}  // namespace pelmo
