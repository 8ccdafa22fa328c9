// Numbers of system errors, as texts, results and files of the library show them.
//
// Every operation of this folder that fails leaves the reason in the calling thread's last
// error. Logging and other successful calls leave it alone.
#pragma once

#include <cstdint>

namespace pelmo::platform {

enum SystemError : uint32_t {
  kNoError = 0,
  kFileNotFound = 2,
  kPathNotFound = 3,
  kTooManyFiles = 4,
  kAccessDenied = 5,
  kInvalidHandle = 6,
  kNotEnoughMemory = 8,
  kNotSameDevice = 17,
  kGeneralFailure = 31,
  kSharingViolation = 32,
  kFileExists = 80,
  kInvalidParameter = 87,
  kBrokenPipe = 109,
  kDiskFull = 112,
  kModuleNotFound = 126,
  kDirectoryNotEmpty = 145,
  kAlreadyExists = 183,
  kNameTooLong = 206,
  kPipeBusy = 231,
  kMoreData = 234,
  kDirectoryName = 267,
  kOperationAborted = 995,
  kNoSignature = 1168,
  kTimeout = 1460,
  kNoVersionBlock = 1812,
};

uint32_t LastError();
void SetLastError(uint32_t error);

/// The number that stands for a value of `errno`.
uint32_t ErrorFromErrno(int value);

/// Puts the last error back when a scope ends.
class KeepLastError {
 public:
  KeepLastError() : error_(LastError()) {}
  ~KeepLastError() { SetLastError(error_); }
  KeepLastError(const KeepLastError&) = delete;
  KeepLastError& operator=(const KeepLastError&) = delete;

 private:
  uint32_t error_;
};

}  // namespace pelmo::platform
