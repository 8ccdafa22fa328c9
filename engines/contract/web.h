// The interface between the library and the engine for web pages. Both are shared objects of one
// process that may be built at different times: so the order of the operations in each class must
// never change. Texts are UTF-16. A rectangle includes its top left corner, but not its bottom
// right one.
//
// A page lives in a program of its own and draws into memory that both share, 32 bits a pixel
// (blue, green, red, unused), from the top down, without gaps between its rows.
#pragma once

#include <cstdint>

namespace WebRender {

struct WebPoint {
  std::int32_t x = 0, y = 0;
};

struct WebRect {
  std::int32_t left = 0, top = 0, right = 0, bottom = 0;
};

struct WebBitmap {
  std::int32_t type = 0;
  std::int32_t width = 0, height = 0;
  std::int32_t width_bytes = 0;
  std::uint16_t planes = 1, bits_pixel = 32;
  void* bits = nullptr;
};

enum WebStyle : std::uint32_t { kWebScrollBars = 2 };

/// Is told what happens in one page, on a thread of the engine, until `Destroy` returns.
class IXBlinkWebBrowserEvent {
 public:
  virtual ~IXBlinkWebBrowserEvent() = default;
  /// The page's script calls the game with a name that was passed to `AddJsEventListener`.
  virtual void OnJsCallBack(std::uint32_t web_id, const char16_t* function,
                            const char16_t* parameter) = 0;
  /// A picture of a new size, or a part of it that has changed. The page draws the next one only
  /// after `IWebRenderSystem::ReleaseFrame`.
  virtual void OnBitmapUpdate(std::uint32_t web_id, WebBitmap picture, WebPoint place) = 0;
  virtual void OnBitmapUpdatePart(std::uint32_t web_id, void* bits, WebRect picture,
                                  WebRect damage) = 0;
  virtual void OnBeforeNavigate(std::uint32_t web_id, std::uint32_t) = 0;
  virtual void OnNavigateComplete(std::uint32_t web_id, const char16_t* url) = 0;
  virtual void OnNavigateError(std::uint32_t web_id, std::uint32_t, std::uint32_t,
                               const char16_t* url, std::int32_t status) = 0;
  virtual void OnTitleChange(std::uint32_t web_id, const char16_t* title) = 0;
  virtual void OnCommandStateChange(std::uint32_t web_id, std::int32_t can_go_back,
                                    std::int32_t can_go_forward) = 0;
  virtual void OnDocumentComplete(std::uint32_t web_id, std::uint32_t) = 0;
  /// The page has been lost. An `OnNavigateError` follows; `Navigate` and `Refresh` begin anew.
  virtual void OnCrashed(std::uint32_t web_id, std::uint32_t) = 0;
};

/// No operation waits for the page.
class IXBlinkWebBrowser {
 public:
  /// Closes the page. When this returns, no callback is running, and none comes any more. It must
  /// not be called inside a callback.
  virtual void Destroy(std::uint32_t) = 0;
  virtual void CloseCall1() = 0;
  virtual void SetEventSink(IXBlinkWebBrowserEvent* sink) = 0;
  virtual void CloseCall2() = 0;
  /// Raises a `CustomEvent` of that name on the page's window, with the value in `detail`.
  virtual void ExecuteScriptEvent(const char16_t* name, const char16_t* value) = 0;
  /// False for an address that is neither http nor https.
  virtual bool Navigate(const char16_t* url) = 0;
  virtual void CloseCall3() = 0;
  virtual void StopLoad() = 0;
  virtual void Refresh() = 0;
  virtual void SetViewRect(const WebRect* view) = 0;
  virtual void GoBack() = 0;
  virtual void GoForward() = 0;
  /// A message as a window gets it: mouse, wheel, focus and keys. 1 when the page takes it.
  virtual std::uint32_t HandleWindowMessage(std::uint32_t message, std::uint32_t first,
                                            std::uint32_t second, std::uint32_t) = 0;
  /// A page that is not active draws nothing.
  virtual void SetActive(bool active) = 0;
  virtual bool AddJsEventListener(const char16_t* name) = 0;
  virtual bool RemoveAllJsEventListeners() = 0;
  /// 1.0 is the page's own size.
  virtual void SetZoomLevel(double level) = 0;

 protected:
  ~IXBlinkWebBrowser() = default;
};

class IWebRenderSystem {
 public:
  /// `process` is the program in `folder` that holds the pages.
  virtual void Initialize(const char16_t* folder, const char16_t* process) = 0;
  /// Null for an address that is neither http nor https, or a size that no picture can have.
  virtual IXBlinkWebBrowser* CreatePage(std::uint32_t web_id, const char16_t* url, WebRect view,
                                        std::uint32_t style, std::uint32_t) = 0;
  /// Gives a picture back. It stays readable until then, also when its page is gone.
  virtual void ReleaseFrame(const void* bits) = 0;

 protected:
  ~IWebRenderSystem() = default;
};

/// The function that the engine exports.
constexpr char kGetWebRenderInterface[] = "GetWebRenderInterface";
using GetWebRenderInterfaceFunction = IWebRenderSystem*();

}  // namespace WebRender
