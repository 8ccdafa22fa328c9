// Shows a page of the login site, and brings its answer. Everything runs on the thread that drives
// the windows.
#pragma once

#include <string>

#include "ui/answer_window.h"

namespace pelmo {

struct OrvaLoginWindowResult {
  bool cancel = false;  // the player closed the page
  bool error = false;   // the page reported a failure, or nothing that can be read
  std::string usid;     // proves the sign-in to the login site
};

/// What scripts see of it.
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

  /// False when the page cannot be shown: no answer comes.
  bool Navigate(const std::string& url, Callback callback);
  void SetLoginResult(const char* json) override;
};

OrvaLoginWindow* GetLoginWindow();

}  // namespace pelmo
