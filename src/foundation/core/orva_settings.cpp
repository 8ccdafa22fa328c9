#include "core/orva_settings.h"

#include <fmt/format.h>
#include <json/writer.h>

#include <optional>
#include <vector>

#include "base/common.h"
#include "codec/json.h"
#include "core/common_info.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/text.h"

namespace pelmo {
namespace {

/// The empty key names the whole document, and so has no member names.
std::vector<std::string_view> MemberNames(std::string_view key) {
  return key.empty() ? std::vector<std::string_view>() : platform::Split(key, '/');
}

/// File times are coarse: a file that was written a moment ago may change once more and keep its
/// time. Such a file is read again by the next call.
bool IsSettled(int64_t write_time) {
  constexpr int64_t kUnitsPerSecond = 10'000'000;
  constexpr int64_t kFileTimeOf1970 = 11'644'473'600 * kUnitsPerSecond;
  const int64_t now = platform::UnixNanoseconds() / 100 + kFileTimeOf1970;
  return now - write_time > 2 * kUnitsPerSecond;
}

std::string StyledText(const Json::Value& document) {
  Json::StreamWriterBuilder builder;
  builder["commentStyle"] = "None";
  builder["indentation"] = "\t";
  return Json::writeString(builder, document) + "\n";
}

}  // namespace

OrvaSettings::OrvaSettings(OrvaID player, OrvaGameID game, std::string_view name)
    : path_(BuildFilePath(player, game, name)) {}

std::string OrvaSettings::BuildFilePath(OrvaID player, OrvaGameID game, std::string_view name) {
  const std::string folder = CommonInfo::Instance().GetWStringValue(FolderKey::kUserDataFolder);
  if (folder.empty()) return {};
  const std::string owner =
      player != 0 ? fmt::format("{}\\{}", game, player) : fmt::format("{}_only", game);
  std::string path = fmt::format("{}\\app_settings\\{}\\{}", folder, owner, name);
  Common::ReplaceAll(&path, "\\\\", "\\");
  return path;
}

OrvaSettings::Code OrvaSettings::Get(std::string_view key, Json::Value* value) {
  std::lock_guard guard(lock_);
  const std::optional<platform::FileInfo> file = platform::GetFileInfo(path_);
  if (path_.empty() || !file) return kNoFile;
  if (HasChanged(file->write_time) && !Load(file->write_time)) return kLoadFailed;

  const Json::Value* found = &document_;
  for (std::string_view name : MemberNames(key)) {
    found = FindJsonMember(*found, name);
    if (found == nullptr) return kKeyNotFound;
  }
  *value = *found;
  return kDone;
}

OrvaSettings::Code OrvaSettings::Set(std::string_view key, const Json::Value& value) {
  std::lock_guard guard(lock_);
  if (path_.empty()) return kNoPath;
  const std::optional<platform::FileInfo> file = platform::GetFileInfo(path_);
  if (file && HasChanged(file->write_time) && !Load(file->write_time)) return kNotPrepared;

  Json::Value changed = document_;
  Json::Value* target = &changed;
  for (std::string_view name : MemberNames(key)) {
    if (!target->isObject() && !target->isNull()) return kNotPrepared;
    target = &(*target)[std::string(name)];
  }
  *target = value;
  document_.swap(changed);
  return Save();
}

OrvaSettings::Code OrvaSettings::Remove() {
  std::lock_guard guard(lock_);
  if (!platform::PathExists(path_)) return kDone;
  return platform::DeleteFile(path_) ? kDone : kDeleteFailed;
}

/// A file that holds no JSON is an empty document. One that cannot be read is left alone.
bool OrvaSettings::Load(int64_t write_time) {
  const std::optional<std::string> text = platform::ReadWholeFile(path_);
  if (!text) return false;
  if (!ParseJsonString(*text, &document_)) document_ = Json::Value();
  loaded_write_time_ = IsSettled(write_time) ? write_time : 0;
  return true;
}

OrvaSettings::Code OrvaSettings::Save() {
  Common::CreateParentFolder(path_);
  return platform::ReplaceFile(path_, StyledText(document_)) ? kDone : kWriteFailed;
}

}  // namespace pelmo
