/*
 * Packs a report into one quality record whose order is fixed: the subject and then the caller's
 * numbers, "game;player" and then the save's name, which is left out when empty.
 */
#include "cloud_saves/storage_reports.h"

#include <fmt/core.h>

#include "service/qos.h"

namespace pelmo {

void ReportStorage(OrvaID player, OrvaGameID game, StorageReport report,
                   const std::vector<uint32_t>& numbers, const std::string& save) {
  constexpr int32_t kStorageReport = 7354;
  QosRecord record{.kind = kStorageReport,
                   .integers = {static_cast<int32_t>(report)},
                   .texts = {fmt::format("{};{}", game, player)}};
  record.integers.insert(record.integers.end(), numbers.begin(), numbers.end());
  if (!save.empty()) record.texts.push_back(save);
  Qos::Instance().Report(record);
}

}  // namespace pelmo
