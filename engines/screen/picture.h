// Pages that nobody sees here: they draw into memory of whoever shows them, and get their input
// from there.
#pragma once

#include <gtk/gtk.h>
#include <json/value.h>

#include <map>
#include <string>

namespace screen {

/// A page for `control` that has no size yet.
GtkWidget* NewPicturePage(unsigned control, bool has_scroll_bars);
void DropPicturePage(GtkWidget* page);

/// What only these pages can be told.
extern const std::map<std::string, void (*)(GtkWidget* page, const Json::Value& command)>
    kPictureCommands;

}  // namespace screen
