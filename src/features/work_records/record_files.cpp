#include "work_records/record_files.h"

#include <fmt/format.h>

#include <map>

#include "base/common.h"
#include "base/guarded.h"
#include "base/log.h"
#include "core/common_info.h"

namespace pelmo {
namespace {

Guarded<std::map<OrvaGameID, std::string>>& GameFolders() {
  static auto& folders = *new Guarded<std::map<OrvaGameID, std::string>>;
  return folders;
}

}  // namespace

void SetGameFolder(OrvaGameID game, const std::string& folder) {
  GameFolders().With([&](auto& folders) { folders[game] = folder; });
}

std::string GetGameFolder(OrvaGameID game) {
  const std::string folder = GameFolders().With([game](const auto& folders) {
    const auto found = folders.find(game);
    return found != folders.end() ? found->second : std::string();
  });
  return !folder.empty() ? folder
                         : CommonInfo::Instance().GetWStringValue(FolderKey::kUserDataFolder);
}

std::string GetMetaCachePath(OrvaGameID game, OrvaSpaceWorkID work) {
  const std::string folder = GetGameFolder(game);
  return folder.empty() ? folder : fmt::format("{}\\sw_meta_cache\\{}_{}", folder, game, work);
}

std::optional<::orva::SpaceWorkItem> ReadRecordFile(OrvaGameID game, OrvaSpaceWorkID work) {
  const std::string path = GetMetaCachePath(game, work);
  const auto bytes = path.empty() ? std::nullopt : platform::ReadWholeFile(path);
  ::orva::SpaceWorkItem item;
  if (!bytes || !item.ParseFromString(*bytes)) return std::nullopt;
  return item;
}

void WriteRecordFile(OrvaGameID game, const ::orva::SpaceWorkItem& item) {
  const std::string path = GetMetaCachePath(game, item.sw_id());
  if (path.empty()) return;
  if (!Common::CreateParentFolder(path) || !platform::ReplaceFile(path, item.SerializeAsString())) {
    ORVA_LOG(kError, "[UserSpaceBaseHelper][UpdateMetadata]wirte meta cache of {} failed",
             item.sw_id());
  }
}

}  // namespace pelmo
