// Writes files to the disk so that they outlive a power cut. A file system may otherwise keep a
// file's new name and lose its content, or keep a description and lose the files that it describes.
//
// These functions wait for the disk: the caller must hold no lock that a frame of the game takes
// too. Other threads may close, move or delete the files meanwhile.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/file.h"

namespace pelmo::platform {

/// Writes the content of files, and the names in folders, to the disk. The write-out of all of them
/// is started before this waits for the first one. False (last error) when one is missing or can't
/// be written.
bool SyncToDisk(const std::vector<PathText>& paths);
/// Writes the folders of files to the disk, after the files have been moved or deleted.
bool SyncNamesOf(const std::vector<PathText>& files);

/// Writes a growing file to the disk piece by piece, so that the last sync of a large file is
/// short. Call it whenever bytes were added at the end; it mostly returns at once.
bool SyncWhileItGrows(const PathText& path, uint64_t old_size, uint64_t size);
/// How many bytes at the beginning of such a file are surely right; 0 when it is missing. When the
/// machine has restarted since the last write, the power may have failed, and the end of the file
/// may be lost.
uint64_t ReliableSize(const PathText& path);

}  // namespace pelmo::platform
