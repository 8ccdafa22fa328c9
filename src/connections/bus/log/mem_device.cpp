#include <fmt/core.h>

#include "base/log.h"
#include "bus/log/file_device.h"
#include "bus/log/ring.h"
#include "bus/tables/handle.h"
#include "platform/clock.h"

namespace pelmo::bus {
namespace {

constexpr uint32_t kLeastDump = 10'000'000;

class MemDevice final : public KLGDevice {
 public:
  explicit MemDevice(std::unique_ptr<SharedObject> object)
      : object_(std::move(object)), ring_(object_->bytes()) {}

  LogRing& ring() { return ring_; }
  bool Write(const KLGRecord& record) override { return ring_.Write(record.event, record.message); }

 private:
  const std::unique_ptr<SharedObject> object_;
  LogRing ring_;
};

std::string TimeText(const char* format, int64_t seconds) {
  const platform::CalendarTime time = platform::LocalTime(seconds);
  return fmt::format(fmt::runtime(format), time.year, time.month, time.day, time.hour, time.minute,
                     time.second);
}

/// What the last process left, the newest record first.
void Dump(const LogRing& ring, const KLGDevMem& conf) {
  FileDevice file(
      {.Pattern = conf.Pattern, .SizeLimit = std::max(conf.SizeLimit, kLeastDump), .Precision = 1});
  if (!ring.HasRecords() || !file.Open()) return;
  KLGRecord line;
  line.event.seconds = platform::UnixSeconds();
  const auto write = [&](const std::string& text, std::string_view message) {
    line.before = text;
    line.message = message;
    line.after = "\n";
    file.Write(line);
  };
  write(TimeText("{:04}{:02}{:02}-{:02}:{:02}:{:02} | ", line.event.seconds),
        fmt::format("#####TotalPacket({}) TotalBytes({})####\n", ring.records(),
                    ring.record_bytes()));
  ring.ForEach([&](const KLGLineEvent& event, std::string_view message) {
    write(TimeText("[{:04}{:02}{:02} {:02}:{:02}:{:02}", event.seconds) +
              fmt::format("{:06}]:[{}:{}][{}()][{}]", event.microseconds, event.location.file,
                          event.location.line, event.location.function,
                          klg_priority_name(event.priority)),
          message);
  });
}

}  // namespace

int32_t OpenMemDevice(const KLGDevMem& conf, std::unique_ptr<KLGDevice>* device) {
  std::unique_ptr<HsxHandle> handle;
  if (hsx_vpk_open(&handle) != 0) return -1;
  if (hsx_vpk_bind_data(*handle, conf.uri) != 0) return -2;
  if (hsx_vpk_bind_size(*handle, conf.BuffSize) != 0) return -3;
  auto head = hsx_vpk_ptr(*handle, kHsxCreate | kHsxExclusive);
  const bool existed = !head;
  if (existed) head = hsx_vpk_ptr(*handle, 0);
  if (!head) return -4;
  auto object = hsx_vpk_at(*handle, *head);
  if (!object) return -6;

  auto ring = std::make_unique<MemDevice>(std::move(object));
  if (existed) Dump(ring->ring(), conf);
  ring->ring().Init();
  *device = std::move(ring);
  return kKlgOk;
}

}  // namespace pelmo::bus
