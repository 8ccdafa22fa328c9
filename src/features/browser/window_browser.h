// A web page in a window of another process.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "orva/browser.h"

namespace pelmo {

class OrvaBrowser final : public IOrvaBrowser {
 public:
  /// False when the request can't be sent; then no event follows.
  bool CreateBrowser(OrvaGameID game_id, uint32_t browser_id, const OrvaBaseString& url,
                     uint32_t window_width, uint32_t window_height,
                     const OrvaBaseString& user_data);

  void Release() override;
  bool GetCurrentUrl(OrvaBaseString* url) override;
  bool ReloadWithUrl(const OrvaBaseString& url) override;
  void StopLoad() override {}
  bool AddJavascriptEventListener(const OrvaBaseString& event_name) override;
  bool RemoveAllJavascriptEventListener() override;
  void AllowNavigateNewPage(bool) override {}
  void Close() override;

  // Answers of the process that shows the window. Called on the game's thread.
  void OnCreateBrowserResult(uint32_t result);
  void OnReloadBrowserResult(uint32_t result);
  void OnCloseBrowserResult(uint32_t result);
  void OnJSCallback(const std::string& func_name, const std::string& param);
  /// Must be called when the connection to that process is lost.
  void OnPlatformGone();

 private:
  enum class State { kRequested, kOpen, kClosing, kEnded };

  template <class Event>
  void Fire(uint32_t result) const;
  void End();

  std::string url_;
  std::string user_data_;
  uint32_t browser_id_ = 0;
  State state_ = State::kRequested;
  bool is_created_ = false;  // the game has got its `CreateBrowserResult`
  uint32_t reloads_ = 0;     // requests without an answer yet
  std::set<std::string, std::less<>> event_list_;
  OrvaGameID game_id_ = 0;
};

}  // namespace pelmo
