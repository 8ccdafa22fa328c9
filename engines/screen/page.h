// A web page. Each one has a session of its own, which is forgotten when the page is deleted.
#pragma once

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include <string>

namespace screen {

constexpr unsigned kLongestCall = 16 * 1024 * 1024;

/// Creates a page that reports loads, errors and calls with the number `control`. A call whose name
/// and value have more than `longest_call` bytes together fails in the page's script.
GtkWidget* NewPage(unsigned control, unsigned longest_call = kLongestCall);

/// Loads an address. Besides the certificates of the system, those in `ca_file` are trusted. An
/// insistent page is loaded again and again, with pauses, until that succeeds.
void Navigate(GtkWidget* page, const std::string& address, const std::string& ca_file,
              bool is_insistent);
/// Goes back or forward, or loads the page again, with the function `step` of the browser.
void Go(GtkWidget* page, void (*step)(WebKitWebView*));
void StopLoad(GtkWidget* page);
void RunScript(GtkWidget* page, const std::string& code);

}  // namespace screen
