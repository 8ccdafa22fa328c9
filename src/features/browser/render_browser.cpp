#include "browser/render_browser.h"

#include "base/log.h"
#include "base/redact.h"
#include "browser/browser_helper.h"
#include "codec/encoding.h"

namespace pelmo {
namespace {

WebRender::WebRect Area(uint32_t left, uint32_t top, uint32_t width, uint32_t height) {
  return {static_cast<int32_t>(left), static_cast<int32_t>(top), static_cast<int32_t>(left + width),
          static_cast<int32_t>(top + height)};
}

}  // namespace

bool OrvaBrowserRender::CreateBrowser(WebRender::IWebRenderSystem* xb_web_sys, uint32_t browser_id,
                                      const OrvaBaseString& url, const OrvaBaseString& user_data,
                                      const BrowserRenderOptions& options) {
  if (xb_web_sys == nullptr) {
    return ORVA_FAIL(false, "[OrvaBrowserRender]CreateBrowser, xb_web_sys is invalid");
  }
  if (url.empty()) return ORVA_FAIL(false, "[OrvaBrowserRender]CreateBrowser, url is invalid");
  xb_web_sys_ = xb_web_sys;
  browser_id_ = browser_id;
  url_.Set(std::string(url));
  user_data_ = user_data;
  ORVA_LOG(kTrace,
           "[OrvaBrowserRender]CreateBrowser, browser_id = [{}], url = [{}], content_offset_x = "
           "[{}], content_offset_y = [{}] content_window_width = [{}], cotent_window_height = [{}],"
           " has_scroll = [{:d}]",
           browser_id, Redact(url), options.content_offset_x, options.content_offset_y,
           options.content_window_width, options.content_window_height, options.has_scroll);
  xblink_render_ =
      xb_web_sys->CreatePage(browser_id, Utf8ToWide(url).c_str(),
                             Area(options.content_offset_x, options.content_offset_y,
                                  options.content_window_width, options.content_window_height),
                             options.has_scroll ? uint32_t{WebRender::kWebScrollBars} : 0, 0);
  if (xblink_render_ == nullptr) {
    return ORVA_FAIL(false, "[OrvaBrowserRender]CreateBrowser, fun_web_render_create failed");
  }
  xblink_render_->SetEventSink(this);
  ORVA_LOG(kTrace, "[OrvaBrowserRender]CreateBrowser, success");
  return true;
}

void OrvaBrowserRender::Close() {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]Close");
  if (is_closed_.exchange(true)) {
    ORVA_LOG(kTrace, "[OrvaBrowserRender]Close is_closed is true");
    return;
  }
  if (xblink_render_ == nullptr) return;
  xblink_render_->CloseCall2();
  xblink_render_->RemoveAllJsEventListeners();
  xblink_render_->CloseCall3();
  xblink_render_->CloseCall1();
  xblink_render_->Destroy(1);
  xblink_render_ = nullptr;
  ORVA_LOG(kTrace, "[OrvaBrowserRender]xblink_render_ closed");
}

void OrvaBrowserRender::Release() {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]Release, browser_id_ = {}, user_data_ = {}", browser_id_,
           user_data_);
  Close();
  OrvaBrowserHelperImpl::Instance().Forget(this);
  delete this;
}

/// The engine's page, or null and a line in the log when it is closed.
WebRender::IXBlinkWebBrowser* OrvaBrowserRender::PageFor(std::string_view operation) const {
  if (xblink_render_ == nullptr) {
    ORVA_LOG(kError, "[OrvaBrowserRender]{}, xblink_render_ invalid", operation);
  }
  return xblink_render_;
}

// Addresses

bool OrvaBrowserRender::GetCurrentUrl(OrvaBaseString* url) {
  if (url == nullptr) return ORVA_FAIL(false, "[OrvaBrowserRender]GetCurrentUrl, url is invalid");
  return url->assign(url_.Get());
}

bool OrvaBrowserRender::ReloadWithUrl(const OrvaBaseString& new_url) {
  if (!allow_navigate_new_page_) {
    return ORVA_FAIL(false, "[OrvaBrowserRender]ReloadWithUrl, navigate new page not allowed");
  }
  auto* page = PageFor("ReloadWithUrl");
  if (page == nullptr) return false;
  if (new_url.empty()) {
    page->Refresh();
    ORVA_LOG(kTrace, "[OrvaBrowserRender]ReloadWithUrl, new_url = [], Refresh url_ = [{}]",
             Redact(url_.Get()));
    return true;
  }
  url_.Set(std::string(new_url));
  const bool result = page->Navigate(Utf8ToWide(new_url).c_str());
  ORVA_LOG(kTrace, "[OrvaBrowserRender]ReloadWithUrl, new_url = [{}], Navigate ret = [{:d}]",
           Redact(new_url), result);
  return result;
}

void OrvaBrowserRender::AllowNavigateNewPage(bool allow) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]AllowNavigateNewPage allow = [{:d}]", allow);
  allow_navigate_new_page_ = allow;
}

void OrvaBrowserRender::StopLoad() {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]StopLoad");
  if (auto* page = PageFor("StopLoad")) page->StopLoad();
}

void OrvaBrowserRender::GoBack() {
  auto* page = PageFor("GoBack");
  if (page == nullptr) return;
  ORVA_LOG(kTrace, "[OrvaBrowserRender]GoBack");
  page->GoBack();
}

void OrvaBrowserRender::GoForward() {
  auto* page = PageFor("GoForward");
  if (page == nullptr) return;
  ORVA_LOG(kTrace, "[OrvaBrowserRender]GoForward");
  page->GoForward();
}

// Scripts

bool OrvaBrowserRender::AddJavascriptEventListener(const OrvaBaseString& event_name) {
  auto* page = PageFor("AddJavascriptEventListener");
  if (page == nullptr) return false;
  const bool result = page->AddJsEventListener(Utf8ToWide(event_name).c_str());
  ORVA_LOG(kTrace, "[OrvaBrowserRender]AddJavascriptEventListener, event_name = [{}], ret = [{:d}]",
           event_name.text(), result);
  return result;
}

bool OrvaBrowserRender::RemoveAllJavascriptEventListener() {
  auto* page = PageFor("RemoveAllJavascriptEventListener");
  if (page == nullptr) return false;
  const bool result = page->RemoveAllJsEventListeners();
  ORVA_LOG(kTrace, "[OrvaBrowserRender]RemoveAllJavascriptEventListener, ret = [{:d}]", result);
  return result;
}

bool OrvaBrowserRender::ExecuteJavascript(const OrvaBaseString& event_name,
                                          const OrvaBaseString& event_value) {
  auto* page = PageFor("ExecuteJavascript");
  if (page == nullptr) return false;
  if (event_name.empty()) {
    return ORVA_FAIL(false, "[OrvaBrowserRender]ExecuteJavascript, event_name is invalid");
  }
  if (event_value.empty()) {
    return ORVA_FAIL(false, "[OrvaBrowserRender]ExecuteJavascript, event_value is invalid");
  }
  ORVA_LOG(kTrace, "[OrvaBrowserRender]ExecuteJavascript event_name = [{}], event_value = [{}]",
           event_name.text(), Redact(event_value));
  page->ExecuteScriptEvent(Utf8ToWide(event_name).c_str(), Utf8ToWide(event_value).c_str());
  return true;
}

// Size and visibility

void OrvaBrowserRender::UpdateCustomDrawWindowPos(uint32_t content_offset_x,
                                                  uint32_t content_offset_y,
                                                  uint32_t content_window_width,
                                                  uint32_t content_window_height) {
  ORVA_LOG(kTrace,
           "[OrvaBrowserRender]UpdateCustomDrawWindowPos, content_offset_x = [{}], "
           "content_offset_y = [{}], content_window_width = [{}], content_window_height = [{}]",
           content_offset_x, content_offset_y, content_window_width, content_window_height);
  const WebRender::WebRect view =
      Area(content_offset_x, content_offset_y, content_window_width, content_window_height);
  if (auto* page = PageFor("UpdateCustomDrawWindowPos")) page->SetViewRect(&view);
}

void OrvaBrowserRender::SetBrowserActive(bool active) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]SetBrowserActive, active = [{:d}]", active);
  if (auto* page = PageFor("SetBrowserActive")) page->SetActive(active);
}

void OrvaBrowserRender::SetWebPageScaleFactor(double zoom_level) {
  auto* page = PageFor("SetWebPageScaleFactor");
  if (page == nullptr) return;
  ORVA_LOG(kTrace, "[OrvaBrowserRender]SetWebPageScaleFactor, zoom_level = {:.3f}", zoom_level);
  page->SetZoomLevel(zoom_level);
}

}  // namespace pelmo
