#include "page.h"

#include <algorithm>
#include <atomic>
#include <string_view>
#include <utility>

#include "codec/encoding.h"
#include "codec/json.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/text.h"
#include "system.h"

namespace web {
namespace {

constexpr int kBytesPerPixel = 4;
constexpr int32_t kLongestSide = 16384;

uint32_t NextNumber() {
  static std::atomic<uint32_t> last = 0;
  return ++last;
}

int32_t Width(const WebRender::WebRect& rect) { return rect.right - rect.left; }
int32_t Height(const WebRender::WebRect& rect) { return rect.bottom - rect.top; }

std::string TextOf(const Json::Value& event, const char* name) {
  std::string text;
  pelmo::GetJsonString(event, name, true, &text);
  return text;
}

int32_t NumberOf(const Json::Value& event, const char* name) {
  const Json::Value& value = event[name];
  return value.isInt() ? value.asInt() : 0;
}

/// Returns the changed area of a picture, cut to the picture's size: games read that much memory.
WebRender::WebRect Damage(const Json::Value& event, int32_t width, int32_t height) {
  const auto end = [&](const char* begin, const char* length, int32_t limit) {
    const int64_t sum = int64_t{NumberOf(event, begin)} + NumberOf(event, length);
    return static_cast<int32_t>(std::clamp<int64_t>(sum, 0, limit));
  };
  const int32_t right = end("left", "width", width), bottom = end("top", "height", height);
  return {std::clamp(NumberOf(event, "left"), 0, right),
          std::clamp(NumberOf(event, "top"), 0, bottom), right, bottom};
}

/// The certificates that the library's own transfers trust, too.
std::string CaFile() {
  const std::string& engine = pelmo::platform::LibraryPath();
  const std::string settings = engine.substr(0, engine.rfind('\\')) + "\\orva.cfg";
  return pelmo::platform::ReadIniPath(settings, "service", "ca_file");
}

}  // namespace

bool IsWebAddress(std::string_view url) {
  const std::string_view scheme = url.substr(0, url.find("://"));
  return pelmo::platform::SameName(scheme, "http") || pelmo::platform::SameName(scheme, "https");
}

bool IsPictureSize(const WebRender::WebRect& view) {
  const int64_t width = int64_t{view.right} - view.left, height = int64_t{view.bottom} - view.top;
  return width > 0 && height > 0 && width <= kLongestSide && height <= kLongestSide;
}

Page::Page(Program* program, uint32_t web_id, std::string url, WebRender::WebRect view,
           uint32_t style)
    : program_(*program),
      web_id_(web_id),
      number_(NextNumber()),
      style_(style),
      url_(std::move(url)),
      view_(view) {}

void Page::Send(const char* command, Json::Value values, Frame memory) {
  values["control"] = number_;
  program_.Send(run_, command, std::move(values), std::move(memory));
}

void Page::Tell(const char* command, Json::Value values) {
  std::lock_guard lock(mutex_);
  if (run_ != 0) Send(command, std::move(values));
}

/// Creates the page in the program, for the first time or after the program or the page was lost.
void Page::Begin() {
  if (run_ == 0) {
    run_ = program_.Start();
    Json::Value page;
    page["scroll_bars"] = (style_ & WebRender::kWebScrollBars) != 0;
    Send("page", std::move(page));
    SendView();
    Json::Value zoom;
    zoom["level"] = zoom_;
    Send("zoom", std::move(zoom));
    Json::Value active;
    active["active"] = is_active_;
    Send("active", std::move(active));
  }
  has_come_ = false;
  Json::Value address;
  address["address"] = url_;
  address["ca_file"] = CaFile();
  Send("navigate", std::move(address));
}

/// Sends the size of the page with new memory: the game may still be reading the last picture.
void Page::SendView() {
  const int32_t width = Width(view_), height = Height(view_);
  frame_ = pelmo::platform::SharedBuffer::Create(size_t{kBytesPerPixel} * width * height);
  is_new_frame_ = true;
  ++frame_number_;
  if (!frame_) return;  // out of memory: nothing is drawn until the size changes again
  Json::Value size;
  size["width"] = width;
  size["height"] = height;
  size["frame"] = frame_number_;
  Send("view", std::move(size), frame_);
}

void Page::Destroy(uint32_t) {
  SetEventSink(nullptr);
  Tell("drop");
  System::Instance().Remove(number_);
}

void Page::SetEventSink(WebRender::IXBlinkWebBrowserEvent* sink) {
  {
    std::lock_guard lock(sink_mutex_);
    sink_ = sink;
  }
  std::lock_guard lock(mutex_);
  if (sink != nullptr && !std::exchange(has_begun_, true)) Begin();
}

void Page::ExecuteScriptEvent(const char16_t* name, const char16_t* value) {
  const std::string detail = pelmo::WideToUtf8(value);
  Json::Value event;
  event["control"] = number_;
  event["name"] = pelmo::WideToUtf8(name);
  std::lock_guard lock(mutex_);
  if (run_ != 0) program_.Send(run_, "event", std::move(event), nullptr, detail);
}

bool Page::Navigate(const char16_t* url) {
  std::string address = pelmo::WideToUtf8(url);
  if (!IsWebAddress(address)) return false;
  std::lock_guard lock(mutex_);
  url_ = std::move(address);
  Begin();
  return true;
}

void Page::Refresh() {
  std::lock_guard lock(mutex_);
  if (run_ == 0 || !has_come_) return Begin();
  Send("refresh");
}

void Page::SetViewRect(const WebRender::WebRect* view) {
  if (view == nullptr || !IsPictureSize(*view)) return;
  std::lock_guard lock(mutex_);
  const bool has_new_size = Width(*view) != Width(view_) || Height(*view) != Height(view_);
  view_ = *view;
  if (has_new_size && run_ != 0) SendView();
}

uint32_t Page::HandleWindowMessage(uint32_t message, uint32_t first, uint32_t second, uint32_t) {
  std::lock_guard lock(mutex_);
  if (run_ == 0) return 0;
  std::vector<Order> orders = input_.Read(message, first, second);
  for (Order& order : orders) Send(order.command, std::move(order.values));
  return orders.empty() ? 0 : 1;
}

void Page::SetActive(bool active) {
  std::lock_guard lock(mutex_);
  is_active_ = active;
  Json::Value values;
  values["active"] = active;
  if (run_ != 0) Send("active", std::move(values));
}

bool Page::AddJsEventListener(const char16_t* name) {
  std::lock_guard lock(mutex_);
  listeners_.insert(pelmo::WideToUtf8(name));
  return true;
}

bool Page::RemoveAllJsEventListeners() {
  std::lock_guard lock(mutex_);
  listeners_.clear();
  return true;
}

void Page::SetZoomLevel(double level) {
  if (!(level > 0)) return;
  std::lock_guard lock(mutex_);
  zoom_ = level;
  Json::Value values;
  values["level"] = level;
  if (run_ != 0) Send("zoom", std::move(values));
}

void Page::OnEvent(const Json::Value& event) {
  uint32_t run;
  {
    std::lock_guard lock(mutex_);
    run = run_;
  }
  if (run == 0) return;
  const std::string name = TextOf(event, "event");
  if (name == "painted") return OnPainted(event);
  if (name == "loaded" || name == "failed") return OnNavigated(event, name == "loaded");
  if (name == "crashed") {
    Tell("drop");
    return OnLost(run);
  }
  std::lock_guard lock(sink_mutex_);
  if (sink_ == nullptr) return;
  if (name == "started") {
    sink_->OnBeforeNavigate(web_id_, 0);
  } else if (name == "titled") {
    sink_->OnTitleChange(web_id_, pelmo::Utf8ToWide(TextOf(event, "title")).c_str());
  } else if (name == "history") {
    sink_->OnCommandStateChange(web_id_, event["back"] == true, event["forward"] == true);
  } else if (name == "called") {
    const std::string function = TextOf(event, "name");
    {
      std::lock_guard state(mutex_);
      if (!listeners_.contains(function)) return;
    }
    sink_->OnJsCallBack(web_id_, pelmo::Utf8ToWide(function).c_str(),
                        pelmo::Utf8ToWide(TextOf(event, "json")).c_str());
  }
}

void Page::OnPainted(const Json::Value& event) {
  Frame frame;
  WebRender::WebRect view;
  bool is_new;
  {
    std::lock_guard lock(mutex_);
    if (!frame_ || NumberOf(event, "frame") != frame_number_) return;  // has an older size
    frame = frame_;
    view = view_;
    is_new = std::exchange(is_new_frame_, false);
  }
  std::lock_guard lock(sink_mutex_);
  void* bits = frame->bytes().data();
  if (sink_ == nullptr || !System::Instance().Lend(number_, std::move(frame))) return;
  const int32_t width = Width(view), height = Height(view);
  if (is_new) {
    sink_->OnBitmapUpdate(
        web_id_,
        {.width = width, .height = height, .width_bytes = width * kBytesPerPixel, .bits = bits},
        {view.left, view.top});
  } else {
    sink_->OnBitmapUpdatePart(web_id_, bits, view, Damage(event, width, height));
  }
}

void Page::OnReturned(const void* bits) {
  std::lock_guard lock(mutex_);
  if (frame_ && frame_->bytes().data() == bits && run_ != 0) Send("returned");
}

/// Handles the end of a load. The browser shows an empty page for addresses that it refuses, such
/// as ports of other services.
void Page::OnNavigated(const Json::Value& event, bool succeeded) {
  std::string address = TextOf(event, "address");
  {
    std::lock_guard lock(mutex_);
    if (succeeded && !IsWebAddress(address)) {
      has_come_ = succeeded = false;
      address = url_;
    }
    if (succeeded) {
      has_come_ = true;  // and stays when a link leads nowhere
      url_ = address;    // may differ after a link or a redirection
    }
  }
  const std::u16string url = pelmo::Utf8ToWide(address);
  std::lock_guard lock(sink_mutex_);
  if (sink_ == nullptr) return;
  if (!succeeded) return sink_->OnNavigateError(web_id_, 0, 0, url.c_str(), -1);
  sink_->OnNavigateComplete(web_id_, url.c_str());
  sink_->OnDocumentComplete(web_id_, 0);
}

void Page::OnLost(uint32_t run) {
  std::u16string url;
  {
    std::lock_guard lock(mutex_);
    if (run_ != run) return;  // already handled
    run_ = 0;
    input_ = {};
    url = pelmo::Utf8ToWide(url_);
  }
  std::lock_guard lock(sink_mutex_);
  if (sink_ == nullptr) return;
  sink_->OnCrashed(web_id_, 0);
  sink_->OnNavigateError(web_id_, 0, 0, url.c_str(), -1);
}

}  // namespace web
