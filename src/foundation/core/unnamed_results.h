// Results that operations answer, but that have no name in the public headers.
#pragma once

#include "orva/result.h"

namespace pelmo {

inline constexpr auto kPlatformOfflineResult = static_cast<OrvaResult>(1010008);
inline constexpr auto kBadReplyResult = static_cast<OrvaResult>(1010013);  // of a server
inline constexpr auto kQuotaExceededResult = static_cast<OrvaResult>(1011009);
inline constexpr auto kStreamWriteArgumentsResult = static_cast<OrvaResult>(1011012);
inline constexpr auto kStreamReadArgumentsResult = static_cast<OrvaResult>(1011013);
inline constexpr auto kStreamWritesCutResult = static_cast<OrvaResult>(1011014);  // by a cancel
inline constexpr auto kStreamReadsCutResult = static_cast<OrvaResult>(1011015);
inline constexpr auto kStreamDeleteResult = static_cast<OrvaResult>(1011016);  // cannot open it
inline constexpr auto kStreamRenameResult = static_cast<OrvaResult>(1011017);
inline constexpr auto kStreamReadOnlyResult = static_cast<OrvaResult>(1011018);
inline constexpr auto kStreamNotReplacedResult = static_cast<OrvaResult>(1011019);
inline constexpr auto kStreamNameResult = static_cast<OrvaResult>(1011020);  // too long
inline constexpr auto kStorageOffForAppResult = static_cast<OrvaResult>(1011021);
inline constexpr auto kStorageOffForPlayerResult = static_cast<OrvaResult>(1011022);
inline constexpr auto kFolderNotFoundResult = static_cast<OrvaResult>(1011023);
inline constexpr auto kTooManyFilesResult = static_cast<OrvaResult>(1011024);
inline constexpr auto kFileRefusedResult = static_cast<OrvaResult>(1011025);
inline constexpr auto kInvalidHandleResult = static_cast<OrvaResult>(1011026);
inline constexpr auto kFileInUseResult = static_cast<OrvaResult>(1011027);
inline constexpr auto kDiskFullResult = static_cast<OrvaResult>(1011029);
inline constexpr auto kCrashDataResult = static_cast<OrvaResult>(1026017);  // no room for it
inline constexpr auto kCrashCallbackOffResult = static_cast<OrvaResult>(1026018);
inline constexpr auto kEmptyMessageResult = static_cast<OrvaResult>(1061001);
inline constexpr auto kNoReceiversResult = static_cast<OrvaResult>(1061003);
inline constexpr auto kNotSentResult = static_cast<OrvaResult>(1061004);
inline constexpr auto kPartialResult = static_cast<OrvaResult>(1101001);  // the rest is missing

}  // namespace pelmo
