// A web page. Each one has a session of its own, which is forgotten when the page is deleted.
//
// A page is a stack of views. The first one shows what was navigated to. A window that a view opens
// is a popup: a view that covers the others until it is closed.
#pragma once

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include <string>

namespace screen {

constexpr unsigned kLongestCall = 16 * 1024 * 1024;

/// Creates a page that reports loads, errors and calls with the number `control`. A call whose name
/// and value have more than `longest_call` bytes together fails in the page's script.
GtkWidget* NewPage(unsigned control, unsigned longest_call = kLongestCall);

GtkWidget* ShownView(GtkWidget* page);
bool IsPopup(GtkWidget* view);
/// Returns false for the first view of a page, which stays.
bool ClosePopup(GtkWidget* view);

/// Closes all popups, and loads an address. Besides the certificates of the system, those in
/// `ca_file` are trusted. An insistent page is loaded again and again, with pauses, until that
/// succeeds.
void Navigate(GtkWidget* page, const std::string& address, const std::string& ca_file,
              bool is_insistent);
/// Shows the page before, or closes a popup that has none.
void GoBack(GtkWidget* page);
/// Goes back or forward, or loads the page again, with the function `step` of the browser.
void Go(GtkWidget* view, void (*step)(WebKitWebView*));
void StopLoad(GtkWidget* view);
void RunScript(GtkWidget* view, const std::string& code);

}  // namespace screen
