// The quality report of a synchronisation.
#pragma once

#include <cstdint>
#include <string>

#include "orva/space_work.h"
#include "service/qos.h"

namespace pelmo {

/// The step at which a run has failed.
enum SpaceWorkProcessErrorCode : uint32_t {
  kStepNone = 0,  // success, a cancelled run, and most failures of uploads
  kStepReadTicket = 1,
  kStepDescriptionAddress = 2,
  kStepDescriptionFetch = 3,
  kStepBucket = 4,
  kStepRecordEmpty = 5,
  kStepRecordMissing = 6,
  kStepDescriptionNoJson = 7,
  kStepDescriptionInvalid = 8,
  kStepReleased = 9,
  kStepFileRequest = 10,
  kStepFilesDiffer = 11,
  kStepNoContentChosen = 15,
  kStepFolderNotAccessible = 16,
  kStepFolderNotListed = 18,
};

struct SpaceWorkDownloadQos {
  OrvaSpaceWorkID space_work_id = 0;
  bool succeeded = false;
  uint32_t platform_error = 0;  // the error of a file's download
  OrvaResult result = kFailure;
  uint32_t call_error = 0;
  uint32_t server_retcode = 0;
  uint32_t elapsed_ms = 0;
  uint64_t file_size = 0;
  uint64_t transferred_bytes = 0;
  uint32_t work_type = 0;  // the type plus 1
  std::string desc_url;
  std::string failed_url;  // without its signature
  bool is_upload = false;
  uint32_t uploader_error = 0;
  std::string uploader_text1;
  std::string uploader_text2;
  SpaceWorkProcessErrorCode step = kStepNone;

  QosRecord ToRecord() const;
};

/// Reports a synchronisation that was refused.
void ReportRefusedSync(OrvaResult result);

}  // namespace pelmo
