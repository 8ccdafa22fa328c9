#include "escape.h"

#include <webkit2/webkit2.h>

namespace screen {
namespace {

constexpr const char* kWorld = "orva-escape";

/// Many pages close a list or a dialog of their own with Escape without marking the key as handled.
/// So this script also watches whether the page changes after the key. What changes while the page
/// handles the key has surely to do with it. Of what changes soon after, the parts that still
/// change a second later don't count: they move by themselves. A part that changes for the last
/// time meanwhile, such as a dialog that has faded out, does count.
constexpr const char* kWatchPage = R"(
  addEventListener('keydown', event => {
    if (event.key !== 'Escape') return;
    globalThis.usesEscape = new Promise(resolve => {
      const soon = new Set, late = new Set, later = new Set;
      let changed = soon;
      const changes = new MutationObserver(records => {
        if (event.eventPhase !== Event.NONE) resolve(true);
        for (const record of records) changed.add(record.target);
      });
      changes.observe(document,
                      {subtree: true, childList: true, attributes: true, characterData: true});
      const end = () => {
        changes.disconnect();
        resolve([...soon].some(part => !late.has(part) || !later.has(part)));
      };
      setTimeout(() => {
        if (soon.size === 0) return end();
        changed = new Set;
        setTimeout(() => { changed = late; }, 400);
        setTimeout(() => { changed = later; }, 650);
        setTimeout(end, 900);
      }, 100);
    });
  }, true);
)";
constexpr const char* kAskPage = "return await globalThis.usesEscape === true";

void OnAnswer(GObject* page, GAsyncResult* result, gpointer) {
  JSCValue* uses_key =
      webkit_web_view_call_async_javascript_function_finish(WEBKIT_WEB_VIEW(page), result, nullptr);
  GtkWidget* window = gtk_widget_get_toplevel(GTK_WIDGET(page));
  const bool leaves_key = uses_key == nullptr || !jsc_value_to_boolean(uses_key);
  if (leaves_key && GTK_IS_WINDOW(window)) gtk_window_close(GTK_WINDOW(window));
  if (uses_key != nullptr) g_object_unref(uses_key);
}

/// Gives the page some time to handle Escape. A page that hangs must not keep the window open.
gboolean OnKeyBeforePage(GtkWidget* window, GdkEventKey* key, gpointer) {
  GtkWidget* control = gtk_window_get_focus(GTK_WINDOW(window));
  if (key->keyval != GDK_KEY_Escape || !WEBKIT_IS_WEB_VIEW(control)) return FALSE;
  if (webkit_web_view_get_is_web_process_responsive(WEBKIT_WEB_VIEW(control))) return FALSE;
  gtk_window_close(GTK_WINDOW(window));
  return TRUE;
}

/// GTK calls this only when no control has handled the key.
gboolean OnKeyLeft(GtkWidget* window, GdkEventKey* key, gpointer) {
  if (key->keyval != GDK_KEY_Escape) return FALSE;
  GtkWidget* control = gtk_window_get_focus(GTK_WINDOW(window));
  if (WEBKIT_IS_WEB_VIEW(control)) {
    webkit_web_view_call_async_javascript_function(WEBKIT_WEB_VIEW(control), kAskPage, -1, nullptr,
                                                   kWorld, nullptr, nullptr, OnAnswer, nullptr);
  } else {
    gtk_window_close(GTK_WINDOW(window));
  }
  return FALSE;
}

}  // namespace

void CloseWithEscape(GtkWindow* window) {
  g_signal_connect(window, "key-press-event", G_CALLBACK(OnKeyBeforePage), nullptr);
  g_signal_connect_after(window, "key-press-event", G_CALLBACK(OnKeyLeft), nullptr);
}

void LetPageUseEscape(GtkWidget* page) {
  WebKitUserScript* script = webkit_user_script_new_for_world(
      kWatchPage, WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START,
      kWorld, nullptr, nullptr);
  webkit_user_content_manager_add_script(
      webkit_web_view_get_user_content_manager(WEBKIT_WEB_VIEW(page)), script);
  webkit_user_script_unref(script);
}

}  // namespace screen
