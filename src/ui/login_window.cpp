#include "ui/login_window.h"

#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "ui/qmf_ui.h"

namespace pelmo {
namespace {

/// Whether the page reports a success.
bool IsSuccess(const Json::Value& result) {
  if (result.isString()) {
    if (result == "0") return true;
    return ORVA_FAIL(false, "[Login]Login error {}", Redact(result.asString()));
  }
  if (!result.isInt()) {
    return ORVA_FAIL(false, "[Login]Login error, error is neither a string nor int");
  }
  if (result.asInt() == 0) return true;
  return ORVA_FAIL(false, "[Login]Login error {}", result.asInt());
}

OrvaLoginWindowResult ReadResult(const char* json) {
  Json::Value answer;
  if (json == nullptr || !ParseJsonString(json, &answer) || !answer.isObject()) {
    return {.error = true};
  }
  if (answer["user_cancel"].isBool() && answer["user_cancel"].asBool()) {
    ORVA_LOG(kTrace, "[Login]Login cancel");
    return {.cancel = true};
  }
  if (!IsSuccess(answer["result"])) return {.error = true};
  const Json::Value& usid = answer["usid"];
  if (!usid.isString()) return {};
  if (usid == "") {
    ORVA_LOG(kError, "[Login]Login error, usid is empty");
    return {.error = true};
  }
  return {.usid = usid.asString()};
}

}  // namespace

OrvaLoginWindow* GetLoginWindow() {
  static OrvaLoginWindow& window = *new OrvaLoginWindow;
  return &window;
}

bool OrvaLoginWindow::Navigate(const std::string& url, Callback callback) {
  ORVA_LOG(kTrace, "[OrvaLoginWindow]Navigate:{}", Redact(url));
  Await(std::move(callback));
  Json::Value request;
  request["url"] = url;
  return GetQMFUI()->ExecuteLua("utility.open_browser", JsonValueToString(request));
}

void OrvaLoginWindow::SetLoginResult(const char* json) { Answer(ReadResult(json)); }

}  // namespace pelmo
