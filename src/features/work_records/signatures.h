// Leave to read from the object store and to write to it: an address, and a signature for it. The
// log never shows a signature.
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

/// For one bucket; an empty name stands for the one of old works, whose address is in their record.
std::optional<TicketResult> GetTicket(const WorkCaller& caller, OrvaSpaceWorkID work,
                                      const std::string& bucket_name, SignType type);

struct TicketParam {
  std::string bucket_name;
  SignType type = SignType::kRead;
  uint32_t purpose = 0;  // the caller's own number
};

/// By purpose. Nothing when one of them is refused.
std::optional<std::map<uint32_t, TicketResult>> BatchGetTicket(
    const WorkCaller& caller, OrvaSpaceWorkID work, const std::vector<TicketParam>& params);

/// The bucket for new content.
std::optional<std::string> GetRecommendedBucket(const WorkCaller& caller);

}  // namespace pelmo
