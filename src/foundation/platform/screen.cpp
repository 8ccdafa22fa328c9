#include "platform/screen.h"

#include <dlfcn.h>
#include <xcb/res.h>
#include <xcb/xcb.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/process.h"

namespace pelmo::platform {
namespace {

// XCB, and not Xlib: when a window has gone already, Xlib calls the game's own error handler or
// ends the game, while XCB hands the error to the caller.

template <typename T>
struct Free {
  void operator()(T* reply) const { std::free(reply); }
};
template <typename T>
using Reply = std::unique_ptr<T, Free<T>>;

#define XCB_FUNCTIONS(FUNCTION)             \
  FUNCTION(xcb_connect)                     \
  FUNCTION(xcb_connection_has_error)        \
  FUNCTION(xcb_get_setup)                   \
  FUNCTION(xcb_setup_roots_iterator)        \
  FUNCTION(xcb_flush)                       \
  FUNCTION(xcb_get_window_attributes)       \
  FUNCTION(xcb_get_window_attributes_reply) \
  FUNCTION(xcb_get_geometry)                \
  FUNCTION(xcb_get_geometry_reply)          \
  FUNCTION(xcb_translate_coordinates)       \
  FUNCTION(xcb_translate_coordinates_reply) \
  FUNCTION(xcb_intern_atom)                 \
  FUNCTION(xcb_intern_atom_reply)           \
  FUNCTION(xcb_get_property)                \
  FUNCTION(xcb_get_property_reply)          \
  FUNCTION(xcb_get_property_value)          \
  FUNCTION(xcb_get_property_value_length)   \
  FUNCTION(xcb_reparent_window)             \
  FUNCTION(xcb_configure_window)            \
  FUNCTION(xcb_map_window)                  \
  FUNCTION(xcb_unmap_window)                \
  FUNCTION(xcb_send_event)                  \
  FUNCTION(xcb_query_tree)                  \
  FUNCTION(xcb_query_tree_reply)            \
  FUNCTION(xcb_query_tree_children)         \
  FUNCTION(xcb_query_tree_children_length)  \
  FUNCTION(xcb_get_input_focus)             \
  FUNCTION(xcb_get_input_focus_reply)       \
  FUNCTION(xcb_generate_id)
#define XFIXES_FUNCTIONS(FUNCTION)            \
  FUNCTION(xcb_xfixes_query_version)          \
  FUNCTION(xcb_xfixes_query_version_reply)    \
  FUNCTION(xcb_xfixes_create_pointer_barrier) \
  FUNCTION(xcb_xfixes_delete_pointer_barrier)
#define RES_FUNCTIONS(FUNCTION)                   \
  FUNCTION(xcb_res_query_client_ids)              \
  FUNCTION(xcb_res_query_client_ids_reply)        \
  FUNCTION(xcb_res_query_client_ids_ids_iterator) \
  FUNCTION(xcb_res_client_id_value_value)

class Display {
 public:
  /// Null where there is no screen, or no X library.
  static Display* Get() {
    static Display& display = *new Display;
    return display.root_ != 0 ? &display : nullptr;
  }

#define FUNCTION(name) decltype(&::name) name = nullptr;
  XCB_FUNCTIONS(FUNCTION)
  XFIXES_FUNCTIONS(FUNCTION)
  RES_FUNCTIONS(FUNCTION)
#undef FUNCTION

  xcb_connection_t* connection() const { return connection_; }
  xcb_window_t root() const { return root_; }
  bool has_barriers() const { return has_barriers_; }

  /// The process that made a window; 0 when the server doesn't tell.
  uint32_t ProcessOf(xcb_window_t window) const {
    if (!knows_processes_) return 0;
    const xcb_res_client_id_spec_t question = {window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    const Reply<xcb_res_query_client_ids_reply_t> reply(xcb_res_query_client_ids_reply(
        connection_, xcb_res_query_client_ids(connection_, 1, &question), nullptr));
    if (!reply || reply->num_ids == 0) return 0;
    const auto ids = xcb_res_query_client_ids_ids_iterator(reply.get());
    return ids.data->length >= 4 ? *xcb_res_client_id_value_value(ids.data) : 0;
  }

  Reply<xcb_query_tree_reply_t> Tree(xcb_window_t window) const {
    return Reply<xcb_query_tree_reply_t>(
        xcb_query_tree_reply(connection_, xcb_query_tree(connection_, window), nullptr));
  }

  /// 32-bit values of a property; none where it is missing.
  std::vector<uint32_t> Values(xcb_window_t window, std::string_view property) const {
    const Reply<xcb_get_property_reply_t> reply(xcb_get_property_reply(
        connection_,
        xcb_get_property(connection_, 0, window, Atom(property), XCB_ATOM_ANY, 0, 4096), nullptr));
    if (!reply || reply->format != 32) return {};
    const auto* values = static_cast<const uint32_t*>(xcb_get_property_value(reply.get()));
    return {values, values + xcb_get_property_value_length(reply.get()) / 4};
  }

  xcb_atom_t Atom(std::string_view name) const {
    const Reply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(
        connection_,
        xcb_intern_atom(connection_, 1, static_cast<uint16_t>(name.size()), name.data()), nullptr));
    return reply ? reply->atom : 0;
  }

 private:
  Display() {
    void* xcb = dlopen("libxcb.so.1", RTLD_NOW | RTLD_LOCAL);
    void* xfixes = dlopen("libxcb-xfixes.so.0", RTLD_NOW | RTLD_LOCAL);
    if (xcb == nullptr || xfixes == nullptr) return;
#define FUNCTION(name) \
  if ((name = reinterpret_cast<decltype(name)>(dlsym(xcb, #name))) == nullptr) return;
    XCB_FUNCTIONS(FUNCTION)
#undef FUNCTION
#define FUNCTION(name) \
  if ((name = reinterpret_cast<decltype(name)>(dlsym(xfixes, #name))) == nullptr) return;
    XFIXES_FUNCTIONS(FUNCTION)
#undef FUNCTION
    connection_ = xcb_connect(nullptr, nullptr);
    if (xcb_connection_has_error(connection_) != 0) return;
    root_ = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root;
    const Reply<xcb_xfixes_query_version_reply_t> version(xcb_xfixes_query_version_reply(
        connection_, xcb_xfixes_query_version(connection_, 5, 0), nullptr));
    has_barriers_ = version && version->major_version >= 5;
    LoadProcesses();
  }

  void LoadProcesses() {
    void* res = dlopen("libxcb-res.so.0", RTLD_NOW | RTLD_LOCAL);
    if (res == nullptr) return;
#define FUNCTION(name) \
  if ((name = reinterpret_cast<decltype(name)>(dlsym(res, #name))) == nullptr) return;
    RES_FUNCTIONS(FUNCTION)
#undef FUNCTION
    knows_processes_ = true;
  }

  xcb_connection_t* connection_ = nullptr;
  xcb_window_t root_ = 0;
  bool has_barriers_ = false;
  bool knows_processes_ = false;
};

xcb_window_t ToWindow(uint64_t window) {
  return window <= UINT32_MAX ? static_cast<xcb_window_t>(window) : 0;
}

bool IsVisible(const Display& x, xcb_window_t window) {
  const Reply<xcb_get_window_attributes_reply_t> reply(x.xcb_get_window_attributes_reply(
      x.connection(), x.xcb_get_window_attributes(x.connection(), window), nullptr));
  return reply && reply->map_state == XCB_MAP_STATE_VIEWABLE;
}

bool IsManaged(const Display& x, xcb_window_t window) {
  const std::vector<uint32_t> state = x.Values(window, "WM_STATE");
  return !state.empty() && state.front() != 0;
}

/// Gives a window manager some time to react.
template <typename Condition>
void WaitBriefly(Condition condition) {
  for (int i = 0; i < 100 && !condition(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

/// Hides a window and waits until the window manager has given it back to the screen: a manager
/// that still had it would take it out of its new parent again.
void TakeFromManager(const Display& x, xcb_window_t window) {
  const auto is_on_screen = [&] {
    const auto tree = x.Tree(window);
    return tree && tree->parent == x.root();
  };
  const bool has_manager = !x.Values(x.root(), "_NET_SUPPORTING_WM_CHECK").empty();
  if (has_manager && !IsVisible(x, window)) WaitBriefly([&] { return IsManaged(x, window); });
  if (!IsManaged(x, window)) return;
  x.xcb_unmap_window(x.connection(), window);
  union {
    char bytes[32] = {};
    xcb_unmap_notify_event_t event;
  } note;
  note.event = {.response_type = XCB_UNMAP_NOTIFY, .event = x.root(), .window = window};
  x.xcb_send_event(x.connection(), 0, x.root(),
                   XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   note.bytes);
  WaitBriefly([&] { return is_on_screen() && !IsManaged(x, window); });
}

/// Window managers put a frame or two around a window.
void AddOwnWindows(const Display& x, xcb_window_t parent, int depth,
                   std::vector<OwnWindow>* windows) {
  const auto tree = x.Tree(parent);
  if (!tree) return;
  const xcb_window_t* children = x.xcb_query_tree_children(tree.get());
  for (int i = 0; i < x.xcb_query_tree_children_length(tree.get()); ++i) {
    if (!IsVisible(x, children[i])) continue;
    if (x.ProcessOf(children[i]) != CurrentProcessId()) {
      if (depth > 0) AddOwnWindows(x, children[i], depth - 1, windows);
      continue;
    }
    const Reply<xcb_get_geometry_reply_t> size(x.xcb_get_geometry_reply(
        x.connection(), x.xcb_get_geometry(x.connection(), children[i]), nullptr));
    if (size) windows->push_back({children[i], size->width, size->height});
  }
}

std::mutex& BarrierLock() {
  static std::mutex& lock = *new std::mutex;
  return lock;
}
std::vector<xcb_xfixes_barrier_t>& Barriers() {
  static auto& barriers = *new std::vector<xcb_xfixes_barrier_t>;
  return barriers;
}

}  // namespace

bool IsScreenWindow(uint64_t window) {
  const Display* x = Display::Get();
  if (x == nullptr || ToWindow(window) == 0) return false;
  xcb_generic_error_t* error = nullptr;
  const Reply<xcb_get_window_attributes_reply_t> reply(x->xcb_get_window_attributes_reply(
      x->connection(), x->xcb_get_window_attributes(x->connection(), ToWindow(window)), &error));
  std::free(error);
  return reply != nullptr;
}

std::vector<OwnWindow> OwnWindows() {
  constexpr int kFrames = 3;
  const Display* x = Display::Get();
  std::vector<OwnWindow> windows;
  if (x != nullptr) AddOwnWindows(*x, x->root(), kFrames, &windows);
  return windows;
}

uint64_t ForegroundWindow() {
  const Display* x = Display::Get();
  if (x == nullptr) return 0;
  const Reply<xcb_get_input_focus_reply_t> reply(x->xcb_get_input_focus_reply(
      x->connection(), x->xcb_get_input_focus(x->connection()), nullptr));
  if (!reply || reply->focus <= XCB_INPUT_FOCUS_POINTER_ROOT) return 0;
  const std::vector<OwnWindow> own = OwnWindows();
  for (xcb_window_t window = reply->focus; window != 0;) {
    const auto is_it = [window](const OwnWindow& candidate) { return candidate.number == window; };
    if (std::any_of(own.begin(), own.end(), is_it)) return window;
    const auto tree = x->Tree(window);
    window = tree ? tree->parent : 0;
  }
  return reply->focus;
}

bool PutIntoWindow(uint64_t window, uint64_t parent, const ScreenArea& area) {
  const Display* x = Display::Get();
  if (x == nullptr || !IsScreenWindow(window) || !IsScreenWindow(parent)) return false;
  const xcb_window_t id = ToWindow(window);
  TakeFromManager(*x, id);
  x->xcb_reparent_window(x->connection(), id, ToWindow(parent), static_cast<int16_t>(area.left),
                         static_cast<int16_t>(area.top));
  const uint32_t values[] = {static_cast<uint32_t>(area.right - area.left),
                             static_cast<uint32_t>(area.bottom - area.top), XCB_STACK_MODE_ABOVE};
  x->xcb_configure_window(
      x->connection(), id,
      XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT | XCB_CONFIG_WINDOW_STACK_MODE, values);
  x->xcb_map_window(x->connection(), id);
  return x->xcb_flush(x->connection()) > 0;
}

std::optional<ScreenArea> TaskBarArea() {
  const Display* x = Display::Get();
  if (x == nullptr) return std::nullopt;
  const xcb_atom_t dock = x->Atom("_NET_WM_WINDOW_TYPE_DOCK");
  for (const xcb_window_t window : x->Values(x->root(), "_NET_CLIENT_LIST")) {
    const std::vector<uint32_t> type = x->Values(window, "_NET_WM_WINDOW_TYPE");
    if (type.empty() || type.front() != dock) continue;
    const Reply<xcb_get_geometry_reply_t> size(x->xcb_get_geometry_reply(
        x->connection(), x->xcb_get_geometry(x->connection(), window), nullptr));
    const Reply<xcb_translate_coordinates_reply_t> place(x->xcb_translate_coordinates_reply(
        x->connection(), x->xcb_translate_coordinates(x->connection(), window, x->root(), 0, 0),
        nullptr));
    if (!size || !place) continue;
    return ScreenArea{place->dst_x, place->dst_y, place->dst_x + size->width,
                      place->dst_y + size->height};
  }
  return std::nullopt;
}

bool ClipCursor(const ScreenArea& area) {
  const Display* x = Display::Get();
  if (x == nullptr || !x->has_barriers()) return false;
  FreeCursor();
  const auto left = static_cast<uint16_t>(area.left), top = static_cast<uint16_t>(area.top),
             right = static_cast<uint16_t>(area.right), bottom = static_cast<uint16_t>(area.bottom);
  const uint16_t lines[][4] = {{left, top, right, top},
                               {left, bottom, right, bottom},
                               {left, top, left, bottom},
                               {right, top, right, bottom}};
  std::lock_guard lock(BarrierLock());
  for (const auto& line : lines) {
    const xcb_xfixes_barrier_t barrier = x->xcb_generate_id(x->connection());
    x->xcb_xfixes_create_pointer_barrier(x->connection(), barrier, x->root(), line[0], line[1],
                                         line[2], line[3], 0, 0, nullptr);
    Barriers().push_back(barrier);
  }
  return x->xcb_flush(x->connection()) > 0;
}

bool FreeCursor() {
  const Display* x = Display::Get();
  if (x == nullptr) return false;
  std::lock_guard lock(BarrierLock());
  for (const xcb_xfixes_barrier_t barrier : Barriers()) {
    x->xcb_xfixes_delete_pointer_barrier(x->connection(), barrier);
  }
  Barriers().clear();
  return x->xcb_flush(x->connection()) > 0;
}

}  // namespace pelmo::platform
