// The window that asks the player whether to use the account that is signed in to the platform's
// client. Everything runs on the thread that drives the windows.
#pragma once

#include <string>

#include "ui/answer_window.h"

namespace pelmo {

struct OrvaAccountSwitchWindowInfo {
  std::string nickname;
  std::string avatar;  // address of a picture
};

struct OrvaAccountSwitchWindowResult {
  bool error = false;  // the answer can't be read
  bool confirmed = false;
};

/// The part of the window that scripts can use.
class IOrvaAccountSwitchWindow {
 public:
  /// {"confirmed":true}
  virtual void SetResult(const char* json) = 0;

 protected:
  ~IOrvaAccountSwitchWindow() = default;
};

class OrvaAccountSwitchWindow final : public IOrvaAccountSwitchWindow,
                                      private AnswerWindow<OrvaAccountSwitchWindowResult> {
 public:
  using AnswerWindow::Callback;

  /// False when the window can't be shown; then the callback isn't called.
  bool Show(const OrvaAccountSwitchWindowInfo& info, Callback callback);
  /// Closes the window. The callback gets an answer without a confirmation.
  bool Close();
  void SetResult(const char* json) override;
};

OrvaAccountSwitchWindow* GetAccountSwitchWindow();

}  // namespace pelmo
