#include <string>
#include <utility>

#include "base/log.h"
#include "bus/log/device.h"
#include "platform/os/socket.h"
#include "platform/os/url.h"

namespace pelmo::bus {
namespace {

constexpr uint32_t kDefaultBuffer = 10'240'000;

class NetDevice final : public KLGDevice {
 public:
  explicit NetDevice(const KLGDevNet& conf) : conf_(conf) {
    if (conf_.BuffSize == 0) conf_.BuffSize = kDefaultBuffer;
  }
  ~NetDevice() override { Close(); }

  bool Connect() {
    socket_ = platform::os_connect_url(conf_.Url, conf_.ConnTimeout);
    if (socket_ < 0) return false;
    platform::os_get_socket_type(socket_, &type_);
    if (conf_.SendBuff > 0) platform::os_set_sndbuf(socket_, static_cast<int>(conf_.SendBuff));
    return true;
  }

  bool Write(const KLGRecord& record) override {
    if (socket_ < 0 && !Reconnect()) return false;
    bytes_.clear();
    for (const std::string_view piece : {record.before, record.message, record.after}) {
      bytes_ += piece.substr(0, conf_.BuffSize - bytes_.size());
    }
    const int size = static_cast<int>(bytes_.size());
    const bool sent =
        platform::os_send_timeout(socket_, bytes_.data(), size, conf_.SendTimeout) == size;
    // The rest of a record would be the beginning of the next one.
    if (!sent && type_ == platform::kOsStream) Close();
    return sent;
  }

 private:
  bool Reconnect() {
    if (!conf_.AutoReconnect || (conf_.MaxRetry > 0 && retries_ >= conf_.MaxRetry)) return false;
    ++retries_;
    return Connect();
  }
  void Close() {
    if (socket_ >= 0) platform::os_closesocket(std::exchange(socket_, -1));
  }

  KLGDevNet conf_;
  int socket_ = -1;
  int type_ = 0;
  uint32_t retries_ = 0;  // in all
  std::string bytes_;
};

}  // namespace

int32_t OpenNetDevice(const KLGDevNet& conf, std::unique_ptr<KLGDevice>* device) {
  auto net = std::make_unique<NetDevice>(conf);
  if (!net->Connect()) return ORVA_FAIL(kKlgNoConnection, "connect net url {} fail", conf.Url);
  *device = std::move(net);
  return kKlgOk;
}

}  // namespace pelmo::bus
