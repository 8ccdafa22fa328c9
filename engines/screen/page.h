// A web page, with a session of its own that is forgotten with it.
#pragma once

#include <gtk/gtk.h>

#include <string>

namespace screen {

constexpr unsigned kLongestCall = 16 * 1024 * 1024;

/// Shows what `Navigate` is given, and tells of the page's end, errors and calls under this number.
/// A call whose name and value have more than `longest_call` bytes fails in the page's script.
GtkWidget* NewPage(unsigned control, unsigned longest_call = kLongestCall);

/// Certificates that the system does not know count when `ca_file` vouches for them. An insistent
/// page that does not come is asked for again, with pauses, until it does.
void Navigate(GtkWidget* page, const std::string& address, const std::string& ca_file,
              bool is_insistent);
void StopLoad(GtkWidget* page);
void RunScript(GtkWidget* page, const std::string& code);

}  // namespace screen
