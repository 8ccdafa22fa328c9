#include "game/web_records.h"

#include "codec/json.h"

namespace pelmo {
namespace {

/// The member as text; empty when there is none.
OrvaBaseString TextOf(const Json::Value& item, std::string_view name) {
  std::string text;
  ReadJsonString(item, name, &text);
  return text;
}

}  // namespace

void GameListByPlatformRequest::ToJson(Json::Value* json) const {
  (*json)["platform_game_id"] = std::to_string(platform_game_id);
}

void GameInfoByGameIdRequest::ToJson(Json::Value* json) const {
  Json::Value& ids = (*json)["game_ids"] = Json::Value(Json::arrayValue);
  for (OrvaGameID id : game_ids) ids.append(std::to_string(id));
  for (const std::string& filter : filters) (*json)["filters"].append(filter);
}

bool GameAnswer::ReadHead(const Json::Value& json) {
  if (!json.isObject() || !ReadJsonUInt(json["result"], "error_code", &error_code)) return false;
  ReadJsonString(json["result"], "error_message", &error_message);
  return !json.isMember("items") || json["items"].isArray();
}

bool GameListByPlatformResponse::FromJson(const Json::Value& json) {
  if (!ReadHead(json)) return false;
  for (const Json::Value& item : json["items"]) {
    OrvaGameID game_id = 0;
    if (!ReadJsonUInt64Text(item, "game_id", &game_id)) return false;
    game_ids.insert(game_id);
  }
  return true;
}

bool GameInfoByGameIdResponse::FromJson(const Json::Value& json) {
  if (!ReadHead(json)) return false;
  for (const Json::Value& item : json["items"]) {
    OrvaGameInfo game;
    if (!ReadJsonUInt64Text(item, "game_id", &game.game_id)) continue;
    game.game_name = TextOf(item, "game_name");
    game.comments = TextOf(item, "comments");
    game.banner_icon_url = TextOf(item, "banner_icon_url");
    game.poster_url_v = TextOf(item, "poster_url_v");
    items.push_back(std::move(game));
  }
  return true;
}

}  // namespace pelmo
