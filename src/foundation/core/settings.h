// The settings that an operator can change. "core/settings.inc" has a line for each.
//
//   std::string host = SettingText(Setting::kServiceHost);
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/file.h"

namespace pelmo {

enum class Setting {
#define ORVA_SETTING(name, section, key, value) name,
#include "core/settings.inc"
#undef ORVA_SETTING
};

/// The value from "orva.cfg" beside the library, else the default. The file is read once.
const std::string& SettingText(Setting setting);
/// The value as a number; the default when "orva.cfg" holds something else.
int32_t SettingInt(Setting setting);
/// The value as a path: a relative one begins at the folder of "orva.cfg".
std::string SettingPath(Setting setting);
/// The parts of a value between commas, without empty ones.
std::vector<std::string> SettingList(Setting setting);

/// What "orva.cfg" says of one game, in the section "game ID". Empty when it says nothing.
std::string GameSettingText(uint64_t game_id, const char* key);

/// All values, in the order of the table.
std::vector<std::string> ReadSettings(const platform::PathText& file);

}  // namespace pelmo
