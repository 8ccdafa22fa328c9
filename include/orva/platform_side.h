// The platform's side: for the platform's program, which starts games and serves them as a part of
// the platform's client. It does the following, all on the thread that calls `OrvaFireEvents`.
//
//  1. It starts the library with `OrvaInitialize`, for game 0, and calls `Begin` before the first
//     `OrvaFireEvents`.
//  2. It makes the calls to the servers that games cannot make: each comes as an event
//     `kOrvaCsProtocolQueryTask` ("orva/query_protocol_mgr.h"). Without a handler for this event,
//     they fail at once.
//  3. It gives the ticket of the account that is signed in to `SetTicket`, and each new one.
//  4. For each process of a game it calls `AddGame`, and `RemoveGame` when the process has ended. A
//     game opens its pipe when it has its link to the client (docs/processes.md).
//  5. It carries the player's saves before a game starts and after it has ended
//     ("orva/remote_storage.h"). When the client starts while games are running, it must first call
//     `AddGame` for each of them: otherwise a download would replace the saves they are using.
//  6. It starts the program that shows pages and notices above games, and names it to `SetOverlay`.
//
// The library makes the downloads that games ask for. Only games start dedicated servers: this
// program is game 0, which has none, so `GetLaunchAppParameters` ("orva/utils.h") refuses that.
//
// Messages are passed as their bytes; the schemas are in schemas/. Classes for them must be made
// with `protoc --cpp_out=lite:FOLDER`: full ones have the same names as those of the library, and
// libprotobuf takes each name once.
#pragma once

#include <array>
#include <cstdint>

#include "orva/base_string.h"
#include "orva/event.h"
#include "orva/export.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

#pragma pack(push, 1)

/// The ticket of a platform account, as the platform hands it out.
struct OrvaTicketInfo {
  std::uint32_t status = 0;   // 0: the ticket is good
  std::uint64_t user_id = 0;  // the account
  std::array<std::uint8_t, 16> session_key{};
  std::uint8_t reserved = 0;
  std::uint32_t ticket_length = 0;
  std::array<char, 256> ticket{};
  std::uint32_t client_random = 0;
  std::uint32_t server_random = 0;
  std::uint32_t agent_client_type = 0;
  std::uint32_t login_account_type = 0;
  std::array<char, 24> home_region{};  // ends with a zero
  std::uint32_t client_type = 0;
};

#pragma pack(pop)

static_assert(sizeof(OrvaTicketInfo) == 333);

/// A reply of the platform's servers could not be read.
struct ReportErrorLogEvent : OrvaEvent<kReportErrorLogEvent> {
  OrvaGameID failed_game_id = 0;
  std::int32_t error_number = 0;
  OrvaBaseString text;       // empty
  std::uint32_t number = 0;  // always 0
};

/// A player has gone into a source of players that others can join, or left it.
struct OrvaFriendsSourceUpdate : OrvaEvent<kOrvaFriendsSourceUpdate> {
  OrvaResult update_result = kFailure;
  bool is_in_source = false;
};

class IOrvaPlatformSideListener {
 public:
  // Games implement this interface: it never gets another operation.

  /// What games send and the library does not handle itself; also how players answer the notices
  /// above a game, and which mods this program has asked for with `IOrvaSpaceWork::StartSync`: then
  /// `process` is 0. `package` is an `OrvaGameMessage`. A program that shows a text window itself,
  /// since there is no overlay, tells the game so within five seconds (docs/processes.md): else the
  /// game hears that there is none.
  virtual void OnGamePackage(OrvaGameID game_id, std::uint32_t process,
                             const OrvaBaseString& package) = 0;

 protected:
  ~IOrvaPlatformSideListener() = default;
};

class OrvaPlatformSide {
 public:
  // Games call these operations by position: a new one comes last.

  ORVA_API static OrvaPlatformSide& Instance();

  /// Makes this process the platform's. Nothing else here does anything before that.
  virtual OrvaResult Begin() = 0;

  /// There is one. Null takes it away.
  virtual void SetListener(IOrvaPlatformSideListener* listener) = 0;

  /// The library's own calls to the servers carry it. Its account is signed in until another one's
  /// ticket comes. `kErrorInvalidParam` for one that is not good. The other two are for the
  /// platform's web pages; an empty one stays as it was.
  virtual OrvaResult SetTicket(const OrvaTicketInfo& ticket, const OrvaBaseString& web_ticket = {},
                               const OrvaBaseString& business_ticket = {}) = 0;

  /// Connects to the process as soon as it has opened its pipe and nothing replaces the game's
  /// saves any more, and again when the pipe has ended. Each time it is first told
  /// `initialize_info`, an `OrvaGameInitializeInfo`: who plays, his ticket, where things are. Call
  /// it again when that changes. Its `user_data_path` is a folder for this player and this game
  /// alone. `kErrorInvalidParam` also when it is too long for a package.
  ///
  /// A running game keeps its player until it switches itself, even when it is told of another one.
  /// So end games before another player signs in: until then, the saves of these players can't all
  /// be checked, and each game may be told the other player's content.
  virtual OrvaResult AddGame(OrvaGameID game_id, std::uint32_t process,
                             const OrvaBaseString& initialize_info) = 0;
  /// `crashed`: the player is asked about the saves that this process has left.
  virtual void RemoveGame(OrvaGameID game_id, std::uint32_t process, bool crashed = false) = 0;

  /// Whether the servers can be reached, for this process and its games. At first they can.
  virtual void SetOnline(bool online) = 0;

  /// Sends an `OrvaGameMessage` to all processes of the game. `kFailure` when none is connected.
  virtual OrvaResult SendToGame(OrvaGameID game_id, const OrvaBaseString& package) = 0;

  /// The process runs, and shows what games ask for (docs/processes.md) until it ends. Without one
  /// they are told that it cannot be shown. 0 when there shall be none any more.
  virtual OrvaResult SetOverlay(std::uint32_t process) = 0;
  /// Shows something above a game, such as a notice: an `OrvaGameMessage` as the game itself would
  /// send it. `kFailure` when nobody is there to show it.
  virtual OrvaResult SendToOverlay(const OrvaBaseString& package) = 0;

  /// The player is shown to others under `display_id`. `AsyncGetPlayersInfo`
  /// ("orva/query_protocol_mgr.h") takes either identifier, and answers with the one it was given.
  virtual OrvaResult SetDisplayID(OrvaID orva_id, OrvaID display_id) = 0;

  /// Sets the proxy and the client certificate with which this program itself reaches the servers,
  /// also for downloads that games ask for: an `OrvaProxyInfo` and an `OrvaCertificateInfo`, both
  /// empty for none. `AddGame` sets here what it tells the game of them. So this is needed only for
  /// transfers before the first game, such as those of the player's saves.
  virtual OrvaResult SetNetwork(const OrvaBaseString& proxy_info,
                                const OrvaBaseString& certificate_info = {}) = 0;

 protected:
  ~OrvaPlatformSide() = default;
};

}  // namespace pelmo
