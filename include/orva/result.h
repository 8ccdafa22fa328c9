// The results that operations of the library answer and that their events carry.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/export.h"

namespace pelmo {

/// Success is 0. Transfers can also fail with 1000000 + N, where N is the HTTP status, or libcurl's
/// error when it is below 100. Errors of the platform's servers are passed on unchanged.
enum OrvaResult : std::int32_t {
#define ORVA_RESULT(name, value) name = value,
#include "orva/result_codes.inc"
#undef ORVA_RESULT
};

// More results. `ResultText` has no names for them.

inline constexpr auto kErrorReservedKey = static_cast<OrvaResult>(1010007);  // of metadata
inline constexpr auto kErrorPlatformOffline = static_cast<OrvaResult>(1010008);
inline constexpr auto kErrorNoData = static_cast<OrvaResult>(1010012);  // in a server's reply
/// A server has refused the request, or its reply can't be read.
inline constexpr auto kErrorBadReply = static_cast<OrvaResult>(1010013);
/// A part of the requested data is missing.
inline constexpr auto kErrorPartialData = static_cast<OrvaResult>(1101001);

// Saves and stream files
inline constexpr auto kErrorQuotaExceeded = static_cast<OrvaResult>(1011009);
inline constexpr auto kErrorStreamWriteArguments = static_cast<OrvaResult>(1011012);
inline constexpr auto kErrorStreamReadArguments = static_cast<OrvaResult>(1011013);
inline constexpr auto kErrorStreamWritesCanceled = static_cast<OrvaResult>(1011014);
inline constexpr auto kErrorStreamReadsCanceled = static_cast<OrvaResult>(1011015);
inline constexpr auto kErrorStreamDeleteFailed = static_cast<OrvaResult>(1011016);
inline constexpr auto kErrorStreamRenameFailed = static_cast<OrvaResult>(1011017);
inline constexpr auto kErrorStreamReadOnly = static_cast<OrvaResult>(1011018);
inline constexpr auto kErrorStreamNotReplaced = static_cast<OrvaResult>(1011019);
inline constexpr auto kErrorStreamNameTooLong = static_cast<OrvaResult>(1011020);
inline constexpr auto kErrorStorageOffForApp = static_cast<OrvaResult>(1011021);
inline constexpr auto kErrorStorageOffForPlayer = static_cast<OrvaResult>(1011022);
/// The save doesn't exist, and neither does the folder in its name.
inline constexpr auto kErrorFolderNotFound = static_cast<OrvaResult>(1011023);
inline constexpr auto kErrorTooManyFiles = static_cast<OrvaResult>(1011024);
inline constexpr auto kErrorFileRefused = static_cast<OrvaResult>(1011025);
inline constexpr auto kErrorInvalidHandle = static_cast<OrvaResult>(1011026);
inline constexpr auto kErrorFileInUse = static_cast<OrvaResult>(1011027);
inline constexpr auto kErrorDiskFull = static_cast<OrvaResult>(1011029);

// Works

/// No content was chosen, its folder can't be read, or a listed file lies outside of it.
inline constexpr auto kErrorUserSpaceInvalidContent = static_cast<OrvaResult>(1022026);
/// A file is too large, of another kind, or has a name that can't be downloaded.
inline constexpr auto kErrorUserSpaceFileNotAllowed = static_cast<OrvaResult>(1022028);
/// A content file can't be read, or has changed during its upload.
inline constexpr auto kErrorUserSpaceReadFileFailed = static_cast<OrvaResult>(1022029);
inline constexpr auto kErrorUserSpaceNoVersionForContent = static_cast<OrvaResult>(1022030);
// Broken uploads: the next `StartSync` continues with the missing files.
inline constexpr auto kErrorUserSpaceUploadReadFileFailed = static_cast<OrvaResult>(1022034);
inline constexpr auto kErrorUserSpaceUploadRequestFailed = static_cast<OrvaResult>(1022035);
inline constexpr auto kErrorUserSpaceUploadTimeout = static_cast<OrvaResult>(1022036);
inline constexpr auto kErrorUserSpaceUploadRspFailed = static_cast<OrvaResult>(1022037);
inline constexpr auto kErrorUserSpaceUploadTransferSetupFailed = static_cast<OrvaResult>(1022038);
inline constexpr auto kErrorUserSpaceUploadTransferFailed = static_cast<OrvaResult>(1022039);
inline constexpr auto kErrorUserSpaceUploadPartListInvalid = static_cast<OrvaResult>(1022040);
inline constexpr auto kErrorUserSpaceUploadFailed = static_cast<OrvaResult>(1022041);
inline constexpr auto kErrorUserSpaceGameInternalNotPublic = static_cast<OrvaResult>(1022042);
/// The last changes are still being reviewed.
inline constexpr auto kErrorUserSpaceItemInReview = static_cast<OrvaResult>(1022043);

// Messages and crash reports
inline constexpr auto kErrorCrashDataTooLarge = static_cast<OrvaResult>(1026017);
inline constexpr auto kErrorCrashCallbackOff = static_cast<OrvaResult>(1026018);
inline constexpr auto kErrorEmptyMessage = static_cast<OrvaResult>(1061001);
inline constexpr auto kErrorNoReceivers = static_cast<OrvaResult>(1061003);
/// The message was accepted for none of its receivers.
inline constexpr auto kErrorMessageNotSent = static_cast<OrvaResult>(1061004);

/// "kErrorInvalidParam" for that result; "the error code is: 7" for one without a name.
ORVA_API OrvaBaseString ResultText(OrvaResult result);

}  // namespace pelmo
