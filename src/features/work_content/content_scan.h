// Reads files on this machine that are to become a work's content or previews.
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
  std::string left_out = {};                 // the real path of a folder to skip
  bool with_inner_links = false;             // see `TreeChoice`
};

bool FileLimit(const ContentFileLimits& limits, const std::string& path);

// These add files to the description, with sizes and SHA-1. They stop at the first refused file.
// `step` is set when a folder can't be read. A stop request ends the computation of digests, with
// the result `kErrorUserSpaceReadFileFailed`.

OrvaResult ParseFromFolder(const std::string& folder, const ContentFileLimits& limits,
                           const std::stop_token& stop, ContentDescription* description,
                           SpaceWorkProcessErrorCode* step);
OrvaResult ParseFromFileList(const std::string& base_folder, const std::set<std::string>& paths,
                             const ContentFileLimits& limits, const std::stop_token& stop,
                             ContentDescription* description);

/// Whether the size and time of a file are still those of the entry.
bool IsStillSameFile(const ContentFileEntry& entry);

}  // namespace pelmo
