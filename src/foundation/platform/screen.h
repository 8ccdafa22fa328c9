// Windows on the screen, of this process and of others, and the mouse pointer.
//
// Windows are identified by X11 numbers. Without a screen every operation returns false or nothing.
// The first call loads the X library.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace pelmo::platform {

struct ScreenArea {
  int32_t left = 0, top = 0, right = 0, bottom = 0;
};

/// Whether there is a window of that number now, of this process or another one.
bool IsScreenWindow(uint64_t window);

struct OwnWindow {
  uint64_t number = 0;
  uint32_t width = 0, height = 0;
};

/// The windows of this process that can be seen, without those inside them.
std::vector<OwnWindow> OwnWindows();

/// The one of `OwnWindows` that has the keyboard. When none has it, the window of another process
/// that does, or 0.
uint64_t ForegroundWindow();

/// Makes `window` a part of `parent`, above its siblings, and shows it there.
bool PutIntoWindow(uint64_t window, uint64_t parent, const ScreenArea& area);

/// The position of the desktop's task bar.
std::optional<ScreenArea> TaskBarArea();

/// Keeps the mouse pointer inside an area, until it is freed.
bool ClipCursor(const ScreenArea& area);
bool FreeCursor();

}  // namespace pelmo::platform
