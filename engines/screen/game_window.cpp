#include "game_window.h"

#include <gdk/gdkx.h>
#include <xcb/res.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

namespace screen {
namespace {

constexpr const char* kGameWindow = "game-window";

struct FreeReply {
  void operator()(void* reply) const { std::free(reply); }
};
template <typename T>
using Reply = std::unique_ptr<T, FreeReply>;

/// The windows of a process, found by the connection that made them: games need not say who they
/// are.
class GameWindows {
 public:
  explicit GameWindows(uint32_t process) : process_(process) {}
  ~GameWindows() { xcb_disconnect(connection_); }

  /// The largest that can be seen; 0 when there is none.
  xcb_window_t Find() {
    if (xcb_connection_has_error(connection_) == 0) {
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
        Search(children[i]);  // the frame that a window manager has put around it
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

/// Errors of X would end this program, and a game's window may go at any time.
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

/// Corners are 1 to 4, row by row; 0 is the centre. A game counts in pixels, also where `scale` of
/// them are one of ours.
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

void StandAbove(GtkWindow* window, uint32_t process) {
  gtk_widget_realize(GTK_WIDGET(window));
  const xcb_window_t found = GameWindows(process).Find();
  if (found == 0) return;
  GdkWindow* game = gdk_x11_window_foreign_new_for_display(gdk_display_get_default(), found);
  if (game == nullptr) return;
  gdk_window_set_transient_for(gtk_widget_get_window(GTK_WIDGET(window)), game);
  g_object_set_data_full(G_OBJECT(window), kGameWindow, game, g_object_unref);
}

}  // namespace

void PlaceAbove(GtkWindow* window, const Json::Value& command) {
  const ErrorsIgnored ignored;
  if (command.isMember("process")) StandAbove(window, command["process"].asUInt());
  const int width = command["width"].asInt(), height = command["height"].asInt();
  gtk_window_resize(window, width, height);
  const int scale = gtk_widget_get_scale_factor(GTK_WIDGET(window));
  const GdkPoint place = PlaceIn(AreaOf(GameOf(window)), width, height, scale, command);
  // What is larger than a game's window would reach beyond the screen's edge with it.
  const GdkRectangle screen = AreaOf(nullptr);
  gtk_window_move(window, std::clamp(place.x, 0, std::max(screen.width - width, 0)),
                  std::clamp(place.y, 0, std::max(screen.height - height, 0)));
}

void ReturnKeyboard(GtkWindow* window) {
  GdkWindow* game = GameOf(window);
  if (game == nullptr || !gtk_window_is_active(window)) return;
  // Where somebody manages windows, he does it.
  if (gdk_x11_screen_supports_net_wm_hint(gdk_screen_get_default(),
                                          gdk_atom_intern_static_string("_NET_ACTIVE_WINDOW"))) {
    return;
  }
  const ErrorsIgnored ignored;
  XSetInputFocus(GDK_WINDOW_XDISPLAY(game), GDK_WINDOW_XID(game), RevertToParent, CurrentTime);
}

}  // namespace screen
