// Web pages without a window: they draw into memory of another program, which shows them and sends
// them input.
#pragma once

#include <gtk/gtk.h>
#include <json/value.h>

#include <map>
#include <string>

namespace screen {

/// Creates a page with the number `control`. It has no size until the command "view".
GtkWidget* NewPicturePage(unsigned control, bool has_scroll_bars);
void DropPicturePage(GtkWidget* page);

/// Commands that only these pages support.
extern const std::map<std::string, void (*)(GtkWidget* page, const Json::Value& command)>
    kPictureCommands;

}  // namespace screen
