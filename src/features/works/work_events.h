// Events about the synchronisation of saves, for the cloud storage. Games don't get them.
#pragma once

#include <cstdint>

#include "orva/event.h"
#include "orva/space_work.h"

namespace pelmo {

constexpr std::uint32_t kSWInternalRemoteStorageUpdateMetaResult = 205001;
constexpr std::uint32_t kSWInternalRemoteStorageSyncResult = 205002;

struct SWInternalRemoteStorageUpdateMetaResult
    : OrvaEvent<kSWInternalRemoteStorageUpdateMetaResult> {
  OrvaSpaceWorkID space_work_id = 0;
};

struct SWInternalRemoteStorageSyncResult : OrvaEvent<kSWInternalRemoteStorageSyncResult> {
  OrvaSpaceWorkID space_work_id = 0;
  std::uint32_t restore_status = 0;            // a `RestoreStatus`
  const IOrvaSpaceWork* space_work = nullptr;  // the object that was synchronised
};

}  // namespace pelmo
