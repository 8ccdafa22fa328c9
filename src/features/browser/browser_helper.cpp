#include "browser/browser_helper.h"

#include <memory>
#include <string>
#include <utility>

#include "base/exit_hook.h"
#include "base/log.h"
#include "base/path.h"
#include "base/redact.h"
#include "browser/window_request.h"
#include "codec/encoding.h"
#include "core/common_info.h"
#include "core/platform_info.h"
#include "core/sdk_global.h"
#include "platform/error.h"
#include "platform/module.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;
using ::orva::orva_common_protocol::ORVA_BROWSER_WINDOW_NORNAL;

std::atomic<OrvaBrowserHelperImpl*> helper_in_use = nullptr;

void Answer(OrvaResult* result, OrvaResult value) {
  if (result != nullptr) *result = value;
}

std::u16string ProcessFile() {
  constexpr uint32_t kOverseas = 2;
  return OrvaPlatformInfo::Instance().GetPlatformClientRegion() == kOverseas ? u"browser.exe"
                                                                             : u"hvb_browser.exe";
}

}  // namespace

OrvaBrowserHelper& OrvaBrowserHelper::Instance() { return OrvaBrowserHelperImpl::Instance(); }

OrvaBrowserHelperImpl& OrvaBrowserHelperImpl::Instance() {
  static OrvaBrowserHelperImpl& helper = *new OrvaBrowserHelperImpl;
  return helper;
}

OrvaBrowserHelperImpl::OrvaBrowserHelperImpl() {
  Async_task_mgr::Instance();  // created first so that it stops last
  AtLibraryExit(ExitStep::kStopTasks, StopIfUsed);
  helper_in_use = this;
}

void OrvaBrowserHelperImpl::StopIfUsed() {
  OrvaBrowserHelperImpl* helper = helper_in_use;
  if (helper == nullptr) return;
  std::set<OrvaBrowserRender*> pages;
  {
    ScopedCriticalSection lock(helper->lock_);
    pages.swap(helper->pages_);
  }
  for (OrvaBrowserRender* page : pages) page->Close();
}

uint32_t OrvaBrowserHelperImpl::NextBrowserId() {
  ScopedCriticalSection lock(lock_);
  return ++next_browser_id_;
}

// Pages in windows

IOrvaBrowser* OrvaBrowserHelperImpl::AsyncCreateBrowser(
    const OrvaBaseString& url, uint32_t window_width, uint32_t window_height,
    const OrvaBaseString& user_data, const BrowserWindowOptions&, OrvaResult* result) {
  const OrvaGameID game_id = CurrentGame();
  if (url.empty() || window_width == 0 || window_height == 0) {
    Answer(result, kErrorInvalidParam);
    return ORVA_FAIL(nullptr, "[OrvaBrowserHelper]AsyncCreateBrowser, input param is invalid");
  }
  ORVA_LOG(kTrace,
           "[OrvaBrowserHelper]AsyncCreateBrowser, game_id = [{}], url = [{}], window_width = "
           "[{}], window_height = [{}], user_data = [{}], has_back_button = [0], "
           "has_refresh_button = [0]",
           game_id, Redact(url), window_width, window_height, user_data.text());
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) {
    Answer(result, kErrorPlatformOffline);
    return ORVA_FAIL(nullptr, "[OrvaBrowserHelper]AsyncCreateBrowser, offline mode");
  }
  ScopedCriticalSection lock(lock_);
  const uint32_t browser_id = NextBrowserId();
  auto browser = std::make_unique<OrvaBrowser>();
  if (!browser->CreateBrowser(game_id, browser_id, url, window_width, window_height, user_data)) {
    Answer(result, kFailure);
    return ORVA_FAIL(nullptr, "[OrvaBrowserHelper]AsyncCreateBrowser, create browser failed[{}]",
                     browser_id);
  }
  ORVA_LOG(kTrace, "[OrvaBrowserHelper]AsyncCreateBrowser, create browser success[{}]", browser_id);
  Answer(result, kSuccess);
  browser_map_[browser_id] = browser.get();
  return browser.release();
}

OrvaResult OrvaBrowserHelperImpl::NavigateWebPage(const OrvaBaseString& url,
                                                  bool display_in_new_tab) {
  const OrvaGameID game_id = CurrentGame();
  ORVA_LOG(kTrace,
           "[OrvaBrowserHelper]NavigateWebPage, game_id = [{}], url = [{}], display_in_new_tab = "
           "[{:d}]",
           game_id, Redact(url), display_in_new_tab);
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) return kErrorPlatformOffline;
  if (url.empty()) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[OrvaBrowserHelper]NavigateWebPage, input param is invalid");
  }
  GameMessage package;
  package.set_cmd(ORVA_GT_CREATE_BROWSER_REQUEST);
  auto& request = *package.mutable_create_browser_request();
  request.set_game_id(game_id);
  request.set_browser_id(NextBrowserId());
  request.set_width(0);
  request.set_height(0);
  request.set_url(std::string(url));
  request.set_window_type(ORVA_BROWSER_WINDOW_NORNAL);
  const WindowRequestTexts texts = {.operation = "[OrvaBrowserHelper]NavigateWebPage",
                                    .by_platform = "show url",
                                    .by_game = "show url",
                                    .channel = "channel",
                                    .names_missing_pipe = true};
  return SendWindowRequest(texts, game_id, package) ? kSuccess : kFailure;
}

void OrvaBrowserHelperImpl::DeleteBrowser(uint32_t browser_id) {
  if (browser_id == 0) {
    ORVA_LOG(kError, "[OrvaBrowserHelper]DeleteBrowser, browser_id is zero");
    return;
  }
  ORVA_LOG(kTrace, "[OrvaBrowserHelper]DeleteBrowser, browser_id = [{}]", browser_id);
  ScopedCriticalSection lock(lock_);
  if (browser_map_.erase(browser_id) == 0) {
    ORVA_LOG(kError, "[OrvaBrowserHelper]DeleteBrowser, no such browser_id");
  }
}

template <class Do>
void OrvaBrowserHelperImpl::ForBrowser(uint32_t browser_id, Do&& act) {
  ScopedCriticalSection lock(lock_);
  const auto found = browser_map_.find(browser_id);
  if (found != browser_map_.end()) act(*found->second);
}

void OrvaBrowserHelperImpl::OnPlatformPackage(const GameMessage& package) {
  const auto hand_on = [this](const auto& answer, void (OrvaBrowser::*operation)(uint32_t)) {
    ForBrowser(answer.browser_id(),
               [&](OrvaBrowser& browser) { (browser.*operation)(answer.result()); });
  };
  switch (package.cmd()) {
    case ORVA_TG_CREATE_BROWSER_RESPONSE:
      return hand_on(package.create_browser_response(), &OrvaBrowser::OnCreateBrowserResult);
    case ORVA_TG_NAVIGATE_RESPONSE:
      return hand_on(package.navigate_web_response(), &OrvaBrowser::OnReloadBrowserResult);
    case ORVA_TG_CLOSE_BROWSER_RESPONSE:
      return hand_on(package.close_browser_response(), &OrvaBrowser::OnCloseBrowserResult);
    case ORVA_TG_SEND_WEB_EVENT: {
      const auto& call = package.browser_web_event();
      return ForBrowser(call.browser_id(), [&](OrvaBrowser& browser) {
        browser.OnJSCallback(call.event_name(), call.event_param());
      });
    }
    default:
      return;
  }
}

void OrvaBrowserHelperImpl::OnPlatformGone() {
  ScopedCriticalSection lock(lock_);
  for (const auto& [browser_id, browser] : browser_map_) browser->OnPlatformGone();
}

// Pages that the game draws

IOrvaBrowserRender* OrvaBrowserHelperImpl::CreateCustomerDrawBrowser(
    const OrvaBaseString& url, const OrvaBaseString& user_data, const BrowserRenderOptions* options,
    OrvaResult* result) {
  ORVA_LOG(kTrace, "[OrvaBrowserHelper]CreateCustomerDrawBrowser, url = [{}], user_data = [{}]",
           Redact(url), user_data.text());
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) {
    Answer(result, kErrorPlatformOffline);
    return ORVA_FAIL(nullptr, "[OrvaBrowserHelper]CreateCustomerDrawBrowser, offline mode");
  }
  if (url.empty() || options == nullptr) {
    Answer(result, kErrorInvalidParam);
    return ORVA_FAIL(nullptr,
                     "[OrvaBrowserHelper]CreateCustomerDrawBrowser, input param is invalid");
  }
  Answer(result, kFailure);
  ScopedCriticalSection lock(lock_);
  if (IsStopping()) return nullptr;
  if (std::exchange(need_init_, false)) WebRenderSDKInit();
  const uint32_t browser_id = NextBrowserId();
  auto page = std::make_unique<OrvaBrowserRender>();
  if (!page->CreateBrowser(xb_web_sys_, browser_id, url, user_data, *options)) {
    return ORVA_FAIL(nullptr,
                     "[OrvaBrowserHelper]CreateCustomerDrawBrowser, create browser failed[{}]",
                     browser_id);
  }
  ORVA_LOG(kTrace, "[OrvaBrowserHelper]CreateCustomerDrawBrowser, create browser success[{}]",
           browser_id);
  Answer(result, kSuccess);
  pages_.insert(page.get());
  return page.release();
}

void OrvaBrowserHelperImpl::Forget(OrvaBrowserRender* page) {
  ScopedCriticalSection lock(lock_);
  pages_.erase(page);
}

/// Loads the web engine, once per process: a failed attempt would fail again.
void OrvaBrowserHelperImpl::WebRenderSDKInit() {
  const CommonInfo& common = CommonInfo::Instance();
  const std::string path = GetOrvaModulePath("orva_web_render.dll",
                                             {common.GetWStringValue(FolderKey::kGameFolder),
                                              common.GetWStringValue(FolderKey::kUserDataFolder)});
  if (path.empty()) {
    ORVA_LOG(kError, "[OrvaBrowserHelper]WebRenderSDKInit, could not find render file");
    return;
  }
  const platform::Module library = platform::Module::Load(path);
  if (!library) {
    ORVA_LOG(kError,
             "[OrvaBrowserHelper]WebRenderSDKInit, load render file failed, w_render_file_path = "
             "[{}], error = [{}]",
             path, platform::LastError());
    return;
  }
  const auto get =
      library.Find<WebRender::GetWebRenderInterfaceFunction>(WebRender::kGetWebRenderInterface);
  if (get == nullptr) {
    ORVA_LOG(kError, "[OrvaBrowserHelper]WebRenderSDKInit, fun_xb_web_sys = NULL");
    return;
  }
  xb_web_sys_ = get();
  if (xb_web_sys_ == nullptr) {
    ORVA_LOG(kError, "[OrvaBrowserHelper]WebRenderSDKInit, xb_web_sys_ = NULL");
    return;
  }
  xb_web_sys_->Initialize(Utf8ToWide(Common::GetParentFolder(path)).c_str(), ProcessFile().c_str());
}

}  // namespace pelmo
