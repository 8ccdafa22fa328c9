// A web server in the benchmark's own process that costs next to nothing: it reads each request of
// a connection to its end and sends a reply that it has ready.
#pragma once

#include <openssl/bio.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <map>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

class LoopbackServer {
 public:
  /// Whole replies, by the ends of the paths that they are for. With a TLS context it speaks https.
  /// It serves until the process ends.
  explicit LoopbackServer(std::map<std::string, std::string> replies, SSL_CTX* tls = nullptr)
      : replies_(std::move(replies)), tls_(tls), listener_(BIO_new_accept("127.0.0.1:0")) {
    if (BIO_do_accept(listener_) <= 0) std::abort();  // the first one only listens
    port_ = static_cast<uint16_t>(std::atoi(BIO_get_accept_port(listener_)));
    std::thread([this] { Accept(); }).detach();
  }

  uint16_t port() const { return port_; }
  /// How long a request and its reply are on their way from now on.
  void SetDistance(std::chrono::milliseconds distance) { distance_ = distance; }
  /// How many connections have been opened so far.
  size_t connections() const { return connections_; }

 private:
  void Accept() {
    while (BIO_do_accept(listener_) > 0) {
      ++connections_;
      std::thread([this, connection = BIO_pop(listener_)] { Serve(connection); }).detach();
    }
  }

  void Serve(BIO* connection) {
    BIO_set_tcp_ndelay(static_cast<int>(BIO_get_fd(connection, nullptr)), 1);
    if (tls_ != nullptr) connection = BIO_push(BIO_new_ssl(tls_, 0), connection);
    std::vector<char> buffer(256 * 1024);
    while (Answer(connection, buffer)) {
    }
    BIO_free_all(connection);
  }

  /// False when the client has gone.
  bool Answer(BIO* connection, std::vector<char>& buffer) {
    std::string head;
    size_t head_size = 0, body_size = 0, received = 0;
    do {
      const int size = BIO_read(connection, buffer.data(), static_cast<int>(buffer.size()));
      if (size <= 0) return false;
      received += static_cast<size_t>(size);
      if (head_size != 0) continue;
      head.append(buffer.data(), static_cast<size_t>(size));
      const size_t end = head.find("\r\n\r\n");
      if (end == head.npos) continue;
      head_size = end + 4;
      const std::string_view name = "Content-Length: ";
      const size_t length = head.find(name);
      if (length < end) body_size = std::strtoul(&head[length + name.size()], nullptr, 10);
    } while (head_size == 0 || received < head_size + body_size);

    std::this_thread::sleep_for(distance_.load());
    const std::string_view line(head.data(), head.find(" HTTP/1.1\r\n"));
    for (const auto& [path, reply] : replies_) {
      if (line.ends_with(path)) BIO_write(connection, reply.data(), static_cast<int>(reply.size()));
    }
    return BIO_flush(connection) > 0;
  }

  const std::map<std::string, std::string> replies_;
  SSL_CTX* const tls_;
  BIO* const listener_;
  uint16_t port_ = 0;
  std::atomic<size_t> connections_ = 0;
  std::atomic<std::chrono::milliseconds> distance_{};
};
