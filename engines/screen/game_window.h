// Windows above that of a game, which is another program and knows nothing of them.
#pragma once

#include <gtk/gtk.h>
#include <json/value.h>

namespace screen {

/// Moves a window to where `command` wants it: inside the window of its `process`, or on the screen
/// when that shows none. Without one it stays above the same game.
void PlaceAbove(GtkWindow* window, const Json::Value& command);

/// The game gets the keyboard back from a window that goes.
void ReturnKeyboard(GtkWindow* window);

}  // namespace screen
