/*
 * Holds one error number per thread and translates `errno` values into the numbers of
 * `SystemError`. The translation stores nothing itself: callers pass its result to `SetLastError`
 * or return it.
 */
#include "platform/error.h"

#include <cerrno>

namespace pelmo::platform {
namespace {

// Thread-local, so a failure in one thread can't overwrite the reason another thread is about to
// read.
thread_local uint32_t last_error = kNoError;

}  // namespace

uint32_t LastError() { return last_error; }

void SetLastError(uint32_t error) { last_error = error; }

// Several causes share one number, so the way back to `errno` is lost: EACCES and EROFS both give
// `kAccessDenied`. A value without a case becomes `kGeneralFailure`, never `kNoError`.
uint32_t ErrorFromErrno(int value) {
  switch (value) {
    case 0:
      return kNoError;
    case ENOENT:
    case ECONNREFUSED:  // a socket name that nobody listens on
      return kFileNotFound;
    case ENOTDIR:
      return kPathNotFound;
    case EMFILE:
    case ENFILE:
      return kTooManyFiles;
    case EACCES:
    case EPERM:
    case EROFS:
    case EISDIR:
      return kAccessDenied;
    case EBADF:
      return kInvalidHandle;
    case ENOMEM:
    case ENOBUFS:
      return kNotEnoughMemory;
    case EXDEV:
      return kNotSameDevice;
    case EWOULDBLOCK:
    case EBUSY:
    case ETXTBSY:
      return kSharingViolation;
    case EINVAL:
      return kInvalidParameter;
    case EPIPE:
    case ECONNRESET:
      return kBrokenPipe;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
      return kDiskFull;
    case ENOTEMPTY:
      return kDirectoryNotEmpty;
    case EEXIST:
    case EADDRINUSE:
      return kAlreadyExists;
    case ENAMETOOLONG:
      return kNameTooLong;
    case EMSGSIZE:
      return kMoreData;
    case ECANCELED:
      return kOperationAborted;
    case ETIMEDOUT:
      return kTimeout;
    default:
      return kGeneralFailure;
  }
}

}  // namespace pelmo::platform
