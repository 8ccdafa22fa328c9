#include "game_window.h"

#include <gdk/gdkx.h>
#include <xcb/res.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

namespace screen {
namespace {

constexpr const char* kGameProcess = "game-process";
constexpr const char* kGameWindow = "game-window";
constexpr const char* kLastGameWindow = "last-game-window";
constexpr const char* kPlace = "place-in-game";
constexpr const char* kLooks = "looks-for-game";
constexpr const char* kActiveWindow = "_NET_ACTIVE_WINDOW";
constexpr unsigned kBetweenLooks = 500;  // ms
constexpr int kBeyondScreen = 10'000;

struct FreeReply {
  void operator()(void* reply) const { std::free(reply); }
};
template <typename T>
using Reply = std::unique_ptr<T, FreeReply>;

/// Finds the windows of a process by their X client, so that games don't have to announce them.
class GameWindows {
 public:
  explicit GameWindows(uint32_t process) : process_(process) {}
  ~GameWindows() { xcb_disconnect(connection_); }

  /// Returns the largest visible window, or 0. When several are as large and one of them is
  /// `known`, returns that one.
  xcb_window_t Find(xcb_window_t known) {
    if (xcb_connection_has_error(connection_) == 0) {
      if (known != 0 && IsVisible(known)) Compare(known);
      Search(Root());
    }
    return largest_;
  }

  /// Whether the player has minimized the game, or is in another program or on another desktop, as
  /// the window manager tells. A game that it doesn't manage, such as one that draws without X, is
  /// never left.
  bool IsLeft() {
    if (xcb_connection_has_error(connection_) != 0) return false;
    const xcb_window_t active = Number(Root(), kActiveWindow);
    // Windows that this library shows belong to a window of the game, and their dialogs to them.
    constexpr int kMostOwners = 10;  // a program may have made a circle
    xcb_window_t owner = active;
    for (int i = 0; i < kMostOwners && owner != 0; ++i) {
      if (IsOfGame(owner)) return false;
      owner = Number(owner, "WM_TRANSIENT_FOR");
    }
    constexpr uint32_t kMinimized = 3;  // IconicState
    bool is_left = false;
    for (uint32_t i = 0; const xcb_window_t window = Number(Root(), "_NET_CLIENT_LIST", i); ++i) {
      if (!IsOfGame(window)) continue;
      // On a desktop that the player has left, some window managers only unmap the windows.
      const bool is_seen = Number(window, "WM_STATE") != kMinimized && IsVisible(window);
      if (active == 0 && is_seen) return false;
      is_left = true;
    }
    return is_left;
  }

  bool IsVisible(xcb_window_t window) {
    const Reply<xcb_get_window_attributes_reply_t> attributes(xcb_get_window_attributes_reply(
        connection_, xcb_get_window_attributes(connection_, window), nullptr));
    return attributes && attributes->map_state == XCB_MAP_STATE_VIEWABLE &&
           attributes->_class == XCB_WINDOW_CLASS_INPUT_OUTPUT;
  }

 private:
  xcb_window_t Root() { return xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root; }

  /// Returns a number in a property of a window, or 0 behind the last one.
  uint32_t Number(xcb_window_t window, const char* property, uint32_t index = 0) {
    const auto atom = static_cast<xcb_atom_t>(gdk_x11_get_xatom_by_name(property));
    const Reply<xcb_get_property_reply_t> reply(xcb_get_property_reply(
        connection_, xcb_get_property(connection_, 0, window, atom, XCB_ATOM_ANY, index, 1),
        nullptr));
    if (!reply || reply->format != 32 || reply->value_len == 0) return 0;
    return *static_cast<const uint32_t*>(xcb_get_property_value(reply.get()));
  }

  void Search(xcb_window_t parent) {
    const Reply<xcb_query_tree_reply_t> tree(
        xcb_query_tree_reply(connection_, xcb_query_tree(connection_, parent), nullptr));
    if (!tree) return;
    const xcb_window_t* children = xcb_query_tree_children(tree.get());
    for (int i = 0; i < xcb_query_tree_children_length(tree.get()); ++i) {
      if (!IsVisible(children[i])) continue;
      if (IsOfGame(children[i])) {
        Compare(children[i]);
      } else {
        Search(children[i]);  // may be the frame of a window manager
      }
    }
  }

  bool IsOfGame(xcb_window_t window) {
    const xcb_res_client_id_spec_t question = {window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    const Reply<xcb_res_query_client_ids_reply_t> answer(xcb_res_query_client_ids_reply(
        connection_, xcb_res_query_client_ids(connection_, 1, &question), nullptr));
    if (!answer) return false;
    const auto ids = xcb_res_query_client_ids_ids_iterator(answer.get());
    return ids.rem > 0 && xcb_res_client_id_value_value_length(ids.data) > 0 &&
           *xcb_res_client_id_value_value(ids.data) == process_;
  }

  void Compare(xcb_window_t window) {
    const Reply<xcb_get_geometry_reply_t> place(
        xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, window), nullptr));
    const uint32_t size = place ? uint32_t{place->width} * place->height : 0;
    if (size <= largest_size_) return;
    largest_size_ = size;
    largest_ = window;
  }

  const uint32_t process_;
  xcb_connection_t* const connection_ = xcb_connect(nullptr, nullptr);
  xcb_window_t largest_ = 0;
  uint32_t largest_size_ = 0;
};

/// Ignores errors of X, which would end this program: a game may close its window at any time.
class ErrorsIgnored {
 public:
  ErrorsIgnored() { gdk_x11_display_error_trap_push(gdk_display_get_default()); }
  ~ErrorsIgnored() { gdk_x11_display_error_trap_pop_ignored(gdk_display_get_default()); }
};

GdkRectangle AreaOf(GdkWindow* game) {
  GdkRectangle area = {};
  if (game == nullptr) game = gdk_get_default_root_window();
  GdkDisplay* display = gdk_window_get_display(game);
  gdk_x11_display_error_trap_push(display);
  gdk_window_get_origin(game, &area.x, &area.y);
  // `gdk_window_get_width` returns the size that the game's window had when it was first seen.
  gdk_window_get_geometry(game, nullptr, nullptr, &area.width, &area.height);
  const bool is_gone = gdk_x11_display_error_trap_pop(display) != 0;
  return is_gone ? AreaOf(nullptr) : area;
}

/// Returns the position of a window in an area. `place` is 0 for the centre, or a corner from 1 to
/// 4, row by row. A game gives lengths in pixels, `scale` of which are one unit of GTK.
GdkPoint PlaceIn(const GdkRectangle& area, int width, int height, int scale,
                 const Json::Value& command) {
  constexpr int kMargin = 16;
  const int right = std::max(area.width - width, 0), bottom = std::max(area.height - height, 0);
  GdkPoint place = {right / 2, bottom / 2};
  if (command.isMember("left")) {
    place = {command["left"].asInt() / scale, command["top"].asInt() / scale};
  } else if (const int corner = command["position"].asInt(); corner != 0) {
    place = {corner % 2 == 1 ? kMargin : right - kMargin, corner <= 2 ? kMargin : bottom - kMargin};
  }
  return {area.x + std::clamp(place.x, 0, right), area.y + std::clamp(place.y, 0, bottom)};
}

bool IsPopup(GtkWindow* window) { return gtk_window_get_window_type(window) == GTK_WINDOW_POPUP; }

GdkWindow* GameOf(GtkWindow* window) {
  return static_cast<GdkWindow*>(g_object_get_data(G_OBJECT(window), kGameWindow));
}

/// Binds a window to the window of its game. False when the game shows no window, or still the
/// same.
bool BindToGame(GtkWindow* window) {
  const unsigned process = GPOINTER_TO_UINT(g_object_get_data(G_OBJECT(window), kGameProcess));
  if (process == 0) return false;
  GdkWindow* known = GameOf(window);
  const xcb_window_t known_number =
      known != nullptr ? static_cast<xcb_window_t>(GDK_WINDOW_XID(known)) : 0;
  GameWindows windows(process);
  const xcb_window_t found = windows.Find(known_number);
  if (found == 0 || found == known_number) return false;
  // A page leaves the keyboard to a larger dialog that the game opens later, but goes back to a
  // window that the game had only hidden.
  const bool is_back =
      found == GPOINTER_TO_UINT(g_object_get_data(G_OBJECT(window), kLastGameWindow));
  if (!IsPopup(window) && !is_back && windows.IsVisible(known_number)) return false;
  GdkWindow* game = gdk_x11_window_foreign_new_for_display(gdk_display_get_default(), found);
  if (game == nullptr) return false;
  gdk_window_set_transient_for(gtk_widget_get_window(GTK_WIDGET(window)), game);
  g_object_set_data_full(G_OBJECT(window), kGameWindow, game, g_object_unref);
  g_object_set_data(G_OBJECT(window), kLastGameWindow, GUINT_TO_POINTER(known_number));
  return true;
}

bool HasWindowManager() {
  return gdk_x11_screen_supports_net_wm_hint(gdk_screen_get_default(),
                                             gdk_atom_intern_static_string(kActiveWindow));
}

/// Whether the game has raised its window above this one. A window manager prevents that.
bool IsBelowGame(GtkWindow* window) {
  GdkWindow* game = GameOf(window);
  if (game == nullptr || HasWindowManager()) return false;
  GdkWindow* shown = gtk_widget_get_window(GTK_WIDGET(window));
  Window root = 0, parent = 0, *windows = nullptr;
  unsigned count = 0;
  XQueryTree(GDK_WINDOW_XDISPLAY(shown), GDK_ROOT_WINDOW(), &root, &parent, &windows, &count);
  Window* const end = windows + count;  // sorted from bottom to top
  const bool is_below =
      std::find(std::find(windows, end, GDK_WINDOW_XID(shown)), end, GDK_WINDOW_XID(game)) != end;
  if (windows != nullptr) XFree(windows);
  return is_below;
}

/// Takes a popup off the screen while the player has left its game. For other windows the window
/// manager does that.
bool HideIfLeft(GtkWindow* window) {
  const unsigned process = GPOINTER_TO_UINT(g_object_get_data(G_OBJECT(window), kGameProcess));
  if (!IsPopup(window) || !HasWindowManager() || !GameWindows(process).IsLeft()) return false;
  gtk_window_move(window, kBeyondScreen, 0);
  return true;
}

bool IsHidden(GtkWindow* window) {
  int left = 0;
  gtk_window_get_position(window, &left, nullptr);
  return left >= kBeyondScreen;
}

void MoveToPlace(GtkWindow* window) {
  const auto& command = *static_cast<Json::Value*>(g_object_get_data(G_OBJECT(window), kPlace));
  const bool has_place = command.isMember("left") || command["position"].asInt() != 0;
  // GTK centres the window when it is first shown.
  if (GameOf(window) == nullptr && !has_place && !IsHidden(window)) return;
  // The wanted height is that of the content, without the title bar that the window itself draws.
  const int bar = gtk_window_get_titlebar(window) != nullptr ? kTitleBar : 0;
  const int width = command["width"].asInt(), height = command["height"].asInt() + bar;
  const int scale = gtk_widget_get_scale_factor(GTK_WIDGET(window));
  const GdkPoint place = PlaceIn(AreaOf(GameOf(window)), width, height, scale, command);
  // A window that is larger than the game's could otherwise reach beyond the edge of the screen.
  const GdkRectangle screen = AreaOf(nullptr);
  gtk_window_move(window, std::clamp(place.x, 0, std::max(screen.width - width, 0)),
                  std::clamp(place.y, 0, std::max(screen.height - height, 0)));
}

/// Binds the window to a new window of the game. A game may create its window later than this one,
/// or create another one for the full screen, which then covers this one and has the keyboard.
void LookForGame(GtkWindow* window) {
  const ErrorsIgnored ignored;
  if (HideIfLeft(window)) return;
  const bool is_back = IsHidden(window), is_new = BindToGame(window);
  if (IsPopup(window)) MoveToPlace(window);
  if (is_back || is_new || IsBelowGame(window)) BringToFront(window);
}

gboolean OnLook(gpointer window) {
  if (gtk_widget_get_visible(GTK_WIDGET(window))) LookForGame(GTK_WINDOW(window));
  return G_SOURCE_CONTINUE;
}

/// Looks at once when the player goes to another window.
GdkFilterReturn OnScreenEvent(GdkXEvent* data, GdkEvent*, gpointer popup) {
  const auto& event = *static_cast<XEvent*>(data);
  if (event.type == PropertyNotify &&
      event.xproperty.atom == gdk_x11_get_xatom_by_name(kActiveWindow)) {
    LookForGame(GTK_WINDOW(popup));
  }
  return GDK_FILTER_CONTINUE;
}

/// Draws all of a window when a part of it is uncovered: pages leave such a part empty.
GdkFilterReturn OnWindowEvent(GdkXEvent* event, GdkEvent*, gpointer window) {
  if (static_cast<XEvent*>(event)->type == Expose) gtk_widget_queue_draw(GTK_WIDGET(window));
  return GDK_FILTER_CONTINUE;
}

void WatchScreen(GtkWindow* popup) {
  GdkWindow* screen = gdk_get_default_root_window();
  gdk_window_set_events(
      screen, static_cast<GdkEventMask>(gdk_window_get_events(screen) | GDK_PROPERTY_CHANGE_MASK));
  gdk_window_add_filter(screen, OnScreenEvent, popup);
  g_signal_connect(popup, "destroy", G_CALLBACK(+[](GtkWidget* self, gpointer) {
                     gdk_window_remove_filter(gdk_get_default_root_window(), OnScreenEvent, self);
                   }),
                   nullptr);
}

void StandAbove(GtkWindow* window, uint32_t process) {
  gtk_widget_realize(GTK_WIDGET(window));
  g_object_set_data(G_OBJECT(window), kGameProcess, GUINT_TO_POINTER(process));
  gdk_window_add_filter(gtk_widget_get_window(GTK_WIDGET(window)), OnWindowEvent, window);
  BindToGame(window);
  if (IsPopup(window)) WatchScreen(window);
  const unsigned looks = g_timeout_add(kBetweenLooks, OnLook, window);
  g_object_set_data_full(G_OBJECT(window), kLooks, GUINT_TO_POINTER(looks),
                         [](gpointer source) { g_source_remove(GPOINTER_TO_UINT(source)); });
}

}  // namespace

void BringToFront(GtkWindow* window) {
  GdkWindow* shown = gtk_widget_get_window(GTK_WIDGET(window));
  if (IsPopup(window)) return gdk_window_raise(shown);
  // By default GTK sends the time of the last input in its own windows. The request would then be
  // older than the game's last input, and be ignored.
  gtk_window_present_with_time(window, gdk_x11_get_server_time(shown));
}

void PlaceAbove(GtkWindow* window, const Json::Value& command) {
  const ErrorsIgnored ignored;
  g_object_set_data_full(G_OBJECT(window), kPlace, new Json::Value(command),
                         [](gpointer place) { delete static_cast<Json::Value*>(place); });
  if (command.isMember("process")) StandAbove(window, command["process"].asUInt());
  gtk_window_resize(window, command["width"].asInt(), command["height"].asInt());
  if (!HideIfLeft(window)) MoveToPlace(window);
}

void ReturnKeyboard(GtkWindow* window) {
  const ErrorsIgnored ignored;
  BindToGame(window);
  GdkWindow* game = GameOf(window);
  // A window manager gives the keyboard back by itself.
  if (game == nullptr || !gtk_window_is_active(window) || HasWindowManager()) return;
  XSetInputFocus(GDK_WINDOW_XDISPLAY(game), GDK_WINDOW_XID(game), RevertToParent, CurrentTime);
}

}  // namespace screen
