// The bus's log library: categories that take records and hand them to devices.
//
// It locks nothing: a context is for one thread at a time.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "bus/log/conf.h"
#include "bus/log/device.h"
#include "codec/byte_reader.h"

namespace pelmo::bus {

/// A record as its writer hands it in.
struct KLGLogEvent {
  int priority = KLG_PRIORITY_NOTSET;
  KLGLocation location = {};
  bool is_binary = false;
  uint32_t id = 0;
  uint32_t cls = 0;
  uint32_t type = 0;
  uint32_t body_version = 0;
};

struct KLGCategoryRuntime {
  KLGCategory conf;
  KLGCategoryRuntime* parent = nullptr;
  KLGCategoryRuntime* forward = nullptr;
  std::unique_ptr<KLGDevice> device;
  uint32_t sequence = 0;  // of binary records
  std::string before, after;
};

struct KLGContext {
  std::vector<std::unique_ptr<KLGCategoryRuntime>> categories;
};

/// 0, else the first device's result or `kKlgForwardLoop`; the context is empty then.
int32_t klg_init(KLGContext* context, const KLGConf& conf);

/// Null when there is none of that name.
KLGCategoryRuntime* klg_find_category(const KLGContext& context, std::string_view name);

/// Whether the category, or one that it forwards to, takes such a record. Ask before you make one.
bool klg_category_accepts(const KLGCategoryRuntime& category, int priority, uint32_t id = 0,
                          uint32_t cls = 0);
void klg_category_write_event(KLGCategoryRuntime& category, const KLGLogEvent& event,
                              std::string_view message);
/// The bytes as upper-case digits.
void klg_category_write_hex(KLGCategoryRuntime& category, const KLGLogEvent& event, ByteView bytes);

}  // namespace pelmo::bus
