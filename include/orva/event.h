// Events: how the library tells a game, on the game's own thread, what has happened.
//
// A handler (IOrvaEvent, in "orva/callback_mgr.h") is registered for an identifier and gets
// events of one class, the one that the identifier is named after:
//
//   void OnOrvaEvent(std::uint32_t event_id, EventBase* event) override {
//     if (event_id == kOrvaGameLaunchNotice) {
//       Show(static_cast<OrvaGameLaunchNotice*>(event)->launched_game_id);
//     }
//   }
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

/// An event lives until its last handler has returned: copy what you keep. Events of plain web
/// requests name neither player nor game.
struct EventBase {
  virtual ~EventBase() = default;
  virtual std::uint32_t GetEventId() const = 0;

  OrvaID player = 0;         // who was signed in
  OrvaGameID game = 0;       // the game that runs here
  OrvaBaseString user_data;  // what the caller of an operation passed in
  OrvaResult result = static_cast<OrvaResult>(-1);
};

template <std::uint32_t id>
struct OrvaEvent : EventBase {
  std::uint32_t GetEventId() const override { return id; }
};

enum OrvaEventId : std::uint32_t {
  // Space works
  kAsyncQuerySpaceWorksResult = 4003,
  kAsyncUpdateMetadataResult = 4004,
  kSyncSpaceWorkResult = 4005,

  // Cloud storage
  kAsyncQueryQuotaResult = 6001,
  kShareStorageToSpaceWorkResult = 6002,
  kAsyncReadFileResult = 6003,
  kAsyncWriteFileResult = 6004,
  kAsyncListFileResult = 6005,
  kAsyncRenameStreamFileResult = 6006,
  kAsyncDeleteStreamFileResult = 6007,
  kAsyncReadStreamFileResult = 6008,
  kAsyncWriteStreamFileResult = 6009,

  // Utilities
  kOrvaGetImageDataResult = 8003,

  // Players
  kOrvaUsersInfoData = 13501,

  // Browser
  kCreateBrowserResult = 15001,
  kReloadBrowserResult = 15002,
  kCloseBrowserResult = 15003,
  kJavascriptEventResult = 15004,
  kBrowserNeedsPaintRequest = 15006,
  kBrowserDamageRectNeedsPaintRequest = 15007,
  kBrowserRenderNavigateResult = 15008,
  kBrowserRenderStateChanged = 15009,
  kBrowserRenderTitleChanged = 15010,

  // Additional content
  kDlcInstallFinished = 17004,
  kDlcUninstallFinished = 17005,
  kCheckAllDlcsStateReadyResult = 17006,

  // Text input
  kOrvaIMEHelperTextInputSelectedResult = 22001,
  kOrvaIMEHelperTextInputCompositionState = 22002,

  // HTTP sessions
  kOrvaHttpSessionResponse = 23001,

  // Login helper
  kOrvaLoginResult = 28001,
  kOrvaAcquirePlatformSessionTicketResult = 28002,
  kOrvaLoginSwitchResult = 28003,
  kOrvaRequestPlatformGameNicknameResult = 28004,

  // Game helper
  kOrvaQueryPlayerGameListResult = 29001,
  kOrvaQueryGameInfoResult = 29003,
  kOrvaGameLaunchNotice = 29004,
  kOrvaGameExitNotice = 29005,

  // Platform utilities
  kOrvaGetUrlResult = 3005,
  kOrvaPlatformDirtyWordsFilterSetupResult = 30001,
  kOrvaPlatformGetAuthenticatedURLResult = 30002,
  kOrvaPlatformSetupCookieResult = 30003,
  kOrvaPlatformCookieRefreshNotify = 30004,

  // Between the components of the library
  kOrvaFriendsSourceUpdate = 204003,
  kSWInternalRemoteStorageUpdateMetaResult = 205001,
  kSWInternalRemoteStorageSyncResult = 205002,
  kOrvaCsProtocolQueryTask = 206007,
  kStorageBeginSyncResult = 210001,
  kStorageDownloadResult = 210002,
  kStorageUploadResult = 210003,
  kStorageSyncProgress = 210004,
  kStorageListRecentVersionResult = 210005,
  kStorageSyncSpecifiedVersionResult = 210006,
  kRemoteStorageSyncOperation = 210024,
  kReportErrorLogEvent = 240001,
  kOrvaLoginAccountTicketUpdate = 250001,
};

/// Results that answer one call: IOrvaCallResult gets a record of the class that the identifier is
/// named after. These records are no EventBase.
enum OrvaCallResultId : std::uint32_t {
  // Payment
  kOrvaPayProductResponse = 202001,
  kOrvaPayProductListResponse = 202002,
  kOrvaQueryOrderStatusResponse = 202003,
  kQueryUserGiftResponseInfo = 202005,
  kGetShoppingCartPriceResponseInfo = 202006,
  kBuyShoppingCartResponseInfo = 202007,
  kCancelShoppingCartOrderResponseInfo = 202008,
  kOrvaGetPaymentURLResponse = 202011,

  // Queries
  kOrvaPayProductResult = 206003,
  kOrvaQueryOrderStatusResult = 206004,
  kOrvaQueryOrvaIDResult = 206005,
  kOrvaQueryUniversalProtoResult = 206006,
};

struct OrvaLoginResult : OrvaEvent<kOrvaLoginResult> {};

struct OrvaAcquirePlatformSessionTicketResult : OrvaEvent<kOrvaAcquirePlatformSessionTicketResult> {
  OrvaBaseString session_ticket;
};

struct OrvaLoginSwitchResult : OrvaEvent<kOrvaLoginSwitchResult> {};

struct OrvaRequestPlatformGameNicknameResult : OrvaEvent<kOrvaRequestPlatformGameNicknameResult> {
  OrvaGameID platform_game_id = 0;   // the game that was asked about
  OrvaBaseString platform_nickname;  // the player's name on the platform
  OrvaBaseString game_nickname;      // and in that game
};

struct OrvaGameOwnership {
  OrvaGameID game_id = 0;
  std::uint32_t type = 0;  // 3 or 2, for the server's states 0 and 1
  std::uint64_t expire_time = 0;
};

struct OrvaQueryPlayerGameListResult : OrvaEvent<kOrvaQueryPlayerGameListResult> {
  OrvaArray<OrvaGameOwnership> game_list;
};

struct OrvaGameInfo {
  OrvaGameID game_id = 0;
  OrvaBaseString game_name;
  OrvaBaseString comments;
  OrvaBaseString banner_icon_url;
  OrvaBaseString poster_url_v;
};

struct OrvaQueryGameInfoResult : OrvaEvent<kOrvaQueryGameInfoResult> {
  OrvaArray<OrvaGameInfo> game_infos;
};

struct OrvaGameLaunchNotice : OrvaEvent<kOrvaGameLaunchNotice> {
  OrvaGameID launched_game_id = 0;
};

struct OrvaGameExitNotice : OrvaEvent<kOrvaGameExitNotice> {
  OrvaGameID exited_game_id = 0;
};

/// A call to the platform's servers failed.
struct ReportErrorLogEvent : OrvaEvent<kReportErrorLogEvent> {
  OrvaGameID failed_game_id = 0;
  std::int32_t error_number = 0;
  OrvaBaseString text;
  std::uint32_t number = 0;
};

}  // namespace pelmo
