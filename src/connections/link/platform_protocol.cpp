/*
 * Converts the messages exchanged with the client to JSON and back, and builds the enciphered
 * announcement of a game. Writing goes from `ToText` through `ToJson` to the nested parts, and
 * omits most fields that hold their default. Reading starts with the command, because it decides
 * which nested part must be present. A reader that returns false may already have filled some
 * fields, so its object should then be dropped.
 */
#include "link/platform_protocol.h"

#include "base/log.h"
#include "codec/digest.h"
#include "codec/encoding.h"
#include "codec/json.h"
#include "codec/string_encoder.h"
#include "core/program_signer.h"
#include "platform/process.h"

namespace pelmo {
namespace {

// Numbers of 64 bits travel as text, since a JSON reader that uses doubles loses digits above
// 2^53. Zero is left out, which matches the fields' default.
void SetNumber(Json::Value* json, const char* name, uint64_t value) {
  if (value != 0) (*json)[name] = std::to_string(value);
}

void SetText(Json::Value* json, const char* name, const std::string& text) {
  if (!text.empty()) (*json)[name] = text;
}

// The check for an object comes first, because JsonCpp doesn't allow looking up a name in an array
// or a text. One bad item refuses the whole list, and the items read until then stay in `states`.
bool ReadStates(const Json::Value& json, std::vector<PlatformSDKGameState>* states) {
  if (!json.isObject() || !json["game_info_list"].isArray()) return false;
  for (const Json::Value& item : json["game_info_list"]) {
    if (!states->emplace_back().FromJson(item)) return false;
  }
  return true;
}

// Reads into a new object and hands it over only when it is complete, so a failure leaves `push`
// as it was.
bool ReadPush(const Json::Value& json, std::shared_ptr<PlatformSDKProtocolServerPush>* push) {
  if (!json.isObject()) return false;
  auto read = std::make_shared<PlatformSDKProtocolServerPush>();
  if (!read->FromJson(json["server_push"])) return false;
  *push = std::move(read);
  return true;
}

/// The name of the program's signer, in the form that the client compares.
std::string SignOf(std::string_view signer) { return BytesToHexString(Md5Digest(signer)); }

}  // namespace

Json::Value PlatformSDKGameState::ToJson() const {
  Json::Value json;
  json["game_id"] = std::to_string(game_id);
  json["state"] = static_cast<int32_t>(state);
  return json;
}

// `game_id` has to be text here, as `ToJson` writes it: "1" is read, a plain 1 is refused.
bool PlatformSDKGameState::FromJson(const Json::Value& json) {
  return ReadJsonUInt64Text(json, "game_id", &game_id) && ReadJsonUInt(json, "state", &state);
}

Json::Value PlatformSDKProtocolServerPush::ToJson() const {
  Json::Value json;
  json["type"] = static_cast<int32_t>(type);
  json["message"] = message;
  json["message_length"] = message_length;
  return json;
}

bool PlatformSDKProtocolServerPush::FromJson(const Json::Value& json) {
  return ReadJsonUInt(json, "type", &type) && ReadJsonString(json, "message", &message) &&
         ReadJsonUInt(json, "message_length", &message_length);
}

Json::Value PlatformSDKProtocol::ToJson() const {
  Json::Value json(Json::objectValue);
  json["cmd"] = static_cast<int32_t>(cmd);
  json["err_code"] = std::to_string(err_code);
  SetText(&json, "err_msg", err_msg);
  SetNumber(&json, "pelmo_id", pelmo_id);
  SetNumber(&json, "game_id", game_id);
  SetNumber(&json, "orva_id", orva_id);
  SetNumber(&json, "seq_id", seq_id);
  SetText(&json, "login_location_url", login_location_url);
  SetText(&json, "nick_name", nick_name);
  SetText(&json, "head_pic", head_pic);
  // The two flags have opposite defaults, so each is written only when it differs: this one when
  // false, the next when true.
  if (!need_query_orva_id) json["need_query_orva_id"] = false;
  if (is_pending_launch_game) json["is_pending_launch_game"] = true;
  SetText(&json, "login_url", login_url);
  if (cmd == kGameStatesPush) {
    // Written even when there are no states, because `ReadStates` refuses a message without the
    // array.
    Json::Value& list = json["game_info_list"] = Json::Value(Json::arrayValue);
    for (const PlatformSDKGameState& state : game_info_list) list.append(state.ToJson());
  }
  if (cmd == kServerPush && server_push) json["server_push"] = server_push->ToJson();
  return json;
}

std::string PlatformSDKProtocol::ToText() const { return ToJson().toStyledString(); }

bool PlatformSDKProtocol::FromJson(const Json::Value& json) {
  if (!ReadJsonUInt(json, "cmd", &cmd)) return false;
  if (cmd == kGameStatesPush && !ReadStates(json, &game_info_list)) return false;
  if (cmd == kServerPush && !ReadPush(json, &server_push)) return false;
  // A missing field is no error, but one of the wrong kind is: without `seq_id` a message can be
  // read, with 1.5 as its `seq_id` it is refused.
  constexpr bool kMayBeMissing = true;
  return GetJsonUInt64(json, "pelmo_id", kMayBeMissing, &pelmo_id) &&
         GetJsonUInt64(json, "game_id", kMayBeMissing, &game_id) &&
         GetJsonUInt64(json, "orva_id", kMayBeMissing, &orva_id) &&
         GetJsonUInt64(json, "seq_id", kMayBeMissing, &seq_id) &&
         GetJsonUInt64(json, "err_code", kMayBeMissing, &err_code) &&
         GetJsonString(json, "err_msg", kMayBeMissing, &err_msg) &&
         GetJsonString(json, "nick_name", kMayBeMissing, &nick_name) &&
         GetJsonString(json, "head_pic", kMayBeMissing, &head_pic) &&
         GetJsonBool(json, "need_query_orva_id", kMayBeMissing, &need_query_orva_id) &&
         GetJsonString(json, "login_url", kMayBeMissing, &login_url) &&
         GetJsonString(json, "login_location_url", kMayBeMissing, &login_location_url) &&
         GetJsonBool(json, "is_pending_launch_game", kMayBeMissing, &is_pending_launch_game);
}

std::optional<std::string> MakeAnnouncement(uint64_t game_id, bool dev_mode) {
  const std::string& signer = ProgramSigner();
  // In development an empty signer passes, and the announcement then carries the digest of that
  // empty name.
  if (signer.empty() && !dev_mode) {
    ORVA_LOG(kError, "[PelmoConnector]a game that is not signed needs --orva_dev_mode");
    return std::nullopt;
  }

  Json::Value json;
  json["dev_mode"] = dev_mode;
  json["game_id"] = std::to_string(game_id);
  json["pid"] = platform::CurrentProcessId();
  json["sign"] = SignOf(signer);
  std::string text = json.toStyledString();
  // Enciphers the text in place. A failure also gives nothing, so the caller can't tell it from an
  // unsigned program.
  if (!EncryptString(&text)) return std::nullopt;
  return text;
}

}  // namespace pelmo
