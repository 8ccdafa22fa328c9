// Results of the bus: 0, or 0x82010400 and a number.
#pragma once

#include <cstdint>

namespace pelmo::bus {

enum MlaneResult : int32_t {
  kMlaneOk = 0,
  kMlaneNoLog = static_cast<int32_t>(0x82010403),
  kMlaneBadAddress = static_cast<int32_t>(0x82010405),
  kMlaneNoMemory = static_cast<int32_t>(0x82010407),
  kMlaneBadParameter = static_cast<int32_t>(0x8201040B),
  kMlaneNotInitialized = static_cast<int32_t>(0x8201040C),
  kMlaneOtherAddresses = static_cast<int32_t>(0x82010412),
  kMlaneHeadNotPacked = static_cast<int32_t>(0x82010415),
  kMlaneFull = static_cast<int32_t>(0x82010417),
  kMlaneEmpty = static_cast<int32_t>(0x82010418),
  kMlaneBadLength = static_cast<int32_t>(0x82010419),
  kMlaneBufferTooSmall = static_cast<int32_t>(0x8201041A),
  kMlaneHeadNotUnpacked = static_cast<int32_t>(0x8201041B),
  kMlaneBadRoute = static_cast<int32_t>(0x8201041D),
  kMlaneBadCheckSum = static_cast<int32_t>(0x82010421),
  kMlaneOtherMagic = static_cast<int32_t>(0x82010426),
  kMlaneBadAlignment = static_cast<int32_t>(0x82010427),
  kMlaneMemoryTooSmall = static_cast<int32_t>(0x82010428),
  kMlaneOtherSize = static_cast<int32_t>(0x82010429),
  kMlaneBadPositions = static_cast<int32_t>(0x8201042A),
};

/// What a result means, in the platform's language.
const char* mlane_error_string(int32_t result);

}  // namespace pelmo::bus
