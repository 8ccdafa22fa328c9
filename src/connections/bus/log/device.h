// Where records go.
#pragma once

#include <memory>
#include <string_view>

#include "bus/log/conf.h"
#include "bus/log/layout.h"

namespace pelmo::bus {

enum KLGResult : int32_t {
  kKlgOk = 0,
  kKlgNoFile = static_cast<int32_t>(0x83020401),
  kKlgNoConnection = static_cast<int32_t>(0x83020402),
  kKlgForwardLoop = static_cast<int32_t>(0x83020403),
};

struct KLGRecord {
  KLGLineEvent event;
  std::string_view before;
  std::string_view message;
  std::string_view after;

  size_t size() const { return before.size() + message.size() + after.size(); }
};

class KLGDevice {
 public:
  virtual ~KLGDevice() = default;
  /// False when the record is lost.
  virtual bool Write(const KLGRecord& record) = 0;
};

/// 0 with a device, else one of `KLGResult` or what `OpenMemDevice` says.
int32_t OpenDevice(const KLGDevAny& conf, std::unique_ptr<KLGDevice>* device);

int32_t OpenFileDevice(const KLGDevFile& conf, std::unique_ptr<KLGDevice>* device);
int32_t OpenNetDevice(const KLGDevNet& conf, std::unique_ptr<KLGDevice>* device);
/// -1 without the tables of shared objects, -2 for a bad name, -3 for another size than the ring
/// has, -4 when it cannot be made, -6 when it cannot be mapped.
int32_t OpenMemDevice(const KLGDevMem& conf, std::unique_ptr<KLGDevice>* device);

}  // namespace pelmo::bus
