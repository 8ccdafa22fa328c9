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

/// Adds the works to the event, and sends a quality report. Blocks. After a failure the event
/// contains the works that were received before. The event's own result isn't set.
OrvaResult SyncQuerySpaceWorks(const WorkListQuery& query, AsyncQuerySpaceWorksResult* event);

/// Sends the quality report of a refused query.
void ReportRefusedQuery(const WorkListQuery& query, OrvaResult result);

/// Returns the address of a work's page. `address` has two placeholders for numbers: game and work.
std::string FillWorkUrl(std::string_view address, OrvaGameID game, OrvaSpaceWorkID work);

}  // namespace pelmo
