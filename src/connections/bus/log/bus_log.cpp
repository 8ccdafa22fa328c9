/*
 * Implements the bus's log on top of the klg library and publishes it through `bus_log`.
 * BusLogDevice turns a setting into a device, and mlane_init_log opens a log on that device before
 * other threads can see it. From then on the macros ask Accepts and then write, each call taking
 * the mutex on its own. The object is never destroyed, so a thread may keep using the pointer it
 * has loaded.
 */
#include "bus/log/bus_log.h"

#include <atomic>
#include <memory>
#include <mutex>

#include "base/common.h"
#include "base/log.h"
#include "bus/head.h"
#include "bus/log/category.h"
#include "bus/log/head_meta.h"

namespace pelmo::bus {
namespace {

constexpr char kCategory[] = "ptx4q.mlane";
constexpr size_t kMaxHeadText = 1'024;
constexpr uint32_t kRingSize = 4'000'000;
constexpr uint32_t kSendLimit = 1'000;  // ms that a logging thread may wait
constexpr uint32_t kMaxRetry = 10;

/// One sends while another one receives, and both log.
class KlgBusLog final : public BusLog {
 public:
  int32_t Open(const KLGDevAny& device) {
    KLGCategory category{.Name = kCategory,
                         .Window = {KLG_PRIORITY_NULL, KLG_PRIORITY_ERROR},
                         .LevelDispatch = true,
                         .Format = "[%d.%u][%h][(%f:%l) (%F)][%M][%p] %m%n",
                         .Device = device};
    const int32_t result = klg_init(&context_, {.CategoryList = {category}});
    // The category is looked up in `context_`, so the two must live together. After a failure the
    // caller discards the whole object, and the result of this search is never used.
    category_ = klg_find_category(context_, kCategory);
    return result;
  }

  bool Accepts(int priority) override {
    const std::lock_guard lock(mutex_);
    return klg_category_accepts(*category_, priority);
  }
  void Write(int priority, const KLGLocation& place, std::string_view text) override {
    const std::lock_guard lock(mutex_);
    klg_category_write_event(*category_, {.priority = priority, .location = place}, text);
  }
  void WriteHex(int priority, const KLGLocation& place, ByteView bytes) override {
    const std::lock_guard lock(mutex_);
    klg_category_write_hex(*category_, {.priority = priority, .location = place}, bytes);
  }
  std::string Print(const MlaneHead& head) override {
    // Reads the head's raw memory by its description, so a change to the layout of MlaneHead needs
    // the same change there. No lock is needed, as the category isn't touched.
    return vpk_print_record(head_meta_, ByteView(&head, sizeof head), kMaxHeadText).text;
  }
  void SetPriorityLow(int priority) override {
    const std::lock_guard lock(mutex_);
    // The larger the number, the more passes: 800 lets everything up to trace through.
    category_->conf.Window.PriorityLow = priority;
  }

 private:
  const VpkMeta& head_meta_ = *vpk_get_meta_by_name(kMlaneHeadLibrary, kMlaneHeadLibrary.name);
  std::mutex mutex_;
  KLGContext context_;
  KLGCategoryRuntime* category_ = nullptr;
};

}  // namespace

KLGDevAny BusLogDevice(const std::string& name, std::string folder) {
  // The folder becomes part of a pattern, in which a percent sign is special: "a%b" has to be
  // written "a%%b".
  Common::ReplaceAll(&folder, "%", "%%");
  if (name == "file") {
    return KLGDevFile{
        .Pattern = folder + "\\mlane.log", .SizeLimit = 5'242'880, .Precision = 1, .MaxRotate = 3};
  }
  if (name == "ring") {
    std::string program;
    Common::GetProcessName(&program);
    // The name depends on the program alone, so its next process finds the same memory. Only the
    // first 31 characters of the program's name are used.
    return KLGDevMem{.uri = "hsx-data://1/log:mlane/ring/" + program.substr(0, 31),
                     .BuffSize = kRingSize,
                     .Pattern = folder + "\\mlane_ring.log"};
  }
  if (name.empty()) return {};
  // Any other name is taken as an address, including a misspelt "file".
  return KLGDevNet{.Url = name,
                   .AutoReconnect = true,
                   .MaxRetry = kMaxRetry,
                   .ConnTimeout = kSendLimit,
                   .SendTimeout = kSendLimit};
}

MlaneResult mlane_init_log(const KLGDevAny& device) {
  static std::atomic_flag was_called;
  // Later calls answer kMlaneOk whatever the first one answered.
  if (was_called.test_and_set()) return kMlaneOk;
  auto log = std::make_unique<KlgBusLog>();
  if (const int32_t result = log->Open(device)) {
    // Goes to the program's general log, since the bus's own isn't available yet.
    return ORVA_FAIL(kMlaneNoLog, "klg_init failed, iRet {}", result);
  }
  // Published only once it is open. The store pairs with the acquire in BusLogFor, so a thread
  // that sees the pointer also sees the finished category.
  bus_log = log.release();  // for as long as anybody may log
  BUS_LOG(KLG_PRIORITY_FATAL, "init log system ok\n");
  return kMlaneOk;
}

}  // namespace pelmo::bus
