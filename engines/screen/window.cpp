/*
 * Turns JSON commands into GTK windows and controls, and reports back with events through `Send`.
 * `Run` is the entrance: it looks for a command about windows or picture pages first, and
 * otherwise finds a control by its number and hands over its widget. Two maps connect the numbers
 * of the other side with widgets, and the commands and signal handlers here share them. An entry
 * has to leave its map no later than its widget is destroyed, whether a command or the player
 * closes the window, so that no later command reaches a dead pointer.
 */
#include "window.h"

#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include <algorithm>
#include <map>
#include <string>

#include "channel.h"
#include "escape.h"
#include "game_window.h"
#include "page.h"
#include "picture.h"

namespace screen {
namespace {

// The rules reach a window through its class "dialog", and a control through the class that
// "style" in its "add" command names, such as "main" or "quiet".
constexpr const char* kStyle = R"(
  .dialog { background: #1b2130; color: #e8ecf4; font: 15px "Noto Sans", "DejaVu Sans", sans-serif; }
  .dialog label.title { font-size: 21px; font-weight: bold; }
  .dialog label.quiet { color: #9aa5ba; }
  .dialog image { background: #2b3448; border-radius: 50%; }
  .dialog button { background: #2b3448; color: #e8ecf4; border: 1px solid #3b465f;
                   border-radius: 6px; box-shadow: none; text-shadow: none; }
  .dialog button:hover { background: #36415a; }
  .dialog button.main { background: #3d7dff; border-color: #3d7dff; font-weight: bold; }
  .dialog button.main:hover { background: #5a91ff; }
  .dialog decoration { margin: 0; padding: 0; border: 0; }
  .dialog headerbar { background: #1b2130; border-color: #2b3448; color: #e8ecf4; min-height: 38px;
                      box-shadow: none; }
  .dialog headerbar button { min-height: 26px; min-width: 26px; padding: 0 4px; }
  .dialog button:focus { outline: 2px solid #8fb4ff; outline-offset: 2px; }
)";

// GTK owns the widgets. The pointers are valid until the window is destroyed, and `Forget` removes
// the entry by then.
struct Window {
  GtkWidget* window;
  GtkWidget* places;  // contains all controls except a page that fills the window
  GtkWidget* overlay;
  GtkWidget* bar;  // title bar; null when the desktop draws it
};

// No real window may have this number: `Run` offers the picture commands to its controls, and
// `DropPage` destroys the whole toplevel around them.
constexpr unsigned kNoWindow = 0;  // the window of pages that another program shows

struct Control {
  GtkWidget* widget;
  unsigned window;
};

std::map<unsigned, Window> windows;
// The numbers are unique across all windows and picture pages, since `Run` finds a control by its
// number alone.
std::map<unsigned, Control> controls;

// `what` is the key under which the number is sent: "window" or "control".
void SendEvent(const char* name, const char* what, unsigned number) {
  Json::Value event;
  event["event"] = name;
  event[what] = number;
  Send(event);
}

// Signal handlers get the number itself in place of a pointer. Nothing has to be freed, and a
// handler can look up whether the window is still known.
unsigned NumberOf(gpointer data) { return GPOINTER_TO_UINT(data); }

// Removes the records of a window and its controls. Destroying the widgets is left to the caller
// or to GTK.
void Forget(unsigned window) {
  std::erase_if(controls, [=](const auto& entry) { return entry.second.window == window; });
  windows.erase(window);
}

/// Closes the popup that covers a page in a window. Returns false when there is none.
bool ClosePopupIn(unsigned window) {
  // The search has a side effect: `ClosePopup` closes a popup when it returns true, and `any_of`
  // stops there. One request thus closes one popup, even if several are stacked. Pages are
  // recognised as the controls that are a `GtkStack`.
  return std::ranges::any_of(controls, [=](const auto& entry) {
    const auto& [widget, owner] = entry.second;
    return owner == window && GTK_IS_STACK(widget) && ClosePopup(ShownView(widget));
  });
}

void UseStyle() {
  GtkCssProvider* style = gtk_css_provider_new();
  gtk_css_provider_load_from_data(style, kStyle, -1, nullptr);
  gtk_style_context_add_provider_for_screen(gdk_screen_get_default(), GTK_STYLE_PROVIDER(style),
                                            GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
}

/// Makes a window with a page fit on a small screen: the player can scroll the page, but can't
/// reach what lies beyond the edge.
void FitOnScreen(Json::Value* command) {
  // A desktop need not have a primary monitor, so the first one stands in. Without any monitor the
  // wanted size stays.
  GdkDisplay* display = gdk_display_get_default();
  GdkMonitor* monitor = gdk_display_get_primary_monitor(display);
  if (monitor == nullptr) monitor = gdk_display_get_monitor(display, 0);
  if (monitor == nullptr) return;
  GdkRectangle area;
  // The work area leaves out the desktop's panels. On an area 1024 wide, a wanted width of 1280
  // becomes 1024, while 800 stays 800. The title bar comes on top of the height, so its share is
  // taken off.
  gdk_monitor_get_workarea(monitor, &area);
  (*command)["width"] = std::min((*command)["width"].asInt(), area.width);
  (*command)["height"] = std::min((*command)["height"].asInt(), area.height - kTitleBar);
}

/// Closes what the page in a window asks the player, as the player would. A dialog, such as the one
/// about printing, may have opened another one, which must be closed before it.
void CloseDialogs(GtkWindow* window) {
  GList* all = gtk_window_list_toplevels();
  for (GList* item = all; item != nullptr; item = item->next) {
    auto* dialog = GTK_WINDOW(item->data);
    if (gtk_window_get_transient_for(dialog) != window) continue;
    // Goes down to the innermost dialog first. With A above the window and B above A, B is asked
    // to close before A.
    CloseDialogs(dialog);
    gtk_window_close(dialog);
  }
  // Frees the list alone, as the windows in it belong to GTK.
  g_list_free(all);
}

void OpenWindow(const Json::Value& wanted) {
  // The initialiser of a static variable runs once, so the style is installed with the first
  // window and not again for later ones.
  [[maybe_unused]] static const bool styled = (UseStyle(), true);
  Json::Value command = wanted;
  if (command["resizable"].asBool()) FitOnScreen(&command);
  const unsigned number = command["window"].asUInt();
  GtkWidget* window =
      gtk_window_new(command["popup"].asBool() ? GTK_WINDOW_POPUP : GTK_WINDOW_TOPLEVEL);
  gtk_window_set_default_size(GTK_WINDOW(window), command["width"].asInt(),
                              command["height"].asInt());
  gtk_window_set_resizable(GTK_WINDOW(window), command["resizable"].asBool());
  gtk_window_set_position(GTK_WINDOW(window), GTK_WIN_POS_CENTER);
  gtk_style_context_add_class(gtk_widget_get_style_context(window), "dialog");

  GtkWidget* overlay = gtk_overlay_new();
  GtkWidget* places = gtk_fixed_new();
  // GTK ignores the default size of a window that can't be resized, and fits it to its content.
  // The size is therefore requested for the content. In a resizable window such a request would be
  // a minimum that keeps the player from making it smaller.
  if (!command["resizable"].asBool()) {
    gtk_widget_set_size_request(places, command["width"].asInt(), command["height"].asInt());
  }
  gtk_container_add(GTK_CONTAINER(overlay), places);
  gtk_container_add(GTK_CONTAINER(window), overlay);
  GtkWidget* bar = command["bar"].asBool() ? gtk_header_bar_new() : nullptr;
  // GTK wants a title bar of one's own before the window is realized, so this can't wait until
  // "show".
  if (bar != nullptr) {
    gtk_header_bar_set_show_close_button(GTK_HEADER_BAR(bar), TRUE);
    gtk_header_bar_set_decoration_layout(GTK_HEADER_BAR(bar), ":close");
    gtk_window_set_titlebar(GTK_WINDOW(window), bar);
  }
  // `asCString` accepts nothing but a string, so the command must contain a title. The header bar
  // shows it too, as it has none of its own.
  gtk_window_set_title(GTK_WINDOW(window), command["title"].asCString());
  // Dialogs of its page take the clicks of this window only.
  GtkWindowGroup* group = gtk_window_group_new();
  gtk_window_group_add_window(group, GTK_WINDOW(window));
  // The window holds a reference to its group, which therefore lives on.
  g_object_unref(group);
  // Runs when the window is asked to close. `gtk_widget_destroy` sends no such event, which is why
  // `CloseWindow` returns the keyboard itself.
  g_signal_connect(window, "delete-event",
                   G_CALLBACK(+[](GtkWidget* self, GdkEvent*, gpointer data) -> gboolean {
                     if (ClosePopupIn(NumberOf(data))) return TRUE;  // the window stays
                     ReturnKeyboard(GTK_WINDOW(self));
                     return FALSE;  // GTK destroys the window
                   }),
                   GUINT_TO_POINTER(number));
  // A window inside another one is destroyed with it.
  g_signal_connect(window, "destroy", G_CALLBACK(+[](GtkWidget* self, gpointer data) {
                     // Handlers of "destroy" run before GTK takes the window apart, so its dialogs
                     // can still be found by their parent.
                     CloseDialogs(GTK_WINDOW(self));
                     if (!windows.contains(NumberOf(data))) return;  // closed by a command
                     SendEvent("closed", "window", NumberOf(data));
                     Forget(NumberOf(data));
                   }),
                   GUINT_TO_POINTER(number));
  CloseWithEscape(GTK_WINDOW(window));
  windows[number] = {window, places, overlay, bar};
  if (command.isMember("process")) PlaceAbove(GTK_WINDOW(window), command);
}

/// Creates a text that is cut off at the end of its place.
GtkWidget* NewText(const Json::Value& command) {
  // A height of 70 gives 70 / 22 = 3 lines. A height of 10 would give 0, which is raised to 1. The
  // limit works because the label both wraps and ellipsizes.
  constexpr int kLineHeight = 22;
  GtkWidget* label = gtk_label_new(command["text"].asCString());
  gtk_label_set_line_wrap(GTK_LABEL(label), TRUE);
  gtk_label_set_line_wrap_mode(GTK_LABEL(label), PANGO_WRAP_WORD_CHAR);
  gtk_label_set_ellipsize(GTK_LABEL(label), PANGO_ELLIPSIZE_END);
  gtk_label_set_lines(GTK_LABEL(label), std::max(1, command["height"].asInt() / kLineHeight));
  // Keeps the natural width small, so that the requested size decides and a long text wraps.
  gtk_label_set_max_width_chars(GTK_LABEL(label), 1);
  gtk_label_set_single_line_mode(GTK_LABEL(label), TRUE);  // ignores line breaks
  gtk_label_set_justify(GTK_LABEL(label), GTK_JUSTIFY_CENTER);
  return label;
}

GtkWidget* NewButton(const Json::Value& command) {
  GtkWidget* button = gtk_button_new_with_label(command["text"].asCString());
  g_signal_connect(button, "clicked", G_CALLBACK(+[](GtkWidget*, gpointer data) {
                     SendEvent("clicked", "control", NumberOf(data));
                   }),
                   GUINT_TO_POINTER(command["control"].asUInt()));
  return button;
}

// Returns null for an unknown type, and `AddControl` then ignores the command. The new widget has
// no owner until it is put into a container.
GtkWidget* NewControl(const Json::Value& command) {
  const std::string type = command["type"].asString();
  if (type == "text") return NewText(command);
  if (type == "button") return NewButton(command);
  if (type == "picture") return gtk_image_new();
  if (type == "page") {
    GtkWidget* page =
        NewPage(command["control"].asUInt(), command.get("longest_call", kLongestCall).asUInt());
    LetPageUseEscape(ShownView(page));
    return page;
  }
  return nullptr;
}

void AddControl(const Json::Value& command) {
  const unsigned window = command["window"].asUInt();
  const auto found = windows.find(window);
  // The control is created after its window is found, since otherwise nothing would own it.
  GtkWidget* widget = found != windows.end() ? NewControl(command) : nullptr;
  if (widget == nullptr) return;
  const int width = command["width"].asInt(), height = command["height"].asInt();
  // A control with a size gets a fixed place. Without one, a button goes into the title bar if the
  // window has its own, and anything else, such as a page of 0 x 0, is laid over the whole window.
  if (width > 0 && height > 0) {
    gtk_widget_set_size_request(widget, width, height);
    gtk_fixed_put(GTK_FIXED(found->second.places), widget, command["left"].asInt(),
                  command["top"].asInt());
  } else if (found->second.bar != nullptr && GTK_IS_BUTTON(widget)) {
    gtk_header_bar_pack_start(GTK_HEADER_BAR(found->second.bar), widget);
  } else {
    gtk_overlay_add_overlay(GTK_OVERLAY(found->second.overlay), widget);
  }
  const std::string style = command["style"].asString();
  if (!style.empty()) {
    gtk_style_context_add_class(gtk_widget_get_style_context(widget), style.c_str());
  }
  gtk_widget_show(widget);
  // Must follow the placing, because the focus is kept by the window around the widget. The main
  // button then reacts to the keyboard at once.
  if (style == "main") gtk_widget_grab_focus(widget);
  controls[command["control"].asUInt()] = {widget, window};
}

void ShowWindow(const Json::Value& command) {
  const auto found = windows.find(command["window"].asUInt());
  if (found == windows.end()) return;
  GtkWidget* window = found->second.window;
  if (!command["visible"].asBool()) return gtk_widget_hide(window);
  // Also shows controls that "visible" has hidden, so a command to hide one has to come after
  // "show".
  gtk_widget_show_all(window);
  BringToFront(GTK_WINDOW(window));
  Json::Value event;
  event["event"] = "shown";
  event["window"] = command["window"];
  // The X11 window exists once GTK has realized the widget, which showing does. The event can't be
  // sent earlier, and needs GDK to run on X11.
  event["handle"] = Json::UInt64{gdk_x11_window_get_xid(gtk_widget_get_window(window))};
  Send(event);
}

// The order matters. The pointer is copied before `Forget` invalidates `found`, and the numbers
// are forgotten before the window is destroyed, so that the handler of "destroy" finds nothing and
// sends no "closed".
void CloseWindow(const Json::Value& command) {
  const unsigned number = command["window"].asUInt();
  const auto found = windows.find(number);
  if (found == windows.end()) return;
  GtkWidget* window = found->second.window;
  ReturnKeyboard(GTK_WINDOW(window));
  Forget(number);
  gtk_widget_destroy(window);
}

void PlaceWindow(const Json::Value& command) {
  const auto found = windows.find(command["window"].asUInt());
  if (found != windows.end()) PlaceAbove(GTK_WINDOW(found->second.window), command);
}

void SetText(GtkWidget* widget, const Json::Value& command) {
  const char* text = command["text"].asCString();
  if (GTK_IS_BUTTON(widget)) {
    gtk_button_set_label(GTK_BUTTON(widget), text);
  } else if (GTK_IS_LABEL(widget)) {
    gtk_label_set_text(GTK_LABEL(widget), text);
  }
}

/// Shows a picture in a circle that fills its place.
void SetPicture(GtkWidget* widget, const Json::Value& command) {
  if (!GTK_IS_IMAGE(widget)) return;
  int width = 0, height = 0;
  // This is the size that `AddControl` requested, so it is known before GTK has laid out the
  // window.
  gtk_widget_get_size_request(widget, &width, &height);
  // FALSE stretches the picture to its place instead of keeping its proportions. If the file can't
  // be read, the image stays as it was.
  GdkPixbuf* picture =
      gdk_pixbuf_new_from_file_at_scale(command["file"].asCString(), width, height, FALSE, nullptr);
  if (picture == nullptr) return;
  cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height);
  cairo_t* draw = cairo_create(surface);
  // A place of 80 x 60 gives a circle around (40, 30) with radius 30. The surface starts out
  // transparent, and so do the corners remain.
  cairo_arc(draw, width / 2.0, height / 2.0, std::min(width, height) / 2.0, 0, 2 * G_PI);
  cairo_clip(draw);
  gdk_cairo_set_source_pixbuf(draw, picture, 0, 0);
  cairo_paint(draw);
  cairo_destroy(draw);
  gtk_image_set_from_surface(GTK_IMAGE(widget), surface);
  // The image has taken its own reference to the surface.
  cairo_surface_destroy(surface);
  g_object_unref(picture);
}

// Like "back" and "script", this takes for granted that the control is a page, whereas `SetText`
// and `SetPicture` check the type.
void NavigatePage(GtkWidget* widget, const Json::Value& command) {
  Navigate(widget, command["address"].asString(), command["ca_file"].asString(),
           command["insistent"].asBool());
}

void GoBackInPage(GtkWidget* widget, const Json::Value&) { GoBack(widget); }

// Runs in the view on top, so an open popup gets the script and the page below it doesn't.
void RunPageScript(GtkWidget* widget, const Json::Value& command) {
  RunScript(ShownView(widget), command["code"].asString());
}

void ShowControl(GtkWidget* widget, const Json::Value& command) {
  gtk_widget_set_visible(widget, command["visible"].asBool());
}

void AddPage(const Json::Value& command) {
  const unsigned number = command["control"].asUInt();
  // A repeated number keeps the existing page. Overwriting its entry would lose the pointer needed
  // to delete that page.
  if (controls.contains(number)) return;
  controls[number] = {NewPicturePage(number, command["scroll_bars"].asBool()), kNoWindow};
}

void DropPage(const Json::Value& command) {
  const auto found = controls.find(command["control"].asUInt());
  // A page inside a window is left alone here, since it goes with its window.
  if (found == controls.end() || found->second.window != kNoWindow) return;
  GtkWidget* page = found->second.widget;
  controls.erase(found);
  DropPicturePage(page);
}

const std::map<std::string, void (*)(const Json::Value&)> kCommands = {
    {"open", OpenWindow},   {"add", AddControl}, {"show", ShowWindow}, {"close", CloseWindow},
    {"place", PlaceWindow}, {"page", AddPage},   {"drop", DropPage}};

const std::map<std::string, void (*)(GtkWidget*, const Json::Value&)> kControlCommands = {
    {"text", SetText},      {"picture", SetPicture},   {"navigate", NavigatePage},
    {"back", GoBackInPage}, {"script", RunPageScript}, {"visible", ShowControl}};

}  // namespace

// Unknown names and numbers are ignored. "zoom" for control 7 is no window command, so control 7
// is looked up: a picture page zooms, while a page in a window finds no such command.
void Run(const Json::Value& command) {
  const std::string name = command["command"].asString();
  if (const auto found = kCommands.find(name); found != kCommands.end()) {
    return found->second(command);
  }
  const auto control = controls.find(command["control"].asUInt());
  if (control == controls.end()) return;
  const auto& [widget, window] = control->second;
  // Picture pages try their own commands first and then share the common ones, such as "navigate".
  if (window == kNoWindow) {
    const auto found = kPictureCommands.find(name);
    if (found != kPictureCommands.end()) return found->second(widget, command);
  }
  const auto found = kControlCommands.find(name);
  if (found != kControlCommands.end()) found->second(widget, command);
}

}  // namespace screen
