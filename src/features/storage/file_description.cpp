#include "storage/file_description.h"

#include <algorithm>
#include <utility>

#include "codec/json.h"

namespace pelmo {
namespace {

/// The members that are texts on both sides.
constexpr std::pair<const char*, std::string StorageFileDescription::*> kTexts[] = {
    {"Filename", &StorageFileDescription::Filename},
    {"Modify", &StorageFileDescription::Modify},
    {"NoUpload", &StorageFileDescription::NoUpload},
    {"Remove", &StorageFileDescription::Remove},
    {"Size", &StorageFileDescription::Size},
    {"Timestamp", &StorageFileDescription::Timestamp}};

Json::Value ToJson(const StorageFileBlock& block) {
  Json::Value json;
  json["EndPos"] = std::to_string(block.EndPos);
  json["Filename"] = block.Filename;
  json["Index"] = block.Index;
  json["Modify"] = block.Modify ? 1u : 0u;
  json["StartPos"] = std::to_string(block.StartPos);
  return json;
}

Json::Value ToJson(const StorageFileDescription& file) {
  Json::Value json;
  for (const auto& [name, text] : kTexts) json[name] = file.*text;
  json["IsStreamFile"] = file.IsStreamFile ? 1 : 0;
  Json::Value& blocks = json["FileBlocks"];
  for (const StorageFileBlock& block : file.FileBlocks) blocks.append(ToJson(block));
  return json;
}

// These functions leave the value as it is when the member is missing or can't be read.

/// Other programs may write a number or a truth value where a text belongs.
void ReadText(const Json::Value& json, std::string_view name, std::string* text) {
  const Json::Value* const member = FindJsonMember(json, name);
  if (member == nullptr) return;
  if (member->isString()) {
    *text = member->asString();
  } else if (member->isBool()) {
    *text = member->asBool() ? '1' : '0';
  } else if (member->isInt64()) {  // also one that is written as 5.0
    *text = std::to_string(member->asInt64());
  } else if (member->isNumeric()) {
    *text = member->asString();
  }
}

void ReadFlag(const Json::Value& json, std::string_view name, bool* flag) {
  std::string text = *flag ? "1" : "0";
  ReadText(json, name, &text);
  *flag = !text.empty() && text != "0";
}

/// Calls `read` for each element of a list. Null counts as an empty list. Returns false for
/// anything else.
template <typename Read>
bool ReadList(const Json::Value* list, const Read& read) {
  if (list == nullptr || (!list->isNull() && !list->isArray())) return false;
  for (const Json::Value& element : *list) read(element);
  return true;
}

StorageFileBlock ReadBlock(const Json::Value& json) {
  StorageFileBlock block;
  GetJsonUInt64(json, "StartPos", true, &block.StartPos);
  GetJsonUInt64(json, "EndPos", true, &block.EndPos);
  ReadText(json, "Filename", &block.Filename);
  GetJsonUInt(json, "Index", true, &block.Index);
  ReadFlag(json, "Modify", &block.Modify);
  return block;
}

StorageFileDescription ReadFile(const Json::Value& json) {
  StorageFileDescription file;
  for (const auto& [name, text] : kTexts) ReadText(json, name, &(file.*text));
  ReadText(json, "Version", &file.Version);
  ReadFlag(json, "IsStreamFile", &file.IsStreamFile);
  ReadList(FindJsonMember(json, "FileBlocks"),
           [&](const Json::Value& block) { file.FileBlocks.push_back(ReadBlock(block)); });
  return file;
}

}  // namespace

bool WideOrder::operator()(std::string_view a, std::string_view b) const {
  const auto [in_a, in_b] = std::ranges::mismatch(a, b);
  if (in_a == a.end() || in_b == b.end()) return in_b != b.end();
  const auto byte_a = static_cast<uint8_t>(*in_a), byte_b = static_cast<uint8_t>(*in_b);
  // Characters beyond U+FFFF, of four bytes, are pairs there that come before U+E000.
  constexpr uint8_t kFourBytes = 0xF0, kFromE000 = 0xEE;
  if (byte_a >= kFromE000 && byte_b >= kFromE000 &&
      (byte_a < kFourBytes) != (byte_b < kFourBytes)) {
    return byte_a >= kFourBytes;
  }
  return byte_a < byte_b;
}

std::string DescriptionsToText(const Descriptions& descriptions) {
  Json::Value json;
  Json::Value& list = json["DescriptionList"];
  for (const auto& [name, file] : descriptions) list.append(ToJson(file));
  return JsonValueToString(json);
}

bool ParseDescriptions(std::string_view text, Descriptions* descriptions) {
  Json::Value json;
  if (!ParseJsonString(text, &json)) return false;
  return ReadList(FindJsonMember(json, "DescriptionList"), [&](const Json::Value& element) {
    StorageFileDescription file = ReadFile(element);
    (*descriptions)[file.Filename] = std::move(file);
  });
}

}  // namespace pelmo
