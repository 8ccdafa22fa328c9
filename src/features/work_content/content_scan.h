// The files on this machine that become a work's content, or its previews.
#pragma once

#include <cstdint>
#include <set>
#include <stop_token>
#include <string>

#include "orva/result.h"
#include "work_content/content_desc.h"
#include "work_content/sync_qos.h"

namespace pelmo {

struct ContentFileLimits {
  uint64_t max_file_size = 0;                // 0: any
  std::set<std::string> allowed_extensions;  // without the dot, in any case; none: any
  std::string left_out = {};                 // the real path of a folder that is no content
  bool with_inner_links = false;             // see `TreeChoice`
};

bool FileLimit(const ContentFileLimits& limits, const std::string& path);

// Both add to the description, with sizes and SHA-1, and end at the first file that is refused.
// `step` becomes a `SpaceWorkProcessErrorCode` for a folder that cannot be read. Digests of large
// files take their time: the signal ends them, with `kErrorUserSpaceReadFileFailed`.

OrvaResult ParseFromFolder(const std::string& folder, const ContentFileLimits& limits,
                           const std::stop_token& stop, ContentDescription* description,
                           SpaceWorkProcessErrorCode* step);
OrvaResult ParseFromFileList(const std::string& base_folder, const std::set<std::string>& paths,
                             const ContentFileLimits& limits, const std::stop_token& stop,
                             ContentDescription* description);

/// Whether a file is still the one whose digest the entry holds, as far as size and time tell.
bool IsStillSameFile(const ContentFileEntry& entry);

}  // namespace pelmo
