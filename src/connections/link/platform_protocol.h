// The messages between the library and the platform's client: JSON over their pipe, and the
// announcement by which the client learns of a game.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace pelmo {

enum PlatformCommand : uint32_t {
  kLoginCommand = 1,       // hand over a login address; the answer says where it led
  kLaunchGameCommand = 3,  // answered
  kGameLaunchedPush = 5,
  kGameExitedPush = 6,
  kQueryGameStatesCommand = 7,  // answered by the next one
  kGameStatesPush = 8,
  kServerPush = 9,
  kQueryUserCommand = 10,  // who is signed in to the client
};

struct PlatformSDKGameState {
  uint64_t game_id = 0;
  uint32_t state = 0;

  Json::Value ToJson() const;
  bool FromJson(const Json::Value& json);
};

struct PlatformSDKProtocolServerPush {
  uint32_t type = 0;
  std::string message;
  uint32_t message_length = 0;

  Json::Value ToJson() const;
  bool FromJson(const Json::Value& json);
};

struct PlatformSDKProtocol {
  uint32_t cmd = 0;
  uint64_t err_code = 0;
  std::string err_msg;
  uint64_t pelmo_id = 0;  // the user's platform account
  uint64_t game_id = 0;
  uint64_t orva_id = 0;
  uint64_t seq_id = 0;  // the same in a request and its answer; 0 in what the client pushes
  std::string nick_name;
  std::string head_pic;
  bool need_query_orva_id = true;
  std::string login_url;
  std::string login_location_url;
  std::vector<PlatformSDKGameState> game_info_list;
  std::shared_ptr<PlatformSDKProtocolServerPush> server_push;
  bool is_pending_launch_game = false;

  Json::Value ToJson() const;
  /// False when the JSON is no message; the fields are then partly filled.
  bool FromJson(const Json::Value& json);

  /// The text that goes over the pipe.
  std::string ToText() const;
};

/// The enciphered announcement of a game. Nothing when the game's program isn't signed: only games
/// in development may run like that. Called on a worker, since the first call reads the whole
/// program for its signature.
std::optional<std::string> MakeAnnouncement(uint64_t game_id, bool dev_mode);

}  // namespace pelmo
