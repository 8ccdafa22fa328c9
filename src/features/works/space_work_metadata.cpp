// Operations on a work's metadata.
#include <set>

#include "base/log.h"
#include "codec/json.h"
#include "codec/text_number.h"
#include "works/space_work.h"

namespace pelmo {

// Reads the key-value pairs in the servers' record. Games see their own keys through `GetMetadata`
// and `GetAllMetadata`, while reserved keys are hidden from them. Languages and associated games
// are stored as text lists under such separate keys, which the typed getters fetch with
// `FindMetadata` and parse. Nothing here requests data, so the answers depend on an earlier
// refresh with metadata.
OrvaResult SpaceWork::GetMetadata(const OrvaBaseString& key, OrvaBaseString* value) {
  ORVA_LOG(kTrace, "[SpaceWork][GetMetadata]called");
  if (value == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][GetMetadata]value = NULL");
  }
  if (IsReservedKey(key.text())) {
    return ORVA_FAIL(kErrorReservedKey, "[SpaceWork][GetMetadata]key arg is not valid custom key");
  }
  // The value is copied while the record is guarded, because a refresh on another thread may clear
  // the map and end the entry.
  const bool found = record_.With([&](const SpaceWorkRecord& record) {
    const auto entry = record.metadata.find(key.text());
    if (entry == record.metadata.end()) return false;
    *value = entry->second;
    return true;
  });
  return found ? kSuccess
               : ORVA_FAIL(kFailure, "[SpaceWork][GetMetadata]can not find such key-value data");
}

OrvaResult SpaceWork::GetAllMetadata(OrvaArray<OrvaMetadataPair>* metadata) {
  ORVA_LOG(kTrace, "[SpaceWork][GetAllMetadata]called");
  if (metadata == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][GetAllMetadata]metadata = NULL");
  }
  record_.With([&](const SpaceWorkRecord& record) {
    for (const auto& [key, value] : record.metadata) {
      if (!IsReservedKey(key)) metadata->PushBack({key, value});
    }
  });
  return kSuccess;
}

// A missing or malformed list still succeeds and adds nothing. Elements that aren't texts are
// skipped: ["en", 5, "de"] gives "en" and "de".
OrvaResult SpaceWork::GetLanguages(OrvaArray<OrvaBaseString>* languages) {
  ORVA_LOG(kTrace, "[SpaceWork][GetLanguages]called");
  if (languages == nullptr) {
    ORVA_LOG(kTrace, "[SpaceWork][GetLanguages]languages = NULL");
    return kErrorInvalidParam;
  }
  const std::string text = FindMetadata(kLanguagesKey);
  Json::Value list;
  if (text.empty()) {
    ORVA_LOG(kTrace, "[SpaceWork][GetLanguages]can not find languages");
  } else if (!ParseJsonString(text, &list) || !list.isArray()) {
    ORVA_LOG(kTrace, "[SpaceWork][GetLanguages]languages format is invalid");
  } else {
    for (const Json::Value& language : list) {
      if (language.isString()) languages->PushBack(language.asString());
    }
  }
  return kSuccess;
}

OrvaResult SpaceWork::GetAssociatedGameIDs(OrvaArray<OrvaGameID>* games) {
  ORVA_LOG(kTrace, "[SpaceWork][GetAssociatedGameIDs]called");
  if (games == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][GetAssociatedGameIDs]input is NULL");
  }
  const std::string text = FindMetadata(kGamesKey);
  if (text.empty()) return kSuccess;
  // The set drops duplicates and sorts as text, so "100" comes before "20".
  std::set<std::string> ids;
  if (!ReadTextSet(text, &ids)) {
    return ORVA_FAIL(kFailure, "[SpaceWork][GetAssociatedGameIDs]no list of texts");
  }
  for (const std::string& id : ids) {
    // A text without a leading number becomes 0 instead of being left out.
    const auto number = ReadLeadingNumber(id);
    games->PushBack(number ? number->value : 0);
  }
  return kSuccess;
}

// A key with an empty value looks the same as an unknown key.
std::string SpaceWork::FindMetadata(const std::string& key) const {
  return record_.With([&](const SpaceWorkRecord& record) {
    const auto entry = record.metadata.find(key);
    return entry != record.metadata.end() ? entry->second : std::string();
  });
}

}  // namespace pelmo
