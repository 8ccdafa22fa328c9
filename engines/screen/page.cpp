#include "page.h"

#include <json/value.h>
#include <webkit2/webkit2.h>

#include <algorithm>
#include <functional>
#include <string>
#include <utility>

#include "channel.h"

namespace screen {
namespace {

constexpr const char* kWorld = "orva";

/// Defines the function orva.call("name", "{...}") for pages. The parameter is the greatest number
/// of bytes in a call.
constexpr const char* kPageScript = R"((longest => {
  const encoder = new TextEncoder();
  const call = (name, json) => {
    const texts = [String(name), String(json)];
    const size = encoder.encode(texts.join('')).length;
    if (size > longest) throw new RangeError(`orva.call: ${size} bytes, of at most ${longest}`);
    document.dispatchEvent(new CustomEvent('orva-call', {detail: JSON.stringify(texts)}));
  };
  window.orva = Object.freeze({call});
}))";
/// Receives the calls in an isolated script world, which neither the page nor a frame in it can
/// access. Texts may contain half a surrogate pair, which JSON readers refuse.
constexpr const char* kListener = R"(
  document.addEventListener('orva-call', event => {
    const [name, json] = JSON.parse(event.detail).map(text => text.toWellFormed());
    window.webkit.messageHandlers.orva.postMessage(
        JSON.stringify([name, json, location.href]).replace(/[^\x20-\x7e]/g,
            c => '\\u' + c.charCodeAt(0).toString(16).padStart(4, '0')));
  });
)";

/// Refuses the full screen as browsers do. Without this, pages that ask for it would call a
/// function that is missing.
constexpr const char* kNoFullScreen = R"(
  Element.prototype.requestFullscreen = Element.prototype.webkitRequestFullscreen = function () {
    this.dispatchEvent(new Event('fullscreenerror', {bubbles: true, composed: true}));
    return Promise.reject(new DOMException('There is no full screen.', 'NotAllowedError'));
  };
)";

/// How often a load is repeated. The browser may try to use a connection that was already closed.
constexpr int kLoadsAgain = 5;

constexpr unsigned kFirstPause = 1, kLongestPause = 16;  // s, before an insistent page loads again
constexpr unsigned kLongestSilence = 5;                  // s, of a page that is to be left
constexpr gint64 kClickLasts = 5'000'000;  // us, in which the clicked page may open a window

struct Page {  // in one view
  ~Page() {
    StopWaiting();
    g_clear_handle_id(&watch, g_source_remove);
  }
  void StopWaiting() {
    if (timer != 0) g_source_remove(std::exchange(timer, 0));
  }
  void AwaitNothing() {
    asked_for.clear();
    order = nullptr;
  }

  unsigned control;
  bool is_popup = false;
  gint64 last_input = 0;     // us, a click or a key; 0 when a window was opened since
  std::string address = {};  // the last argument of `Navigate`
  std::string ca_file = {};
  bool is_insistent = false;
  unsigned pause = kFirstPause;
  unsigned timer = 0;          // runs until the page is loaded again
  std::string asked_for = {};  // the address that is being loaded; empty after its first byte
  int loads_again = 0;         // repetitions that are left
  bool has_failed = false;     // WebKit still reports the end of the failed load
  bool error_page_follows = false;
  bool is_error_page = false;

  std::function<void()> order = {};  // repeats the last order to load; null when that has come
  bool has_started = false;  // the load that was ordered; until then, events are about others
  bool has_shown = false;    // the process has shown a page, which may hang
  bool is_silent = false;    // the page hasn't answered yet
  bool is_asking = false;    // the player hadn't answered the page when `Watch` last looked
  bool is_idle = false;      // the page answered then, but hadn't begun the load
  unsigned watch = 0;        // runs while a page that hangs could prevent the load
};

Page& StateOf(gpointer view) {
  return *static_cast<Page*>(g_object_get_data(G_OBJECT(view), "page"));
}

Json::Value Event(const char* name, unsigned control) {
  Json::Value event;
  event["event"] = name;
  event["control"] = control;
  return event;
}

void OnCall(WebKitUserContentManager*, WebKitJavascriptResult* result, gpointer control) {
  char* text = jsc_value_to_string(webkit_javascript_result_get_js_value(result));
  Json::Value call;
  const bool read = ReadJson(text, &call);
  g_free(text);
  if (!read || !call.isArray() || call.size() != 3) return;
  Json::Value event = Event("called", GPOINTER_TO_UINT(control));
  event["name"] = call[0];
  event["json"] = call[1];
  event["address"] = call[2];
  Send(event);
}

void SendLoaded(const Page& page, const std::string& address) {
  Json::Value event = Event("loaded", page.control);
  event["address"] = address;
  Send(event);
}

/// `webkit_web_view_get_uri` returns the next address as soon as it is ordered.
const char* ShownAddress(WebKitWebView* view) {
  WebKitBackForwardListItem* shown =
      webkit_back_forward_list_get_current_item(webkit_web_view_get_back_forward_list(view));
  return shown != nullptr ? webkit_back_forward_list_item_get_uri(shown) : nullptr;
}

/// Reports the end of each load, also of one that has failed or was stopped.
void OnLoad(WebKitWebView* view, WebKitLoadEvent load, gpointer) {
  Page& page = StateOf(view);
  if (load == WEBKIT_LOAD_COMMITTED) {
    page.has_shown = true;
    if (page.has_started) page.AwaitNothing();
  }
  if (load == WEBKIT_LOAD_STARTED) {
    page.has_started = true;
    page.is_error_page = std::exchange(page.error_page_follows, false);
  }
  if (load != WEBKIT_LOAD_FINISHED) return;
  if (std::exchange(page.has_failed, false) || page.is_error_page) return;
  page.pause = kFirstPause;
  const char* address = page.has_started ? webkit_web_view_get_uri(view) : ShownAddress(view);
  const bool is_from_web = address != nullptr && g_str_has_prefix(address, "http");
  if (page.is_popup && !is_from_web) return;  // the page beneath writes into it
  SendLoaded(page, address != nullptr ? address : "");
}

/// Whether the view isn't covered by a popup.
bool IsShown(WebKitWebView* view) { return gtk_widget_get_child_visible(GTK_WIDGET(view)); }

/// Shows the title of the page in the title bar of the window.
void OnTitle(WebKitWebView* view, GParamSpec*, gpointer) {
  const char* title = webkit_web_view_get_title(view);
  GtkWidget* window = gtk_widget_get_toplevel(GTK_WIDGET(view));
  if (title != nullptr && *title != 0 && GTK_IS_WINDOW(window) && IsShown(view)) {
    gtk_window_set_title(GTK_WINDOW(window), title);
  }
}

void SendFailure(WebKitWebView* view, const char* address, const char* error) {
  Json::Value event = Event("failed", StateOf(view).control);
  event["address"] = address != nullptr ? address : "";
  event["error"] = error;
  Send(event);
}

/// Whether the page is drawn by another program.
bool IsPicture(WebKitWebView* view) {
  return g_object_get_data(G_OBJECT(view), "picture") != nullptr;
}

/// Asks the page something that any page answers at once unless it hangs.
void Ask(WebKitWebView* view) {
  const auto on_answer = +[](GObject* self, GAsyncResult* result, gpointer) {
    webkit_web_view_can_execute_editing_command_finish(WEBKIT_WEB_VIEW(self), result, nullptr);
    StateOf(self).is_silent = false;
  };
  StateOf(view).is_silent = true;
  webkit_web_view_can_execute_editing_command(view, WEBKIT_EDITING_COMMAND_COPY, nullptr, on_answer,
                                              nullptr);
}

/// Whether the page waits for an answer of the player, for instance whether to leave it. So do all
/// views of a page while one of them asks, which is then the shown one: they have one process. The
/// browser shows such questions as visible widgets inside the view, or as modal windows.
bool AsksPlayer(WebKitWebView* view) {
  bool is_asked = false;
  const auto on_child = +[](GtkWidget* child, gpointer found) {
    if (gtk_widget_get_visible(child)) *static_cast<bool*>(found) = true;
  };
  GtkWidget* shown = ShownView(gtk_widget_get_parent(GTK_WIDGET(view)));
  gtk_container_forall(GTK_CONTAINER(shown), on_child, &is_asked);
  auto* window = GTK_WINDOW(gtk_widget_get_toplevel(GTK_WIDGET(view)));
  return is_asked || gtk_window_group_get_current_grab(gtk_window_get_group(window)) != nullptr;
}

/// Ends the process of a page that hangs, such as one whose script never ends, and repeats the
/// order to leave the page. The browser would wait for ever.
gboolean Watch(gpointer widget) {
  auto* view = WEBKIT_WEB_VIEW(widget);
  Page& page = StateOf(view);
  const bool is_closed = !gtk_widget_is_toplevel(gtk_widget_get_toplevel(GTK_WIDGET(view)));
  const bool is_awaited =
      !is_closed && page.order && (webkit_web_view_is_loading(view) || page.is_silent);
  // After the answer of the player, the page has its full time again.
  const bool was_asking = std::exchange(page.is_asking, is_awaited && AsksPlayer(view));
  if (page.is_asking || (is_awaited && page.is_silent && was_asking)) return G_SOURCE_CONTINUE;
  // A page that goes on answering, but begins no load, is one that the player has decided not to
  // leave. The first answer may have come before the page's script for leaving it, which may hang.
  const bool was_idle = std::exchange(page.is_idle, !page.has_started);
  if (is_awaited && !page.is_silent && !(was_idle && page.is_idle)) {
    Ask(view);
    return G_SOURCE_CONTINUE;
  }
  page.watch = 0;
  if (is_awaited && page.is_silent) {
    const std::function<void()> order = page.order;
    webkit_web_view_terminate_web_process(view);
    order();
  } else if (!is_awaited) {
    page.order = nullptr;
  }
  return G_SOURCE_REMOVE;
}

/// Called after each order to load something.
void Await(WebKitWebView* view, std::function<void()> order) {
  Page& page = StateOf(view);
  page.order = std::move(order);
  page.has_started = page.is_idle = false;
  if (!page.has_shown || (page.watch != 0 && page.is_silent)) return;
  g_clear_handle_id(&page.watch, g_source_remove);
  Ask(view);
  page.watch = g_timeout_add_seconds(kLongestSilence, Watch, view);
}

void Load(WebKitWebView* view, const std::string& address) {
  StateOf(view).StopWaiting();
  webkit_web_view_load_uri(view, address.c_str());
  Await(view, [=] { Load(view, address); });
  const char* spelled = webkit_web_view_get_uri(view);  // as the browser spells it
  StateOf(view).asked_for = spelled != nullptr ? spelled : "";
}

/// Loads again what the view has shown before its process was lost.
void LoadShown(WebKitWebView* view) {
  if (const char* address = ShownAddress(view)) Load(view, address);
}

/// Loads an insistent page again after a pause. The player can't reload the page of a sign-in
/// window, so it would show the error for ever.
void LoadAgainLater(WebKitWebView* view) {
  Page& page = StateOf(view);
  if (!page.is_insistent) return;
  page.StopWaiting();
  const auto load = +[](gpointer self) -> gboolean {
    StateOf(self).timer = 0;  // this function ends the timer
    Load(WEBKIT_WEB_VIEW(self), StateOf(self).address);
    return G_SOURCE_REMOVE;
  };
  page.timer = g_timeout_add_seconds(page.pause, load, view);
  page.pause = std::min(2 * page.pause, kLongestPause);
}

/// Loads the address again if the browser has dropped it. This happens without a report when the
/// address before it is cancelled at the same time.
gboolean LoadIfGivenUp(gpointer widget) {
  auto* view = WEBKIT_WEB_VIEW(widget);
  Page& page = StateOf(view);
  const bool is_closed = !gtk_widget_is_toplevel(gtk_widget_get_toplevel(GTK_WIDGET(view)));
  if (is_closed || page.asked_for.empty() || webkit_web_view_is_loading(view)) {
    return G_SOURCE_REMOVE;
  }
  const std::string address = std::exchange(page.asked_for, {});
  if (page.loads_again-- > 0) {
    Load(view, address);
  } else {
    SendFailure(view, address.c_str(), "The page does not come.");
    LoadAgainLater(view);
  }
  return G_SOURCE_REMOVE;
}

/// Handles navigation to another place in the same page, for which the browser loads nothing.
void OnPlace(WebKitWebView* view, GParamSpec*, gpointer) {
  constexpr unsigned kPatience = 200;  // ms
  Page& page = StateOf(view);
  if (page.asked_for.empty() || webkit_web_view_is_loading(view)) return;
  const char* address = webkit_web_view_get_uri(view);
  const bool is_place = page.asked_for.find('#') != std::string::npos;
  if (is_place && address != nullptr && page.asked_for == address) {
    SendLoaded(page, std::exchange(page.asked_for, {}));
  } else {
    g_timeout_add_full(G_PRIORITY_DEFAULT, kPatience, LoadIfGivenUp, g_object_ref(view),
                       g_object_unref);
  }
}

/// Shows a page with the error, but only in a window. For a game that draws the page itself, the
/// error page would interfere with the next load.
gboolean OnFailure(WebKitWebView* view, WebKitLoadEvent, char* address, GError* error, gpointer) {
  Page& page = StateOf(view);
  page.has_failed = true;
  if (!webkit_web_view_is_loading(view)) page.AwaitNothing();  // else the next load has begun
  if (g_error_matches(error, WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_CANCELLED)) return FALSE;
  if (g_error_matches(error, G_IO_ERROR, G_IO_ERROR_CANCELLED) && page.loads_again-- > 0) {
    Load(view, address);
    return TRUE;
  }
  SendFailure(view, address, error->message);
  const auto is = [&](int code) { return g_error_matches(error, WEBKIT_POLICY_ERROR, code); };
  if (IsPicture(view) || is(WEBKIT_POLICY_ERROR_CANNOT_SHOW_URI) ||
      is(WEBKIT_POLICY_ERROR_FRAME_LOAD_INTERRUPTED_BY_POLICY_CHANGE)) {
    if (ShownAddress(view) == nullptr) ClosePopup(GTK_WIDGET(view));
    return TRUE;  // the page stays, also after a download or a link to write a mail
  }
  page.error_page_follows = true;
  LoadAgainLater(view);
  return FALSE;
}

/// Replaces the page after its process has crashed: what is still on the screen takes no clicks.
void OnCrash(WebKitWebView* view, WebKitWebProcessTerminationReason reason, gpointer) {
  Page& page = StateOf(view);
  page.has_shown = false;
  if (reason == WEBKIT_WEB_PROCESS_TERMINATED_BY_API) {  // by `Watch`, maybe for another view
    if (!page.order) LoadShown(view);
    return;
  }
  if (ClosePopup(GTK_WIDGET(view))) return;
  page.AwaitNothing();
  if (IsPicture(view)) return;  // handled in picture.cpp
  constexpr const char* kText = "The page has crashed.";
  const char* address = webkit_web_view_get_uri(view);
  SendFailure(view, address, kText);
  page.error_page_follows = true;
  webkit_web_view_load_alternate_html(view, kText, address, nullptr);
  LoadAgainLater(view);
}

/// Lets the popups cover a page again that has asked the player something.
void OnAnswer(GtkWidget* view, GtkWidget*, gpointer) {
  GtkWidget* page = gtk_widget_get_parent(view);
  if (page == nullptr) return;  // the view is being closed
  GList* views = gtk_container_get_children(GTK_CONTAINER(page));
  auto* top = GTK_WIDGET(g_list_last(views)->data);
  g_list_free(views);
  if (top == ShownView(page)) return;
  gtk_stack_set_visible_child(GTK_STACK(page), top);
  gtk_widget_grab_focus(top);
}

/// Shows a page that asks the player something, also when popups cover it. Answers the questions of
/// a page that another program draws, which nobody would see: the page would wait for ever.
gboolean OnQuestion(WebKitWebView* view, WebKitScriptDialog* dialog, gpointer) {
  if (!IsPicture(view)) {
    auto* widget = GTK_WIDGET(view);
    gtk_stack_set_visible_child(GTK_STACK(gtk_widget_get_parent(widget)), widget);
    return FALSE;
  }
  if (webkit_script_dialog_get_dialog_type(dialog) == WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM) {
    webkit_script_dialog_confirm_set_confirmed(dialog, TRUE);  // allows to leave the page
  }
  return TRUE;
}

/// Cancels downloads of pages: a file could replace one of the player's.
void OnDownload(WebKitWebContext*, WebKitDownload* download, gpointer) {
  webkit_download_cancel(download);
}

bool IsVouchedFor(GTlsCertificate* certificate, const std::string& host,
                  const std::string& ca_file) {
  if (ca_file.empty()) return false;
  GTlsDatabase* known = g_tls_file_database_new(ca_file.c_str(), nullptr);
  if (known == nullptr) return false;
  GSocketConnectable* identity = g_network_address_new(host.c_str(), 443);
  const GTlsCertificateFlags errors =
      g_tls_database_verify_chain(known, certificate, G_TLS_DATABASE_PURPOSE_AUTHENTICATE_SERVER,
                                  identity, nullptr, G_TLS_DATABASE_VERIFY_NONE, nullptr, nullptr);
  g_object_unref(identity);
  g_object_unref(known);
  return errors == 0;
}

gboolean OnUnknownCertificate(WebKitWebView* view, char* address, GTlsCertificate* certificate,
                              GTlsCertificateFlags, gpointer) {
  GUri* uri = g_uri_parse(address, G_URI_FLAGS_NONE, nullptr);
  const std::string host = uri != nullptr ? g_uri_get_host(uri) : "";
  if (uri != nullptr) g_uri_unref(uri);
  Page& page = StateOf(view);
  if (!IsVouchedFor(certificate, host, page.ca_file)) return FALSE;
  page.has_failed = true;
  webkit_web_context_allow_tls_certificate_for_host(webkit_web_view_get_context(view), certificate,
                                                    host.c_str());
  Load(view, address);
  return TRUE;
}

void AddScript(WebKitUserContentManager* content, const char* code, const char* world,
               WebKitUserContentInjectedFrames frames = WEBKIT_USER_CONTENT_INJECT_TOP_FRAME) {
  WebKitUserScript* script =
      world != nullptr
          ? webkit_user_script_new_for_world(
                code, frames, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, world, nullptr, nullptr)
          : webkit_user_script_new(code, frames, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START,
                                   nullptr, nullptr);
  webkit_user_content_manager_add_script(content, script);
  webkit_user_script_unref(script);
}

GtkWidget* OnNewWindow(WebKitWebView* view, WebKitNavigationAction* action, gpointer);

/// Shows a new view in a page, above the others.
void AddView(GtkWidget* page, GtkWidget* view, Page* state) {
  g_object_set_data_full(G_OBJECT(view), "page", state,
                         [](gpointer data) { delete static_cast<Page*>(data); });
  const auto on_input = +[](GtkWidget* self) -> gboolean {
    StateOf(self).last_input = g_get_monotonic_time();
    return FALSE;
  };
  // The menu of a link can open a new window, and the player may take time to choose from it.
  for (const char* input :
       {"button-press-event", "key-press-event", "touch-event", "context-menu-dismissed"}) {
    g_signal_connect(view, input, G_CALLBACK(on_input), nullptr);
  }
  g_signal_connect(view, "load-changed", G_CALLBACK(OnLoad), nullptr);
  g_signal_connect(view, "notify::uri", G_CALLBACK(OnPlace), nullptr);
  g_signal_connect(view, "notify::is-loading", G_CALLBACK(OnPlace), nullptr);
  g_signal_connect(view, "notify::title", G_CALLBACK(OnTitle), nullptr);
  g_signal_connect(view, "load-failed", G_CALLBACK(OnFailure), nullptr);
  g_signal_connect(view, "create", G_CALLBACK(OnNewWindow), nullptr);
  g_signal_connect(view, "close", G_CALLBACK(ClosePopup), nullptr);
  g_signal_connect(view, "script-dialog", G_CALLBACK(OnQuestion), nullptr);
  g_signal_connect(view, "remove", G_CALLBACK(OnAnswer), nullptr);  // of the question
  g_signal_connect(view, "web-process-terminated", G_CALLBACK(OnCrash), nullptr);
  g_signal_connect(view, "load-failed-with-tls-errors", G_CALLBACK(OnUnknownCertificate), nullptr);
  gtk_container_add(GTK_CONTAINER(page), view);
  gtk_widget_show(view);
  gtk_stack_set_visible_child(GTK_STACK(page), view);
  gtk_widget_grab_focus(view);
}

/// Shows a new window in the place of the page that opens it. Each click allows one, also when the
/// page asks its server first. The browser's own rule would refuse that.
GtkWidget* OnNewWindow(WebKitWebView* view, WebKitNavigationAction* action, gpointer) {
  Page& page = StateOf(view);
  WebKitURIRequest* request = webkit_navigation_action_get_request(action);
  const bool is_wanted =
      g_get_monotonic_time() - std::exchange(page.last_input, 0) < kClickLasts &&
      !g_str_has_prefix(webkit_uri_request_get_uri(request), "javascript:");  // would stay empty
  if (!is_wanted) return nullptr;
  if (page.is_popup &&
      webkit_navigation_action_get_navigation_type(action) == WEBKIT_NAVIGATION_TYPE_LINK_CLICKED) {
    // A site whose links all open new windows would pile up one for each click.
    webkit_web_view_load_request(view, request);
    return nullptr;
  }
  auto* popup = GTK_WIDGET(g_object_new(WEBKIT_TYPE_WEB_VIEW, "related-view", view, "settings",
                                        webkit_web_view_get_settings(view), "user-content-manager",
                                        webkit_web_view_get_user_content_manager(view), nullptr));
  g_object_bind_property(view, "zoom-level", popup, "zoom-level",
                         GBindingFlags(G_BINDING_BIDIRECTIONAL | G_BINDING_SYNC_CREATE));
  AddView(gtk_widget_get_parent(GTK_WIDGET(view)), popup,
          new Page{.control = page.control, .is_popup = true, .ca_file = page.ca_file});
  return popup;
}

}  // namespace

GtkWidget* ShownView(GtkWidget* page) { return gtk_stack_get_visible_child(GTK_STACK(page)); }

bool IsPopup(GtkWidget* view) { return StateOf(view).is_popup; }

bool ClosePopup(GtkWidget* view) {
  GtkWidget* page = gtk_widget_get_parent(view);
  if (!IsPopup(view) || page == nullptr) return false;
  const bool is_shown = view == ShownView(page);
  GList* others = g_list_remove(gtk_container_get_children(GTK_CONTAINER(page)), view);
  auto* next = WEBKIT_WEB_VIEW(g_list_last(others)->data);
  g_list_free(others);
  gtk_stack_set_visible_child(GTK_STACK(page), GTK_WIDGET(next));
  g_object_notify(G_OBJECT(next), "title");
  // The browser still uses the view, for instance while it reports a crash.
  const auto destroy = +[](gpointer popup) -> gboolean {
    gtk_widget_destroy(GTK_WIDGET(popup));
    return G_SOURCE_REMOVE;
  };
  g_idle_add_full(G_PRIORITY_HIGH, destroy, g_object_ref(view), g_object_unref);
  gtk_container_remove(GTK_CONTAINER(page), view);
  // If an open calendar of the popup still had the focus, GTK would use it after its end.
  gtk_widget_grab_focus(GTK_WIDGET(next));
  if (!is_shown || !StateOf(next).has_shown || webkit_web_view_is_loading(next)) return true;
  if (const char* address = ShownAddress(next)) SendLoaded(StateOf(next), address);
  Await(next, [=] { LoadShown(next); });  // a popup that hangs stops this view, too
  return true;
}

GtkWidget* NewPage(unsigned control, unsigned longest_call) {
  WebKitWebContext* session = webkit_web_context_new_ephemeral();
  WebKitUserContentManager* content = webkit_user_content_manager_new();
  AddScript(content, kListener, kWorld);
  const std::string script = kPageScript + ("(" + std::to_string(longest_call) + ")");
  AddScript(content, script.c_str(), nullptr);
  AddScript(content, kNoFullScreen, nullptr, WEBKIT_USER_CONTENT_INJECT_ALL_FRAMES);
  auto* view = GTK_WIDGET(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", session,
                                       "user-content-manager", content, nullptr));
  WebKitSettings* settings = webkit_web_view_get_settings(WEBKIT_WEB_VIEW(view));
  webkit_settings_set_enable_fullscreen(settings, FALSE);
  webkit_settings_set_javascript_can_open_windows_automatically(settings, TRUE);  // `OnNewWindow`
  g_signal_connect(session, "download-started", G_CALLBACK(OnDownload), nullptr);
  g_signal_connect(content, "script-message-received::orva", G_CALLBACK(OnCall),
                   GUINT_TO_POINTER(control));
  webkit_user_content_manager_register_script_message_handler_in_world(content, "orva", kWorld);
  GtkWidget* page = gtk_stack_new();
  AddView(page, view, new Page{control});
  g_object_unref(content);
  g_object_unref(session);
  return page;
}

void Navigate(GtkWidget* stack, const std::string& address, const std::string& ca_file,
              bool is_insistent) {
  GList* views = gtk_container_get_children(GTK_CONTAINER(stack));
  auto* view = WEBKIT_WEB_VIEW(views->data);
  Page& page = StateOf(view);
  page.address = address;
  page.ca_file = ca_file;
  page.is_insistent = is_insistent;
  page.pause = kFirstPause;
  page.loads_again = kLoadsAgain;
  Load(view, address);
  for (GList* popup = views->next; popup != nullptr; popup = popup->next) {
    ClosePopup(GTK_WIDGET(popup->data));
  }
  g_list_free(views);
}

void Go(GtkWidget* view, void (*step)(WebKitWebView*)) {
  step(WEBKIT_WEB_VIEW(view));
  Await(WEBKIT_WEB_VIEW(view), [=] { Go(view, step); });
}

void GoBack(GtkWidget* page) {
  GtkWidget* view = ShownView(page);
  if (webkit_web_view_can_go_back(WEBKIT_WEB_VIEW(view))) return Go(view, webkit_web_view_go_back);
  ClosePopup(view);
}

void StopLoad(GtkWidget* view) {
  StateOf(view).AwaitNothing();
  webkit_web_view_stop_loading(WEBKIT_WEB_VIEW(view));
}

void RunScript(GtkWidget* view, const std::string& code) {
  StateOf(view).last_input = g_get_monotonic_time();  // the page may do what a click allows
  webkit_web_view_evaluate_javascript(WEBKIT_WEB_VIEW(view), code.c_str(), -1, nullptr, nullptr,
                                      nullptr, nullptr, nullptr);
}

}  // namespace screen
