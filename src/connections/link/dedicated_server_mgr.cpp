/*
 * Prepares the launch of a game's dedicated server and follows it until its pipe ends; no program
 * is started here. `GetLaunchDedicatedServerParam` makes a channel number, puts it into the
 * command line and has `LaunchGameServer` create a start block in named memory and a pipe with
 * that number. When a program connects, `Update` sends it the service's address and a ticket, and
 * a good result marks the entry as launched. The entry goes when a launched server's pipe ends or
 * when no server has come in time. `lock_` guards the table of launches. In a game, the server's
 * download requests are passed on to the platform.
 */
#include "link/dedicated_server_mgr.h"

#include <algorithm>

#include "base/common.h"
#include "base/exit_hook.h"
#include "base/log.h"
#include "core/common_info.h"
#include "core/sdk_global.h"
#include "platform/clock.h"
#include "platform/error.h"
#include "platform/process.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "service/appstore_info.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

constexpr uint64_t kServerMayTake = 5 * 60'000;  // milliseconds
constexpr uint32_t kStartBlockVersion = 2;
constexpr size_t kPathUnits = 260;  // with the zero behind it
// 4 bytes for the version and 520 for the path make 524.
constexpr size_t kStartBlockSize = 4 + 2 * kPathUnits;
constexpr size_t kLongestDataPath = 519;
constexpr std::string_view kPlatformLibrary = "\\orva_sdk_hvb_platform.dll";

/// The game's folder as the client or the game has named it, else the folder of the game's program.
std::string InstallPath() {
  std::string path = CommonInfo::Instance().GetWStringValue(FolderKey::kGameFolder);
  if (path.empty()) Common::GetProcessDirectory(&path);
  return path;
}

/// Makes the memory and writes the start block into it. Null (last error) when that fails.
std::unique_ptr<platform::NamedMemory> CreateLaunchServerSharedMemory(OrvaGameID game_id) {
  const std::string folder = InstallPath();
  const std::u16string path = Utf8ToWide(folder).append(Utf8ToWide(kPlatformLibrary));
  // The folder is tested by itself, because the library's name makes `path` non-empty in any case.
  // At most 259 units are allowed, so that a zero remains at the end: the library takes 26 of
  // them, which leaves 233 for the folder.
  if (folder.empty() || path.size() >= kPathUnits) {
    ORVA_LOG(
        kError,
        "[OrvaDedicatedServerMgr]CreateLaunchServerSharedMemory, game install path is invalid");
    return nullptr;
  }
  ByteWriter block;
  block.U32(kStartBlockVersion);
  for (char16_t unit : path) block.U16(unit);

  // The name depends on the game alone and not on the channel.
  auto memory = platform::NamedMemory::Create("Orva.SharedMemory." + std::to_string(game_id),
                                              kStartBlockSize);
  // A mapping may be larger than asked for, as the system rounds up to whole pages, but a smaller
  // one couldn't hold the block.
  if (!memory || memory->bytes().size() < kStartBlockSize) {
    ORVA_LOG(kError,
             "[OrvaDedicatedServerMgr]CreateLaunchServerSharedMemory, create file map failed[{}]",
             platform::LastError());
    return nullptr;
  }
  ORVA_LOG(kTrace,
           "[OrvaDedicatedServerMgr]CreateLaunchServerSharedMemory, write memory info success");
  std::span<std::byte> target = memory->bytes().first(kStartBlockSize);
  // Cleared first, so that zeros follow the path. With the folder `C:\g` the path has 30 units and
  // the data 4 + 60 = 64 bytes, so 460 bytes stay zero.
  std::fill(target.begin(), target.end(), std::byte{0});
  ByteView source(block.bytes());
  std::copy(source.begin(), source.end(), target.begin());
  return memory;
}

/// Where the server keeps a player's files; empty when that would be too long.
std::string UserDataPath(OrvaGameID game_id, OrvaID player) {
  std::string path;
  if (!Common::GetProcessDirectory(&path)) return {};
  path += "\\orva_user_data\\" + std::to_string(game_id) + "\\" + std::to_string(player);
  // A path of exactly 519 bytes still passes. The empty answer goes into the server's message as
  // it is.
  return path.size() <= kLongestDataPath ? path : std::string();
}

void CopyTicket(const GameTicketInfo& ticket, OrvaGameCredentialInfo* out) {
  const GameCredentialBlock& credential = ticket.credential;
  out->set_game_id(credential.game_id);
  out->set_orva_id(credential.orva_id);
  out->set_key_id(credential.key_id);
  out->set_session_key(credential.session_key.data(), sizeof(BodyKey));
  std::string_view bytes = TicketBytes(credential);
  // Passed with its length, since binary data may contain zeros, at which a plain C string would
  // end.
  out->set_encrypted_game_ticket(bytes.data(), bytes.size());
  out->set_client_random(credential.random[0]);
  out->set_server_random(credential.random[1]);
  out->set_agent_client_type(ticket.agent_client_type);
  // Passed without a length, so it is read up to its first zero.
  out->set_personal_home_region(ticket.home_region.data());
  out->set_login_account_type(ticket.login_account_type);
  out->set_client_type(ticket.client_type);
}

}  // namespace

OrvaDedicatedServerMgr& OrvaDedicatedServerMgr::Instance() {
  // Held by a shared pointer because `Initialize` calls `shared_from_this`. It is never deleted,
  // so the `this` that the exit hook and the timer keep stays valid.
  static auto& manager = *new std::shared_ptr<OrvaDedicatedServerMgr>(new OrvaDedicatedServerMgr);
  return *manager;
}

bool OrvaDedicatedServerMgr::Initialize() {
  {
    std::lock_guard lock(lock_);
    // Tested and set in one step under the lock, so the listener, the exit hook and the timer are
    // registered only once even if two threads call this together.
    if (std::exchange(initialized_, true)) {
      ORVA_LOG(kWarning, "[OrvaDedicatedServerMgr]Initialize, init had been finished");
      return true;
    }
  }
  NamedPipeMgr::Instance().AddListener(shared_from_this());
  AtLibraryExit(ExitStep::kCloseServices, [this] {  // so that no start block outlives the game
    std::lock_guard lock(lock_);
    launch_games_.clear();
  });
  Async_task_mgr::Instance().PostMainThreadTask([this] {
    // With one check a minute, a late entry goes between five and about six minutes after it was
    // made.
    minute_.Start(60'000, base_timer::kForever,
                  [this] { ForgetLateServers(platform::TickCount()); });
  });
  ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]Initialize, init success");
  return true;
}

OrvaResult OrvaDedicatedServerMgr::GetLaunchDedicatedServerParam(OrvaGameID game_id,
                                                                 OrvaBaseString* parameters) {
  const uint32_t process_id = platform::CurrentProcessId();
  ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]GetLaunchDedicatedServerParam, process_id = [{}]",
           process_id);
  uint32_t channel_id;
  {
    std::lock_guard lock(lock_);
    // The first launch of a process with the id 1'234 gets (1 + 160'000) * 10'000 + 1'234 =
    // 1'600'011'234. The counter separates the launches of one process, and the process id
    // separates processes that have the same count.
    channel_id = (++launches_ + 160'000) * 10'000 + process_id;
  }
  // In the platform's process the new channel also becomes the own pipe number; a game keeps the
  // number that it has.
  if (OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide) {
    NamedPipeMgr::Instance().SetOwnPipeId(channel_id);
    ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]GetLaunchDedicatedServerParam, set pipe_id[{}]",
             channel_id);
  }
  *parameters =
      fmt::format("--orva_platform_type=1 --orva_app_type=2 --orva_channel_id={}", channel_id);
  ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]GetLaunchDedicatedServerParam, param = [{}]",
           parameters->text());
  // The parameters are already filled in at this point, so the caller must go by the result and
  // not by the text.
  if (LaunchGameServer(channel_id, game_id)) return kSuccess;
  return ORVA_FAIL(
      kFailure, "[OrvaDedicatedServerMgr]GetLaunchDedicatedServerParam, launch game server failed");
}

bool OrvaDedicatedServerMgr::LaunchGameServer(uint32_t channel_id, OrvaGameID game_id) {
  ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]LaunchGameServer, pipe_id = [{}], game_id = [{}]",
           channel_id, game_id);
  if (channel_id == 0 || game_id == 0) {
    return ORVA_FAIL(false, "[OrvaDedicatedServerMgr]LaunchGameServer, input param is invalid");
  }
  // Built before the lock is taken, so that nobody waits for the memory to be made. The entry owns
  // the start block, which lasts as long as the entry does.
  LaunchGameInfo launch{.game_id = game_id,
                        .made = platform::TickCount(),
                        .start_block = CreateLaunchServerSharedMemory(game_id)};
  if (!launch.start_block) {
    return ORVA_FAIL(false,
                     "[OrvaDedicatedServerMgr]LaunchDedicatedServer, create shared memory failed");
  }
  std::lock_guard lock(lock_);  // a server that connects at once waits until its entry is complete
  // If this fails, no entry is left behind, and the start block is released together with
  // `launch`.
  if (!NamedPipeMgr::Instance().AddPipe(channel_id)) {
    return ORVA_FAIL(
        false, "[OrvaDedicatedServerMgr]CreateLaunchServerNamedPipe, add named pipe[{}] failed",
        channel_id);
  }
  launch_games_[channel_id] = std::move(launch);
  ORVA_LOG(kTrace,
           "[OrvaDedicatedServerMgr]LaunchDedicatedServer, launch dedicated server success");
  return true;
}

/// Removes the server's entry, its start block and its pipe.
void OrvaDedicatedServerMgr::Forget(uint32_t channel_id) {
  {
    std::lock_guard lock(lock_);
    // Only the call that really removes the entry goes on to the pipe. So two calls at once don't
    // remove it twice, and the pipe of a number that isn't in the table is left alone.
    if (launch_games_.erase(channel_id) == 0) return;
  }
  // Done without the lock, because `OnPipeEnded` takes it and would block if the removal led to a
  // call of it.
  NamedPipeMgr::Instance().RemovePipe(channel_id);
}

void OrvaDedicatedServerMgr::ForgetLateServers(uint64_t now) {
  // The numbers are collected first, because `Forget` takes the lock itself and erases from the
  // map that the loop walks through.
  std::vector<uint32_t> late;
  {
    std::lock_guard lock(lock_);
    for (const auto& [channel_id, launch] : launch_games_) {
      // An entry made at 1'000 is late once `now` is above 301'000. One whose message is marked as
      // sent is spared, but it counts again, from the same `made`, when `OnPipeEnded` clears the
      // mark.
      if (!launch.info_sent && launch.made + kServerMayTake < now) late.push_back(channel_id);
    }
  }
  for (uint32_t channel_id : late) Forget(channel_id);
}

void OrvaDedicatedServerMgr::OnPipeEnded(uint32_t pipe_id) {
  // The game's own pipe leads to the platform and not to a server, so the table of launches isn't
  // touched.
  if (IsOwnGamePipe(pipe_id)) return downloads_.OnPlatformGone();
  downloads_.OnServerGone(pipe_id);
  {
    std::lock_guard lock(lock_);
    auto found = launch_games_.find(pipe_id);
    if (found == launch_games_.end()) return;
    // Without this `Update` would pass over the next program that connects, and the real server
    // would never get its message.
    found->second.info_sent = false;
    // The program that has gone was not the server, which may still come.
    if (!found->second.launched) return;
  }
  // The lock has been released by now, as `Forget` needs it.
  Forget(pipe_id);
}

/// Called when a pipe has connected. A server that connects for the first time gets its first
/// message.
void OrvaDedicatedServerMgr::Update(uint32_t pipe_id) {
  OrvaGameID game_id;
  {
    std::lock_guard lock(lock_);
    auto found = launch_games_.find(pipe_id);
    // The exchange must come last: it marks the message as sent only for an entry that exists and
    // isn't launched. A second call for the same connection then finds the mark and sends nothing.
    if (found == launch_games_.end() || found->second.launched ||
        std::exchange(found->second.info_sent, true)) {
      return;
    }
    // Copied out, since the entry may be erased as soon as the lock is released. The sending below
    // happens without the lock.
    game_id = found->second.game_id;
  }
  if (SendGameInitializeInfo(pipe_id, game_id)) {
    ORVA_LOG(kTrace,
             "[OrvaDedicatedServerMgr]Update, send game initialize info success, pipe_id[{}]",
             pipe_id);
    return;
  }
  ORVA_LOG(kError, "[OrvaDedicatedServerMgr]Update, send game initialize info failed, pipe_id[{}]",
           pipe_id);  // the program that connected has gone already
}

// Builds the server's first message from the values that are current when it connects, not when it
// was launched. The game's ticket is preferred, and the account's own ticket is the fallback. Only
// the first comes with a path for user data, because that path needs the player's id from the
// ticket.
bool OrvaDedicatedServerMgr::SendGameInitializeInfo(uint32_t channel_id, OrvaGameID game_id) {
  const CommonInfo& common = CommonInfo::Instance();
  OrvaGameMessage package;
  package.set_cmd(ORVA_TG_GAME_SERVER_INITIALIZE_INFO);
  OrvaGameServerInitializeInfo& info = *package.mutable_game_server_initialize_info();
  info.set_orva_ip(common.GetStringValue(TextKey::kServiceHost));
  info.set_orva_port(common.GetIntValue(IntKey::kServicePort));
  info.set_game_id(game_id);
  info.set_hvb_id(common.GetLongValue(LongKey::kAccount));
  info.set_zoon_id(0);
  info.set_node_id(0);
  info.set_service_policy_info("");
  // The same folder as in the start block, but without the library's name behind it.
  info.set_game_install_path(InstallPath());

  GameTicketInfo ticket;
  if (AppstoreInfo::Instance().GetGameTicketInfo(game_id, &ticket) == kSuccess) {
    ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]SendGameInitializeInfo, use game ticket");
    info.set_ticket_type(ORVA_TICKET_GAME);
    OrvaGameAuthorityInfo& authority = *info.mutable_game_ticket_info();
    authority.set_game_id(ticket.game_id);
    authority.set_orva_id(ticket.orva_id);
    CopyTicket(ticket, authority.mutable_game_credential());
    info.set_user_data_path(UserDataPath(game_id, ticket.orva_id));
    ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr] user_data_path:{}", info.user_data_path());
  } else {
    ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]SendGameInitializeInfo, use hvb ticket");
    const OrvaTicketInfo own = AppstoreInfo::Instance().GetOrvaTicket();
    info.set_ticket_type(ORVA_TICKET_PLATFORM);
    OrvaPlatformTicketInfo& platform_ticket = *info.mutable_platform_ticket_info();
    // Taken from the message itself, so that both places carry the same account.
    platform_ticket.set_hvb_id(info.hvb_id());
    platform_ticket.set_session_key(own.session_key.data(), own.session_key.size());
    std::string_view bytes = TicketBytes(own);
    platform_ticket.set_ticket(bytes.data(), bytes.size());
  }

  const bool sent = NamedPipeMgr::Instance().SendPackage(channel_id, package);
  if (sent) {
    ORVA_LOG(kTrace,
             "[OrvaDedicatedServerMgr]CreateLaunchDedicatedServerNamedPipe, send data success");
  } else {
    ORVA_LOG(kError,
             "[OrvaDedicatedServerMgr]CreateLaunchDedicatedServerNamedPipe, send pipe data failed");
  }
  return sent;
}

void OrvaDedicatedServerMgr::OnReceiveGamePackage(uint32_t pipe_id, const GameMessage& package) {
  ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]OnReceiveGamePackage, cmd = [{}]",
           static_cast<int>(package.cmd()));
  switch (package.cmd()) {
    case ORVA_GT_GAME_SERVER_INITIALIZE_RESULT:
      ReceiveGameServerInitializeResult(pipe_id, package);
      break;
    case ORVA_GT_DOWNLOAD_START_REQUEST:
    case ORVA_GT_DOWNLOAD_CANCEL_REQUEST:
      // Only a game passes these requests on; in the platform's process they are ignored here.
      if (OrvaSDKGlobal::Instance().GetOrvaSDKType() == kGameSide) {
        ForwardDownloadRequest(pipe_id, package);
      }
      break;
    default:
      break;
  }
}

void OrvaDedicatedServerMgr::ReceiveGameServerInitializeResult(uint32_t pipe_id,
                                                               const GameMessage& package) {
  if (!package.has_game_server_initialize_result()) {
    ORVA_LOG(kError,
             "[OrvaDedicatedServerMgr]ReceiveGameServerInitializeResult, no "
             "game_server_initialize_result value");
    return;
  }
  const OrvaGameServerInitializeResult& result = package.game_server_initialize_result();
  // The number in the message must be that of the pipe it came over, so that one server can't mark
  // the entry of another as launched.
  if (result.channel_id() != pipe_id) {
    ORVA_LOG(kError,
             "[OrvaDedicatedServerMgr]ReceiveGameServerInitializeResult, pipe_id[{}] != "
             "pkg_channel_id[{}]",
             pipe_id, result.channel_id());
    return;
  }
  // After a failure the entry stays unlaunched. When this program's pipe ends, `OnPipeEnded` keeps
  // the entry, and another program may connect until the time is up.
  if (result.result() != 0) {
    ORVA_LOG(kError,
             "[OrvaDedicatedServerMgr]ReceiveGameServerInitializeResult, launch game server "
             "failed[{}]",
             result.result());
    return;
  }
  std::lock_guard lock(lock_);
  auto found = launch_games_.find(pipe_id);
  if (found == launch_games_.end()) {
    ORVA_LOG(kError,
             "[OrvaDedicatedServerMgr]ReceiveGameServerInitializeResult, can not find such "
             "pipe_id[{}]",
             pipe_id);
    return;
  }
  // From here on `Update` sends nothing more over this pipe, and its end removes the entry for
  // good.
  found->second.launched = true;
  ORVA_LOG(kTrace,
           "[OrvaDedicatedServerMgr]ReceiveGameServerInitializeResult, launch game server success "
           "for pipe_id[{}] and game_id[{}]",
           pipe_id, result.game_id());
}

void OrvaDedicatedServerMgr::ForwardDownloadRequest(uint32_t channel_id,
                                                    const GameMessage& request) {
  // The order matters: a request goes out only if it is allowed, and is remembered only if it went
  // out. In both other cases `Refuse` gets it, so the server's request isn't silently lost.
  if (downloads_.MayAsk(channel_id, request) && ForwardPackageSendToPlatform(request)) {
    downloads_.Remember(channel_id, request);
  } else {
    ServerDownloads::Refuse(channel_id, request);
  }
}

void OrvaDedicatedServerMgr::OnReceivePlatformPackage(uint32_t pipe_id,
                                                      const GameMessage& package) {
  // Packages that come over another pipe are ignored, as only the game's own pipe leads to the
  // platform.
  if (IsOwnGamePipe(pipe_id)) downloads_.OnPlatformPackage(package);
}

bool OrvaDedicatedServerMgr::ForwardPackageSendToPlatform(const GameMessage& package) {
  ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]ForwardPackageSendToPlatform, cmd = [{}]",
           static_cast<int>(package.cmd()));
  const OrvaGameID game_id = CurrentGame();
  // The pipe is found by the game's number; the pipe's number is worked out below for the log
  // only.
  if (!NamedPipeMgr::Instance().IsGameReachable(game_id)) {
    return ORVA_FAIL(
        false, "[OrvaDedicatedServerMgr]ForwardPackageSendToPlatform, pipe[{}] is not available",
        static_cast<uint32_t>(game_id) + kFirstGamePipe);
  }
  if (!NamedPipeMgr::Instance().SendToGame(game_id, package)) {
    return ORVA_FAIL(false,
                     "[OrvaDedicatedServerMgr]ForwardPackageSendToPlatform, send package failed");
  }
  ORVA_LOG(kTrace, "[OrvaDedicatedServerMgr]ForwardPackageSendToPlatform, send package success");
  // Says that the package was handed to the pipe, not that the platform has answered it.
  return true;
}

}  // namespace pelmo
