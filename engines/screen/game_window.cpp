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
constexpr const char* kLooks = "looks-for-game";
constexpr unsigned kBetweenLooks = 500;  // ms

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
      Search(xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root);
    }
    return largest_;
  }

 private:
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

  bool IsVisible(xcb_window_t window) {
    const Reply<xcb_get_window_attributes_reply_t> attributes(xcb_get_window_attributes_reply(
        connection_, xcb_get_window_attributes(connection_, window), nullptr));
    return attributes && attributes->map_state == XCB_MAP_STATE_VIEWABLE &&
           attributes->_class == XCB_WINDOW_CLASS_INPUT_OUTPUT;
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
  gdk_window_get_origin(game, &area.x, &area.y);
  area.width = gdk_window_get_width(game);
  area.height = gdk_window_get_height(game);
  return area;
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
  const xcb_window_t found = GameWindows(process).Find(known_number);
  if (found == 0 || found == known_number) return false;
  GdkWindow* game = gdk_x11_window_foreign_new_for_display(gdk_display_get_default(), found);
  if (game == nullptr) return false;
  gdk_window_set_transient_for(gtk_widget_get_window(GTK_WIDGET(window)), game);
  g_object_set_data_full(G_OBJECT(window), kGameWindow, game, g_object_unref);
  return true;
}

bool HasWindowManager() {
  return gdk_x11_screen_supports_net_wm_hint(gdk_screen_get_default(),
                                             gdk_atom_intern_static_string("_NET_ACTIVE_WINDOW"));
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

/// Binds the window to a new window of the game. A game may create its window later than this one,
/// or create another one for the full screen, which then covers this one and has the keyboard.
gboolean LookForGame(gpointer data) {
  const ErrorsIgnored ignored;
  GtkWindow* window = GTK_WINDOW(data);
  if (!gtk_widget_get_visible(GTK_WIDGET(window))) return G_SOURCE_CONTINUE;
  if (BindToGame(window) || IsBelowGame(window)) BringToFront(window);
  return G_SOURCE_CONTINUE;
}

void StandAbove(GtkWindow* window, uint32_t process) {
  gtk_widget_realize(GTK_WIDGET(window));
  g_object_set_data(G_OBJECT(window), kGameProcess, GUINT_TO_POINTER(process));
  BindToGame(window);
  const unsigned looks = g_timeout_add(kBetweenLooks, LookForGame, window);
  g_object_set_data_full(G_OBJECT(window), kLooks, GUINT_TO_POINTER(looks),
                         [](gpointer source) { g_source_remove(GPOINTER_TO_UINT(source)); });
}

}  // namespace

void BringToFront(GtkWindow* window) {
  GdkWindow* shown = gtk_widget_get_window(GTK_WIDGET(window));
  if (gtk_window_get_window_type(window) == GTK_WINDOW_POPUP) return gdk_window_raise(shown);
  // By default GTK sends the time of the last input in its own windows. The request would then be
  // older than the game's last input, and be ignored.
  gtk_window_present_with_time(window, gdk_x11_get_server_time(shown));
}

void PlaceAbove(GtkWindow* window, const Json::Value& command) {
  const ErrorsIgnored ignored;
  if (command.isMember("process")) StandAbove(window, command["process"].asUInt());
  const int width = command["width"].asInt(), height = command["height"].asInt();
  gtk_window_resize(window, width, height);
  const bool has_place = command.isMember("left") || command["position"].asInt() != 0;
  if (GameOf(window) == nullptr && !has_place) return;  // GTK centres the window
  const int scale = gtk_widget_get_scale_factor(GTK_WIDGET(window));
  const GdkPoint place = PlaceIn(AreaOf(GameOf(window)), width, height, scale, command);
  // A window that is larger than the game's could otherwise reach beyond the edge of the screen.
  const GdkRectangle screen = AreaOf(nullptr);
  gtk_window_move(window, std::clamp(place.x, 0, std::max(screen.width - width, 0)),
                  std::clamp(place.y, 0, std::max(screen.height - height, 0)));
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
