// Events: the library uses them to tell a game, on the game's own thread, what has happened.
//
// All operations of the library keep to these rules, unless the comment of one says something else:
//
//  - Any thread may call an operation, also from inside a handler. The call doesn't wait: when the
//    work takes time, an event brings the answer ("answered by" in the comments).
//  - `kSuccess` means that exactly one such event comes, with the `user_data` of the call and the
//    outcome in its `result`. Any other answer means that no event comes.
//  - Null pointers are refused. Results are added to an array behind the elements that it has.
//  - After `OrvaFinalize` no event comes any more.
//
// A handler ("orva/callback_mgr.h") is registered for an identifier, and gets events of the class
// that the identifier is named after. An event without a handler is lost: so register first, then
// ask.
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

/// An event is destroyed when its last handler has returned: copy what you want to keep.
struct EventBase {
  virtual ~EventBase() = default;
  virtual std::uint32_t GetEventId() const = 0;

  OrvaID player = 0;         // the player who was signed in; 0 in events that concern no player
  OrvaGameID game = 0;       // this process's game, or the one whose saves are carried; 0: none
  OrvaBaseString user_data;  // the text that the caller of the operation has passed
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

/// Records that answer one call. The call answers a tag; `CallbackMgr::AddCallResult` registers a
/// handler for that tag, which gets a record of the class that the identifier is named after. These
/// records are not derived from `EventBase`.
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
