// What the library offers the engine.
#pragma once

#include <optional>
#include <string>

#include "contract/vandu.h"

namespace ui {

/// Null in a process where the library is not loaded.
Vandu::ISetting* Host();

/// A line for the library's log.
void Log(const std::string& text);

/// A file of the windows' archive, or one of the disk when the path begins with "\".
std::optional<std::string> ReadFile(const std::string& path);

}  // namespace ui
