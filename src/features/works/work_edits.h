// What a game has set for the next upload of a work.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "orva/share/proto/cs/user_space_message.pb.h"
#include "orva/space_work.h"

namespace pelmo {

enum class ChangeMark : uint32_t {
  kName = 0,
  kDescription = 1,
  kTags = 2,
  kPreview = 3,
  kAdditionalPreviews = 4,
  kVersion = 5,
  kShareLevel = 6,
  kMetadata = 7,
  kContent = 8,
  kAssociatedWorks = 9,
};

struct SpaceWorkEdits {
  std::set<ChangeMark> marks;  // what has been set; the rest is left from earlier uploads
  bool may_be_stored = false;  // an earlier upload has sent them, and its last answer was lost

  std::string name;
  std::string description;
  std::set<std::string> tags;
  std::string preview;  // a local file
  bool remove_preview = false;
  std::vector<std::string> additional_previews;  // local files
  std::string version;
  EnumOrvaSpaceWorkShareLevel share_level = kOrvaSpaceWorkShareLevelPrivate;
  std::set<OrvaSpaceWorkID> associated_works;

  std::map<std::string, std::string> metadata;
  std::set<std::string> removed_metadata_keys;
  std::set<std::string> added_game_ids;  // in decimal
  std::set<std::string> removed_game_ids;
  bool has_games = false;  // they have been set, be it to none

  // Both may be set: the files of both are the content.
  std::string content_folder;
  std::string content_base_dir;
  std::set<std::string> content_files;

  bool Has(ChangeMark mark) const { return marks.contains(mark); }

  /// Everything, for an upload. What is set from then on is for the next one, for which name,
  /// description, preview, version, share level and content folder stay as they were set.
  SpaceWorkEdits Take();
  /// Adds what an earlier upload has taken and not brought, but for what has been set anew since:
  /// of the metadata each key for itself, and the associated games as a whole.
  void AddMissing(const SpaceWorkEdits& earlier);
};

/// The work's metadata as the upload is to leave it.
std::map<std::string, std::string> MergeMetadata(const ::orva::SpaceWorkItem& item,
                                                 const SpaceWorkEdits& edits);

// Keys of the library's own, with lists of texts in JSON.
inline constexpr const char* kLanguagesKey = "orva_language";
inline constexpr const char* kGamesKey = "orva_game_ids_denpendcies";

/// False when it is no list of texts.
bool ReadTextSet(std::string_view json, std::set<std::string>* texts);

/// Whether the library keeps the metadata key for itself.
bool IsReservedKey(std::string_view key);

}  // namespace pelmo
