// A query for a list of works, page by page.
#pragma once

#include <cstdint>

#include "orva/space_work.h"
#include "work_records/work_caller.h"

namespace pelmo {

struct WorkListQuery {
  WorkCaller caller;
  OrvaSpaceWorkFilter filter;
  uint32_t offset = 0;
  uint32_t max_works = 0;  // 0: no limit
  EnumOrvaSpaceWorkOrderBy order = kOrvaSpaceWorkOrderByLastUpdateTime;
  OrvaQueryWorkFileOptions options;
};

/// Blocks. What came before a failure stays in the event; the event's own result is not set. Sends
/// a quality report.
OrvaResult SyncQuerySpaceWorks(const WorkListQuery& query, AsyncQuerySpaceWorksResult* event);

/// The quality report of a query that was refused.
void ReportRefusedQuery(const WorkListQuery& query, OrvaResult result);

/// The page of a work, for an address with two places for numbers: game and work. All else in it is
/// copied.
std::string FillWorkUrl(std::string_view address, OrvaGameID game, OrvaSpaceWorkID work);

}  // namespace pelmo
