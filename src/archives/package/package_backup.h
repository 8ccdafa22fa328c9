// The backup of a package's tables, in a file beside the package while it is open for writing. A
// writer that is killed leaves a mark in the package; the next process that loads the package then
// restores the tables.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "package/block_area.h"
#include "package/byte_stream.h"
#include "package/format.h"

namespace pelmo::vfs {

/// Nothing (last error) when the file is no package of version 2 or later.
std::optional<PackageHead> ReadPackageHead(const VFS_IO& io);

/// Writes the dirty mark of `head` and its writer to the file, and syncs it. In a backup the mark
/// says that the backup is not complete.
bool WriteMark(VFS_IO* io, const PackageHead& head);

/// Writes the backup. The caller keeps the result while the package is open, so that no other
/// package replaces the backup. Null when it could not be written, or when another package needs
/// the backup that lies in its place.
std::unique_ptr<VFS_IO> BackUpPackage(const VFS_IO& package, std::u16string_view path,
                                      const PackageHead& head, std::string_view fdt,
                                      std::string_view names, const BlockRuns& free_runs);

/// Restores the tables from the backup, and removes the backup unless a copy of the package needs
/// it too. Only a complete backup that was made by the killed writer is used.
bool RepairPackage(std::u16string_view path);

}  // namespace pelmo::vfs
