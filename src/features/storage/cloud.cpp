// Ways of the saves to the cloud.
#include "base/log.h"
#include "storage/storage_helper.h"

namespace pelmo {

IOrvaStorage* StorageHvbHelperImpl::CreateRemoteStorage() {
  return partners_.create_remote_storage != nullptr
             ? partners_.create_remote_storage()
             : ORVA_FAIL(nullptr, "[StorageHvbHelper]CreateRemoteStorage, not available");
}

OrvaResult StorageHvbHelperImpl::FileShareToSpaceWork(
    const OrvaShareStorageToSpaceWorkOption* option, const OrvaBaseString& user_data) {
  if (option == nullptr) return kErrorInvalidParam;
  return partners_.share_to_space_work != nullptr
             ? partners_.share_to_space_work(*option, user_data)
             : ORVA_FAIL(kFailure, "[StorageHvbHelper]FileShareToSpaceWork, not available");
}

}  // namespace pelmo
