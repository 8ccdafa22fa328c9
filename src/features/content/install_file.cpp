#include "content/install_file.h"

#include "base/common.h"
#include "codec/json.h"

namespace pelmo {
namespace {

struct NumberMember {
  const char* name;
  uint64_t OrvaDlcStateInfo::*value;
};
constexpr NumberMember kNumbers[] = {
    {"dlc_id", &OrvaDlcStateInfo::dlc_id},
    {"download_versionnum", &OrvaDlcStateInfo::download_version_number},
    {"finished_bytes", &OrvaDlcStateInfo::finished_bytes},
    {"total_bytes", &OrvaDlcStateInfo::total_bytes},
    {"version_num", &OrvaDlcStateInfo::version_number}};

struct TextMember {
  const char* name;
  std::string OrvaDlcStateInfo::*value;
};
constexpr TextMember kTexts[] = {{"install_path", &OrvaDlcStateInfo::install_path},
                                 {"sub_path", &OrvaDlcStateInfo::sub_path},
                                 {"version", &OrvaDlcStateInfo::version}};

/// Reads a number, which the file holds as text. A text that is no number gives 0.
bool ReadNumber(const Json::Value& object, const char* name, uint64_t* number) {
  std::string text;
  if (!GetJsonString(object, name, true, &text)) return false;
  Common::StringToU64(text, number);
  return true;
}

/// Reads a flag, which may also be written as a number.
bool ReadSwitch(const Json::Value& object, const char* name, bool* value) {
  const Json::Value* member = FindJsonMember(object, name);
  if (member == nullptr) return true;
  if (!member->isBool() && !member->isNumeric()) return false;
  *value = member->asBool();
  return true;
}

/// Reads the product's number. Other programs write its 32 bits with or without a sign.
bool ReadProductId(const Json::Value& entry, int32_t* product_id) {
  const Json::Value* member = FindJsonMember(entry, "product_id");
  if (member == nullptr) return true;
  if (member->isInt64()) {
    *product_id = static_cast<int32_t>(member->asInt64());
  } else if (member->isUInt64()) {
    *product_id = static_cast<int32_t>(member->asUInt64());
  } else {
    return false;
  }
  return true;
}

bool ReadPlayers(const Json::Value& entry, std::vector<OrvaDlcUserState>* players) {
  const Json::Value* list = FindJsonMember(entry, "install_list");
  if (list == nullptr) return true;
  if (!list->isArray()) return false;
  for (const Json::Value& element : *list) {
    const Json::Value item = WithoutNulls(element);
    OrvaDlcUserState state;
    if (!item.isObject() || !ReadNumber(item, "user_id", &state.player) ||
        !ReadSwitch(item, "is_installed", &state.installed) ||
        !GetJsonString(item, "install_time", true, &state.install_time)) {
      return false;
    }
    players->push_back(std::move(state));
  }
  return true;
}

}  // namespace

Json::Value WriteInstallEntry(const OrvaDlcStateInfo& dlc) {
  Json::Value entry;
  for (const auto& [name, value] : kNumbers) entry[name] = std::to_string(dlc.*value);
  for (const auto& [name, value] : kTexts) entry[name] = dlc.*value;
  entry["need_download"] = dlc.need_download;
  entry["product_id"] = static_cast<Json::UInt>(dlc.product_id);
  Json::Value& players = entry["install_list"];
  for (const OrvaDlcUserState& state : dlc.players) {
    if (state.player == 0) continue;
    Json::Value item;
    item["user_id"] = std::to_string(state.player);
    item["is_installed"] = state.installed;
    item["install_time"] = state.install_time;
    players.append(std::move(item));
  }
  return entry;
}

std::optional<OrvaDlcStateInfo> ReadInstallEntry(const Json::Value& json) {
  const Json::Value entry = WithoutNulls(json);
  OrvaDlcStateInfo dlc;
  bool good = entry.isObject();
  for (const auto& [name, value] : kNumbers) good = good && ReadNumber(entry, name, &(dlc.*value));
  for (const auto& [name, value] : kTexts) {
    good = good && GetJsonString(entry, name, true, &(dlc.*value));
  }
  good = good && ReadSwitch(entry, "need_download", &dlc.need_download) &&
         ReadProductId(entry, &dlc.product_id) && ReadPlayers(entry, &dlc.players);
  return good ? std::optional(std::move(dlc)) : std::nullopt;
}

}  // namespace pelmo
