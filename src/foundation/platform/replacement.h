// A new file that is written beside the one that it is to replace, and takes its place once it is
// complete. Until then the old file stays, and a process that has it open keeps it.
#pragma once

#include <string>
#include <string_view>

#include "platform/file.h"

namespace pelmo::platform {

/// Whether a file's name is one that `Replacement` gives to files that have not taken their place
/// yet. Such a file that no process has open was left by one that was killed.
bool IsReplacement(std::string_view name);
/// Removes such files that were to replace `place`. One that a process has open stays.
void RemoveLeftReplacements(const PathText& place);

/// The file to replace, or to make, when a player may have moved it to another disk and left a link
/// in its place: the target of the link, even if it is missing. A link to a device is replaced
/// itself.
PathText PlaceBehindLinks(const PathText& path);

class Replacement {
 public:
  /// `place` is the file to replace. A link there would be replaced itself, and not the file behind
  /// it: use `RealPath` to get at that.
  explicit Replacement(const PathText& place);
  /// Removes the new file unless it has taken its place.
  ~Replacement();
  Replacement(const Replacement&) = delete;
  Replacement& operator=(const Replacement&) = delete;

  /// Where to make the file. Nobody else uses the name.
  const PathText& path() const { return path_; }
  /// The new file gets the rights of the old one, and always a later write time. A pipe, a device
  /// or a folder isn't replaced: `kAccessDenied`.
  bool TakePlace();

 private:
  const std::string place_;
  const PathText path_;
  bool has_taken_place_ = false;
};

}  // namespace pelmo::platform
