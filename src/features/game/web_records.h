// Requests about games to the platform's web site, and its answers.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "orva/game_helper.h"
#include "orva/id.h"

namespace pelmo {

/// Asks for all games of the platform on which this game runs.
struct GameListByPlatformRequest {
  OrvaGameID platform_game_id = 0;

  void ToJson(Json::Value* json) const;
};

struct GameInfoByGameIdRequest {
  std::vector<OrvaGameID> game_ids;
  std::vector<std::string> filters;  // the members that are wanted

  void ToJson(Json::Value* json) const;
};

struct GameAnswer {
  uint32_t error_code = 0;
  std::string error_message;

 protected:
  /// False when the JSON is no valid answer.
  bool ReadHead(const Json::Value& json);
};

struct GameListByPlatformResponse : GameAnswer {
  std::set<OrvaGameID> game_ids;

  /// False also when a single item has no identifier.
  bool FromJson(const Json::Value& json);
};

struct GameInfoByGameIdResponse : GameAnswer {
  std::vector<OrvaGameInfo> items;

  /// Items without an identifier are skipped.
  bool FromJson(const Json::Value& json);
};

}  // namespace pelmo
