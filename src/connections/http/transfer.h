// One HTTP transfer, the way every part of the library makes them: http and https only, the
// server's certificate always checked, the library's own choice of proxy and never the
// environment's, and an end at once when the library stops. Connections stay open for the next
// transfer.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "tasks/stop.h"

namespace pelmo {

/// Reads a long body piece by piece, so that it need not be in memory as a whole.
class BodySource {
 public:
  virtual uint64_t size() const = 0;
  /// Copies bytes from `offset` on into `place`, and answers how many. 0 breaks the transfer off.
  virtual size_t Read(uint64_t offset, std::span<char> place) = 0;

 protected:
  ~BodySource() = default;
};

/// Receives a file piece by piece while it is being transferred.
class FileReceiver {
 public:
  // Both break the transfer off when they answer false.
  virtual bool OnBytes(std::string_view bytes) = 0;  // never called with an error page
  /// Called often, also while no bytes come. `total` is 0 until the server has told the size.
  virtual bool OnReceived(uint64_t received, uint64_t total) = 0;

 protected:
  ~FileReceiver() = default;
};

struct TransferRequest {
  std::string url;
  bool post = false;
  std::string method;                // in place of GET, such as "HEAD"; without a body
  std::string_view body;             // of a POST; must stay until the transfer ends
  BodySource* source = nullptr;      // instead of `body`
  std::vector<std::string> headers;  // whole lines without their ends
  std::string cookie;                // for the address's server only, wherever redirects lead

  /// "HOST:PORT:ADDRESS:PORT": connects to the second pair where the first is meant. The URL, the
  /// host's name towards the server and the check of its certificate stay as they are.
  std::string connect_to;

  bool follow_redirects = true;
  /// The host for which headers and body are meant, when no other host may see them. A redirect
  /// then fails the transfer unless it leads to this host, to that of `url`, or to one below them.
  /// It also fails when it leads from https to http.
  std::string secrets_for;

  /// For a request that must not reach its server twice: it goes over a new connection, and is
  /// never repeated. When a server closes a kept connection without an answer, nobody knows whether
  /// the request has arrived.
  bool send_once = false;

  bool client_certificate = false;  // sends the certificate of the transfer settings
  /// Uses the machine's proxy if there is one for the address. Without this only the proxy of the
  /// transfer settings is used.
  bool system_proxy = false;
  std::chrono::milliseconds connect_limit{15'000};
  std::chrono::milliseconds total_limit{30'000};  // 0: as long as bytes move
  /// Breaks the transfer off when hardly a byte has moved in either direction for this long. 0:
  /// never.
  std::chrono::seconds idle_limit{0};
  uint64_t largest_reply = 64 << 20;  // of its body

  /// If set, it receives the body in place of `TransferResult::body`, however long the body is. The
  /// transfer then fails on a status from 400 on and after five seconds of silence, and a
  /// redirect's cookies are sent to where it leads.
  FileReceiver* file = nullptr;
};

struct TransferResult {
  int code = 0;    // of libcurl; 0 when a whole reply came, whatever its status
  int status = 0;  // of HTTP; 0 when none came
  std::string body;
  /// All lines as received, with their ends; each response of a redirect chain begins with its
  /// status line.
  std::vector<std::string> header_lines;
  std::string effective_url;
  std::string error;             // what went wrong, for the log
  bool proxy_failed = false;     // the library's proxy could not be used: the transfer went without
  bool kept_connection = false;  // used a connection from an earlier transfer
  /// How many requests were sent: redirects count, and so does a request that was sent again
  /// because the server had closed a kept connection.
  int requests = 0;
  std::chrono::microseconds connect_time{};
  std::chrono::microseconds total_time{};
};

/// Makes the transfer, and waits for its end. Returns at once when `stop` is requested, even while
/// a host's name is being looked up.
TransferResult Transfer(const TransferRequest& request, std::stop_token stop = LibraryStop());

/// The header of the last response, with the empty line at its end. The lines before it belong to
/// redirects and proxies.
std::span<const std::string> LastHeader(std::span<const std::string> header_lines);

/// Whether any thread is in a transfer, be it one that the library has left behind.
bool IsTransferring();

/// Gives the library's stop signal, and waits until all transfers have ended, also those on the
/// game's own threads; for a second at most. Called before the process ends: after that, libcurl
/// and OpenSSL can't be used any more.
void EndTransfers();

/// libcurl's words for a result code.
std::string_view TransferErrorText(int code);

}  // namespace pelmo
