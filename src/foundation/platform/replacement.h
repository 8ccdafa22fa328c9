// A file that is made beside the place it is meant for, and takes it once it is whole: until then
// the old one stays, and whoever has that open keeps it.
#pragma once

#include <string>
#include <string_view>

#include "platform/file.h"

namespace pelmo::platform {

/// Whether a file in a folder is one that has not taken its place yet. Where nobody works on it any
/// more, its process has been killed.
bool IsReplacement(std::string_view name);

class Replacement {
 public:
  /// A link in the place would be replaced itself: `RealPath` leads behind it.
  explicit Replacement(const PathText& place);
  /// Removes what has not taken its place.
  ~Replacement();
  Replacement(const Replacement&) = delete;
  Replacement& operator=(const Replacement&) = delete;

  /// Where to make the file. Nobody else uses the name.
  const PathText& path() const { return path_; }
  /// The new file gets the rights of the old one, and always a later write time.
  bool TakePlace();

 private:
  const std::string place_;
  const PathText path_;
  bool has_taken_place_ = false;
};

}  // namespace pelmo::platform
