// For tests of queries.
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "query/query_protocol_mgr.h"
#include "tasks/task_testing.h"

namespace pelmo {

/// Pumps events until the record of a tag comes, and answers it.
template <class Record>
Record Receive(uint32_t event_id, uint32_t tag) {
  struct Handler final : IOrvaCallResult {
    void OnOrvaCallResult(uint32_t, void* result, uint32_t) override {
      record = *static_cast<Record*>(result);
    }
    std::optional<Record> record;
  };
  Handler handler;
  EXPECT_NE(tag, 0u);
  CallbackMgr::Instance().AddCallResult(event_id, &handler, tag);
  EXPECT_TRUE(PumpUntil([&] {
    CallbackMgr::Instance().PeekEvents();
    return handler.record.has_value();
  }));
  return handler.record.value_or(Record{});
}

}  // namespace pelmo
