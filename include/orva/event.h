// Events: how the library tells a game, on the game's own thread, what has happened.
//
// Unless its comment says something else, every operation of the library keeps to these rules:
//
//  - Any thread may call it, also from inside a handler, and it waits for nobody: what takes time
//    is "answered by" an event.
//  - `kSuccess` means that exactly one such event comes, with the `user_data` of the call. How it
//    ended stands in the event's `result`. Any other answer means that none comes.
//  - Null pointers are refused. What it puts into an array comes behind what is there.
//  - After `OrvaFinalize` no event comes any more.
//
// A handler ("orva/callback_mgr.h") is registered for an identifier and gets events of one class,
// the one that the identifier is named after. What nobody has registered for is lost: register
// first, then ask.
//
//   void OnOrvaEvent(std::uint32_t event_id, EventBase* event) override {
//     if (event_id == kOrvaGameLaunchNotice) {
//       Show(static_cast<OrvaGameLaunchNotice*>(event)->launched_game_id);
//     }
//   }
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

/// An event lives until its last handler has returned: copy what you keep.
struct EventBase {
  virtual ~EventBase() = default;
  virtual std::uint32_t GetEventId() const = 0;

  OrvaID player = 0;         // who was signed in; 0 where it does not matter
  OrvaGameID game = 0;       // the game that runs here, or 0 likewise
  OrvaBaseString user_data;  // what the caller of an operation passed in
  OrvaResult result = static_cast<OrvaResult>(-1);
};

template <std::uint32_t id>
struct OrvaEvent : EventBase {
  std::uint32_t GetEventId() const override { return id; }
};

/// The events, by the headers that explain them.
enum OrvaEventId : std::uint32_t {
  // orva/login_helper.h
  kOrvaLoginResult = 28001,
  kOrvaAcquirePlatformSessionTicketResult = 28002,
  kOrvaLoginSwitchResult = 28003,
  kOrvaRequestPlatformGameNicknameResult = 28004,

  // orva/game_helper.h
  kOrvaQueryPlayerGameListResult = 29001,
  kOrvaQueryGameInfoResult = 29003,
  kOrvaGameLaunchNotice = 29004,
  kOrvaGameExitNotice = 29005,

  // orva/platform_utils.h
  kOrvaGetUrlResult = 3005,
  kOrvaPlatformDirtyWordsFilterSetupResult = 30001,
  kOrvaPlatformGetAuthenticatedURLResult = 30002,
  kOrvaPlatformSetupCookieResult = 30003,
  kOrvaPlatformCookieRefreshNotify = 30004,

  // orva/utils.h
  kOrvaGetImageDataResult = 8003,

  // orva/dlc.h
  kDlcInstallFinished = 17004,
  kDlcUninstallFinished = 17005,
  kCheckAllDlcsStateReadyResult = 17006,

  // orva/storage.h
  kAsyncQueryQuotaResult = 6001,
  kShareStorageToSpaceWorkResult = 6002,
  kAsyncReadFileResult = 6003,
  kAsyncWriteFileResult = 6004,
  kAsyncListFileResult = 6005,
  kAsyncRenameStreamFileResult = 6006,
  kAsyncDeleteStreamFileResult = 6007,
  kAsyncReadStreamFileResult = 6008,
  kAsyncWriteStreamFileResult = 6009,

  // orva/space_work.h
  kAsyncQuerySpaceWorksResult = 4003,
  kAsyncUpdateMetadataResult = 4004,
  kSyncSpaceWorkResult = 4005,

  // orva/browser.h
  kCreateBrowserResult = 15001,
  kReloadBrowserResult = 15002,
  kCloseBrowserResult = 15003,
  kJavascriptEventResult = 15004,
  kBrowserNeedsPaintRequest = 15006,
  kBrowserDamageRectNeedsPaintRequest = 15007,
  kBrowserRenderNavigateResult = 15008,
  kBrowserRenderStateChanged = 15009,
  kBrowserRenderTitleChanged = 15010,

  // orva/text_input.h
  kOrvaIMEHelperTextInputSelectedResult = 22001,
  kOrvaIMEHelperTextInputCompositionState = 22002,

  // orva/http_session.h
  kOrvaHttpSessionResponse = 23001,

  // orva/remote_storage.h
  kStorageBeginSyncResult = 210001,
  kStorageDownloadResult = 210002,
  kStorageUploadResult = 210003,
  kStorageSyncProgress = 210004,
  kStorageListRecentVersionResult = 210005,
  kStorageSyncSpecifiedVersionResult = 210006,

  // orva/query_protocol_mgr.h
  kOrvaUsersInfoData = 13501,
  kOrvaCsProtocolQueryTask = 206007,

  // orva/login_account_mgr.h
  kOrvaLoginAccountTicketUpdate = 250001,

  // orva/platform_side.h
  kOrvaFriendsSourceUpdate = 204003,
  kReportErrorLogEvent = 240001,
};

/// Records that answer one call, by its tag: `CallbackMgr::AddCallResult` takes the handler, which
/// gets a record of the class that the identifier is named after. These records are no `EventBase`.
enum OrvaCallResultId : std::uint32_t {
  // orva/payment.h
  kOrvaPayProductResponse = 202001,
  kOrvaPayProductListResponse = 202002,
  kOrvaQueryOrderStatusResponse = 202003,
  kQueryUserGiftResponseInfo = 202005,
  kGetShoppingCartPriceResponseInfo = 202006,
  kBuyShoppingCartResponseInfo = 202007,
  kCancelShoppingCartOrderResponseInfo = 202008,
  kOrvaGetPaymentURLResponse = 202011,

  // orva/query_protocol_mgr.h
  kOrvaPayProductResult = 206003,
  kOrvaQueryOrderStatusResult = 206004,
  kOrvaQueryOrvaIDResult = 206005,
  kOrvaQueryUniversalProtoResult = 206006,
};

}  // namespace pelmo
