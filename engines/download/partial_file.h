// A file that is still on its way. It lies beside its place under the name FILE_orvapart, and takes
// the place in one step when it is whole. FILE.part may be another file of the same download.
//
// Beside a large one lies FILE_orvatag. It says of what the part is one: the server's own mark for
// these very bytes, and the address without its query, which may be signed anew for each request.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/file.h"

namespace download {

class PartialFile {
 public:
  PartialFile(const std::string& place, std::string_view url);

  /// What is there from an earlier time.
  struct Rest {
    uint64_t size = 0;  // 2 or more
    std::string tag;
  };
  /// Comes before all else.
  std::optional<Rest> FindRest();
  /// Makes sure that the next `FindRest` finds nothing.
  void ForgetRest();

  // False: the reason is the system's last error.

  /// An empty file. Without a tag nobody can go on with it later.
  bool Begin(const std::string& tag);
  /// `kFileNotFound` also when less than that is left.
  bool GoOn(uint64_t size);
  bool Write(std::string_view bytes) { return file_.Write(bytes); }
  bool TakePlace();

  /// What nobody can go on with is removed.
  void Close();
  void Remove();

  bool is_open() const { return file_.is_open(); }
  uint64_t size() const { return file_.Position(); }

 private:
  const std::string address_;
  const pelmo::platform::PathText place_, part_, tag_;
  pelmo::platform::File file_;
  bool has_tag_ = false;  // FILE_orvatag is there
};

}  // namespace download
