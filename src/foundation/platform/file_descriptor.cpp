/*
 * Wraps opening, locking and closing of descriptors, and turns `errno` into the thread's last
 * error. The open and lock functions leave their reason in `errno`, so a caller must hand it to
 * `FailWith` or `FailAt` before another system call overwrites it.
 */
#include "platform/file_descriptor.h"

#include <fcntl.h>
#include <unistd.h>

#include "platform/error.h"

namespace pelmo::platform {

bool FailWith(int error) {
  SetLastError(ErrorFromErrno(error));
  return false;
}

bool FailAt(const std::string& system_path, int error) {
  const size_t end = system_path.rfind('/');
  const bool has_folder = end != system_path.npos && end > 0;
  // With "/a/b" missing, "/a/b/c" becomes ENOTDIR and so `kPathNotFound`; a missing "/c" stays
  // `kFileNotFound`.
  if (error == ENOENT && has_folder && access(system_path.substr(0, end).c_str(), F_OK) != 0) {
    error = ENOTDIR;
  }
  return FailWith(error);
}

Descriptor OpenDescriptor(const std::string& system_path, int flags, mode_t mode) {
  Descriptor file(open(system_path.c_str(), flags | O_CLOEXEC | O_NOCTTY | O_NONBLOCK, mode));
  // A host that has closed its standard streams leaves their numbers free. A file of ours must not
  // get one of them: whatever the host prints would land in it.
  if (file && file.get() <= STDERR_FILENO) {
    return Descriptor(fcntl(file.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
  }
  return file;
}

bool TryLock(int descriptor, int operation) {
  int result;
  do {
    result = flock(descriptor, operation | LOCK_NB);
  } while (result != 0 && errno == EINTR);
  return result == 0;
}

bool TryLockIfPossible(int descriptor, int operation) {
  // Under LOCK_NB, EWOULDBLOCK is the one error that means a conflicting lock.
  return TryLock(descriptor, operation) || errno != EWOULDBLOCK;
}

bool UnlockAndClose(int descriptor) {
  flock(descriptor, LOCK_UN);
  // On Linux the descriptor is gone even after EINTR. A second close could hit a file that another
  // thread has just opened.
  return close(descriptor) == 0 || errno == EINTR;
}

bool IsSameFile(const struct stat& a, const struct stat& b) {
  return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

bool IsFileAt(int descriptor, const std::string& system_path) {
  struct stat opened, named;
  return fstat(descriptor, &opened) == 0 && stat(system_path.c_str(), &named) == 0 &&
         IsSameFile(opened, named);
}

}  // namespace pelmo::platform
