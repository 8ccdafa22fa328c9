#include "api/platform_side.h"

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "account/id_switch.h"
#include "account/player.h"
#include "api/download_link.h"
#include "api/overlay_link.h"
#include "api/platform_link.h"
#include "api/storage_link.h"
#include "base/log.h"
#include "content/dlc_helper.h"
#include "core/sdk_global.h"
#include "link/cs_protocol_adaptor.h"
#include "link/named_pipe_mgr.h"
#include "link/pelmo_connector.h"
#include "orva/platform_side.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "service/appstore_info.h"
#include "tasks/stop.h"
#include "tasks/task.h"
#include "work_records/record_files.h"
#include "works/platform_client.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

bool Parse(const OrvaBaseString& bytes, google::protobuf::Message* message) {
  return message->ParseFromArray(bytes.text(), static_cast<int>(bytes.length()));
}

/// Lives on the host's thread.
class PlatformSide final : public OrvaPlatformSide,
                           public INamedPipeListener,
                           public std::enable_shared_from_this<PlatformSide> {
 public:
  static PlatformSide& Instance() {
    static const auto& side = *new std::shared_ptr<PlatformSide>(std::make_shared<PlatformSide>());
    return *side;
  }

  OrvaResult Begin() override {
    OrvaSDKGlobal& global = OrvaSDKGlobal::Instance();
    if (global.GetOrvaSDKType() != kGameSide || IsStopping()) {
      return ORVA_FAIL(kFailure, "[OrvaPlatformSide]Begin, the library has not just started");
    }
    PelmoConnector::Instance().Stop();  // else the client would take this program for a game
    global.SetOrvaSDKType(kPlatformSide);
    CsProtocolAdaptor::Instance().Initialize();
    NamedPipeMgr::Instance().AddListener(shared_from_this());
    SetPlatformProgram([this](OrvaGameID game_id, const GameMessage& package) {
      return TakeOwnRequest(game_id, package);
    });
    return kSuccess;
  }

  void SetListener(IOrvaPlatformSideListener* listener) override { listener_ = listener; }

  OrvaResult SetTicket(const OrvaTicketInfo& ticket, const OrvaBaseString& web_ticket,
                       const OrvaBaseString& business_ticket) override {
    if (!IsPlatform()) return kFailure;
    if (!AppstoreInfo::IsGood(ticket)) {  // the user who is signed in stays so
      return ORVA_FAIL(kErrorInvalidParam, "[OrvaPlatformSide]SetTicket, input param is invalid");
    }
    SetPlayer({.account = ticket.user_id,
               .web_ticket = std::string(web_ticket),
               .business_ticket = std::string(business_ticket)});
    return AppstoreInfo::Instance().UpdateOrvaTicket(ticket);
  }

  OrvaResult AddGame(OrvaGameID game_id, uint32_t process,
                     const OrvaBaseString& initialize_info) override {
    ORVA_LOG(kTrace, "[OrvaPlatformSide]AddGame, game_id = [{}], process = [{}]", game_id, process);
    if (!IsPlatform()) return kFailure;
    OrvaGameMessage greeting;
    greeting.set_cmd(ORVA_TG_GAME_INITIALIZE_INFO);
    if (process == 0 || !Parse(initialize_info, greeting.mutable_initialize_info()) ||
        greeting.initialize_info().game_id() != game_id) {
      return ORVA_FAIL(kErrorInvalidParam, "[OrvaPlatformSide]AddGame, input param is invalid");
    }
    SetGameFolder(game_id, greeting.initialize_info().user_data_path());
    ApplyToPlatform(greeting.initialize_info());
    // The game's saves may still move: only `Greet` tells where they are.
    GameMessage filled = greeting;
    FillStorage(filled.mutable_initialize_info());
    if (filled.ByteSizeLong() > OrvaNamedPipe::kLargestPackage) {
      return ORVA_FAIL(kErrorInvalidParam,
                       "[OrvaPlatformSide]AddGame, initialize_info is too long");
    }
    if (!games_.contains(process)) {  // later the game itself tells who is signed in
      OrvaDlcHelperImpl::Instance().SetCurrentOrvaId(game_id, greeting.initialize_info().orva_id());
    }
    GameProcess& game = games_[process];
    game.game_id = game_id;
    game.players.insert(greeting.initialize_info().orva_id());
    game.greeting = std::move(greeting);
    RecordProcesses(game_id);
    OverlayLink::Instance().AddGame(process);
    Connect(process);
    return kSuccess;
  }

  void RemoveGame(OrvaGameID game_id, uint32_t process, bool crashed) override {
    ORVA_LOG(kTrace, "[OrvaPlatformSide]RemoveGame, game_id = [{}], process = [{}]", game_id,
             process);
    OverlayLink::Instance().Update();  // answers that wait may be for the game's other processes
    if (!games_.contains(process) || !IsPlatform()) return;
    OverlayLink::Instance().RemoveGame(process);  // closes its pages, while the process is known
    const auto game = games_.extract(process);
    NoteEnd(game.mapped(), crashed);
    RecordProcesses(game_id);
    connected_.erase(process);
    NamedPipeMgr::Instance().RemovePipe(process + kFirstGamePipe);
    EndDownloads(process + kFirstGamePipe);  // a removed pipe doesn't report its end any more
  }

  void SetOnline(bool online) override {
    ORVA_LOG(kTrace, "[OrvaPlatformSide]SetOnline, online = [{}]", online);
    if (!IsPlatform()) return;
    OrvaSDKGlobal::Instance().SetPlatformSystemState(online ? ORVA_PLATFORM_STATE_ONLINE
                                                            : ORVA_PLATFORM_STATE_OFFLINE);
    for (const auto& [process, game] : games_) TellState(process);
  }

  OrvaResult SendToGame(OrvaGameID game_id, const OrvaBaseString& package) override {
    OrvaGameMessage message;
    if (!Parse(package, &message)) {
      return ORVA_FAIL(kErrorInvalidParam, "[OrvaPlatformSide]SendToGame, input param is invalid");
    }
    if (!IsPlatform()) return kFailure;
    OverlayLink::Instance().OnProgramAnswer(game_id, message);
    // A process whose pipe has just opened isn't greeted yet, and would drop the package.
    const bool is_greeted = std::ranges::any_of(games_, [&](const auto& entry) {
      return entry.second.game_id == game_id && connected_.contains(entry.first);
    });
    return is_greeted && NamedPipeMgr::Instance().SendToGame(game_id, message) ? kSuccess
                                                                               : kFailure;
  }

  OrvaResult SetOverlay(uint32_t process) override {
    return IsPlatform() && OverlayLink::Instance().SetOverlay(process) ? kSuccess : kFailure;
  }

  OrvaResult SendToOverlay(const OrvaBaseString& package) override {
    OrvaGameMessage message;
    if (!Parse(package, &message)) {
      return ORVA_FAIL(kErrorInvalidParam,
                       "[OrvaPlatformSide]SendToOverlay, input param is invalid");
    }
    return IsPlatform() && OverlayLink::Instance().Send(message) ? kSuccess : kFailure;
  }

  OrvaResult SetDisplayID(OrvaID orva_id, OrvaID display_id) override {
    if (orva_id == 0 || display_id == 0) {
      return ORVA_FAIL(kErrorInvalidParam,
                       "[OrvaPlatformSide]SetDisplayID, input param is invalid");
    }
    if (!IsPlatform()) return kFailure;
    OrvaIDSwitch::Instance().AddPair(orva_id, display_id);
    return kSuccess;
  }

  OrvaResult SetNetwork(const OrvaBaseString& proxy_info,
                        const OrvaBaseString& certificate_info) override {
    OrvaProxyInfo proxy;
    OrvaCertificateInfo certificate;
    if (!Parse(proxy_info, &proxy) || !Parse(certificate_info, &certificate)) {
      return ORVA_FAIL(kErrorInvalidParam, "[OrvaPlatformSide]SetNetwork, input param is invalid");
    }
    if (!IsPlatform()) return kFailure;
    ApplyProxy(proxy);
    ApplyCertificate(certificate);
    return kSuccess;
  }

  bool TellListener(OrvaGameID game_id, uint32_t process, const GameMessage& package) {
    if (listener_ == nullptr) return false;
    listener_->OnGamePackage(game_id, process, package.SerializeAsString());
    return true;
  }

  bool TellListener(uint32_t pipe_id, const GameMessage& package) {
    const auto found = games_.find(pipe_id - kFirstGamePipe);
    return found != games_.end() && TellListener(found->second.game_id, found->first, package);
  }

  GameAtPipe FindGame(uint32_t pipe_id) const {
    const auto found = games_.find(pipe_id - kFirstGamePipe);
    if (found == games_.end()) return {};
    return {found->second.game_id, found->second.greeting.initialize_info().orva_id()};
  }

 private:
  struct GameProcess {
    OrvaGameID game_id = 0;
    GameMessage greeting;
    std::set<OrvaID> players;  // also earlier ones, whose saves may still be open
  };

  static bool IsPlatform() {
    return OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide && !IsStopping();
  }

  /// Handles a request that a component of this program makes, in the same way as a game's request.
  /// May be called on any thread.
  bool TakeOwnRequest(OrvaGameID game_id, const GameMessage& package) {
    return Async_task_mgr::Instance().PostMainThreadTask([this, game_id, package] {
      if (!OverlayLink::Instance().Send(package)) TellListener(game_id, 0, package);
    });
  }

  void RecordProcesses(OrvaGameID game_id) const {
    std::vector<uint32_t> processes;
    std::set<OrvaID> players;
    for (const auto& [process, game] : games_) {
      if (game.game_id != game_id) continue;
      processes.push_back(process);
      players.insert(game.players.begin(), game.players.end());
    }
    NamedPipeMgr::Instance().SetGameProcess(game_id, std::move(processes));
    NotePlayers(game_id, std::move(players));
  }

  /// Notes the end of a game's process. When one of the game's processes has crashed, the game
  /// counts as crashed, even if the others end normally.
  void NoteEnd(const GameProcess& game, bool crashed) {
    const std::string& folder = game.greeting.initialize_info().user_data_path();
    if (crashed) crashed_.insert(folder);
    NoteGameEnd(game.game_id, folder, crashed_.contains(folder));
    const bool is_last = std::ranges::none_of(games_, [&](const auto& entry) {
      return entry.second.greeting.initialize_info().user_data_path() == folder;
    });
    if (is_last) crashed_.erase(folder);
  }

  /// Connects to a process of a game once the game's saves have come to rest. Nothing can be sent
  /// to the process before, so its greeting still comes first.
  void Connect(uint32_t process) {
    const OrvaGameInitializeInfo& info = games_.at(process).greeting.initialize_info();
    if (connected_.contains(process) || !AreSavesMoving(info)) return OpenPipe(process);
    PostAsyncTask([this, process, info] {
      AwaitSaves(info);
      Async_task_mgr::Instance().PostMainThreadTask([this, process] { OpenPipe(process); });
    });
  }

  void OpenPipe(uint32_t process) {
    if (!games_.contains(process)) return;  // it has ended meanwhile
    NamedPipeMgr::Instance().AddPipe(process + kFirstGamePipe, PipeRole::kGuest);
    Greet(process);
  }

  /// Greets a process of a game, once its pipe is connected and its greeting is known.
  void Greet(uint32_t process) {
    const auto game = games_.find(process);
    if (game == games_.end() || !connected_.contains(process)) return;
    FillStorage(game->second.greeting.mutable_initialize_info());
    NamedPipeMgr::Instance().SendPackage(process + kFirstGamePipe, game->second.greeting);
    if (OrvaSDKGlobal::Instance().IsPlatformOffline()) TellState(process);
  }

  void TellState(uint32_t process) const {
    if (!connected_.contains(process)) return;
    GameMessage message;
    message.set_cmd(ORVA_TG_UPDATE_PLATFORM_STATE);
    OrvaUpdatePlatformState& update = *message.mutable_update_platform_state();
    update.set_game_id(games_.at(process).game_id);
    update.set_state(OrvaSDKGlobal::Instance().IsPlatformOffline() ? ORVA_PLATFORM_STATE_OFFLINE
                                                                   : ORVA_PLATFORM_STATE_ONLINE);
    NamedPipeMgr::Instance().SendPackage(process + kFirstGamePipe, message);
  }

  void Update(uint32_t pipe_id) override {
    connected_.insert(pipe_id - kFirstGamePipe);
    Greet(pipe_id - kFirstGamePipe);
  }

  void OnPipeEnded(uint32_t pipe_id) override {
    connected_.erase(pipe_id - kFirstGamePipe);
    OverlayLink::Instance().OnPipeEnded(pipe_id);
  }

  std::map<uint32_t, GameProcess> games_;  // key: the process
  std::set<uint32_t> connected_;           // processes whose pipe is connected
  std::set<std::string> crashed_;          // folders of crashed games with processes that still run
  IOrvaPlatformSideListener* listener_ = nullptr;
};

}  // namespace

OrvaPlatformSide& OrvaPlatformSide::Instance() { return PlatformSide::Instance(); }

bool TellPlatformProgram(uint32_t pipe_id, const GameMessage& package) {
  return PlatformSide::Instance().TellListener(pipe_id, package);
}

void TellOfNotice(OrvaGameID game_id, const GameMessage& answer) {
  PlatformSide::Instance().TellListener(game_id, 0, answer);
}

GameAtPipe FindGameAtPipe(uint32_t pipe_id) { return PlatformSide::Instance().FindGame(pipe_id); }

}  // namespace pelmo
