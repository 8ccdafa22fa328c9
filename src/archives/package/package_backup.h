// The tables of a package as they were, in a file beside it while somebody may change the package.
// A writer that is killed leaves the package marked; the next one to load it puts them back.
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

/// Puts the mark that is in `head` on the medium, with the writer that it stands for. In a backup
/// it says that the backup is not complete.
bool WriteMark(VFS_IO* io, const PackageHead& head);

/// Hold the result while the package is open, so that nobody else takes the backup's place. Null
/// when it could not be written, or when another package needs the one that is there.
std::unique_ptr<VFS_IO> BackUpPackage(const VFS_IO& package, std::u16string_view path,
                                      const PackageHead& head, std::string_view fdt,
                                      std::string_view names, const BlockRuns& free_runs);

/// Puts back what the backup holds, and removes it unless a copy of the package needs it too. Only
/// the complete backup of the writer who left the package will do.
bool RepairPackage(std::u16string_view path);

}  // namespace pelmo::vfs
