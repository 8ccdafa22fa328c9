// What the sources for files and named memory share. For this folder only.
#pragma once

#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
#include <string>

#include "platform/socket.h"

namespace pelmo::platform {

/// Leaves the error that stands for a value of `errno`. Always false.
bool FailWith(int error = errno);
/// The same for a path, and tells a missing folder on the way from a missing file.
bool FailAt(const std::string& system_path, int error = errno);

/// Not open (`errno`) on failure. Never blocks on what is no file.
Descriptor OpenDescriptor(const std::string& system_path, int flags, mode_t mode = 0666);

/// `LOCK_SH` or `LOCK_EX`, for all of the file, as a whole with every copy of the descriptor.
/// Does not wait; false (`errno`) when somebody is in the way, and then an old lock is lost.
bool TryLock(int descriptor, int operation);
/// The same, but a missing lock is no failure on file systems that have none, or that lock only
/// files which may be written. False only when somebody else holds the lock.
bool TryLockIfPossible(int descriptor, int operation);
/// Lets go of file and lock, also where a child process holds a copy of the descriptor.
bool UnlockAndClose(int descriptor);

bool IsSameFile(const struct stat& a, const struct stat& b);
/// Whether the open file can still be reached under that path.
bool IsFileAt(int descriptor, const std::string& system_path);

}  // namespace pelmo::platform
