// A work's content as its description tells it: which files there are, and of which version. The
// same form stands in the cloud, beside the installed files, and beside a backup.
//
// Descriptions come from strangers. What `ParseDescFromJson` accepts has only paths that stay below
// a content folder.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "platform/file.h"

namespace pelmo {

struct ContentFileEntry {
  std::string file_path;   // below the content folder
  std::string md5;         // lower-case hex, or empty
  std::string sha;         // SHA-1, the same
  std::string local_path;  // where it was read; empty for entries of a description
  uint64_t file_size = 0;
  bool is_empty = false;   // stands among the "empty_files", and never in the cloud
  int64_t write_time = 0;  // when its digest was taken; 0 for entries of a description
};

/// By the places that the paths lead to: strangers write "/a//b", and it is "a/b" on the disk.
using ContentFiles = std::map<std::string, ContentFileEntry>;

struct ContentDescription {
  std::string root_dir;  // of this version in the cloud: "content_7/"
  ContentFiles files;
  uint64_t total_size = 0;  // of the files that were added from this machine
  std::string longest_file_path;
  std::string version;
  int32_t internal_version = -1;  // -1: none
  bool is_history_version = false;
  bool not_loaded = true;

  /// Replaces an entry of the same place. Digests become lower-case.
  void AddFile(ContentFileEntry entry);
  /// Keeps `internal_version`.
  void Clear();
};

/// Whether the file stays below any folder that the path is joined with, and is a file there.
bool IsContentFilePath(std::string_view file_path);

/// Whether a file has this path, or lies below it.
bool HasFilesAt(const ContentFiles& files, const std::string& path);

/// The file on this machine, spelt exactly so. `folder` ends with a separator.
platform::PathText ContentPath(std::string_view folder, std::string_view file_path);

// Reading adds to what the description holds. On failure it may be half read.

bool ParseDescFromJson(const Json::Value& value, ContentDescription* description);
/// A description file. Cleared when a member is wrong; untouched when it cannot be read at all.
bool ParseDescriptionJsonFile(const std::string& path, ContentDescription* description);

Json::Value DescToJson(const ContentDescription& description);
/// As description files hold it: a member a line, tabs, raw UTF-8, a line break at the end.
std::string DescToText(const ContentDescription& description);

}  // namespace pelmo
