// The services that the library offers the engine.
#pragma once

#include <optional>
#include <string>

#include "contract/vandu.h"

namespace ui {

/// Null in a process without the library.
Vandu::ISetting* Host();

/// Writes a line to the library's log.
void Log(const std::string& text);

/// Reads a file from the windows' archive, or from the disk when the path begins with "\".
std::optional<std::string> ReadFile(const std::string& path);

}  // namespace ui
