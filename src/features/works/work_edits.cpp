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

void SpaceWorkEdits::AddMissing(const SpaceWorkEdits& earlier) {
  // Members that `Take` doesn't clear need no copy: they have the earlier value, or a newer one.
  const auto is_missing = [&](ChangeMark mark) { return earlier.Has(mark) && !Has(mark); };
  if (is_missing(ChangeMark::kTags)) tags = earlier.tags;
  if (is_missing(ChangeMark::kPreview)) remove_preview = earlier.remove_preview;
  if (is_missing(ChangeMark::kAdditionalPreviews)) {
    additional_previews = earlier.additional_previews;
  }
  if (is_missing(ChangeMark::kContent)) {
    content_files = earlier.content_files;
    known_version = earlier.known_version;
  }
  if (is_missing(ChangeMark::kAssociatedWorks)) associated_works = earlier.associated_works;

  for (const std::string& key : earlier.removed_metadata_keys) {
    if (!metadata.contains(key)) removed_metadata_keys.insert(key);
  }
  for (const auto& [key, value] : earlier.metadata) {
    if (!removed_metadata_keys.contains(key)) metadata.emplace(key, value);
  }
  if (!has_games) {
    added_game_ids = earlier.added_game_ids;
    removed_game_ids = earlier.removed_game_ids;
    has_games = earlier.has_games;
  }
  marks.insert(earlier.marks.begin(), earlier.marks.end());
  may_be_stored = earlier.may_be_stored;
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
