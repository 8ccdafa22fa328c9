// The library's side of a web page that another program draws.
#pragma once

#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "contract/web.h"
#include "input.h"
#include "platform/shared_buffer.h"
#include "program.h"

namespace web {

/// Memory with a picture of the page. The program doesn't write to it while the game reads it.
using Frame = std::shared_ptr<pelmo::platform::SharedBuffer>;

bool IsWebAddress(std::string_view url);
bool IsPictureSize(const WebRender::WebRect& view);

class Page final : public WebRender::IXBlinkWebBrowser {
 public:
  /// The page is created in the program when it gets its first sink.
  Page(Program* program, uint32_t web_id, std::string url, WebRender::WebRect view, uint32_t style);

  void Destroy(uint32_t) override;
  void CloseCall1() override {}
  void SetEventSink(WebRender::IXBlinkWebBrowserEvent* sink) override;
  void CloseCall2() override {}
  void ExecuteScriptEvent(const char16_t* name, const char16_t* value) override;
  bool Navigate(const char16_t* url) override;
  void CloseCall3() override {}
  void StopLoad() override { Tell("stop"); }
  void Refresh() override;
  void SetViewRect(const WebRender::WebRect* view) override;
  void GoBack() override { Tell("back"); }
  void GoForward() override { Tell("forward"); }
  uint32_t HandleWindowMessage(uint32_t message, uint32_t first, uint32_t second,
                               uint32_t) override;
  void SetActive(bool active) override;
  bool AddJsEventListener(const char16_t* name) override;
  bool RemoveAllJsEventListeners() override;
  void SetZoomLevel(double level) override;

  uint32_t number() const { return number_; }

  // Called on the program's thread.
  void OnEvent(const Json::Value& event);
  /// Must be called when a run of the program has ended.
  void OnLost(uint32_t run);
  /// Must be called when the game doesn't need the picture any more.
  void OnReturned(const void* bits);

 private:
  /// Sends a command if the program has the page now. `Begin` sends everything that a new page must
  /// know.
  void Tell(const char* command, Json::Value values = Json::objectValue);
  void Send(const char* command, Json::Value values = Json::objectValue, Frame memory = nullptr);
  void Begin();
  void SendView();
  void OnPainted(const Json::Value& event);
  void OnNavigated(const Json::Value& event, bool succeeded);

  Program& program_;
  const uint32_t web_id_;
  const uint32_t number_;
  const uint32_t style_;

  std::mutex mutex_;  // guards the members below
  std::string url_;
  WebRender::WebRect view_;
  Frame frame_;
  int32_t frame_number_ = 0;
  bool is_new_frame_ = true;
  bool has_begun_ = false;
  uint32_t run_ = 0;  // the run of the program that has the page; 0 without one
  bool is_active_ = true;
  bool has_come_ = false;  // the page has loaded, so it can be refreshed
  double zoom_ = 1;
  std::set<std::string> listeners_;
  Input input_;

  std::mutex sink_mutex_;  // held while the sink is called
  WebRender::IXBlinkWebBrowserEvent* sink_ = nullptr;
};

}  // namespace web
