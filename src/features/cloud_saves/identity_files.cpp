/*
 * Keeps ids in small JSON files and searches folders for saves, their newest time and their size.
 * The functions that write and read an id share one helper for its path or take the same path, and
 * both readers go through `ReadNumber`. `AnalyzeSpaceworkIdFromPath` picks the best folder below
 * "user_space", even one without saves, and `FindWorkWithSaves` accepts that choice only when
 * `HasSaves` confirms it.
 */
#include "cloud_saves/identity_files.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "base/common.h"
#include "base/folder_tree.h"
#include "base/log.h"
#include "codec/json.h"
#include "codec/text_number.h"
#include "platform/error.h"
#include "platform/replacement.h"
#include "storage/storage_folder.h"

namespace pelmo {
namespace {

constexpr uint64_t kLargestFile = 1024;

// A missing file, broken JSON or a missing member gives no value, while text that doesn't start
// with a number gives 0. So "42" gives 42 and "abc" gives 0.
std::optional<uint64_t> ReadNumber(const std::string& path, std::string_view name) {
  const auto text = platform::ReadWholeFile(path, kLargestFile);
  Json::Value value;
  if (!text || !ParseJsonString(*text, &value)) return std::nullopt;
  const Json::Value* member = FindJsonMember(value, name);
  // Accepts an id written as a JSON number as well as one written as text. Arrays and objects are
  // kept out, because `asString` would throw on them.
  if (member == nullptr || !member->isConvertibleTo(Json::stringValue)) return std::nullopt;
  const auto number = ReadLeadingNumber(member->asString());
  return number ? number->value : 0;
}

// For game 7 and the folder C:\g\saves this is C:\g\7_user_id.id. Being outside the folder, the
// file doesn't count in `HasFiles` or `GetDirectorySize`.
std::string OwnerFile(const std::string& fixed_folder, OrvaGameID game) {
  return Common::GetParentFolder(fixed_folder) + '\\' + std::to_string(game) + "_user_id.id";
}

std::string WorkFolder(const std::string& storage_root, const std::string& work) {
  return storage_root + "\\user_space\\" + work;
}

// The description decides: files without one don't count as saves.
bool HasSavesIn(const std::string& work_folder) {
  return StorageFolder(work_folder + "\\formal\\content\\").HasDescription();
}

void ForEachFile(const std::string& folder,
                 const std::function<void(const platform::FileInfo&)>& visit) {
  // Links in the tree's `lost_links` aren't visited, so times and sizes leave out what lies behind
  // them. `HasFiles` looks at those links itself.
  for (const TreeEntry& entry : ReadFolderTree(folder).entries) {
    if (!entry.info.is_folder()) visit(entry.info);
  }
}

}  // namespace

std::optional<OrvaID> GetFixedContentUser(const std::string& fixed_folder, OrvaGameID game) {
  const auto owner = ReadNumber(OwnerFile(fixed_folder, game), "user_id");
  ORVA_LOG(
      kTrace,
      "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::GetFixedContentUser]old_userid:{},path:{}",
      owner.value_or(0), fixed_folder);
  return owner;
}

bool SaveFixedContentUser(const std::string& fixed_folder, OrvaGameID game, OrvaID player) {
  Json::Value value;
  // Written as text because JSON readers that use doubles would round ids above 2^53.
  value["user_id"] = std::to_string(player);
  const std::string path = OwnerFile(fixed_folder, game);
  platform::RemoveLeftReplacements(path);
  // `ReplaceFile` is tried only when the parent folder is there.
  if (Common::CreateParentFolder(path) && platform::ReplaceFile(path, JsonValueToString(value))) {
    return true;
  }
  return ORVA_FAIL(false,
                   "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::SaveFixedContentUser]WriteFile "
                   "Fialed,path:{}, user_id:{},error:{}",
                   fixed_folder, player, platform::LastError());
}

std::string GameCrashIdentifyPath(const std::string& storage_root, OrvaGameID game) {
  return Common::GetParentFolder(storage_root) + "\\crash_identify\\" + std::to_string(game) +
         "_crash_identify.id";
}

bool SaveGameCrashIdentify(const std::string& storage_root, OrvaGameID game) {
  Json::Value value;
  value["game_id"] = std::to_string(game);
  const std::string path = GameCrashIdentifyPath(storage_root, game);
  return Common::CreateParentFolder(path) && platform::ReplaceFile(path, JsonValueToString(value));
}

// 0 also stands for a file that can't be read or holds no number.
OrvaGameID GetGameCrashIdentifyGameId(const std::string& path) {
  return ReadNumber(path, "game_id").value_or(0);
}

OrvaSpaceWorkID AnalyzeSpaceworkIdFromPath(const std::string& storage_root) {
  OrvaSpaceWorkID best = 0;
  bool best_has_saves = false;
  const auto entries = platform::ListFolder(storage_root + "\\user_space");
  for (const platform::FileInfo& entry : entries.value_or(std::vector<platform::FileInfo>())) {
    const auto number = entry.is_folder() ? ReadLeadingNumber(entry.name) : std::nullopt;
    // 0 is the answer for "none", so a folder of that number can't be a candidate. Only the start
    // of the name has to be a number: "12_old" counts as 12.
    if (!number || number->value == 0) continue;
    const bool has_saves = HasSavesIn(WorkFolder(storage_root, entry.name));
    // Saves count first and the higher number second. Of 12 with saves, 40 without and 15 with
    // saves, 15 wins; if none had saves, it would be 40.
    if (std::pair(has_saves, number->value) > std::pair(best_has_saves, best)) {
      best_has_saves = has_saves;
      best = number->value;
    }
  }
  ORVA_LOG(kError,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::AnalyzeSpaceworkIdFromPath] "
           "storage_id:{}",
           best);
  return best;
}

bool HasSaves(const std::string& storage_root, OrvaSpaceWorkID work) {
  return HasSavesIn(WorkFolder(storage_root, std::to_string(work)));
}

OrvaSpaceWorkID FindWorkWithSaves(const std::string& storage_root) {
  if (!platform::DirectoryExists(storage_root + "\\user_space")) return 0;
  const OrvaSpaceWorkID work = AnalyzeSpaceworkIdFromPath(storage_root);
  // The work found may have no saves, or its number may come from a folder such as "12_old". This
  // looks into the folder whose name is exactly the number.
  return HasSaves(storage_root, work) ? work : 0;
}

uint64_t GetFixedPathFileLastTimeStamp(const std::string& folder) {
  int64_t newest = 0;
  ForEachFile(folder, [&](const platform::FileInfo& file) {
    // Starting from 0, `newest` never gets negative, so the cast below can't wrap for files dated
    // before 1970.
    newest = std::max(newest, Common::FileTimeToUnixTime(file.write_time));
  });
  return static_cast<uint64_t>(newest);
}

bool HasFiles(const std::string& folder) {
  const FolderTree tree = ReadFolderTree(folder);
  // Empty subfolders alone don't count as files.
  return !tree.lost_links.empty() || std::ranges::any_of(tree.entries, [](const TreeEntry& entry) {
    return !entry.info.is_folder();
  });
}

uint64_t GetDirectorySize(const std::string& folder) {
  uint64_t size = 0;
  ForEachFile(folder, [&](const platform::FileInfo& file) { size += file.size; });
  return size;
}

}  // namespace pelmo
