// Lets Escape close a window, unless a control or a web page in it uses the key itself.
#pragma once

#include <gtk/gtk.h>

namespace screen {

void CloseWithEscape(GtkWindow* window);

/// Must be called for each web page in such a window.
void LetPageUseEscape(GtkWidget* page);

}  // namespace screen
