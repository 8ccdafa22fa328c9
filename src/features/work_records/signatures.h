// Requests permission to read from the object store or to write to it: an address with a signature.
// Signatures are never logged.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "orva/space_work.h"
#include "work_records/work_caller.h"

namespace pelmo {

enum class SignType : uint32_t { kRead = 1, kWrite = 2 };

struct TicketResult {
  std::string bucket_name;
  std::string url;  // ends with "/", unless it is empty
  std::string sign;
};

/// Requests a signature for a bucket. An empty name stands for the bucket of old works, whose
/// address is in their record.
std::optional<TicketResult> GetTicket(const WorkCaller& caller, OrvaSpaceWorkID work,
                                      const std::string& bucket_name, SignType type);

struct TicketParam {
  std::string bucket_name;
  SignType type = SignType::kRead;
  uint32_t purpose = 0;  // a number that the caller chooses
};

/// Requests several signatures. Returns them by purpose, or nothing when one of them is refused.
std::optional<std::map<uint32_t, TicketResult>> BatchGetTicket(
    const WorkCaller& caller, OrvaSpaceWorkID work, const std::vector<TicketParam>& params);

/// Returns the bucket for new content.
std::optional<std::string> GetRecommendedBucket(const WorkCaller& caller);

}  // namespace pelmo
