// Asks the player whether to go on as the one who is signed in to the platform's client. Everything
// runs on the thread that drives the windows.
#pragma once

#include <string>

#include "ui/answer_window.h"

namespace pelmo {

struct OrvaAccountSwitchWindowInfo {
  std::string nickname;
  std::string avatar;  // the picture's address
};

struct OrvaAccountSwitchWindowResult {
  bool error = false;  // there is no answer that can be read
  bool confirmed = false;
};

/// What scripts see of it.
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

  /// False when the question cannot be shown: no answer comes.
  bool Show(const OrvaAccountSwitchWindowInfo& info, Callback callback);
  /// The callback hears that nobody has confirmed.
  bool Close();
  void SetResult(const char* json) override;
};

OrvaAccountSwitchWindow* GetAccountSwitchWindow();

}  // namespace pelmo
