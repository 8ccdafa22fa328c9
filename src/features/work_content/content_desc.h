// The description of a work's content: the version and the list of its files. It is stored in the
// cloud, beside the installed files, and beside a backup.
//
// Descriptions come from other players. `ParseDescFromJson` refuses paths that lead out of the
// content folder.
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
  std::string sha;         // SHA-1 in the same form
  std::string local_path;  // the file on this machine; empty for entries of a description
  uint64_t file_size = 0;
  bool is_empty = false;   // listed in "empty_files", and not stored in the cloud
  int64_t write_time = 0;  // before the digest was computed; 0 for entries of a description
};

/// The keys are normalised paths: a description may have "/a//b" for "a/b".
using ContentFiles = std::map<std::string, ContentFileEntry>;

struct ContentDescription {
  std::string root_dir;  // the folder of the version in the cloud, such as "content_7/"
  ContentFiles files;
  uint64_t total_size = 0;  // of the files that were read on this machine
  std::string longest_file_path;
  std::string version;
  int32_t internal_version = -1;  // -1: none
  bool is_history_version = false;
  bool not_loaded = true;

  /// Adds a file, or replaces the entry with the same path. Digests become lower-case.
  void AddFile(ContentFileEntry entry);
  /// Resets everything except `internal_version`.
  void Clear();
};

/// Whether the path can name a file of a content folder, and doesn't lead out of it.
bool IsContentFilePath(std::string_view file_path);

/// Whether a file has this path, or lies below it.
bool HasFilesAt(const ContentFiles& files, const std::string& path);

/// The path of a content file on this machine, with exactly this spelling. `folder` ends with a
/// separator.
platform::PathText ContentPath(std::string_view folder, std::string_view file_path);

// These add to the description. After a failure it may be incomplete.

bool ParseDescFromJson(const Json::Value& value, ContentDescription* description);
/// Reads a description file. When the file can't be read the description stays as it is, and when a
/// member is wrong it is cleared.
bool ParseDescriptionJsonFile(const std::string& path, ContentDescription* description);

Json::Value DescToJson(const ContentDescription& description);
/// Returns the text of a description file: a member in each line, tabs, plain UTF-8, and a line
/// break at the end.
std::string DescToText(const ContentDescription& description);

}  // namespace pelmo
