// Files that live in the cloud only. The library cannot reach them yet: all operations fail.
#include "base/log.h"
#include "storage/storage_helper.h"

namespace pelmo {

IOrvaStreamFile* StorageHvbHelperImpl::OpenStreamFile(const OrvaBaseString& name,
                                                      const OrvaStreamFileOption&,
                                                      OrvaResult* result) {
  if (result != nullptr) *result = kErrorOpenFileFailed;
  return ORVA_FAIL(nullptr, "[StorageHvbHelper]OpenStreamFile, not available, file_name={}",
                   name.text());
}

OrvaResult StorageHvbHelperImpl::AsyncListStreamFiles(const OrvaBaseString&,
                                                      const OrvaListStreamFileOption&,
                                                      const OrvaBaseString&) {
  return ORVA_FAIL(kFailure, "[StorageHvbHelper]AsyncListStreamFiles, not available");
}

OrvaResult StorageHvbHelperImpl::AsyncRenameStreamFile(const OrvaBaseString&, const OrvaBaseString&,
                                                       const OrvaBaseString&) {
  return ORVA_FAIL(kFailure, "[StorageHvbHelper]AsyncRenameStreamFile, not available");
}

OrvaResult StorageHvbHelperImpl::AsyncDeleteStreamFile(const OrvaBaseString&,
                                                       const OrvaBaseString&) {
  return ORVA_FAIL(kFailure, "[StorageHvbHelper]AsyncDeleteStreamFile, not available");
}

}  // namespace pelmo
