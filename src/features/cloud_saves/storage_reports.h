// Quality reports about the cloud storage. The platform evaluates them by these numbers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "orva/id.h"

namespace pelmo {

/// The subject of a report, which is its first number.
enum class StorageReport : uint32_t {
  // Requests to the storage service
  kFolderCreated = 1,
  kFileAnnounced = 2,
  kFolderListed = 3,
  kDownloadStarts = 4,
  kVersionGiven = 5,
  kFileSent = 7,
  kFileFetched = 8,

  // Results of runs, as the game gets them
  kCheckResult = 6,
  kUploadResult = 9,
  kDownloadResult = 10,

  // Saves that are stored in a work
  kWorksListed = 12,
  kFirstUploadBeforeGame = 13,
  kRecordFetched = 14,
  kWorkUploaded = 15,
  kWorkDownloaded = 16,
  kFirstUploadAfterGame = 17,
  kFailed = 18,  // at a `SyncPlace`
  kSavesInBothFolders = 19,
  kWorkDownloadStarts = 20,
  kWorkUploadStarts = 21,
  kCheckBeforeGame = 22,
  kCheckAfterGame = 23,
  kCanceled = 25,
  kInitialized = 26,
  kConflict = 27,  // for a `ConflictReason`
};

/// The step of a run that has failed.
enum class SyncPlace : uint32_t {
  kNone = 0,
  kCheckNotInitialized = 1,
  kNoFixedFolder = 2,
  kOpenWork = 6,
  kStartFirstUploadBeforeGame = 9,
  kStartFirstUploadAfterGame = 10,
  kListWorksBeforeGame = 11,
  kListWorksAfterGame = 12,
  kReadDescription = 13,
  kFetchRecord = 14,
  kFirstUploadBeforeGame = 15,
  kFirstUploadAfterGame = 16,
  kPrepareDownload = 18,
  kStartDownload = 19,
  kDownloadNotInitialized = 20,
  kDownload = 21,
  kUploadNotInitialized = 22,
  kPrepareUpload = 23,
  kStartUpload = 26,
  kUpload = 27,
};

enum class ConflictReason : uint32_t {
  kSavesChanged = 28,
  kFixedFolderChanged = 29,
  kNeverSynchronised = 30,
};

/// Sends a report. `numbers` follow the one of the report itself, and `save` is the name of the
/// file that the report is about.
void ReportStorage(OrvaID player, OrvaGameID game, StorageReport report,
                   const std::vector<uint32_t>& numbers, const std::string& save = {});

}  // namespace pelmo
