/*
 * Builds categories from a configuration and carries records from them to devices. klg_init opens
 * the devices, then links parents and forwards by name and refuses bad forward chains; the writers
 * rely on that, since they follow the links without counting steps. A record runs along the
 * forward chain, and at a category that takes it Write puts text around the message and passes the
 * result on, up through the parents.
 */
#include "bus/log/category.h"

#include <algorithm>

#include "base/log.h"
#include "codec/encoding.h"
#include "platform/clock.h"

namespace pelmo::bus {
namespace {

// A category that names itself gets null, as for an empty or unknown name, so forwarding to itself
// counts as no forward and not as a loop.
KLGCategoryRuntime* FindOther(const KLGContext& context, const KLGCategoryRuntime& category,
                              std::string_view name) {
  KLGCategoryRuntime* const found = name.empty() ? nullptr : klg_find_category(context, name);
  return found == &category ? nullptr : found;
}

/// 0; 1 for a chain that comes back to itself, 2 for one that leads into a ring.
int CheckForwards(const KLGContext& context) {
  for (const auto& category : context.categories) {
    size_t steps = 0;
    for (const KLGCategoryRuntime* next = category->forward; next; next = next->forward) {
      // Tested for targets only: a ring may itself forward to others, but nothing may forward into
      // one.
      if (std::holds_alternative<KLGDevMem>(next->conf.Device)) return 2;
      // A chain without repeats cannot have more steps than there are categories. With a and b
      // that forward to each other, the third step exceeds 2.
      if (++steps > context.categories.size()) return 1;
    }
  }
  return 0;
}

bool Takes(const KLGCategoryRuntime& category, int priority) {
  return !std::holds_alternative<std::monostate>(category.conf.Device) &&
         category.conf.Window.Accepts(priority);
}

void WriteTo(KLGCategoryRuntime& category, const KLGRecord& record) {
  if (!Takes(category, record.event.priority)) return;
  if (!category.device) OpenDevice(category.conf.Device, &category.device);
  if (category.device) category.device->Write(record);
}

/// To the category itself and to its parents. What stands around the message is the category's own.
void Write(KLGCategoryRuntime& category, const KLGLineEvent& event, std::string_view message) {
  if (const auto* ring = std::get_if<KLGDevMem>(&category.conf.Device)) {
    if (ring->enable) WriteTo(category, {event, {}, message, {}});
    return;
  }
  const auto* const file = std::get_if<KLGDevFile>(&category.conf.Device);
  if (!event.is_binary) {
    ExpandLayout(category.conf.Format, category.conf.Name, event, &category.before,
                 &category.after);
  } else {
    // The sequence advances only when a head is made.
    const bool has_head = file == nullptr || !file->DropBinaryHead;
    category.before =
        has_head ? BinaryHead(event, message.size(), ++category.sequence) : std::string();
    category.after.clear();
  }
  const KLGRecord record{event, category.before, message, category.after};
  // A parent's window is tested in WriteTo, its filter is not. A category that refuses the record
  // does not stop the climb.
  for (KLGCategoryRuntime* to = &category; to; to = to->conf.LevelDispatch ? to->parent : nullptr) {
    const bool is_ring = std::holds_alternative<KLGDevMem>(to->conf.Device);
    if (!is_ring) WriteTo(*to, record);  // rings take the records of their own category only
  }
}

}  // namespace

bool Accepts(const KLGFilterVec& filters, uint32_t id, uint32_t cls) {
  return filters.empty() || std::ranges::any_of(filters, [&](const KLGFilter& filter) {
           return filter.IDFilter.Accepts(id) && filter.ClsFilter.Accepts(cls);
         });
}

int32_t klg_init(KLGContext* context, const KLGConf& conf) {
  context->categories.clear();
  for (const KLGCategory& category : conf.CategoryList) {
    auto runtime = std::make_unique<KLGCategoryRuntime>();
    runtime->conf = category;
    // The writers subtract 1 or 2 from this unsigned size, which would wrap around for smaller
    // values.
    if (category.MaxMsgSize < 2) runtime->conf.MaxMsgSize = KLGCategory().MaxMsgSize;
    const int32_t result = conf.DelayInit ? 0 : OpenDevice(category.Device, &runtime->device);
    if (result != kKlgOk && (!conf.SuppressError || category.MustSucc)) {
      context->categories.clear();
      return result;
    }
    context->categories.push_back(std::move(runtime));
  }
  // Links need a second pass because a forward may name a category further down the list. The
  // pointers stay good while the vector grows, as it holds only owners of heap objects.
  for (const auto& category : context->categories) {
    const std::string& name = category->conf.Name;
    // For "a.b.c" this looks up "a.b" alone; if that is not configured there is no parent, even if
    // "a" exists.
    const size_t dot = name.rfind('.');
    category->parent =
        dot == name.npos ? nullptr : FindOther(*context, *category, name.substr(0, dot));
    category->forward = FindOther(*context, *category, category->conf.ForwardCat);
  }
  if (const int loop = CheckForwards(*context)) {
    context->categories.clear();
    return ORVA_FAIL(kKlgForwardLoop, "klg conf forward category form loop {}", loop);
  }
  return kKlgOk;
}

KLGCategoryRuntime* klg_find_category(const KLGContext& context, std::string_view name) {
  const auto found = std::ranges::find_if(
      context.categories, [&](const auto& category) { return category->conf.Name == name; });
  return found == context.categories.end() ? nullptr : found->get();
}

// Makes the same tests along the same chain as klg_category_write_event, so false means that a
// write would reach no device.
bool klg_category_accepts(const KLGCategoryRuntime& category, int priority, uint32_t id,
                          uint32_t cls) {
  for (const KLGCategoryRuntime* to = &category; to; to = to->forward) {
    if (Takes(*to, priority) && Accepts(to->conf.Filter, id, cls)) return true;
  }
  return false;
}

void klg_category_write_event(KLGCategoryRuntime& category, const KLGLogEvent& event,
                              std::string_view message) {
  // Text is cut once, by the limit of the category first written to: 8 keeps 7 bytes. Forward
  // targets get the cut text.
  if (!event.is_binary) message = message.substr(0, category.conf.MaxMsgSize - 1);
  for (KLGCategoryRuntime* to = &category; to; to = to->forward) {
    if (!Takes(*to, event.priority) || !Accepts(to->conf.Filter, event.id, event.cls)) continue;
    const int64_t now = platform::UnixNanoseconds();
    Write(*to,
          {event.priority, event.location, event.is_binary, event.id, event.cls, event.type,
           event.body_version, now / 1'000'000'000, static_cast<uint32_t>(now / 1000 % 1'000'000)},
          message);
  }
}

void klg_category_write_hex(KLGCategoryRuntime& category, const KLGLogEvent& event,
                            ByteView bytes) {
  // Two digits per byte, rounded down so that the later cut cannot split a byte: a limit of 8
  // gives 3 bytes, 6 digits.
  const size_t most = (category.conf.MaxMsgSize - 2) / 2;
  klg_category_write_event(category, event,
                           BytesToHexString(bytes.first(std::min(bytes.size(), most))));
}

}  // namespace pelmo::bus
