// Where one player has his stream files: his part of the object store, and the description of his
// saves, which knows their sizes.
//
// The store cannot replace an object in one step. So a new file may be written under another name,
// and takes its own when it is closed. From then on its record says so until that is done: whoever
// is killed in between, or loses the network, leaves it to the next one who uses the name.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "object_store/nim_object.h"
#include "storage/storage_folder.h"

namespace pelmo {

/// The name of the object, which is also that of the file towards games. Takes either name of it,
/// so that games can use what they are told.
std::string StreamFileName(std::string_view name);
/// The one that a game gave, with "/" between names.
std::string PlainStreamFileName(const std::string& name);

/// Where a new file is written.
std::string GetTempObjectName(std::string_view name);
bool IsTempObject(std::string_view name);

/// `kObjectMissing` when there is none.
int DeleteIfThere(OrvaNimObject* object);

/// What a quality report is about.
enum class StreamReport : int32_t { kWrite = 2, kRead = 3, kFirstSize = 4, kRename = 6 };

// Operations answer a `NimObjectCode`, and wait for the store.
class StreamPlace {
 public:
  StreamPlace(NimOwner owner, std::shared_ptr<StorageFolder> folder)
      : owner_(std::move(owner)), folder_(std::move(folder)) {}

  std::unique_ptr<OrvaNimObject> Object(std::string_view name) const {
    return std::make_unique<OrvaNimObject>(owner_, name);
  }

  /// Of the last one that was written and closed; 0 for others.
  uint64_t RecordedSize(const std::string& name) const;
  /// False when that could not be written down.
  bool RecordClosed(const std::string& name, uint64_t size, bool is_temp_object) const;

  /// Gives a closed file its name, if it does not have it yet.
  int FinishClose(const std::string& name) const;
  void FinishAllCloses() const;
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
