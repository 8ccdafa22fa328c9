// A web page, with a session of its own that is forgotten with it.
#pragma once

#include <gtk/gtk.h>

#include <string>

namespace screen {

/// Shows what `Navigate` is given, and tells of the page's end, errors and calls under this number.
GtkWidget* NewPage(unsigned control);

/// Certificates that the system does not know count when `ca_file` vouches for them.
void Navigate(GtkWidget* page, const std::string& address, const std::string& ca_file);
void StopLoad(GtkWidget* page);
void RunScript(GtkWidget* page, const std::string& code);

}  // namespace screen
