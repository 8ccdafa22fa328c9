// A web page that the game draws itself. The web engine loads the page and calls back on its own
// thread; after `Close` there are no more calls.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/guarded.h"
#include "contract/web.h"
#include "orva/browser.h"

namespace pelmo {

class OrvaBrowserRender final : public IOrvaBrowserRender,
                                public WebRender::IXBlinkWebBrowserEvent {
 public:
  bool CreateBrowser(WebRender::IWebRenderSystem* xb_web_sys, uint32_t browser_id,
                     const OrvaBaseString& url, const OrvaBaseString& user_data,
                     const BrowserRenderOptions& options);

  void Release() override;
  bool GetCurrentUrl(OrvaBaseString* url) override;
  bool ReloadWithUrl(const OrvaBaseString& new_url) override;
  void StopLoad() override;
  bool AddJavascriptEventListener(const OrvaBaseString& event_name) override;
  bool RemoveAllJavascriptEventListener() override;
  void AllowNavigateNewPage(bool allow) override;
  void Close() override;
  void UpdateCustomDrawWindowPos(uint32_t content_offset_x, uint32_t content_offset_y,
                                 uint32_t content_window_width,
                                 uint32_t content_window_height) override;
  void SetBrowserActive(bool active) override;
  void GoBack() override;
  void GoForward() override;
  bool ExecuteJavascript(const OrvaBaseString& event_name,
                         const OrvaBaseString& event_value) override;

  void DispatchWindowsMessage(uint32_t window_msg, uint32_t wparam, uint32_t lparam) override;
  void DispatchMouseMessage(uint32_t button_action, uint32_t user_define_mouse_key, uint32_t x_pos,
                            uint32_t y_pos) override;
  void MouseWheel(int32_t delta, uint32_t user_define_mouse_key, uint32_t x_pos,
                  uint32_t y_pos) override;
  void SetFocus(bool has_focus) override;
  void KeyDown(uint32_t key_code) override;
  void KeyUp(uint32_t key_code) override;
  void KeyChar(uint32_t key_code, bool is_uinchar) override;

  void SetWebPageScaleFactor(double zoom_level) override;

  // The engine calls these on its own thread.
  void OnJsCallBack(uint32_t web_id, const char16_t* function, const char16_t* parameter) override;
  void OnBitmapUpdate(uint32_t web_id, WebRender::WebBitmap picture,
                      WebRender::WebPoint place) override;
  void OnBitmapUpdatePart(uint32_t web_id, void* bits, WebRender::WebRect picture,
                          WebRender::WebRect damage) override;
  void OnBeforeNavigate(uint32_t web_id, uint32_t) override;
  void OnNavigateComplete(uint32_t web_id, const char16_t* url) override;
  void OnNavigateError(uint32_t web_id, uint32_t, uint32_t, const char16_t* url,
                       int32_t status) override;
  void OnTitleChange(uint32_t web_id, const char16_t* title) override;
  void OnCommandStateChange(uint32_t web_id, int32_t can_go_back, int32_t can_go_forward) override;
  void OnDocumentComplete(uint32_t web_id, uint32_t) override;
  void OnCrashed(uint32_t web_id, uint32_t) override;

 private:
  WebRender::IXBlinkWebBrowser* PageFor(std::string_view operation) const;
  bool IsToldTo(std::string_view callback, uint32_t web_id) const;
  void FireNavigateResult(const std::string& url, OrvaResult result) const;

  WebRender::IWebRenderSystem* xb_web_sys_ = nullptr;
  uint32_t browser_id_ = 0;
  std::string user_data_;
  Guarded<std::string> url_;
  WebRender::IXBlinkWebBrowser* xblink_render_ = nullptr;  // null once the page is closed
  bool allow_navigate_new_page_ = true;
  std::atomic<bool> is_closed_ = false;
};

}  // namespace pelmo
