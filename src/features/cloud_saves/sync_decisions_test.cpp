/*
 * Checks the decisions through tables of input and expected code, and the time estimate through
 * one transfer that is followed step by step. No service or folder is needed, since the results
 * depend on arguments and, for LeftTime, on earlier calls.
 */
#include "cloud_saves/sync_decisions.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

constexpr uint32_t kNothing = 0, kConflict = kSDKErrorSyncConflict,
                   kDownload = kSDKErrorSyncNeedDownload, kUpload = kSDKErrorSyncNeedUpload;

// The fields of a case are local version, server version, server size and folder status.
// FixedFolder{1, 2} belongs to player 1 while player 2 is playing; it only matters when files
// would have to move, so the last case still gives nothing.
TEST(SyncDecisions, CompareThisMachineWithTheCloud) {
  const struct {
    SaveVersions versions;
    std::optional<FixedFolder> fixed;
    uint32_t expected;
  } cases[] = {{{"1", "1", 9, kUpload}, {}, kUpload},
               {{"1", "1", 9, kNothing}, {}, kNothing},
               {{"1", "2", 9, kNothing}, {}, kDownload},
               {{"1", "2", 9, kUpload}, {}, kConflict},
               {{"", "2", 0, kUpload}, {}, kUpload},
               {{"", "2", 9, kUpload}, {}, kConflict},
               {{"", "2", 9, kDownload}, {}, kDownload},
               {{"1", "2", 9, kUpload}, FixedFolder{.is_unchanged = true}, kDownload},
               {{"1", "1", 9, kUpload}, FixedFolder{.is_unchanged = true}, kNothing},
               {{"1", "2", 9, kUpload}, FixedFolder{1, 2}, kSDKErrorNotSamePlayer},
               {{"1", "1", 9, kNothing}, FixedFolder{1, 2}, kNothing}};
  for (const auto& one : cases) {
    EXPECT_EQ(CompareVersion(one.versions, one.fixed), one.expected)
        << one.versions.local << " " << one.versions.server << " " << one.versions.folder_status;
  }
}

// Each row holds last results that must act alike, then the expected codes for a check that found
// nothing, a download or an upload. A conflict found by the check stays one in every row.
TEST(SyncDecisions, HeedTheLastResultAfterAGame) {
  const struct {
    std::vector<uint32_t> last;
    uint32_t for_nothing, for_download, for_upload;
  } rows[] = {
      {{0}, kNothing, kDownload, kUpload},
      {{kSDKErrorSyncError}, kNothing, kDownload, kConflict},
      {{kConflict, kDownload}, kDownload, kDownload, kConflict},
      {{kUpload, kSDKErrorUploadFailed, kSDKErrorUploadTooBig, kSDKErrorUploadCanceled},
       kUpload,
       kConflict,
       kUpload},
      {{kSDKErrorDownloadFailed, kSDKErrorDownloadCanceled}, kDownload, kDownload, kConflict}};
  for (const auto& row : rows) {
    for (uint32_t last : row.last) {
      EXPECT_EQ(DecideAtExit(kNothing, last), row.for_nothing) << last;
      EXPECT_EQ(DecideAtExit(kDownload, last), row.for_download) << last;
      EXPECT_EQ(DecideAtExit(kUpload, last), row.for_upload) << last;
      EXPECT_EQ(DecideAtExit(kConflict, last), kConflict) << last;
    }
  }
  EXPECT_EQ(DecideAtExit(kNothing, kSDKErrorNotSamePlayer), kSDKErrorNotSamePlayer);
}

TEST(SyncDecisions, RaiseTheVersion) {
  const std::pair<const char*, const char*> cases[] = {
      {"1.0.0.1", "1.0.1.1"}, {"3.2.9.7", "1.0.10.7"}, {"5", "1.0.0.1"},
      {"2.4", "1.1.0.1"},     {"", "1.0.0.1"},         {"1.0.2147483647.1", "1.0.2147483648.1"}};
  for (const auto& [version, next] : cases) EXPECT_EQ(RaiseVersion(version), next) << version;
}

// The order of the calls matters, as each one builds on the bytes and the estimate of those
// before.
TEST(SyncDecisions, EstimateTheTimeThatATransferStillTakes) {
  LeftTime left_time;
  const auto estimate = [&](uint64_t finished, uint32_t now) {
    const OrvaSpaceWorkSyncProgress progress{.finished_bytes = finished,
                                             .total_bytes = 100'000,
                                             .progress = static_cast<float>(finished) / 100'000,
                                             .state = kOrvaSpaceWorkSyncStateDownloading};
    return left_time.Estimate(progress, 1000, now);
  };
  // 100 of 100'000 bytes is a progress of 0.001, which is not above the limit. The call leaves no
  // trace, so the next one still counts as the first.
  EXPECT_EQ(estimate(100, 1100), std::nullopt) << "too little for an estimate";
  EXPECT_EQ(estimate(1000, 1200), std::nullopt) << "the first bytes";
  EXPECT_EQ(estimate(1000, 2000), std::nullopt) << "no more bytes";
  // The clock starts at the last progress, tick 1000, not at the first call's 1200: 90'000 bytes
  // left * 10'000 ms / 10'000 bytes done = 90 s.
  EXPECT_EQ(estimate(10'000, 11'000), 90u);
  EXPECT_EQ(estimate(20'000, 11'000), (40u + 90u) / 2);
  // 50'000 bytes left at this speed take 10 s. The mean with the estimate of 40 is 25; with the
  // answer of 65 it would be 37.
  EXPECT_EQ(estimate(50'000, 11'000), (10u + 40u) / 2)
      << "the mean with the last estimate, not with the last answer";
  // One byte left rounds down to 0 s and is raised to 1, so the answer is 11 / 2 = 5.
  EXPECT_EQ(estimate(99'999, 11'000), (1u + 10u) / 2);
}

}  // namespace
}  // namespace pelmo
