// The place of one player's stream files: a part of the object store for their content, and the
// description of the player's saves for their sizes.
//
// The store can't replace an object in one step. So a new file may be written under a temporary
// name, and is renamed after it was closed. Until then its record in the description tells that
// the renaming is still to be done. When a game is killed or loses the network before that, the
// next game does it, on this machine or on another one that has downloaded the description.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "object_store/nim_object.h"
#include "storage/storage_folder.h"

namespace pelmo {

/// The name of a stream file's object in the store, with percent signs. Lists tell games this name.
/// So the function takes it as well as the plain one.
std::string StreamFileName(std::string_view name);
/// The name that the game has given to the file, with "/" between folders.
std::string PlainStreamFileName(const std::string& name);

/// The temporary name of a new file.
std::string GetTempObjectName(std::string_view name);
bool IsTempObject(std::string_view name);

/// Returns `kObjectMissing` when there is no such object.
int DeleteIfThere(OrvaNimObject* object);

/// The operation that a quality report is about.
enum class StreamReport : int32_t { kWrite = 2, kRead = 3, kFirstSize = 4, kRename = 6 };

/// Operations that return an int return a `NimObjectCode`, and wait for the store.
class StreamPlace {
 public:
  StreamPlace(NimOwner owner, std::shared_ptr<StorageFolder> folder)
      : owner_(std::move(owner)), folder_(std::move(folder)) {}

  std::unique_ptr<OrvaNimObject> Object(std::string_view name) const {
    return std::make_unique<OrvaNimObject>(owner_, name);
  }

  /// The size that a file had when it was last closed after writing; 0 when that is unknown.
  uint64_t RecordedSize(const std::string& name) const;
  /// Records the size of a closed file, and whether it must still be renamed. False when the record
  /// can't be stored.
  bool RecordClosed(const std::string& name, uint64_t size, bool is_temp_object) const;

  /// Lists files that were closed here or on another machine, and must still be renamed.
  std::vector<std::string> FilesWithoutName() const;
  /// Renames the temporary object of a closed file, if that hasn't happened yet.
  int FinishClose(const std::string& name) const;
  int Rename(const std::string& name, const std::string& new_name) const;
  void Forget(const std::string& name) const;

  void Report(StreamReport what, int code) const;

 private:
  bool WaitsForItsName(const std::string& name) const;
  int MoveTempObject(const std::string& name) const;

  const NimOwner owner_;
  const std::shared_ptr<StorageFolder> folder_;
};

}  // namespace pelmo
