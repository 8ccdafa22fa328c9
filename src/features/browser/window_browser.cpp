/*
 * Turns the game's calls about a page into messages for the process that shows it, and that
 * process's answers into events. `CreateBrowser` has to come first, since it stores the ids and
 * user data that the later requests and events use. The `On...` methods move `state_` on from
 * `kRequested`: to `kOpen` when the window is there, and to `kEnded` through `End` when creating
 * fails or the window closes. A game's own `Close` sets `kClosing` in between. `reloads_` counts
 * the reloads without an answer, so that `End` can fail each of them.
 */
#include "browser/window_browser.h"

#include <json/value.h>

#include <optional>

#include "base/log.h"
#include "base/redact.h"
#include "browser/browser_helper.h"
#include "browser/window_request.h"
#include "codec/json.h"
#include "core/operation.h"
#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;
using ::orva::orva_common_protocol::ORVA_BROWSER_WINDOW_NORNAL;

/// Returns the member "data" of a page's call as compact JSON.
std::optional<std::string> ValueOf(const std::string& param) {
  // {"data":{"a":1}} gives {"a":1}. Text that isn't JSON, a root that isn't an object and a
  // missing member all give no value, which `OnJSCallback` reports as a failed event.
  Json::Value root;
  if (!ParseJsonString(param, &root)) {
    return ORVA_FAIL(std::nullopt, "[OrvaBrowser]OnJSCallback, parse json_param failed");
  }
  // An array or a bare number is valid JSON, too, but has no members to look up.
  if (!root.isObject())
    return ORVA_FAIL(std::nullopt, "[OrvaBrowser]OnJSCallback, root is invalid");
  const Json::Value* data = FindJsonMember(root, "data");
  if (data == nullptr) return ORVA_FAIL(std::nullopt, "[OrvaBrowser]OnJSCallback, data is invalid");
  return JsonValueToString(*data);
}

}  // namespace

bool OrvaBrowser::CreateBrowser(OrvaGameID game_id, uint32_t browser_id, const OrvaBaseString& url,
                                uint32_t window_width, uint32_t window_height,
                                const OrvaBaseString& user_data) {
  // Checked before any field is set, so a refused call leaves the object as it was.
  if (url.empty() || window_width == 0 || window_height == 0) {
    return ORVA_FAIL(false, "[OrvaBrowser]CreateBrowser, input param is invalid");
  }
  ORVA_LOG(kTrace,
           "[OrvaBrowser]CreateBrowser, game_id = [{}], url = [{}], window_width = [{}], "
           "window_height = [{}], user_data = [{}], window_type = [{}], has_back_button = [0], "
           "has_refresh_button = [0]",
           game_id, Redact(url), window_width, window_height, user_data.text(),
           static_cast<int>(ORVA_BROWSER_WINDOW_NORNAL));
  game_id_ = game_id;
  browser_id_ = browser_id;
  url_ = url;
  user_data_ = user_data;

  GameMessage package;
  package.set_cmd(ORVA_GT_CREATE_BROWSER_REQUEST);
  auto& request = *package.mutable_create_browser_request();
  request.set_game_id(game_id);
  request.set_browser_id(browser_id);
  request.set_width(window_width);
  request.set_height(window_height);
  request.set_url(url_);
  request.set_window_type(ORVA_BROWSER_WINDOW_NORNAL);
  request.set_has_back_button(false);
  request.set_has_refresh_button(false);
  // `state_` stays `kRequested` until `OnCreateBrowserResult` or a close changes it.
  return SendWindowRequest({"[OrvaBrowser]CreateBrowser", "create browser", "create browser"},
                           game_id_, package);
}

bool OrvaBrowser::ReloadWithUrl(const OrvaBaseString& url) {
  ORVA_LOG(kTrace, "[OrvaBrowser]ReloadWithUrl, url = [{}]", Redact(url));
  if (url.empty()) return ORVA_FAIL(false, "[OrvaBrowser]ReloadWithUrl, input param is invalid");
  // Set before sending, so `GetCurrentUrl` returns the new address even when the request can't be
  // sent or fails later.
  url_ = url;
  GameMessage package;
  package.set_cmd(ORVA_GT_NAVIGATE_REQUEST);
  auto& request = *package.mutable_navigate_web_request();
  request.set_game_id(game_id_);
  request.set_browser_id(browser_id_);
  request.set_url(url_);
  const bool is_sent = SendWindowRequest({"[OrvaBrowser]ReloadWithUrl", "reload url", "reload url"},
                                         game_id_, package);
  // A request that wasn't sent gets no answer and must not be counted, or `End` would report a
  // failure for it, too. Two sent reloads and one answer leave 1 here, so a close then fires one
  // failed `ReloadBrowserResult`.
  if (is_sent) ++reloads_;
  return is_sent;
}

void OrvaBrowser::Close() {
  GameMessage package;
  package.set_cmd(ORVA_GT_CLOSE_BROWSER_REQUEST);
  auto& request = *package.mutable_close_browser_request();
  request.set_game_id(game_id_);
  request.set_browser_id(browser_id_);
  const bool is_sent = SendWindowRequest({"[OrvaBrowser]Close", "Close browser", "close browser"},
                                         game_id_, package);
  const bool is_game = OrvaSDKGlobal::Instance().GetOrvaSDKType() != kPlatformSide;
  // An ended page must stay ended: back in `kClosing`, it would take late answers for new ones and
  // fire their events again. On the platform's side a sent request leaves the state unchanged.
  if (is_sent && is_game && state_ != State::kEnded) state_ = State::kClosing;
}

/// Closes the window, too, even if it hasn't opened yet: nobody could close it later.
void OrvaBrowser::Release() {
  ORVA_LOG(kTrace, "[OrvaBrowser]Release, browser_id = [{}]", browser_id_);
  // In `kClosing` a request is already on its way, and in `kEnded` there is no window left to
  // close.
  if (state_ == State::kRequested || state_ == State::kOpen) {
    ORVA_LOG(kTrace, "[OrvaBrowser]Release, close current browser");
    Close();
  }
  // The object must come from `new`, and nobody may use it once this task has run. `browser_id_`
  // is a member, so the helper has to get it before the delete.
  Async_task_mgr::Instance().PostMainThreadTask([this] {
    OrvaBrowserHelperImpl::Instance().DeleteBrowser(browser_id_);
    delete this;
  });
}

// Gives the address last passed to `CreateBrowser` or `ReloadWithUrl`. Links followed inside the
// page don't change it.
bool OrvaBrowser::GetCurrentUrl(OrvaBaseString* url) {
  if (url == nullptr) return ORVA_FAIL(false, "[OrvaBrowser]GetCurrentUrl, url is invalid");
  return url->assign(url_);
}

bool OrvaBrowser::AddJavascriptEventListener(const OrvaBaseString& event_name) {
  if (event_name.empty()) {
    return ORVA_FAIL(false, "[OrvaBrowser]AddJavascriptEventListener, event_name is invalid");
  }
  ORVA_LOG(kTrace, "[OrvaBrowser]AddJavascriptEventListener, event_name = [{}]", event_name.text());
  // A name that is added twice is kept once. `OnJSCallback` drops calls whose name isn't in this
  // set.
  event_list_.emplace(event_name);
  return true;
}

bool OrvaBrowser::RemoveAllJavascriptEventListener() {
  ORVA_LOG(kTrace, "[OrvaBrowser]RemoveAllJavascriptEventListener, event list size is [{}]",
           event_list_.size());
  event_list_.clear();
  return true;
}

// Answers of the process that shows the window

template <class Event>
void OrvaBrowser::Fire(uint32_t result) const {
  auto event = NewEvent<Event>(user_data_);
  event->result = static_cast<OrvaResult>(result);
  CallbackMgr::Instance().FireEvent(std::move(event));
}

/// Ends the page, and fails the requests that are still waiting.
void OrvaBrowser::End() {
  // The state changes before the events are fired. The loop leaves `reloads_` at 0, so a second
  // call fires nothing unless another reload was sent in between.
  state_ = State::kEnded;
  for (; reloads_ > 0; --reloads_) Fire<ReloadBrowserResult>(kFailure);
}

void OrvaBrowser::OnCreateBrowserResult(uint32_t result) {
  ORVA_LOG(kTrace, "[OrvaBrowser]OnCreateBrowserResult, browser_id = [{}], result = [{}]",
           browser_id_, result);
  // The game has had its final events by now, and a late answer would add another result.
  if (state_ == State::kEnded) return;
  // The game closed the window while it was still being created, and creating it failed. The page
  // is gone as the game wished, so this counts as a successful close: with `is_created_` still
  // false, the game gets a failed `CreateBrowserResult` and then a successful
  // `CloseBrowserResult`.
  if (result != kSuccess && state_ == State::kClosing) {  // closed before it could be shown
    return OnCloseBrowserResult(kSuccess);
  }
  if (result != kSuccess) {
    End();
  } else if (state_ == State::kRequested) {
    // A success during `kClosing` keeps that state, so `Release` sends no second request to close.
    // The game still gets its `CreateBrowserResult`.
    state_ = State::kOpen;
  }
  // From now on `OnCloseBrowserResult` no longer fires a failed `CreateBrowserResult` ahead of its
  // own event.
  is_created_ = true;
  Fire<CreateBrowserResult>(result);
}

void OrvaBrowser::OnReloadBrowserResult(uint32_t result) {
  ORVA_LOG(kTrace, "[OrvaBrowser]OnReloadBrowserResult, browser_id = [{}], result = [{}]",
           browser_id_, result);
  // After `End` the count is 0, and a late answer is dropped because the game has already been
  // told of a failure. A reload sent after the end is counted anew, so its answer still gets
  // through.
  if (reloads_ > 0) {
    --reloads_;
  } else if (state_ == State::kEnded) {
    return;
  }
  Fire<ReloadBrowserResult>(result);
}

/// The request to close may fail because the player has closed the window before.
void OrvaBrowser::OnCloseBrowserResult(uint32_t result) {
  ORVA_LOG(kTrace, "[OrvaBrowser]OnCloseBrowserResult, browser_id = [{}], result = [{}]",
           browser_id_, result);
  if (state_ == State::kEnded) return;
  if (!is_created_) Fire<CreateBrowserResult>(kFailure);  // the page was closed before it opened
  // Comes before the last event, so the game sees the failed reloads first and
  // `CloseBrowserResult` at the end.
  End();
  Fire<CloseBrowserResult>(result);
}

void OrvaBrowser::OnJSCallback(const std::string& func_name, const std::string& param) {
  ORVA_LOG(kTrace, "[OrvaBrowser]OnJSCallback, browser_id = [{}], func_name = [{}], param = [{}]",
           browser_id_, func_name, Redact(param));
  if (!event_list_.contains(func_name)) {
    ORVA_LOG(kError, "[OrvaBrowser]OnJSCallback, no such func_name in event_list_");
    return;
  }
  const std::optional<std::string> value = ValueOf(param);
  // The game still gets its event when the value can't be read, with `kFailure` and an empty
  // value.
  if (!value) ORVA_LOG(kError, "[OrvaBrowser]OnJSCallback, parse js callback value failed");
  auto event = NewEvent<JavascriptEventResult>(user_data_);
  event->result = value ? kSuccess : kFailure;
  event->event_name = func_name;
  event->event_value = value.value_or("");
  CallbackMgr::Instance().FireEvent(std::move(event));
}

void OrvaBrowser::OnPlatformGone() {
  // A page that never opened gets a failed `CreateBrowserResult` and no close event. In the other
  // states the game gets a failed `CloseBrowserResult`, unless the page has ended already.
  if (state_ == State::kRequested) {
    OnCreateBrowserResult(kFailure);
  } else {
    OnCloseBrowserResult(kFailure);
    // For a page that has ended, the call above returns at once, so reloads sent since then are
    // failed here.
    End();  // answers what the game has requested meanwhile, too
  }
}

}  // namespace pelmo
