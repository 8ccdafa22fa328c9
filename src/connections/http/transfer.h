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

/// Gives a long body piece by piece, so that it need not be in memory.
class BodySource {
 public:
  virtual uint64_t size() const = 0;
  /// Fills as much of `place` as there is from `offset` on. 0 breaks the transfer off.
  virtual size_t Read(uint64_t offset, std::span<char> place) = 0;

 protected:
  ~BodySource() = default;
};

/// Takes a file as it comes.
class FileReceiver {
 public:
  // False gives up.
  virtual bool OnBytes(std::string_view bytes) = 0;  // never those of an error page
  /// Often, also while nothing comes. The total is 0 as long as nobody knows it.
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
  /// Whom headers and body are for, when nobody else may see them. A redirect then fails the
  /// transfer unless it leads to this host, to the address's own, or to one below them, and it
  /// never steps down from https.
  std::string secrets_for;

  bool client_certificate = false;  // shows the one of the transfer settings
  /// Goes through the machine's proxy, where it has one for the address. Otherwise only the one of
  /// the transfer settings counts.
  bool system_proxy = false;
  std::chrono::milliseconds connect_limit{15'000};
  std::chrono::milliseconds total_limit{30'000};  // 0: as long as bytes move
  /// Gives up when for so long hardly a byte has moved in either direction. 0: never.
  std::chrono::seconds idle_limit{0};
  uint64_t largest_reply = 64 << 20;  // of its body

  /// Gets the body instead of the result, however long it is. A status from 400 on fails the
  /// transfer then, as do five seconds of silence. Cookies of a redirect are shown where it leads.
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
  bool kept_connection = false;  // went over one from before
  /// That went out: also those of redirects, and the same one again where the server had closed a
  /// kept connection.
  int requests = 0;
  std::chrono::microseconds connect_time{};
  std::chrono::microseconds total_time{};
};

/// Ends at once when `stop` is requested, also while a name is looked up.
TransferResult Transfer(const TransferRequest& request, std::stop_token stop = LibraryStop());

/// The header of the last response, with the empty line at its end: what stands before it is of
/// redirects and proxies.
std::span<const std::string> LastHeader(std::span<const std::string> header_lines);

/// Whether any thread is in a transfer, be it one that the library has left behind.
bool IsTransferring();

/// libcurl's words for a result code.
std::string_view TransferErrorText(int code);

}  // namespace pelmo
