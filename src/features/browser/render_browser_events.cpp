// Turns the calls of the web engine into events for the game.
#include "base/log.h"
#include "base/redact.h"
#include "browser/render_browser.h"
#include "codec/encoding.h"
#include "core/operation.h"
#include "orva/callback_mgr.h"

namespace pelmo {
namespace {

/// An event with a picture of the page. The engine draws the next picture after the event was
/// deleted.
template <class Event>
class HoldsPicture final : public Event {
 public:
  ~HoldsPicture() override {
    if (system_ != nullptr) system_->ReleaseFrame(bits_);
  }
  void Hold(WebRender::IWebRenderSystem* system, void* bits) {
    system_ = system;
    bits_ = this->pixel_buffer = bits;
  }

 private:
  WebRender::IWebRenderSystem* system_ = nullptr;
  const void* bits_ = nullptr;
};

template <class Event>
std::unique_ptr<Event> NewPageEvent(const std::string& user_data) {
  auto event = NewEvent<Event>(user_data);
  event->result = kSuccess;
  return event;
}

void Fire(std::unique_ptr<EventBase> event) { CallbackMgr::Instance().FireEvent(std::move(event)); }

}  // namespace

bool OrvaBrowserRender::IsToldTo(std::string_view callback, uint32_t web_id) const {
  if (is_closed_) {
    ORVA_LOG(kTrace, "[OrvaBrowserRender]{}, is_closed", callback);
    return false;
  }
  if (web_id != browser_id_) {
    ORVA_LOG(kTrace, "[OrvaBrowserRender]{}, browser_id_ = [{}]", callback, browser_id_);
    return false;
  }
  return true;
}

void OrvaBrowserRender::OnJsCallBack(uint32_t web_id, const char16_t* function,
                                     const char16_t* parameter) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnJsCallBack, web_id = [{}]", web_id);
  if (!IsToldTo("OnJsCallBack", web_id)) return;
  auto event = NewPageEvent<JavascriptEventResult>(user_data_);
  event->event_name = WideToUtf8(function);
  event->event_value = WideToUtf8(parameter);
  ORVA_LOG(kTrace,
           "[OrvaBrowserRender]OnJsCallBack, browser_id = [{}], js_func_name = [{}], "
           "js_func_param = [{}], event_value = [{}]",
           browser_id_, event->event_name.text(), Redact(event->event_value),
           Redact(event->event_value));
  Fire(std::move(event));
}

void OrvaBrowserRender::OnBitmapUpdate(uint32_t web_id, WebRender::WebBitmap picture,
                                       WebRender::WebPoint place) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnBitmapUpdate, web_id = [{}]", web_id);
  auto event = NewPageEvent<HoldsPicture<BrowserNeedsPaintRequest>>(user_data_);
  event->Hold(xb_web_sys_, picture.bits);
  if (!IsToldTo("OnBitmapUpdate", web_id)) return;
  event->dest_left = place.x;
  event->dest_top = place.y;
  event->image_width = picture.width;
  event->image_height = picture.height;
  Fire(std::move(event));
}

void OrvaBrowserRender::OnBitmapUpdatePart(uint32_t web_id, void* bits, WebRender::WebRect picture,
                                           WebRender::WebRect damage) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnBitmapUpdatePart, web_id = [{}]", web_id);
  auto event = NewPageEvent<HoldsPicture<BrowserDamageRectNeedsPaintRequest>>(user_data_);
  event->Hold(xb_web_sys_, bits);
  if (!IsToldTo("OnBitmapUpdatePart", web_id)) return;
  event->dest_left = picture.left;
  event->dest_top = picture.top;
  event->image_width = picture.right - picture.left;
  event->image_height = picture.bottom - picture.top;
  event->damage_left = damage.left;
  event->damage_top = damage.top;
  event->damage_width = damage.right - damage.left;
  event->damage_height = damage.bottom - damage.top;
  Fire(std::move(event));
}

void OrvaBrowserRender::OnBeforeNavigate(uint32_t web_id, uint32_t) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnBeforeNavigate, web_id = [{}]", web_id);
}

void OrvaBrowserRender::OnNavigateComplete(uint32_t web_id, const char16_t* url) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnNavigateComplete, web_id = [{}]", web_id);
  if (!IsToldTo("OnNavigateComplete", web_id)) return;
  const std::string address = WideToUtf8(url);
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnNavigateComplete, web_id = [{}] url = [{}]", web_id,
           Redact(address));
  url_.Set(address);
  FireNavigateResult(address, kSuccess);
}

void OrvaBrowserRender::OnNavigateError(uint32_t web_id, uint32_t, uint32_t, const char16_t* url,
                                        int32_t status) {
  const std::string address = WideToUtf8(url);
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnNavigateError, web_id = [{}] url = [{}] status = [{}]",
           web_id, Redact(address), status);
  if (IsToldTo("OnNavigateError", web_id)) FireNavigateResult(address, kFailure);
}

void OrvaBrowserRender::FireNavigateResult(const std::string& url, OrvaResult result) const {
  auto event = NewEvent<BrowserRenderNavigateResult>(user_data_);
  event->url = url;
  event->result = result;
  Fire(std::move(event));
}

void OrvaBrowserRender::OnTitleChange(uint32_t web_id, const char16_t* title) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnTitleChange, web_id = [{}]", web_id);
  if (!IsToldTo("OnTitleChange", web_id)) return;
  auto event = NewPageEvent<BrowserRenderTitleChanged>(user_data_);
  event->title = WideToUtf8(title);
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnTitleChange, web_id = [{}] title = [{}]", web_id,
           event->title.text());
  Fire(std::move(event));
}

void OrvaBrowserRender::OnCommandStateChange(uint32_t web_id, int32_t can_go_back,
                                             int32_t can_go_forward) {
  ORVA_LOG(kTrace,
           "[OrvaBrowserRender]OnCommandStateChange, web_id = [{}], canGoBack = [{}], "
           "canGoForward = [{}]",
           web_id, can_go_back, can_go_forward);
  if (!IsToldTo("OnCommandStateChange", web_id)) return;
  auto event = NewPageEvent<BrowserRenderStateChanged>(user_data_);
  event->can_go_back = can_go_back != 0;
  event->can_go_forward = can_go_forward != 0;
  Fire(std::move(event));
}

void OrvaBrowserRender::OnDocumentComplete(uint32_t web_id, uint32_t) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnDocumentComplete, web_id = [{}]", web_id);
}

void OrvaBrowserRender::OnCrashed(uint32_t web_id, uint32_t) {
  ORVA_LOG(kTrace, "[OrvaBrowserRender]OnCrashed, web_id = [{}]", web_id);
}

}  // namespace pelmo
