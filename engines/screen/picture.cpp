#include "picture.h"

#include <sys/mman.h>
#include <webkit2/webkit2.h>

#include <algorithm>
#include <deque>
#include <string_view>
#include <utility>

#include "channel.h"
#include "page.h"

namespace screen {
namespace {

constexpr int kBytesPerPixel = 4;

using Command = void (*)(GtkWidget* page, const Json::Value& values);

struct Picture {
  unsigned control;
  unsigned char* pixels = nullptr;  // the other program reads them from "painted" to "returned"
  int width = 0, height = 0;
  int frame = 0;  // the other program's number for this memory
  GdkRectangle damage = {};
  bool is_shown = false;  // the other program is reading it
  bool is_active = true;
  bool has_keyboard = false;
  bool is_due = false;                                  // `Paint` runs with the next idle callback
  std::deque<std::pair<Command, Json::Value>> waiting;  // until the page has handled earlier ones
  bool is_busy = false;

  size_t size() const { return size_t{kBytesPerPixel} * width * height; }
  ~Picture() {
    if (pixels != nullptr) munmap(pixels, size());
  }
};

Picture* PictureOf(gpointer page) {
  return static_cast<Picture*>(g_object_get_data(G_OBJECT(page), "picture"));
}

Json::Value Event(const char* name, gpointer page) {
  Json::Value event;
  event["event"] = name;
  event["control"] = PictureOf(page)->control;
  return event;
}

void AddDamage(Picture* picture, const GdkRectangle& area) {
  const GdkRectangle all = {0, 0, picture->width, picture->height};
  GdkRectangle inside;
  if (!gdk_rectangle_intersect(&area, &all, &inside)) return;
  if (picture->damage.width == 0) {
    picture->damage = inside;
  } else {
    gdk_rectangle_union(&picture->damage, &inside, &picture->damage);
  }
}

/// Paints what has changed since the last picture, unless the other program still reads that one.
void Paint(GtkWidget* page) {
  Picture& picture = *PictureOf(page);
  if (picture.is_shown || !picture.is_active || picture.damage.width == 0) return;
  // GTK draws only widgets that have their final size.
  gtk_container_check_resize(GTK_CONTAINER(gtk_widget_get_toplevel(page)));
  const GdkRectangle area = std::exchange(picture.damage, {});
  cairo_surface_t* surface =
      cairo_image_surface_create_for_data(picture.pixels, CAIRO_FORMAT_RGB24, picture.width,
                                          picture.height, picture.width * kBytesPerPixel);
  cairo_t* draw = cairo_create(surface);
  gdk_cairo_rectangle(draw, &area);
  cairo_clip(draw);
  gtk_widget_draw(page, draw);
  cairo_destroy(draw);
  cairo_surface_destroy(surface);
  picture.is_shown = true;

  Json::Value event = Event("painted", page);
  event["frame"] = picture.frame;
  event["left"] = area.x;
  event["top"] = area.y;
  event["width"] = area.width;
  event["height"] = area.height;
  Send(event);
}

gboolean OnIdle(gpointer page) {
  PictureOf(page)->is_due = false;
  if (gtk_widget_get_window(GTK_WIDGET(page)) != nullptr) Paint(GTK_WIDGET(page));
  return G_SOURCE_REMOVE;
}

/// Collects the changed area, and hides it from GTK, which would draw it into a hidden window.
void OnInvalid(GdkWindow* window, cairo_region_t* region) {
  gpointer hidden = nullptr;
  gdk_window_get_user_data(window, &hidden);
  GtkWidget* page = gtk_bin_get_child(GTK_BIN(hidden));
  Picture& picture = *PictureOf(page);
  GdkRectangle area;
  cairo_region_get_extents(region, &area);
  AddDamage(&picture, area);
  cairo_region_subtract(region, region);
  if (std::exchange(picture.is_due, true)) return;
  g_idle_add_full(G_PRIORITY_HIGH, OnIdle, g_object_ref(page), g_object_unref);
}

void OnRealize(GtkWidget* page, gpointer) {
  gdk_window_set_invalidate_handler(gtk_widget_get_window(page), OnInvalid);
}

void OnLoad(GtkWidget*, WebKitLoadEvent load, gpointer page) {
  if (load == WEBKIT_LOAD_STARTED) Send(Event("started", page));
}

void OnTitle(GtkWidget* view, GParamSpec*, gpointer page) {
  if (view != ShownView(GTK_WIDGET(page))) return;
  const char* title = webkit_web_view_get_title(WEBKIT_WEB_VIEW(view));
  Json::Value event = Event("titled", page);
  event["title"] = title != nullptr ? title : "";
  Send(event);
}

void SendHistory(GtkWidget* page) {
  GtkWidget* view = ShownView(page);
  Json::Value event = Event("history", page);
  event["back"] = webkit_web_view_can_go_back(WEBKIT_WEB_VIEW(view)) || IsPopup(view);
  event["forward"] = webkit_web_view_can_go_forward(WEBKIT_WEB_VIEW(view)) != FALSE;
  Send(event);
}

void OnCrash(GtkWidget* view, WebKitWebProcessTerminationReason reason, gpointer page) {
  if (reason == WEBKIT_WEB_PROCESS_TERMINATED_BY_API || IsPopup(view)) return;
  Send(Event("crashed", page));
}

/// Makes a click on a list choose its next entry. The list itself would open somewhere on the
/// player's screen. Keys work as usual.
gboolean OnList(GtkWidget*, WebKitOptionMenu* list, GdkEvent*, GdkRectangle*, gpointer) {
  const guint count = webkit_option_menu_get_n_items(list);
  const auto item = [&](guint i) { return webkit_option_menu_get_item(list, i % count); };
  guint chosen = 0;
  while (chosen < count && !webkit_option_menu_item_is_selected(item(chosen))) ++chosen;
  for (guint i = chosen + 1; i <= chosen + count; ++i) {
    if (!webkit_option_menu_item_is_enabled(item(i))) continue;
    webkit_option_menu_activate_item(list, i % count);
    break;
  }
  webkit_option_menu_close(list);
  return TRUE;
}

/// Answers requests for a password without one, so that the server sends its public page.
gboolean OnPassword(GtkWidget*, WebKitAuthenticationRequest* request, gpointer) {
  webkit_authentication_request_authenticate(request, nullptr);
  return TRUE;
}

/// Refuses all permissions, such as locking the pointer, the player's location or notifications.
/// Locking the pointer would end the browser with an X error, since the page has no window.
gboolean OnRequest(GtkWidget*, WebKitPermissionRequest* request, gpointer) {
  webkit_permission_request_deny(request);
  return TRUE;
}

/// Sets the size of the page. The other program has sent memory for a picture of this size.
void SetView(GtkWidget* page, const Json::Value& command) {
  Picture next{.width = command["width"].asInt(), .height = command["height"].asInt()};
  const int memory = command["memory"].asInt();
  if (next.width <= 0 || next.height <= 0 || memory <= 0) return;
  void* pixels = mmap(nullptr, next.size(), PROT_READ | PROT_WRITE, MAP_SHARED, memory, 0);
  if (pixels == MAP_FAILED) return;
  Picture& picture = *PictureOf(page);
  next.pixels = static_cast<unsigned char*>(pixels);
  std::swap(picture.pixels, next.pixels);
  std::swap(picture.width, next.width);
  std::swap(picture.height, next.height);
  picture.frame = command["frame"].asInt();
  picture.damage = {0, 0, picture.width, picture.height};
  picture.is_shown = false;
  gtk_widget_set_size_request(page, picture.width, picture.height);
  gtk_widget_show_all(gtk_widget_get_toplevel(page));
  gtk_widget_queue_draw(page);
}

void Return(GtkWidget* page, const Json::Value&) {
  PictureOf(page)->is_shown = false;
  Paint(page);
}

void SetActive(GtkWidget* page, const Json::Value& command) {
  PictureOf(page)->is_active = command["active"].asBool();
  Paint(page);
}

GdkDevice* Device(GdkInputSource source) {
  GdkSeat* seat = gdk_display_get_default_seat(gdk_display_get_default());
  return source == GDK_SOURCE_KEYBOARD ? gdk_seat_get_keyboard(seat) : gdk_seat_get_pointer(seat);
}

/// Creates an input event and sets the fields that all kinds have in common.
template <class Fields>
GdkEvent* NewInput(GdkEventType type, GtkWidget* page, GdkInputSource source,
                   Fields GdkEvent::*fields) {
  GdkEvent* event = gdk_event_new(type);
  (event->*fields).window =
      static_cast<GdkWindow*>(g_object_ref(gtk_widget_get_window(ShownView(page))));
  (event->*fields).time = static_cast<guint32>(g_get_monotonic_time() / 1000);
  gdk_event_set_device(event, Device(source));
  return event;
}

void Give(GtkWidget* page, GdkEvent* event) {
  gtk_widget_event(ShownView(page), event);
  gdk_event_free(event);
}

void Mouse(GtkWidget* page, const Json::Value& command) {
  const unsigned button = command["button"].asUInt();
  if (button == 0) {
    GdkEvent* event = NewInput(GDK_MOTION_NOTIFY, page, GDK_SOURCE_MOUSE, &GdkEvent::motion);
    event->motion.x = command["x"].asInt();
    event->motion.y = command["y"].asInt();
    event->motion.state = command["state"].asUInt();
    return Give(page, event);
  }
  const int clicks = command["clicks"].asInt();
  const GdkEventType type = clicks == 0   ? GDK_BUTTON_RELEASE
                            : clicks == 1 ? GDK_BUTTON_PRESS
                                          : GDK_2BUTTON_PRESS;
  GdkEvent* event = NewInput(type, page, GDK_SOURCE_MOUSE, &GdkEvent::button);
  event->button.x = command["x"].asInt();
  event->button.y = command["y"].asInt();
  event->button.state = command["state"].asUInt();
  event->button.button = button;
  Give(page, event);
}

void Wheel(GtkWidget* page, const Json::Value& command) {
  GdkEvent* event = NewInput(GDK_SCROLL, page, GDK_SOURCE_MOUSE, &GdkEvent::scroll);
  event->scroll.x = command["x"].asInt();
  event->scroll.y = command["y"].asInt();
  event->scroll.state = command["state"].asUInt();
  event->scroll.direction = GDK_SCROLL_SMOOTH;
  event->scroll.delta_y = command["steps"].asDouble();
  Give(page, event);
}

/// Tells each view whether it has the keyboard.
void SendFocus(GtkWidget* page) {
  const auto send = +[](GtkWidget* view, gpointer data) {
    auto* self = GTK_WIDGET(data);
    GdkEvent* event = gdk_event_new(GDK_FOCUS_CHANGE);
    event->focus_change.window = static_cast<GdkWindow*>(g_object_ref(gtk_widget_get_window(view)));
    event->focus_change.in = PictureOf(self)->has_keyboard && view == ShownView(self);
    gtk_widget_send_focus_change(view, event);
    gdk_event_free(event);
  };
  gtk_container_foreach(GTK_CONTAINER(page), send, page);
}

void Focus(GtkWidget* page, const Json::Value& command) {
  PictureOf(page)->has_keyboard = command["focus"].asBool();
  SendFocus(page);
}

void OnTurn(GtkWidget* page, GParamSpec*, gpointer) {
  SendFocus(page);
  SendHistory(page);
}

void Key(GtkWidget* page, const Json::Value& command) {
  const GdkEventType type = command["down"].asBool() ? GDK_KEY_PRESS : GDK_KEY_RELEASE;
  GdkEvent* event = NewInput(type, page, GDK_SOURCE_KEYBOARD, &GdkEvent::key);
  event->key.state = command["state"].asUInt();
  event->key.keyval = command.isMember("character")
                          ? gdk_unicode_to_keyval(command["character"].asUInt())
                          : gdk_keyval_from_name(command["key"].asCString());
  GdkKeymapKey* keys = nullptr;
  gint count = 0;
  GdkKeymap* keymap = gdk_keymap_get_for_display(gdk_display_get_default());
  if (gdk_keymap_get_entries_for_keyval(keymap, event->key.keyval, &keys, &count) && count > 0) {
    event->key.hardware_keycode = static_cast<guint16>(keys[0].keycode);
  }
  g_free(keys);
  Give(page, event);
}

/// Raises an event in all views: the game may answer a page that is covered by a popup.
void Raise(GtkWidget* page, const Json::Value& command) {
  std::string code = "window.dispatchEvent(new CustomEvent(" +
                     WriteJson(command["name"].asString()) +
                     ", {detail: " + WriteJson(command["text"].asString()) + "}))";
  const auto run =
      +[](GtkWidget* view, gpointer text) { RunScript(view, *static_cast<std::string*>(text)); };
  gtk_container_foreach(GTK_CONTAINER(page), run, &code);
}

/// Passes the next command on to the page, once the page has handled the one before. The browser
/// has different queues for mouse, keys and scripts, so that a key could overtake a click. An
/// answer to a script tells that the page has handled everything sent before it.
void GiveNext(GtkWidget* page) {
  Picture& picture = *PictureOf(page);
  if (picture.is_busy || picture.waiting.empty()) return;
  const auto [give, command] = std::move(picture.waiting.front());
  picture.waiting.pop_front();
  if (gtk_widget_get_window(page) == nullptr) return;  // without a size yet, or deleted
  give(page, command);
  picture.is_busy = true;
  const auto on_answer = +[](GObject* view, GAsyncResult* result, gpointer data) {
    webkit_web_view_can_execute_editing_command_finish(WEBKIT_WEB_VIEW(view), result, nullptr);
    PictureOf(data)->is_busy = false;
    GiveNext(GTK_WIDGET(data));
    g_object_unref(data);
  };
  webkit_web_view_can_execute_editing_command(WEBKIT_WEB_VIEW(ShownView(page)),
                                              WEBKIT_EDITING_COMMAND_COPY, nullptr, on_answer,
                                              g_object_ref(page));
}

bool IsMove(const std::pair<Command, Json::Value>& order) {
  return order.first == Mouse && order.second["button"].asUInt() == 0;
}

template <Command Do>
void InTurn(GtkWidget* page, const Json::Value& command) {
  auto& waiting = PictureOf(page)->waiting;
  const std::pair order(Do, command);
  if (!waiting.empty() && IsMove(waiting.back()) && IsMove(order)) waiting.pop_back();
  waiting.push_back(order);
  GiveNext(page);
}

void Forward(GtkWidget* page, const Json::Value&) {
  GtkWidget* view = ShownView(page);
  if (webkit_web_view_can_go_forward(WEBKIT_WEB_VIEW(view))) Go(view, webkit_web_view_go_forward);
}

void Refresh(GtkWidget* page, const Json::Value&) { Go(ShownView(page), webkit_web_view_reload); }

void Stop(GtkWidget* page, const Json::Value&) { StopLoad(ShownView(page)); }

void Zoom(GtkWidget* page, const Json::Value& command) {
  webkit_web_view_set_zoom_level(WEBKIT_WEB_VIEW(ShownView(page)), command["level"].asDouble());
}

gboolean CancelDrag(gpointer drag) {
  gtk_drag_cancel(GDK_DRAG_CONTEXT(drag));
  return G_SOURCE_REMOVE;
}

/// Cancels drags that `ForbidDrags` can't prevent, in frames that may not run scripts.
void OnDrag(GtkWidget*, GdkDragContext* drag, gpointer) {
  g_idle_add_full(G_PRIORITY_HIGH, CancelDrag, g_object_ref(drag), g_object_unref);
}

/// Prevents drags, which would grab the mouse of the whole desktop.
void ForbidDrags(GtkWidget* page) {
  constexpr const char* kScript =
      "window.addEventListener('dragstart', event => event.preventDefault(), true);";
  WebKitUserScript* script = webkit_user_script_new_for_world(
      kScript, WEBKIT_USER_CONTENT_INJECT_ALL_FRAMES, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START,
      "orva-drags", nullptr, nullptr);
  webkit_user_content_manager_add_script(
      webkit_web_view_get_user_content_manager(WEBKIT_WEB_VIEW(page)), script);
  webkit_user_script_unref(script);
}

/// Turns off features that don't work for a page without a window.
void TurnFeaturesOff(GtkWidget* page) {
  constexpr std::string_view kOff[] = {
      "DataListElement",  // opens the proposals for a field in a corner of the player's screen
      "InputTypeDate",    // a click into the field makes the browser use memory that it has freed
      "InputTypeDateTimeLocal",
      "MediaControlsContextMenus",  // a film's menu opens on the player's screen
      "MediaDevices"};              // a page that asks for the camera never gets an answer
  WebKitSettings* settings = webkit_web_view_get_settings(WEBKIT_WEB_VIEW(page));
  WebKitFeatureList* features = webkit_settings_get_all_features();
  for (gsize i = 0; i < webkit_feature_list_get_length(features); ++i) {
    WebKitFeature* feature = webkit_feature_list_get(features, i);
    if (std::ranges::count(kOff, webkit_feature_get_identifier(feature)) > 0) {
      webkit_settings_set_feature_enabled(settings, feature, FALSE);
    }
  }
  webkit_feature_list_unref(features);
}

/// Makes a window that paints without a screen. It has all methods of a `GtkOffscreenWindow`, but
/// isn't one: the browser plays no film and no sound while a page is in a window of that class.
GtkWidget* NewHiddenWindow() {
  constexpr auto kTakeMethods = +[](gpointer hidden, gpointer) {
    gpointer offscreen = g_type_class_ref(GTK_TYPE_OFFSCREEN_WINDOW);
    GTK_CONTAINER_CLASS(hidden)->check_resize = GTK_CONTAINER_CLASS(offscreen)->check_resize;
    GtkWidgetClass* to = GTK_WIDGET_CLASS(hidden);
    const GtkWidgetClass* from = GTK_WIDGET_CLASS(offscreen);
    to->realize = from->realize;
    to->show = from->show;
    to->hide = from->hide;
    to->get_preferred_width = from->get_preferred_width;
    to->get_preferred_height = from->get_preferred_height;
    to->size_allocate = from->size_allocate;
  };
  static const GType type =
      g_type_register_static_simple(GTK_TYPE_WINDOW, "OrvaHiddenWindow", sizeof(GtkWindowClass),
                                    kTakeMethods, sizeof(GtkWindow), nullptr, GTypeFlags{});
  return GTK_WIDGET(g_object_new(type, nullptr));
}

void HideScrollBars(GtkWidget* page) {
  WebKitUserStyleSheet* style = webkit_user_style_sheet_new(
      "::-webkit-scrollbar { display: none }", WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
      WEBKIT_USER_STYLE_LEVEL_USER, nullptr, nullptr);
  webkit_user_content_manager_add_style_sheet(
      webkit_web_view_get_user_content_manager(WEBKIT_WEB_VIEW(page)), style);
  webkit_user_style_sheet_unref(style);
}

/// Called for each view of a page.
void OnNewView(GtkWidget* page, GtkWidget* view, gpointer) {
  g_object_set_data(G_OBJECT(view), "picture", PictureOf(page));
  // The game sends text that has already passed its input method.
  webkit_web_view_set_input_method_context(WEBKIT_WEB_VIEW(view), nullptr);
  g_signal_connect(view, "load-changed", G_CALLBACK(OnLoad), page);
  g_signal_connect(view, "notify::title", G_CALLBACK(OnTitle), page);
  g_signal_connect(view, "web-process-terminated", G_CALLBACK(OnCrash), page);
  g_signal_connect(view, "drag-begin", G_CALLBACK(OnDrag), nullptr);
  g_signal_connect(view, "show-option-menu", G_CALLBACK(OnList), nullptr);
  g_signal_connect(view, "authenticate", G_CALLBACK(OnPassword), nullptr);
  g_signal_connect(view, "permission-request", G_CALLBACK(OnRequest), nullptr);
  // These would open on the player's screen, too, and stay there when the page is deleted.
  for (const char* request : {"context-menu", "print", "run-file-chooser", "run-color-chooser"}) {
    g_signal_connect(view, request, G_CALLBACK(+[]() -> gboolean { return TRUE; }), nullptr);
  }
  g_signal_connect_swapped(webkit_web_view_get_back_forward_list(WEBKIT_WEB_VIEW(view)), "changed",
                           G_CALLBACK(SendHistory), page);
}

}  // namespace

const std::map<std::string, void (*)(GtkWidget*, const Json::Value&)> kPictureCommands = {
    {"view", SetView},        {"returned", Return},     {"active", SetActive},
    {"mouse", InTurn<Mouse>}, {"wheel", InTurn<Wheel>}, {"focus", InTurn<Focus>},
    {"key", InTurn<Key>},     {"event", InTurn<Raise>}, {"zoom", Zoom},
    {"forward", Forward},     {"stop", Stop},           {"refresh", Refresh}};

GtkWidget* NewPicturePage(unsigned control, bool has_scroll_bars) {
  GtkWidget* window = NewHiddenWindow();
  GtkWidget* page = NewPage(control);
  g_object_set_data_full(G_OBJECT(page), "picture", new Picture{control},
                         [](gpointer picture) { delete static_cast<Picture*>(picture); });
  gtk_container_add(GTK_CONTAINER(window), page);
  GtkWidget* view = ShownView(page);
  if (!has_scroll_bars) HideScrollBars(view);
  ForbidDrags(view);
  TurnFeaturesOff(view);
  OnNewView(page, view, nullptr);
  g_signal_connect(page, "add", G_CALLBACK(OnNewView), nullptr);
  g_signal_connect(page, "notify::visible-child", G_CALLBACK(OnTurn), nullptr);
  g_signal_connect(page, "realize", G_CALLBACK(OnRealize), nullptr);
  return page;
}

void DropPicturePage(GtkWidget* page) { gtk_widget_destroy(gtk_widget_get_toplevel(page)); }

}  // namespace screen
