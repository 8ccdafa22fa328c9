#include <charconv>
#include <optional>
#include <string>

#include "base/log.h"
#include "bus/log/device.h"
#include "platform/internet.h"

namespace pelmo::bus {
namespace {

using platform::InternetSocket;
using std::chrono::milliseconds;

constexpr uint32_t kDefaultBuffer = 10'240'000;

struct Place {
  InternetSocket::Kind kind = InternetSocket::Kind::kStream;
  std::string host;
  uint16_t port = 0;
};

/// "tcp://HOST:PORT"; "udp", or nothing, in place of "tcp", and a query, which says nothing here.
std::optional<Place> ParsePlace(std::string_view url) {
  Place place;
  if (const size_t scheme = url.find("://"); scheme != url.npos) {
    const std::string_view name = url.substr(0, scheme);
    if (name != "tcp" && name != "udp") return std::nullopt;
    if (name == "udp") place.kind = InternetSocket::Kind::kPackets;
    url.remove_prefix(scheme + 3);
  }
  url = url.substr(0, url.find('?'));
  const size_t colon = url.find(':');
  if (colon == 0 || colon == url.npos) return std::nullopt;
  place.host = url.substr(0, colon);
  const char* const end = url.data() + url.size();
  const auto port = std::from_chars(url.data() + colon + 1, end, place.port);
  return port.ec == std::errc() && port.ptr == end ? std::optional(place) : std::nullopt;
}

class NetDevice final : public KLGDevice {
 public:
  explicit NetDevice(const KLGDevNet& conf) : conf_(conf), place_(ParsePlace(conf.Url)) {
    if (conf_.BuffSize == 0) conf_.BuffSize = kDefaultBuffer;
  }

  bool Connect() {
    if (!place_) return false;
    socket_ = InternetSocket::Connect(place_->kind, place_->host, place_->port,
                                      milliseconds(conf_.ConnTimeout));
    if (socket_ && conf_.SendBuff > 0) socket_->SetSendBuffer(conf_.SendBuff);
    return socket_ != nullptr;
  }

  bool Write(const KLGRecord& record) override {
    if (!socket_ && !Reconnect()) return false;
    bytes_.clear();
    for (const std::string_view piece : {record.before, record.message, record.after}) {
      bytes_ += piece.substr(0, conf_.BuffSize - bytes_.size());
    }
    const bool sent = socket_->Send(bytes_, milliseconds(conf_.SendTimeout));
    if (!sent && place_->kind == InternetSocket::Kind::kStream) socket_.reset();
    return sent;
  }

 private:
  bool Reconnect() {
    if (!conf_.AutoReconnect || (conf_.MaxRetry > 0 && retries_ >= conf_.MaxRetry)) return false;
    ++retries_;
    return Connect();
  }

  KLGDevNet conf_;
  const std::optional<Place> place_;
  std::unique_ptr<InternetSocket> socket_;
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
