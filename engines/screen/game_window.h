// Windows above that of a game, which is another program and knows nothing of them.
#pragma once

#include <gtk/gtk.h>
#include <json/value.h>

namespace screen {

/// Moves a window to where `command` wants it: inside the window of its `process`, or on the screen
/// when that shows none. Without one it stays above the same game.
void PlaceAbove(GtkWindow* window, const Json::Value& command);

/// Puts a window above all others. If it takes keys it also gets the keyboard, even without a
/// window manager.
void BringToFront(GtkWindow* window);

/// Gives the keyboard back to the game, before a window closes.
void ReturnKeyboard(GtkWindow* window);

}  // namespace screen
