// The changes that a game has made to a work for its next upload.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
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
  std::set<ChangeMark> marks;  // the changed members; others keep values of earlier uploads
  bool may_be_stored = false;  // an earlier upload has sent the changes and got no answer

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
  bool has_games = false;  // the list was set, possibly to an empty one

  // The content consists of the files in the folder and of the listed ones.
  std::string content_folder;
  std::string content_base_dir;
  std::set<std::string> content_files;
  /// Of content that has come back after a failed upload: the version that the game knew when it
  /// was first sent; 0 for none.
  std::optional<uint32_t> known_version;

  bool Has(ChangeMark mark) const { return marks.contains(mark); }

  /// Returns all changes for an upload, and removes their marks. Name, description, preview,
  /// version, share level and content folder keep their values.
  SpaceWorkEdits Take();
  /// Adds the changes of a failed upload, except members that were set again since. This applies to
  /// each metadata key separately, and to the associated games as a whole.
  void AddMissing(const SpaceWorkEdits& earlier);
};

/// Returns the work's metadata after the changes.
std::map<std::string, std::string> MergeMetadata(const ::orva::SpaceWorkItem& item,
                                                 const SpaceWorkEdits& edits);

// Metadata keys that the library uses itself. The values are lists of texts in JSON.
inline constexpr const char* kLanguagesKey = "orva_language";
inline constexpr const char* kGamesKey = "orva_game_ids_denpendcies";

/// False when the text is no such list.
bool ReadTextSet(std::string_view json, std::set<std::string>* texts);

/// Whether games may not use the metadata key.
bool IsReservedKey(std::string_view key);

}  // namespace pelmo
