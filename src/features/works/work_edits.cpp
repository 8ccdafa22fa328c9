#include "works/work_edits.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "codec/json.h"
#include "platform/text.h"

namespace pelmo {
namespace {

constexpr std::string_view kReservedPrefix = "orva";

std::string TextOfSet(const std::set<std::string>& texts) {
  Json::Value list = Json::arrayValue;
  for (const std::string& text : texts) list.append(text);
  return JsonValueToString(list);
}

}  // namespace

SpaceWorkEdits SpaceWorkEdits::Take() {
  SpaceWorkEdits kept;
  kept.name = name;
  kept.description = description;
  kept.preview = preview;
  kept.version = version;
  kept.share_level = share_level;
  kept.content_folder = content_folder;
  kept.content_base_dir = content_base_dir;
  return std::exchange(*this, std::move(kept));
}

bool ReadTextSet(std::string_view json, std::set<std::string>* texts) {
  Json::Value list;
  if (!ParseJsonString(json, &list) || !list.isArray() ||
      !std::ranges::all_of(list, [](const Json::Value& text) { return text.isString(); })) {
    return false;
  }
  for (const Json::Value& text : list) texts->insert(text.asString());
  return true;
}

std::map<std::string, std::string> MergeMetadata(const ::orva::SpaceWorkItem& item,
                                                 const SpaceWorkEdits& edits) {
  std::map<std::string, std::string> metadata;
  for (const auto& pair : item.metadatas()) metadata[pair.key()] = pair.value();
  for (const auto& [key, value] : edits.metadata) metadata[key] = value;
  for (const std::string& key : edits.removed_metadata_keys) metadata.erase(key);

  std::set<std::string> games;
  if (const auto known = metadata.find(kGamesKey);
      known != metadata.end() && !ReadTextSet(known->second, &games)) {
    ORVA_LOG(kError, "[SpaceWork][Upload]Error parse meta json from game_ids_denpendcies {}",
             known->second);
  }
  games.insert(edits.added_game_ids.begin(), edits.added_game_ids.end());
  for (const std::string& game : edits.removed_game_ids) games.erase(game);
  metadata[kGamesKey] = TextOfSet(games);
  return metadata;
}

bool IsReservedKey(std::string_view key) {
  return platform::SameName(key.substr(0, kReservedPrefix.size()), kReservedPrefix);
}

}  // namespace pelmo
