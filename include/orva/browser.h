// Web pages in a game: in windows above it, which the platform shows, or as pictures that the game
// draws itself.
//
//   OrvaResult result;
//   IOrvaBrowserRender* page =
//       OrvaBrowserHelper::Instance().CreateCustomerDrawBrowser(url, "shop", &options, &result);
//
// From then on each `BrowserNeedsPaintRequest` brings a whole picture, and each
// `BrowserDamageRectNeedsPaintRequest` says which part of it has changed. Give the page the mouse
// and the keys that are meant for it.
//
// All calls are made on the thread that calls `OrvaFireEvents`. All events of a page have the
// `user_data` with which it was made; what happens before its end may still be told after it.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/component.h"
#include "orva/event.h"
#include "orva/export.h"
#include "orva/result.h"

namespace pelmo {

// Both kinds of pages.

/// A page has called `orva.call(event_name, event_value)`. In a window, the value is JSON. Name and
/// value have at most 16 MiB together, in a window 100,000 bytes: a longer call throws a
/// `RangeError` in the page.
struct JavascriptEventResult : OrvaEvent<kJavascriptEventResult> {
  OrvaBaseString event_name;
  OrvaBaseString event_value;
};

// Pages in windows.

/// With a failure, the page has ended. A `CloseBrowserResult` comes then only if the game has
/// called `Close`.
struct CreateBrowserResult : OrvaEvent<kCreateBrowserResult> {};
struct ReloadBrowserResult : OrvaEvent<kReloadBrowserResult> {};
/// The window has closed, because of the game, the player or, with `kFailure`, the end of
/// the platform's client. It comes once.
struct CloseBrowserResult : OrvaEvent<kCloseBrowserResult> {};

class IOrvaBrowser : public IOrvaComponent {
 public:
  // Games call these operations by position: a new one comes last.

  /// The last one that the game has given.
  virtual bool GetCurrentUrl(OrvaBaseString* url) = 0;
  /// True is answered by a `ReloadBrowserResult`, also when the window goes first.
  virtual bool ReloadWithUrl(const OrvaBaseString& url) = 0;
  virtual void StopLoad() = 0;  // does nothing
  /// Only calls by a name that was added reach the game.
  virtual bool AddJavascriptEventListener(const OrvaBaseString& event_name) = 0;
  virtual bool RemoveAllJavascriptEventListener() = 0;
  virtual void AllowNavigateNewPage(bool allow) = 0;  // does nothing
  /// A `CloseBrowserResult` follows, unless the page has ended already.
  virtual void Close() = 0;
};

// Pages that the game draws.

struct BrowserRenderOptions {
  std::uint32_t content_offset_x = 0;
  std::uint32_t content_offset_y = 0;
  std::uint32_t content_window_width = 0;
  std::uint32_t content_window_height = 0;
  bool has_scroll = false;
};

/// A whole picture: 32 bits a pixel (blue, green, red, unused), from the top down, without gaps. It
/// can be read until the last handler returns; the page draws the next one only then. The first
/// ones are black, until the page shows something. `dest_left` and `dest_top` are the page's place,
/// as the game has given it.
struct BrowserNeedsPaintRequest : OrvaEvent<kBrowserNeedsPaintRequest> {
  void* pixel_buffer = nullptr;
  std::int32_t dest_left = 0;
  std::int32_t dest_top = 0;
  std::int32_t image_width = 0;
  std::int32_t image_height = 0;
  std::int32_t scroll_left = 0;
  std::int32_t scroll_top = 0;
  float scale = 1.0f;
};

/// The same picture, of which only the damaged part has changed.
struct BrowserDamageRectNeedsPaintRequest : OrvaEvent<kBrowserDamageRectNeedsPaintRequest> {
  void* pixel_buffer = nullptr;
  std::int32_t dest_left = 0;
  std::int32_t dest_top = 0;
  std::int32_t image_width = 0;
  std::int32_t image_height = 0;
  std::int32_t damage_left = 0;
  std::int32_t damage_top = 0;
  std::int32_t damage_width = 0;
  std::int32_t damage_height = 0;
  std::int32_t scroll_left = 0;
  std::int32_t scroll_top = 0;
  float scale = 1.0f;
};

/// A page has come, or not. After a failure `ReloadWithUrl` tries again.
struct BrowserRenderNavigateResult : OrvaEvent<kBrowserRenderNavigateResult> {
  OrvaBaseString url;
};

struct BrowserRenderStateChanged : OrvaEvent<kBrowserRenderStateChanged> {
  bool can_go_back = false;
  bool can_go_forward = false;
};

struct BrowserRenderTitleChanged : OrvaEvent<kBrowserRenderTitleChanged> {
  OrvaBaseString title;
};

class IOrvaBrowserRender : public IOrvaComponent {
 public:
  // Games call these operations by position: a new one comes last.

  virtual bool GetCurrentUrl(OrvaBaseString* url) = 0;
  /// An empty address loads the page again.
  virtual bool ReloadWithUrl(const OrvaBaseString& new_url) = 0;
  virtual void StopLoad() = 0;
  virtual bool AddJavascriptEventListener(const OrvaBaseString& event_name) = 0;
  virtual bool RemoveAllJavascriptEventListener() = 0;
  /// Whether `ReloadWithUrl` may do anything. At first it may.
  virtual void AllowNavigateNewPage(bool allow) = 0;
  /// The page is gone at once.
  virtual void Close() = 0;
  virtual void UpdateCustomDrawWindowPos(std::uint32_t content_offset_x,
                                         std::uint32_t content_offset_y,
                                         std::uint32_t content_window_width,
                                         std::uint32_t content_window_height) = 0;
  /// A page that is not active draws nothing. Its films and sounds go on.
  virtual void SetBrowserActive(bool active) = 0;
  virtual void GoBack() = 0;
  virtual void GoForward() = 0;
  /// Raises a `CustomEvent` of that name on the page's window, with the value in `detail`.
  virtual bool ExecuteJavascript(const OrvaBaseString& event_name,
                                 const OrvaBaseString& event_value) = 0;

  // Input. Places are counted from the page's corner. Keys are virtual-key codes, such as 0x0D for
  // Return; what a key writes follows it as `KeyChar`.

  virtual void DispatchWindowsMessage(std::uint32_t window_msg, std::uint32_t wparam,
                                      std::uint32_t lparam) = 0;
  /// `button_action`: left button down 1, up 2, double click 3; right 4 to 6; middle 7 to 9; 10 the
  /// mouse moves. Held: 1 left, 2 right, 4 Shift, 8 Ctrl, 16 middle.
  virtual void DispatchMouseMessage(std::uint32_t button_action,
                                    std::uint32_t user_define_mouse_key, std::uint32_t x_pos,
                                    std::uint32_t y_pos) = 0;
  /// 120 for each step away from the player.
  virtual void MouseWheel(std::int32_t delta, std::uint32_t user_define_mouse_key,
                          std::uint32_t x_pos, std::uint32_t y_pos) = 0;
  virtual void SetFocus(bool has_focus) = 0;
  virtual void KeyDown(std::uint32_t key_code) = 0;
  virtual void KeyUp(std::uint32_t key_code) = 0;
  /// A whole character with `is_uinchar`, else a unit of UTF-16.
  virtual void KeyChar(std::uint32_t key_code, bool is_uinchar) = 0;

  /// 1.0 is the page's own size.
  virtual void SetWebPageScaleFactor(double zoom_level) = 0;
};

/// Nothing in it is read: windows have their frame and neither a back nor a refresh button.
struct BrowserWindowOptions {
  bool has_back_button = false;
  bool has_refresh_button = false;
};

class IOrvaBrowserHelper {
 public:
  // Games call these operations by position: a new one comes last.

  // Null when it is refused: `result`, which may be null, says why. Give the object back with
  // `Release`, which closes the page too, without an event.

  /// A page in a window above the game. Answered by a `CreateBrowserResult`. It takes the
  /// platform's client. The window gets the keyboard: games with SDL 2 then minimize themselves in
  /// `SDL_WINDOW_FULLSCREEN`, unless `SDL_HINT_VIDEO_MINIMIZE_ON_FOCUS_LOSS` is "0". In
  /// `SDL_WINDOW_FULLSCREEN_DESKTOP` they stay.
  virtual IOrvaBrowser* AsyncCreateBrowser(const OrvaBaseString& url, std::uint32_t window_width,
                                           std::uint32_t window_height,
                                           const OrvaBaseString& user_data,
                                           const BrowserWindowOptions& options,
                                           OrvaResult* result) = 0;
  /// A page that the game draws. Each address that it goes to is answered by a
  /// `BrowserRenderNavigateResult`, unless `StopLoad` or the next address comes first.
  virtual IOrvaBrowserRender* CreateCustomerDrawBrowser(const OrvaBaseString& url,
                                                        const OrvaBaseString& user_data,
                                                        const BrowserRenderOptions* options,
                                                        OrvaResult* result) = 0;
  /// Leaves the page to the platform's client. No event follows.
  virtual OrvaResult NavigateWebPage(const OrvaBaseString& url, bool display_in_new_tab) = 0;
  virtual ~IOrvaBrowserHelper() = default;
};

class OrvaBrowserHelper : public IOrvaBrowserHelper {
 public:
  ORVA_API static OrvaBrowserHelper& Instance();
};

}  // namespace pelmo
