/*
 * Flattens the outcome of a synchronisation into a record whose integers and texts carry no names,
 * only positions.
 */
#include "work_content/sync_qos.h"

#include <iterator>

namespace pelmo {

QosRecord SpaceWorkDownloadQos::ToRecord() const {
  constexpr int32_t kSyncReport = 6108;
  // The order is part of the report's format. The 64-bit ID takes two places, low half first:
  // 0x100000002 becomes 2, then 1.
  const uint32_t values[] = {succeeded ? 1u : 2u,
                             platform_error,
                             static_cast<uint32_t>(result),
                             call_error,
                             server_retcode,
                             elapsed_ms,
                             static_cast<uint32_t>(space_work_id),
                             static_cast<uint32_t>(space_work_id >> 32),
                             static_cast<uint32_t>(file_size),
                             static_cast<uint32_t>(transferred_bytes),
                             work_type,
                             is_upload ? 1u : 0u,
                             uploader_error,
                             step};
  return {.kind = kSyncReport,
          .integers = {std::begin(values), std::end(values)},
          .texts = {desc_url, failed_url, uploader_text1, uploader_text2}};
}

// All other fields keep their defaults, so the record says 2 for "not succeeded" and has 0 as the
// work's ID.
void ReportRefusedSync(OrvaResult result) {
  SpaceWorkDownloadQos qos;
  qos.result = result;
  Qos::Instance().Report(qos.ToRecord());
}

}  // namespace pelmo
