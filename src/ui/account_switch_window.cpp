#include "ui/account_switch_window.h"

#include "base/log.h"
#include "codec/json.h"
#include "ui/qmf_ui.h"

namespace pelmo {
namespace {

OrvaAccountSwitchWindowResult ReadResult(const char* json) {
  Json::Value answer;
  if (json == nullptr || !ParseJsonString(json, &answer) || !answer.isObject() ||
      !answer["confirmed"].isBool()) {
    return {.error = true};
  }
  const bool confirmed = answer["confirmed"].asBool();
  ORVA_LOG(kTrace, "[OrvaAccountSwitchWindow]user confirm {}", confirmed);
  return {.confirmed = confirmed};
}

}  // namespace

OrvaAccountSwitchWindow* GetAccountSwitchWindow() {
  static OrvaAccountSwitchWindow& window = *new OrvaAccountSwitchWindow;
  return &window;
}

bool OrvaAccountSwitchWindow::Show(const OrvaAccountSwitchWindowInfo& info, Callback callback) {
  Await(std::move(callback));
  ORVA_LOG(kTrace, "[OrvaAccountSwitchWindow]Show");
  Json::Value request;
  request["nickname"] = info.nickname;
  request["avatar"] = info.avatar;
  return GetQMFUI()->ExecuteLua("utility.open_account_switch", JsonValueToString(request));
}

bool OrvaAccountSwitchWindow::Close() {
  return GetQMFUI()->ExecuteLua("utility.close_account_switch", "");
}

void OrvaAccountSwitchWindow::SetResult(const char* json) { Answer(ReadResult(json)); }

}  // namespace pelmo
