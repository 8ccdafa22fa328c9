// A file that is being downloaded. It is called FILE_orvapart until it is complete, and then
// replaces FILE in one step. (The name FILE.part could belong to another file of the same
// download.)
//
// For a large file, FILE_orvatag names the file to which the part belongs: the server's entity tag,
// and the address without its query, which may be signed anew for each request.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/disk_sync.h"
#include "platform/file.h"

namespace download {

class PartialFile {
 public:
  PartialFile(const std::string& place, std::string_view url);

  /// The part that an earlier attempt has left.
  struct Rest {
    uint64_t size = 0;  // 2 or more
    std::string tag;
  };
  /// Looks for such a part. Must be called before the other operations.
  std::optional<Rest> FindRest();
  /// Makes sure that the next `FindRest` finds nothing.
  void ForgetRest();
  /// Makes room for other files after the open part has filled the disk: cuts off its end, so that
  /// a later attempt can continue what is left.
  void MakeRoom();

  // These answer false with the reason in the system's last error.

  // `coming` is the number of bytes that the server will send, or 0 when it isn't known. When the
  // disk has no room for them, the reason is `kDiskFull`.

  /// Begins with an empty file. Without a tag no later attempt can continue it.
  bool Begin(const std::string& tag, uint64_t coming);
  /// Continues the part at `size`. `kFileNotFound` also when the part has become shorter.
  bool GoOn(uint64_t size, uint64_t coming);
  bool Write(std::string_view bytes) { return file_.Write(bytes); }
  bool TakePlace();

  // The next three wait for the disk. Another thread may close the file meanwhile.

  /// Must be called after each write.
  bool SyncNewBytes(uint64_t old_size, uint64_t size) const {
    return pelmo::platform::SyncWhileItGrows(part_, old_size, size);
  }
  /// Must be called before `TakePlace`.
  bool Sync() const { return pelmo::platform::SyncToDisk({part_}); }
  /// Must be called after `TakePlace`, so that the file's name outlives a power cut.
  bool SyncPlace() const { return pelmo::platform::SyncNamesOf({place_}); }

  /// Closes the file, and removes it when no later attempt could continue it.
  void Close();
  void Remove();

  bool is_open() const { return file_.is_open(); }
  uint64_t size() const { return file_.Position(); }

 private:
  const std::string address_;
  const pelmo::platform::PathText place_, part_, tag_;
  pelmo::platform::File file_;
  bool has_tag_ = false;  // FILE_orvatag exists
};

}  // namespace download
