#include "api/platform_link.h"

#include <memory>
#include <optional>
#include <utility>

#include "account/game_ticket.h"
#include "account/id_switch.h"
#include "account/player.h"
#include "api/dlc_link.h"
#include "api/download_link.h"
#include "api/overlay_link.h"
#include "api/platform_side.h"
#include "api/storage_link.h"
#include "base/log.h"
#include "browser/browser_helper.h"
#include "content/dlc_helper.h"
#include "core/common_info.h"
#include "core/platform_info.h"
#include "core/sdk_global.h"
#include "http/transfer_settings.h"
#include "input/text_input.h"
#include "link/cs_protocol_adaptor.h"
#include "link/dedicated_server_mgr.h"
#include "link/named_pipe_mgr.h"
#include "link/pelmo_connector.h"
#include "orva/login_account_mgr.h"
#include "platform/process.h"
#include "query/query_protocol_mgr.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "service/appstore_info.h"
#include "service/service_invoke.h"
#include "storage/storage_helper.h"
#include "store/payment.h"
#include "tasks/task.h"
#include "utils/utils.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

uint32_t OwnPipe() { return platform::CurrentProcessId() + kFirstGamePipe; }

void SetFolder(FolderKey key, const std::string& folder) {
  if (!folder.empty()) CommonInfo::Instance().SetWStringValue(key, folder);
}

Player ReadPlayer(const OrvaGameInitializeInfo& info) {
  Player player{.id = info.orva_id(),
                .account = info.hvb_id(),
                .name = info.nick_name(),
                .picture_url = info.face_url(),
                .web_ticket = info.hvb_ticket(),
                .sign_ticket = info.client_sign_ticket()};
  if (info.game_authority_info().has_game_credential()) {
    player.game_ticket =
        ConvertUserGameInfoToGameTicket(info.game_authority_info().game_credential());
  }
  return player;
}

void ApplyPlaces(const OrvaGameInitializeInfo& info) {
  CommonInfo& common = CommonInfo::Instance();
  if (!info.orva_ip().empty()) common.SetStringValue(TextKey::kServiceHost, info.orva_ip());
  if (info.orva_port() != 0) common.SetIntValue(IntKey::kServicePort, info.orva_port());
  SetFolder(FolderKey::kPlatformFolder, info.platfrom_install_path());
  SetFolder(FolderKey::kGameFolder, info.game_install_path());
}

void ApplyTransferSettings(const OrvaGameInitializeInfo& info) {
  if (info.has_certificate_info()) ApplyCertificate(info.certificate_info());
  if (info.has_proxy_info()) ApplyProxy(info.proxy_info());
}

void ApplyNetwork(const OrvaGameInitializeInfo& info) {
  if (info.has_platform_state()) {
    OrvaSDKGlobal::Instance().SetPlatformSystemState(info.platform_state());
  }
  ApplyTransferSettings(info);
  if (!info.service_policy_info().empty()) {
    ServiceInvoke::SetTunnelPolicy(info.service_policy_info());
  }
}

void ApplyPlatformInfo(const OrvaGameInitializeInfo& info) {
  OrvaPlatformInfo& platform = OrvaPlatformInfo::Instance();
  if (info.has_platform_info()) {
    const auto& facts = info.platform_info();
    if (facts.has_platform_type()) platform.SetPlatformClientType(facts.platform_type());
    if (facts.has_environment_type()) {
      platform.SetPlatformEnvironmentType(facts.environment_type());
    }
    if (facts.has_platform_region()) platform.SetPlatformClientRegion(facts.platform_region());
  }
  for (const std::string& language :
       {info.platform_info().platform_language(), info.platform_language()}) {
    if (!language.empty()) platform.SetPlatformLanguage(language);
  }
}

void ApplyPlatform(const OrvaGameInitializeInfo& info) {
  ApplyPlatformInfo(info);
  OrvaUtilsImpl& utils = OrvaUtilsImpl::Instance();
  const bool crash_callbacks =
      !info.has_crash_callback_switch() || info.crash_callback_switch() != 0;
  utils.SetCrashDetailBufferSize(crash_callbacks ? info.crash_detail_buffer_size() : 0);
  // A client that was started after the game doesn't know how the game was launched.
  if (info.has_launch_command_line()) utils.SetLaunchCommandLine(info.launch_command_line());
  if (info.has_use_full_dirty_words()) utils.SetUseFullDirtyWords(info.use_full_dirty_words());
}

void ApplyLoginAccount(const OrvaGameInitializeInfo& info) {
  OrvaLoginAccountMgr& accounts = OrvaLoginAccountMgr::Instance();
  if (info.has_account_info()) accounts.SetLoginAccountType(info.account_info().account_type());
  accounts.SetYXAccountLoginInfo(
      {.skey = info.skey(), .client_sign_ticket = info.client_sign_ticket()});
}

void RenewSignTicket(const std::string& ticket) {
  if (!RenewClientTickets("", ticket)) return;
  OrvaLoginAccountMgr::Instance().SetYXAccountLoginInfo({.client_sign_ticket = ticket});
}

void ApplyToGame(const OrvaGameInitializeInfo& info) {
  ApplyPlaces(info);
  ApplyNetwork(info);
  ApplyPlatform(info);
}

/// Applies what the client has told of the next player while another one played. Nobody can see the
/// next player yet.
void ApplyWhatIsKnownOf(const Player& next) {
  OrvaGameInitializeInfo info = LastClientInfo();
  if (!IsAbout(info, next.id, next.account)) return;
  info.clear_platform_state();  // the present state may be newer
  ApplyToGame(info);
}

/// Applies what the client has told of the login account of the player who has just signed in. The
/// game may get an event about the account, so the player comes first.
void ApplyLoginAccountOfNewPlayer() {
  OrvaGameInitializeInfo info = LastClientInfo();
  const Player player = GetPlayer();
  if (player.id == 0 || !IsAbout(info, player.id, player.account)) return;
  info.set_client_sign_ticket(player.sign_ticket);  // may be newer
  ApplyLoginAccount(info);
}

/// Applies the client's greeting. It changes nothing when it is for another game. When it is about
/// another player than the one who is signed in, it is kept until that player signs in.
void ApplyInitializeInfo(const OrvaGameInitializeInfo& info) {
  const Player player = ReadPlayer(info);
  // A thread of the game that waits for the player may open a save at once.
  const auto before_player = [&] {
    if (IsAbout(info, player.id, player.account)) ApplyToPlayer(info);
    ApplyToGame(info);
  };
  CompleteStorageID(info);
  const bool plays = info.game_id() == CurrentGame() && SetClientPlayer(player, before_player);
  ApplyStorage(info);
  if (!plays) {
    ORVA_LOG(kNotice, "[GameLink]ApplyInitializeInfo, not taken: game_id = [{}], orva_id = [{}]",
             info.game_id(), info.orva_id());
    return;
  }
  ApplyLoginAccount(info);
  StorageHvbHelperImpl::Instance().FinishClosesOfLastGames();
}

/// Listens to the link to the platform's client and to the game's pipes.
class GameLink : public PelmoReceiver, public INamedPipeListener {
 public:
  explicit GameLink(std::shared_ptr<OrvaLoginHelperImpl> login_helper)
      : login_helper_(std::move(login_helper)) {}

  void OnConnected() override { NamedPipeMgr::Instance().AddPipe(OwnPipe()); }
  void OnServerPush(const PelmoMessage&) override {}
  void OnDisconnected() override {}

  /// Called when a pipe has connected. Calls can be relayed through the platform from then on.
  void Update(uint32_t pipe_id) override {
    if (pipe_id != OwnPipe()) return;
    CsProtocolAdaptor::Instance().Initialize();
    OrvaDlcHelperImpl::Instance().OnPlatformConnected();
  }

  /// Called when a pipe has ended. The platform counts as online again: without its program nobody
  /// says whether the servers can be reached, so calls have to try.
  void OnPipeEnded(uint32_t pipe_id) override {
    EndDownloads(pipe_id);
    if (pipe_id != OwnPipe()) return;
    CsProtocolAdaptor::Instance().Uninitialize();
    OrvaBrowserHelperImpl::Instance().OnPlatformGone();
    OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
    OrvaDlcHelperImpl::Instance().OnPlatformGone();
    OrvaIMEHelperImpl::Instance().OnPlatformGone();
  }

  /// Only the platform tells the game about itself: such packages from a dedicated server, which
  /// has a pipe of its own, are ignored.
  void OnReceivePlatformPackage(uint32_t pipe_id, const GameMessage& package) override {
    if (pipe_id != OwnPipe()) return;
    switch (package.cmd()) {
      case ORVA_TG_GAME_INITIALIZE_INFO:
        if (!package.has_initialize_info()) break;
        login_helper_->OnPelmoUser(package.initialize_info().hvb_id(),
                                   package.initialize_info().orva_id());
        ApplyInitializeInfo(package.initialize_info());
        break;
      case ORVA_TG_UPDATE_PLATFORM_STATE:
        if (package.has_update_platform_state()) {
          OrvaSDKGlobal::Instance().SetPlatformSystemState(package.update_platform_state().state());
        }
        break;
      case ORVA_TG_CLOUD_STORAGE_ENABLE:
        if (package.has_cloud_storage_enable_info()) {
          ApplyStorageSwitches(package.cloud_storage_enable_info());
        }
        break;
      case ORVA_HVB_UPDATE_SIGN_TICKET:
        RenewSignTicket(package.update_sign_ticket().client_sign_ticket());
        break;
      case ORVA_TG_UPDATE_TICKET_INFO:
        RenewClientTickets(package.update_ticket_info().hvb_ticket(), "");
        break;
      case ORVA_TG_DLC_INFO_LIST:
        // Another process of the game may have asked for it before this one is told who plays.
        if (!LastClientInfo().has_game_id()) break;
        [[fallthrough]];
      default:
        if (OrvaIMEHelperImpl::Instance().OnPlatformPackage(package)) break;
        OrvaDlcHelperImpl::Instance().OnPlatformPackage(package);
        OrvaBrowserHelperImpl::Instance().OnPlatformPackage(package);
        break;
    }
  }

  void OnReceiveGamePackage(uint32_t pipe_id, const GameMessage& package) override {
    if (TakeDownloadRequest(pipe_id, package)) return;
    if (TakeDlcRequest(pipe_id, package)) return;
    if (OverlayLink::Instance().TakeRequest(pipe_id, package)) return;
    TellPlatformProgram(pipe_id, package);
  }

 private:
  const std::shared_ptr<OrvaLoginHelperImpl> login_helper_;
};

}  // namespace

void StartPlatformLink(OrvaGameID game_id, const OrvaPlatformFactoryImpl& factory) {
  QueryProtocolMgrImpl::Instance().SetPartners(
      {.send_pay_goods_request =
           [](const OrvaPayProductRequest& request, uint32_t tag) {
             return OrvaPaymentImpl::Instance().SendPayGoodsRequest(request, tag);
           },
       .query_order_status =
           [](OrvaGameID id, uint32_t tag) {
             return OrvaPaymentImpl::Instance().QueryOrderStatus(id, tag);
           },
       .get_real_orva_id =
           [](OrvaID id) {
             const OrvaIDSwitch& ids = OrvaIDSwitch::Instance();
             return ids.HasPairs() ? ids.GetRealOrvaID(id) : id;
           },
       .get_orva_display_id =
           [](OrvaID id) {
             const OrvaIDSwitch& ids = OrvaIDSwitch::Instance();
             return ids.HasPairs() ? ids.GetOrvaDisplayID(id) : id;
           },
       .answer_relayed_call =
           [](uint32_t tag, const std::string& data, uint32_t result) {
             CsProtocolAdaptor::Instance().OnOrvaCsProtocolQueryTaskReponse(tag, data, result);
           }});
  factory.login_helper()->SetFindPlatformGame(
      [games = factory.game_helper()] { return games->FindPlatformGame(); });
  static const auto& link =
      *new std::shared_ptr<GameLink>(std::make_shared<GameLink>(factory.login_helper()));
  StartStorageLink();
  BeforeOtherPlayer([](OrvaID leaving, const Player& next) {
    ChangePlayerOfSaves(leaving, next);
    ApplyWhatIsKnownOf(next);
  });
  OnOtherPlayer([utils = factory.platform_utils()] {
    utils->OnOtherPlayer();
    OrvaDlcHelperImpl::Instance().OnOtherPlayer(CurrentPlayer());
    ApplyLoginAccountOfNewPlayer();
    StorageHvbHelperImpl::Instance().FinishClosesOfLastGames();
  });
  PelmoConnector::Instance().SetGame(game_id, OrvaSDKGlobal::Instance().IsDevMode());
  PelmoConnector::Instance().AddReceiver(factory.login_helper());
  PelmoConnector::Instance().AddReceiver(factory.game_helper());
  PelmoConnector::Instance().AddReceiver(link);
  NamedPipeMgr::Instance().AddListener(link);
  // A client that runs already is told of the game in the first frame.
  Async_task_mgr::Instance().PostMainThreadTask(
      [] { PelmoConnector::Instance().ConnectToPelmo(); });
}

void ApplyProxy(const OrvaProxyInfo& info) {
  std::optional<ProxyInfo> proxy;
  if (info.scheme() != 0) {
    proxy = {info.scheme_name(), info.host_name(), info.port(), info.user_name(), info.password()};
  }
  SetProxyInfo(std::move(proxy));
}

void ApplyCertificate(const OrvaCertificateInfo& info) {
  SetCertificateInfo(
      {info.use_certificate(), info.cert_password(), info.crt_file(), info.key_file()});
}

void ApplyToPlatform(const OrvaGameInitializeInfo& info) {
  // A player has another number in each game. So this program knows the player by the account. A
  // game that is still open may have a player who isn't signed in to the platform any more.
  const uint64_t signed_in = AppstoreInfo::Instance().GetOrvaTicket().user_id;
  if (info.hvb_id() != 0 && (signed_in == 0 || signed_in == info.hvb_id())) {
    SetPlayer({.account = info.hvb_id(), .web_ticket = info.hvb_ticket()});
  }
  if (const auto ticket = ReadPlayer(info).game_ticket) {
    AppstoreInfo::Instance().KeepGameTicket(*ticket);
  }
  if (info.has_account_info()) {
    OrvaLoginAccountMgr::Instance().SetLoginAccountType(info.account_info().account_type());
  }
  ApplyPlatformInfo(info);
  ApplyTransferSettings(info);
}

void StopPlatformLink() {
  PelmoConnector::Instance().Stop();
  NamedPipeMgr::Instance().Stop();
}

}  // namespace pelmo
