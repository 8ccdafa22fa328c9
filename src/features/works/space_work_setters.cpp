// Setters of a work. They collect changes for the next upload.
#include <utility>

#include "base/log.h"
#include "codec/json.h"
#include "works/space_work.h"

namespace pelmo {
namespace {

// Inclusive limit: the test passes with 20 paths and is refused with 21. The error text below
// repeats the number, so change them together.
constexpr uint32_t kMostPreviews = 20;

// Gives the IDs as decimal texts. The set drops duplicates and sorts as text, so 9, 10, 9 become
// "10", "9".
std::set<std::string> Texts(const OrvaArray<OrvaGameID>& games) {
  std::set<std::string> texts;
  for (OrvaGameID game : games) texts.insert(std::to_string(game));
  return texts;
}

}  // namespace

/// Changes a member and sets its mark, even if the value is the same.
template <class Change>
OrvaResult SpaceWork::Edit(ChangeMark mark, const Change& change) {
  // The change and its mark are made in one access, so `TakeEdits` can't take a value without its
  // mark. Nothing is checked here and the result is success in every case, so a setter must refuse
  // bad input before it calls this.
  edits_.With([&](SpaceWorkEdits& edits) {
    change(edits);
    edits.marks.insert(mark);
  });
  return kSuccess;
}

OrvaResult SpaceWork::SetName(const OrvaBaseString& name) {
  ORVA_LOG(kTrace, "[SpaceWork][SetName]called {}", name.text());
  // Capturing by reference is fine here and in the other setters, since `Edit` runs the change
  // before it returns.
  return Edit(ChangeMark::kName, [&](SpaceWorkEdits& edits) { edits.name = name.text(); });
}

OrvaResult SpaceWork::SetDescription(const OrvaBaseString& description) {
  ORVA_LOG(kTrace, "[SpaceWork][SetDescription]called {}", description.text());
  return Edit(ChangeMark::kDescription,
              [&](SpaceWorkEdits& edits) { edits.description = description.text(); });
}

OrvaResult SpaceWork::SetTags(const OrvaArray<OrvaBaseString>& tags) {
  ORVA_LOG(kTrace, "[SpaceWork][SetTags]tags size {}", tags.count());
  return Edit(ChangeMark::kTags, [&](SpaceWorkEdits& edits) {
    // Tags add up: after calls with "a" and then "b", both wait for the upload. An empty array
    // adds no tag but still sets the mark, so the next `StartSync` uploads.
    for (const OrvaBaseString& tag : tags) edits.tags.insert(tag.text());
  });
}

OrvaResult SpaceWork::SetPreviewImage(const OrvaBaseString& path) {
  ORVA_LOG(kTrace, "[SpaceWork][SetPreviewImage]called {}", path.text());
  return Edit(ChangeMark::kPreview, [&](SpaceWorkEdits& edits) {
    edits.preview = path.text();
    // Takes back an earlier `RemovePreviewImage`, so the last of the two calls decides.
    edits.remove_preview = false;
  });
}

OrvaResult SpaceWork::RemovePreviewImage() {
  ORVA_LOG(kTrace, "[SpaceWork][RemovePreviewImage]called");
  // Only the flag is raised. A path set earlier stays in `preview`, and a later `SetPreviewImage`
  // lowers the flag again.
  return Edit(ChangeMark::kPreview, [](SpaceWorkEdits& edits) { edits.remove_preview = true; });
}

OrvaResult SpaceWork::SetVersion(const OrvaBaseString& version) {
  ORVA_LOG(kTrace, "[SpaceWork][SetVersion]called {}", version.text());
  // `StartUpload` looks only at the mark to see whether there is a version, so an empty text must
  // not get as far as setting it.
  if (version.empty()) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][SetVersion]empty version str");
  }
  return Edit(ChangeMark::kVersion, [&](SpaceWorkEdits& edits) { edits.version = version.text(); });
}

OrvaResult SpaceWork::SetShareLevel(EnumOrvaSpaceWorkShareLevel level) {
  ORVA_LOG(kTrace, "[SpaceWork][SetShareLevel]called {}", static_cast<int32_t>(level));
  // The caller may have cast any number to the enum. The check relies on private being the lowest
  // level and public the highest.
  if (level < kOrvaSpaceWorkShareLevelPrivate || level > kOrvaSpaceWorkShareLevelPublic) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][SetShareLevel]invalid sharelevel");
  }
  // For this type, a level that is in range can still be refused: private gives
  // `kErrorInvalidParam`, public passes.
  if (type_ == kOrvaSpaceWorkTypeGameInternal && level != kOrvaSpaceWorkShareLevelPublic) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[SpaceWork][SetShareLevel]kOrvaSpaceWorkTypeGameInternal only allow public");
  }
  return Edit(ChangeMark::kShareLevel, [&](SpaceWorkEdits& edits) { edits.share_level = level; });
}

OrvaResult SpaceWork::SetMetadata(const OrvaBaseString& key, const OrvaBaseString& value) {
  ORVA_LOG(kTrace, "[SpaceWork][SetMetadata]called {} {}", key.text(), value.text());
  // Reserved entries share the map with those of the game. The test refuses "orva", "ORVA_x" and
  // "OrvaKey" but accepts "x_orva", so the start of the key counts, in upper or lower case.
  if (IsReservedKey(key.text())) {
    return ORVA_FAIL(kErrorReservedKey, "[SpaceWork][SetMetadata]Invalid key");
  }
  return Edit(ChangeMark::kMetadata,
              [&](SpaceWorkEdits& edits) { edits.metadata[key.text()] = value.text(); });
}

OrvaResult SpaceWork::RemoveMetadata(const OrvaBaseString& key) {
  ORVA_LOG(kTrace, "[SpaceWork][RemoveMetadata]called {}", key.text());
  if (IsReservedKey(key.text())) {
    return ORVA_FAIL(kErrorReservedKey, "[SpaceWork][RemoveMetadata]invalid key");
  }
  // A value set earlier under this key stays in `metadata`. `MergeMetadata` lets the removal win
  // when a key is in both.
  return Edit(ChangeMark::kMetadata,
              [&](SpaceWorkEdits& edits) { edits.removed_metadata_keys.insert(key.text()); });
}

OrvaResult SpaceWork::SetLanguages(const OrvaArray<OrvaBaseString>& languages) {
  // Starts as an array so that an empty list of languages is stored as an empty JSON array and not
  // as null.
  Json::Value list = Json::arrayValue;
  for (const OrvaBaseString& language : languages) list.append(language.text());
  std::string text = JsonValueToString(list);
  ORVA_LOG(kTrace, "[SpaceWork][SetLanguages]called {}", text);
  // Writes to the map directly, without the key check of `SetMetadata`, and replaces the list of
  // an earlier call. The text is moved away here, so it has to be logged before.
  return Edit(ChangeMark::kMetadata,
              [&](SpaceWorkEdits& edits) { edits.metadata[kLanguagesKey] = std::move(text); });
}

OrvaResult SpaceWork::SetAdditionalPreviews(const OrvaArray<OrvaBaseString>& paths) {
  ORVA_LOG(kTrace, "[SpaceWork][SetAdditionalPreviews]called {}", paths.count());
  // Checked before `Edit`, so a refused call leaves the paths of an earlier call as they were.
  if (paths.count() > kMostPreviews) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][SetAdditionalPreviews]more than 20 count");
  }
  return Edit(ChangeMark::kAdditionalPreviews, [&](SpaceWorkEdits& edits) {
    // Unlike tags, the paths replace those of an earlier call. An empty array leaves an empty list
    // with its mark set.
    edits.additional_previews.clear();
    for (const OrvaBaseString& path : paths) edits.additional_previews.push_back(path.text());
  });
}

OrvaResult SpaceWork::SetAssociatedSpaceWorks(const OrvaArray<OrvaSpaceWorkID>& works) {
  ORVA_LOG(kTrace, "[SpaceWork][SetAssociatedSpaceWorks]called {}", works.count());
  return Edit(ChangeMark::kAssociatedWorks, [&](SpaceWorkEdits& edits) {
    // Replaces the works of an earlier call as a whole.
    edits.associated_works = {works.begin(), works.end()};
  });
}

OrvaResult SpaceWork::AddAssociatedGameIDs(const OrvaArray<OrvaGameID>& games) {
  ORVA_LOG(kTrace, "[SpaceWork][AddAssociatedGameIDs]called {}", games.count());
  return Edit(ChangeMark::kMetadata, [&](SpaceWorkEdits& edits) {
    // Adds to the games of earlier calls. The mark is that of metadata because the list of games
    // is stored as a metadata entry: with "9" and "10" stored, adding 11 and removing 9 gives
    // ["10","11"].
    edits.added_game_ids.merge(Texts(games));
    edits.has_games = true;
  });
}

OrvaResult SpaceWork::RemoveAssociatedGameIDs(const OrvaArray<OrvaGameID>& games) {
  ORVA_LOG(kTrace, "[SpaceWork][RemoveAssociatedGameIDs]called {}", games.count());
  return Edit(ChangeMark::kMetadata, [&](SpaceWorkEdits& edits) {
    // Collected apart from the added games; the two sets meet only when the metadata are merged
    // for the upload.
    edits.removed_game_ids.merge(Texts(games));
    edits.has_games = true;
  });
}

}  // namespace pelmo
