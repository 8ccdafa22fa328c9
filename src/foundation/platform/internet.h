// Addresses and plain connections of the internet, version 4.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace pelmo::platform {

/// The four numbers as bytes in memory: "10.0.0.1" is 0x0100000A. Nothing for what is no address,
/// and for "255.255.255.255".
std::optional<uint32_t> ParseIpv4(const std::string& text);

/// A connection that only sends. It waits no longer than it may.
class InternetSocket {
 public:
  enum class Kind { kStream, kPackets };

  /// Null (last error) on failure. The search for the host's address has its own limits.
  static std::unique_ptr<InternetSocket> Connect(Kind kind, const std::string& host, uint16_t port,
                                                 std::chrono::milliseconds limit);
  ~InternetSocket();
  InternetSocket(const InternetSocket&) = delete;
  InternetSocket& operator=(const InternetSocket&) = delete;

  void SetSendBuffer(size_t size);
  /// False when not all of it went out in time: a stream is of no use then.
  bool Send(std::string_view bytes, std::chrono::milliseconds limit);

 private:
  explicit InternetSocket(int socket) : socket_(socket) {}
  const int socket_;
};

}  // namespace pelmo::platform
