// How the platform's own program starts a game. It fetches the player's saves, tells the game who
// the player is, shows pages and notices above the game, and uploads the saves at the end.
//
//   launcher LIBRARY SERVERS OVERLAY FOLDER HOUR GAME [ARGUMENT...]
//
// OVERLAY is the program that shows pages and notices. FOLDER holds the player's files on this
// machine. HOUR is the time in seconds after which a notice tells the player to rest. This example
// leaves out two tasks of such a program: it sells no additional content ("orva/dlc.h"), and makes
// no calls for games that can't reach the servers themselves ("orva/query_protocol_mgr.h"). Each of
// these calls therefore fails at once.
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <iostream>
#include <string>

#include "game.h"
#include "orva/http_session.h"
#include "orva/platform_side.h"
#include "orva/remote_storage.h"
#include "orva/storage.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace {

using namespace orva::orva_game_protocol;
using Clock = std::chrono::steady_clock;

constexpr std::uint64_t kAccount = 900001;    // the person who is signed in to the platform
constexpr pelmo::OrvaID kPlayer = 700001;     // the same person as a player of this game
constexpr std::uint32_t kQuota = 100 * 1024;  // room for the player's saves, in KiB

/// Fetches a page and answers its body; empty when that fails.
std::string Get(const pelmo::OrvaLibrary& orva, const std::string& address) {
  auto* web = orva.Component<pelmo::OrvaHttpSessionHelper>();
  pelmo::IOrvaHttpSession* session = web->CreateHttpSession();
  Answer<pelmo::OrvaHttpSessionResponse> reply(orva);
  const auto* came = reply.To(session->AsyncSendHttpSessionRequest(address, ""));
  session->Release();
  if (came == nullptr) return "";
  pelmo::IOrvaHttpResponse* response = web->CreateHttpResponse(came->response);
  const std::string body(std::string_view(response->GetResponseBody()));
  response->Release();
  return body;
}

/// Sets the account's ticket. A real platform gets it when its user signs in; here the sandbox
/// issues it.
bool SetTicket(const pelmo::OrvaLibrary& orva, const std::string& servers) {
  const std::string record =
      Get(orva, servers + "/sandbox/ticket?for=platform&account=" + std::to_string(kAccount));
  pelmo::OrvaTicketInfo ticket;
  if (record.size() != sizeof ticket) return false;
  std::memcpy(&ticket, record.data(), sizeof ticket);
  return orva.Component<pelmo::OrvaPlatformSide>()->SetTicket(ticket) == pelmo::kSuccess;
}

/// The first message to the game: its player, folders and tickets.
std::string Greeting(const pelmo::OrvaLibrary& orva, const std::string& servers,
                     const std::string& folder) {
  OrvaGameInitializeInfo info;
  info.set_orva_ip("127.0.0.1");
  info.set_orva_port(80);
  info.set_game_id(kGameId);
  info.set_orva_id(kPlayer);
  info.set_hvb_id(kAccount);
  info.set_nick_name("Ada");
  info.set_user_data_path(folder);
  info.set_quota(kQuota);
  info.mutable_game_authority_info()->ParseFromString(  // with it the game can call the servers
      Get(orva, servers + "/sandbox/ticket?for=platform&player=" + std::to_string(kPlayer) +
                    "&game=" + std::to_string(kGameId)));
  return info.SerializeAsString();
}

/// Starts a program, and answers its process; 0 when it can't be started. `files` changes the files
/// that the program inherits.
pid_t Run(char** command, const posix_spawn_file_actions_t* files = nullptr) {
  pid_t process = 0;
  const int error = posix_spawnp(&process, command[0], files, nullptr, command, environ);
  return error == 0 ? process : 0;
}

/// Starts the overlay. It ends when its input is closed, and so also when this process is killed.
bool StartOverlay(const pelmo::OrvaLibrary& orva, char* program) {
  int input[2];
  if (pipe2(input, O_CLOEXEC) != 0) return false;
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, input[0], STDIN_FILENO);
  posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
  char* command[] = {program, nullptr};
  const pid_t overlay = Run(command, &files);
  posix_spawn_file_actions_destroy(&files);
  close(input[0]);
  return overlay != 0 && orva.Component<pelmo::OrvaPlatformSide>()->SetOverlay(
                             static_cast<std::uint32_t>(overlay)) == pelmo::kSuccess;
}

/// The player's saves of this game, on this machine and in the cloud.
class Saves {
 public:
  Saves(const pelmo::OrvaLibrary& orva, const std::string& folder)
      : orva_(orva), storage_(orva.Component<pelmo::StorageHvbHelper>()->CreateRemoteStorage()) {
    pelmo::RemoteStorageGameInfo info;
    info.game_id = kGameId;
    info.user_id = kPlayer;
    info.file_path = folder + "/cloud_storage";
    info.total_quota = kQuota * 1024;
    storage_->Initial(info);
  }
  ~Saves() { storage_->Release(); }
  Saves(const Saves&) = delete;
  Saves& operator=(const Saves&) = delete;

  /// Brings the saves up to date, here before a game and in the cloud after it. False before a game
  /// means that the game must not start: the player would go on from old saves, or from none.
  bool Carry(bool before_game) {
    Answer<pelmo::StorageBeginSyncResult> check(orva_);
    storage_->BeginSynchronize(before_game, true);
    const pelmo::StorageBeginSyncResult& found = check.Next([] {});
    switch (found.code) {
      case 0:
        return true;
      case pelmo::kSDKErrorSyncNeedDownload:
        return Download();
      case pelmo::kSDKErrorSyncNeedUpload:
        return Upload() || before_game;  // the check after the game tries again
      case pelmo::kSDKErrorSyncConflict:
      case pelmo::kSDKErrorGameCrash:
        return found.has_server_file ? AskPlayer() : Upload();
      case pelmo::kSDKErrorSyncError:
        // Offline, or beside a process of the game that was started offline, the player goes on
        // with the saves on this machine. A later check uploads them.
        return before_game;
      default:
        return false;
    }
  }

 private:
  /// Only the player knows which saves are better: after a conflict both sides have new ones, and
  /// after a crash those on this machine may be damaged. Without an answer nothing is replaced
  /// yet: the next start asks again if both sides have new saves, and otherwise uploads these. A
  /// real program also shows how old the saves are.
  bool AskPlayer() {
    Say("Which saves do you want to keep? Write \"cloud\" or \"here\"");
    for (std::string answer; std::getline(std::cin, answer);) {
      if (answer == "cloud") return Download();
      if (answer == "here") return Upload();
    }
    return false;
  }

  bool Download() {
    return Transfer<pelmo::StorageDownloadResult>(&pelmo::IOrvaStorage::SynClientFromSvr,
                                                  "Fetched your saves from the cloud");
  }
  bool Upload() {
    return Transfer<pelmo::StorageUploadResult>(&pelmo::IOrvaStorage::SynSvrFromClient,
                                                "Your saves are in the cloud");
  }

  template <class Result>
  bool Transfer(void (pelmo::IOrvaStorage::*begin)(), const char* success) {
    Answer<Result> end(orva_);
    (storage_->*begin)();
    if (end.Next([] {}).code != 0) return false;
    Say(success);
    return true;
  }

  const pelmo::OrvaLibrary& orva_;
  pelmo::IOrvaStorage* const storage_;
};

void ShowNotice(const pelmo::OrvaLibrary& orva) {
  constexpr std::uint32_t kOneHour = 8;
  OrvaGameMessage package;
  package.set_cmd(ORVA_GT_SHOW_POPUP_WINDOW);
  OrvaShowPopupWindow& notice = *package.mutable_show_popup_window();
  notice.set_game_id(kGameId);
  notice.set_window_type(kOneHour);
  notice.set_custom_param(
      R"({"aas_1_hour_msg": "You have been on the lake for an hour.<br>Stretch your legs!"})");
  orva.Component<pelmo::OrvaPlatformSide>()->SendToOverlay(package.SerializeAsString());
}

/// Plays one game from its start to its end. False when it ends badly.
bool Play(const pelmo::OrvaLibrary& orva, const std::string& greeting, std::chrono::seconds hour,
          char** command) {
  auto* platform = orva.Component<pelmo::OrvaPlatformSide>();
  const pid_t game = Run(command);
  const auto process = static_cast<std::uint32_t>(game);
  if (game == 0 || platform->AddGame(kGameId, process, greeting) != pelmo::kSuccess) return false;

  auto next_notice = Clock::now() + hour;
  int status = 0;
  while (waitpid(game, &status, WNOHANG) != game) {
    if (Clock::now() > next_notice) {
      ShowNotice(orva);
      next_notice += std::chrono::hours(1);
    }
    orva.FireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  platform->RemoveGame(kGameId, process, !WIFEXITED(status));
  return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 7) {
    return Fail("usage: launcher LIBRARY SERVERS OVERLAY FOLDER HOUR GAME [ARGUMENT...]");
  }
  const std::string servers = argv[2], folder = argv[4];
  const std::chrono::seconds hour(std::atoi(argv[5]));
  pelmo::OrvaLibrary orva(argv[1]);
  if (!Start(orva, 0)) return Fail("the library does not start");
  if (orva.Component<pelmo::OrvaPlatformSide>()->Begin() != pelmo::kSuccess) {
    return Fail("this is not the platform's program");
  }
  if (!SetTicket(orva, servers)) return Fail("nobody is signed in");
  if (!StartOverlay(orva, argv[3])) return Fail("the overlay does not start");

  Saves saves(orva, folder);
  if (!saves.Carry(true)) return Fail("the newest saves are not on this machine");
  const bool has_ended_well = Play(orva, Greeting(orva, servers, folder), hour, argv + 6);
  SetTicket(orva, servers);  // the old ticket may have ended during a long game
  const bool are_stored = saves.Carry(false);
  orva.Finalize();
  if (!has_ended_well) return Fail("the game has failed");
  return are_stored ? 0 : Fail("the saves stay on this machine");
}
