// The last error of the archives, and their one log: messages for the debug output.
#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <string_view>
#include <utility>

namespace pelmo::vfs {

enum ErrorCode : uint32_t {
  kErrorNone = 0,
  kErrorInvalidArgument = 1,
  kErrorWrongKey = 2,
  kErrorCreate = 3,
  kErrorOpen = 4,
  kErrorRead = 5,
  kErrorWrite = 6,
  kErrorSeek = 7,
  kErrorTruncate = 9,
  kErrorFlush = 10,
  kErrorGetAttributes = 11,
  kErrorDelete = 12,
  kErrorSetAttributes = 13,
  kErrorClose = 14,
  kErrorInsideZip = 15,
  kErrorNoPackage = 16,
  kErrorNoFilter = 17,
  kErrorBadRecord = 18,
  kErrorRecordChecksum = 19,
  kErrorRecordWithoutName = 20,
  kErrorSameName = 21,
  kErrorBadBlock = 22,
  kErrorExists = 23,
  kErrorUuid = 24,
  kErrorZipIsReadOnly = 25,
  kErrorRepaired = 26,
  kErrorRepairFailed = 27,
  kErrorNoMemory = 28,
  kErrorNoParent = 29,
  kErrorParentIsFile = 30,
  kErrorRootStays = 31,
  kErrorFolderNotEmpty = 32,
  kErrorFileHasContent = 33,
  kErrorOldVersion = 34,
  kErrorHeadTag = 35,
  kErrorTailTag = 36,
  kErrorEmptyRecord = 37,
  kErrorBrokenPath = 38,
  kErrorBlockTag = 39,
  kErrorInitialized = 40,
  kErrorNotInitialized = 41,
  kErrorNotFound = 42,
  kErrorOpenZip = 43,
  kErrorFindInZip = 44,
  kErrorOpenInZip = 45,
  kErrorCompressedInZip = 46,
  kErrorCipherKey = 47,
  kErrorFilterInput = 48,
  kErrorLzmaEncode = 49,
  kErrorLzmaDecode = 50,
  kErrorNoExpectedSize = 51,
  kErrorLzmaTooLarge = 52,
  kErrorLzmaHead = 53,
  kErrorZlibTooLarge = 54,
  kErrorZlibEncode = 55,
  kErrorZlibDecode = 56,
  kErrorCoderSeed = 57,
  kErrorCoderSymbol = 59,
  kErrorBadName = 60,
  kErrorIsFolder = 61,
  kErrorNotAFolder = 62,
  kErrorLoaderStart = 63,
  kErrorLoaderStop = 64,
  kErrorMountedTwice = 65,
  kErrorReadOnly = 66,
  kErrorNotAPackage = 67,
  kErrorFileSet = 68,
  kErrorCurrentFolder = 69,
  kErrorFileOntoFolder = 70,
  kErrorFolderOntoFile = 71,
  kErrorTooNew = 72,
};

/// All threads of the process that use the archives share one last error.
uint32_t GetLastError();
void SetLastError(uint32_t code);
/// Gives the calling thread a last error of its own. Background threads call this, so that they
/// don't change the error that a user of the archives is about to read.
void UseOwnLastError();
inline bool Fail(uint32_t code) {
  SetLastError(code);
  return false;
}

void WriteErrorLine(std::string_view text);

template <typename... Args>
void VFS_LogError(fmt::format_string<Args...> format, Args&&... args) {
  WriteErrorLine(fmt::format(format, std::forward<Args>(args)...));
}

}  // namespace pelmo::vfs
