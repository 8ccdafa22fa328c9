// One player's saves of a game on the disk: the folder "files", and beside it the description of
// what is in there.
//
// Several processes may work here. Each changes only the records that it means to change, one after
// the other, so that nobody's saves are forgotten.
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

/// "\" between names, and none before the first.
std::string NormalizeFileName(std::string_view name);

class StorageFolder {
 public:
  /// `root` ends with a "\".
  explicit StorageFolder(std::string root)
      : root_(std::move(root)),
        description_path_(
            platform::PathText::AsSpelt(platform::RealPath(root_) + "\\files_description.json")) {}

  const std::string& root() const { return root_; }
  std::string FilesPath() const { return root_ + "files\\"; }
  /// Empty for a name that is none, or that leads out of the folder.
  std::string GetFileFullPath(std::string_view name) const;

  /// The description as it is now; null (last error) when it cannot be read. One that is damaged is
  /// made anew from the files: the cloud may have none of them.
  std::shared_ptr<const Descriptions> Read();
  std::optional<StorageFileDescription> Find(std::string_view name);

  /// The name under which the file is known: one that differs only in case leads to the same file.
  std::string NameOf(std::string_view name);

  /// Changes records. True when that is stored; else nothing has changed.
  bool Change(const std::function<void(Descriptions&)>& change);

  /// Moves a file that is no save from the folder "files" into another one beside it. True also
  /// when there is no such file.
  bool SetAside(const std::string& name) const;

  /// The size of all saves that uploads include. Nothing (last error) when the description can't be
  /// read.
  std::optional<uint64_t> SharedSize();

  /// Calls `visit` with the name and the facts of each file. False (last error) when not all could
  /// be found.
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
