// Compares the files on this machine with a description.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "work_content/content_desc.h"
#include "work_content/work_paths.h"

namespace pelmo {

/// Whether a file may show one time after it was given the other one: some disks round times down
/// to 10 ms, one second or two.
bool IsSameTime(int64_t a, int64_t b);

/// Whether one of the listed files is found at this path. Some disks show a name in another
/// spelling than the one that it was given. `folder` ends with a separator.
bool IsListed(const ContentFiles& files, const std::string& folder, const std::string& path);

/// Compares digests, and adds all files that differ to `different`. Without it, this ends at the
/// first difference. `folder` ends with a separator.
bool CheckLocalContent(const ContentFiles& files, const std::string& folder,
                       ContentFiles* different = nullptr);

/// Finds a link on the way to one of the files whose target is missing or not accessible: its disk
/// may not be plugged in, so the file doesn't count as removed. An inner link isn't lost, see
/// `IsInnerLink`. Returns the path of the link, or nothing when there is none. `folder` ends with a
/// separator.
std::string FindLostLink(const ContentFiles& files, const std::string& folder);

/// Compares sizes and times with those that `RewriteFormalContent` has set. Reads no file's
/// content. Always false for an older version that the player has chosen.
bool QuickCheckFormalContent(const ContentDescription& installed,
                             const SpaceWorkLocalPaths& formal);

/// Whether every file below the content folder is listed.
bool HasOnlyListedFiles(const ContentDescription& installed, const SpaceWorkLocalPaths& formal);

/// Caches the description of the installed version, since games may request it at any time. Reads
/// the file again when it has changed.
class InstalledVersion {
 public:
  /// Null when the description is missing or invalid.
  std::shared_ptr<const ContentDescription> Read(const std::string& desc_file);

 private:
  std::mutex lock_;
  std::string desc_file_;
  int64_t write_time_ = 0;
  uint64_t size_ = 0;
  std::shared_ptr<const ContentDescription> description_;
};

}  // namespace pelmo
