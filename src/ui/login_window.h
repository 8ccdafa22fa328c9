// The window with a page of the login site, which sends back an answer. Everything runs on the
// thread that drives the windows.
#pragma once

#include <string>

#include "ui/answer_window.h"

namespace pelmo {

struct OrvaLoginWindowResult {
  bool cancel = false;  // the player closed the page
  bool error = false;   // the page has reported a failure, or its answer can't be read
  std::string usid;     // proves the sign-in to the login site
};

/// The part of the window that scripts can use.
class IOrvaLoginWindow {
 public:
  /// {"result":0,"usid":"..."} or {"user_cancel":true}
  virtual void SetLoginResult(const char* json) = 0;

 protected:
  ~IOrvaLoginWindow() = default;
};

class OrvaLoginWindow final : public IOrvaLoginWindow, private AnswerWindow<OrvaLoginWindowResult> {
 public:
  using AnswerWindow::Callback;

  /// False when the page can't be shown; then the callback isn't called.
  bool Navigate(const std::string& url, Callback callback);
  void SetLoginResult(const char* json) override;
};

OrvaLoginWindow* GetLoginWindow();

}  // namespace pelmo
