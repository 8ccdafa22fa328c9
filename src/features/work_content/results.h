// Results of works that have no names in the log.
#pragma once

#include "orva/result.h"

namespace pelmo {

/// No content was chosen, its folder cannot be read, or a listed file lies outside of it.
inline constexpr auto kErrorUserSpaceInvalidContent = static_cast<OrvaResult>(1022026);
/// Too large, of another kind, or with a name that could not be fetched again.
inline constexpr auto kErrorUserSpaceFileNotAllowed = static_cast<OrvaResult>(1022028);
/// A content file cannot be read, or has changed while it was uploaded.
inline constexpr auto kErrorUserSpaceReadFileFailed = static_cast<OrvaResult>(1022029);
inline constexpr auto kErrorUserSpaceNoVersionForContent = static_cast<OrvaResult>(1022030);
inline constexpr auto kErrorUserSpaceUploadReadFileFailed = static_cast<OrvaResult>(1022034);
inline constexpr auto kErrorUserSpaceUploadRequestFailed = static_cast<OrvaResult>(1022035);
inline constexpr auto kErrorUserSpaceUploadTimeout = static_cast<OrvaResult>(1022036);
inline constexpr auto kErrorUserSpaceUploadRspFailed = static_cast<OrvaResult>(1022037);
inline constexpr auto kErrorUserSpaceUploadTransferSetupFailed = static_cast<OrvaResult>(1022038);
inline constexpr auto kErrorUserSpaceUploadTransferFailed = static_cast<OrvaResult>(1022039);
inline constexpr auto kErrorUserSpaceUploadPartListInvalid = static_cast<OrvaResult>(1022040);
inline constexpr auto kErrorUserSpaceUploadFailed = static_cast<OrvaResult>(1022041);
inline constexpr auto kErrorUserSpaceGameInternalNotPublic = static_cast<OrvaResult>(1022042);
inline constexpr auto kErrorUserSpaceItemInReview = static_cast<OrvaResult>(1022043);

/// A metadata key that the library keeps for itself.
inline constexpr auto kReservedKeyResult = static_cast<OrvaResult>(1010007);

}  // namespace pelmo
