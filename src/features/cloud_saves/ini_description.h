// How the storage service knows a player's saves: from "files_description.conf", an INI file with a
// section for each of them, and by flat names.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file.h"
#include "storage/file_description.h"

namespace pelmo {

inline constexpr const char* kIniDescription = "files_description.conf";

/// A missing file describes nothing. No answer (last error) when it cannot be read.
std::optional<Descriptions> ReadDescriptionFile(const platform::PathText& path);
/// Replaces the whole file.
bool WriteDescriptionFile(const platform::PathText& path, const Descriptions& files);
/// Whether such a file can hold the name.
bool IsIniName(std::string_view name);

/// What is to be carried so that both sides have the same saves.
struct SaveDifferences {
  /// 0 for nothing, else an `OrvaStorageSyncCode`.
  uint32_t Code() const;

  std::vector<std::string> changed;  // on this machine, in the cloud, or in both
  std::vector<std::string> download;
  std::vector<std::string> upload;
  bool has_pending_upload = false;  // the cloud still has a save that was removed on this machine
  bool has_forgotten = false;  // a save that was removed on this machine never was in the cloud
};
SaveDifferences CompareDescriptions(const Descriptions& local, const Descriptions& cloud);

/// The service's flat name for a save: saves\slot#1.sav becomes saves#slot#$1.sav. A name without a
/// folder stays as it is.
std::string EscapeServerPath(std::string_view name);

}  // namespace pelmo
