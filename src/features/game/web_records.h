// What the platform's web site is asked about games, and what it answers.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "orva/game_helper.h"
#include "orva/id.h"

namespace pelmo {

/// Which games does the platform have, on which this one runs?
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
  /// False for what is no answer.
  bool ReadHead(const Json::Value& json);
};

struct GameListByPlatformResponse : GameAnswer {
  std::set<OrvaGameID> game_ids;

  /// One item without an identifier spoils them all.
  bool FromJson(const Json::Value& json);
};

struct GameInfoByGameIdResponse : GameAnswer {
  std::vector<OrvaGameInfo> items;

  /// Items without an identifier are passed over.
  bool FromJson(const Json::Value& json);
};

}  // namespace pelmo
