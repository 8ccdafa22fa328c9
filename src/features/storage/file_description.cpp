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

/// Flags are numbers.
bool ReadFlag(const Json::Value& json, std::string_view name, bool* flag) {
  uint32_t number = *flag ? 1 : 0;
  if (!GetJsonUInt(json, name, true, &number)) return false;
  *flag = number != 0;
  return true;
}

/// Calls `read` for each element. A list may be null or missing.
template <typename Read>
bool ReadList(const Json::Value* list, const Read& read) {
  if (list == nullptr || list->isNull()) return true;
  return list->isArray() && std::all_of(list->begin(), list->end(), read);
}

bool ReadBlock(const Json::Value& json, StorageFileBlock* block) {
  return json.isObject() && GetJsonUInt64(json, "StartPos", true, &block->StartPos) &&
         GetJsonUInt64(json, "EndPos", true, &block->EndPos) &&
         GetJsonString(json, "Filename", true, &block->Filename) &&
         GetJsonUInt(json, "Index", true, &block->Index) &&
         ReadFlag(json, "Modify", &block->Modify);
}

bool ReadFile(const Json::Value& json, StorageFileDescription* file) {
  const auto read_text = [&](const auto& member) {
    return GetJsonString(json, member.first, true, &(file->*member.second));
  };
  return json.isObject() && std::ranges::all_of(kTexts, read_text) &&
         GetJsonString(json, "Version", true, &file->Version) &&
         ReadFlag(json, "IsStreamFile", &file->IsStreamFile) &&
         ReadList(FindJsonMember(json, "FileBlocks"), [&](const Json::Value& block) {
           return ReadBlock(block, &file->FileBlocks.emplace_back());
         });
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
  const Json::Value* const list = FindJsonMember(json, "DescriptionList");
  Descriptions found;
  const auto read = [&](const Json::Value& element) {
    StorageFileDescription file;
    if (!ReadFile(element, &file)) return false;
    found[file.Filename] = std::move(file);
    return true;
  };
  if (list == nullptr || !ReadList(list, read)) return false;
  for (auto& [name, file] : found) (*descriptions)[name] = std::move(file);
  return true;
}

}  // namespace pelmo
