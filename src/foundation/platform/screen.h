// What a player sees: windows of this process and of others, the mouse pointer.
//
// Windows are X11 numbers. Where there is no screen every operation answers false or nothing; the X
// library is opened when one is first called.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace pelmo::platform {

struct ScreenArea {
  int32_t left = 0, top = 0, right = 0, bottom = 0;
};

/// Whether the number is a window now, whoever made it.
bool IsScreenWindow(uint64_t window);

struct OwnWindow {
  uint64_t number = 0;
  uint32_t width = 0, height = 0;
};

/// The windows of this process that can be seen, without those inside them.
std::vector<OwnWindow> OwnWindows();

/// Of these the one that has the keyboard, else another process's window, or 0.
uint64_t ForegroundWindow();

/// Makes `window` a part of `parent`, above its siblings, and shows it there.
bool PutIntoWindow(uint64_t window, uint64_t parent, const ScreenArea& area);

/// Where the desktop's task bar is.
std::optional<ScreenArea> TaskBarArea();

/// Keeps the mouse pointer inside an area, until it is freed.
bool ClipCursor(const ScreenArea& area);
bool FreeCursor();

}  // namespace pelmo::platform
