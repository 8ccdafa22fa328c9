// Keeps windows above the window of a game, which is another program and doesn't know of them.
#pragma once

#include <gtk/gtk.h>
#include <json/value.h>

namespace screen {

/// Height of a window's title bar with buttons in it. One without buttons is two units lower.
constexpr int kTitleBar = 40;

/// Moves a window to the place that `command` names: in the window of the game with the ID
/// `process`, or on the screen when that game shows none. Without a `process`, the window stays
/// above the same game.
void PlaceAbove(GtkWindow* window, const Json::Value& command);

/// Puts a window above all others. If it takes keys it also gets the keyboard, even without a
/// window manager.
void BringToFront(GtkWindow* window);

/// Gives the keyboard back to the game, before a window closes.
void ReturnKeyboard(GtkWindow* window);

}  // namespace screen
