// The folder with one player's saves of a game: "files", and beside it the description of the files
// in there.
//
// Several processes may use it at the same time. They take turns at changing the description, and
// each changes only the records of its own saves, so that none gets lost.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/guarded.h"
#include "platform/file.h"
#include "storage/file_description.h"

namespace pelmo {

/// Returns the name with "\" as the only separator, and without a leading one.
std::string NormalizeFileName(std::string_view name);

inline constexpr std::string_view kDescriptionName = "files_description.json";

class StorageFolder {
 public:
  /// `root` ends with a "\".
  explicit StorageFolder(std::string root)
      : root_(std::move(root)),
        description_path_(platform::PathText::AsSpelt(
            (platform::RealPath(root_) + '\\').append(kDescriptionName))) {}

  const std::string& root() const { return root_; }
  std::string FilesPath() const { return root_ + "files\\"; }
  std::string DescriptionPath() const { return std::string(root_).append(kDescriptionName); }
  bool HasDescription() const { return platform::FileExists(DescriptionPath()); }
  /// Empty for an invalid name, and for one that leads out of the folder.
  std::string GetFileFullPath(std::string_view name) const;

  /// The current description; null (last error) when it can't be read. In place of a damaged one,
  /// this returns a new description of all files, marked as modified.
  std::shared_ptr<const Descriptions> Read();
  std::optional<StorageFileDescription> Find(std::string_view name);

  /// The name under which the file is known: one that differs only in case leads to the same file.
  std::string NameOf(std::string_view name);

  /// Changes records and stores the description. False when that fails; then nothing has changed.
  bool Change(const std::function<void(Descriptions&)>& change);

  /// Moves a file that is no save from the folder "files" into another one beside it. True also
  /// when there is no such file.
  bool SetAside(const std::string& name) const;

  /// The size of all saves that uploads include. Nothing (last error) when the description can't be
  /// read.
  std::optional<uint64_t> SharedSize();

  /// Calls `visit` for each file in the folder "files". False (last error) when the list may be
  /// incomplete.
  using Visit = std::function<void(const std::string& name, const platform::FileInfo& file)>;
  bool ForEachFile(const Visit& visit) const;

 private:
  struct Known {
    std::shared_ptr<const Descriptions> descriptions;
    int64_t write_time = 0;
    uint64_t size = 0;
  };

  std::optional<Descriptions> Load() const;
  Descriptions DescribeFiles() const;
  void RemoveLeftovers() const;

  const std::string root_;
  const platform::PathText description_path_;
  Guarded<Known> known_;
  std::once_flag is_tidy_;
};

}  // namespace pelmo
