/*
 * Carries out one HTTP request with libcurl on the calling thread. Transfer borrows connections
 * from the current pool, TransferOver sets up an easy handle on them, and Perform drives it until
 * it ends or a stop comes. Meanwhile callbacks fill the result through a Reply on TransferOver's
 * stack and can break the transfer off. If a kept connection turns out to have been closed by the
 * server, the request is sent once more over new connections. Connections return to the pool only
 * after a success.
 */
#include "http/transfer.h"

#include <curl/curl.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <optional>
#include <utility>

#include "base/catch_all.h"
#include "base/log.h"
#include "core/settings.h"
#include "http/connection_pool.h"
#include "http/curl_proxy.h"
#include "http/redirect_guard.h"
#include "http/transfer_settings.h"
#include "platform/free_with.h"
#include "platform/process.h"
#include "platform/thread.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using Easy = std::unique_ptr<CURL, FreeWith<curl_easy_cleanup>>;
using List = std::unique_ptr<curl_slist, FreeWith<curl_slist_free_all>>;

/// The certificates that servers are checked against. Reading them takes longer than a whole small
/// transfer, so all transfers share one store.
X509_STORE* TrustedCertificates() {
  // Initialised once, even with several threads calling, and never freed; a later change of the
  // setting has no effect.
  static X509_STORE* const store = [] {
    X509_STORE* trusted = X509_STORE_new();
    const std::string& file = SettingText(Setting::kCaFile);
    bool loaded = file.empty()
                      ? X509_STORE_set_default_paths(trusted) == 1
                      : X509_STORE_load_file(trusted, platform::SystemPath(file).c_str()) == 1;
    // The store is used even so. Peers are still verified, so https servers fail the check if
    // nothing was loaded, while plain http goes on working.
    if (!loaded) ORVA_LOG(kError, "[Transfer]no certificates of authorities in [{}]", file);
    return trusted;
  }();
  return store;
}

CURLcode UseTrustedCertificates(CURL*, void* context, void*) {
  // "set1" takes a reference of its own, so freeing a connection's context leaves the shared store
  // alive.
  SSL_CTX_set1_cert_store(static_cast<SSL_CTX*>(context), TrustedCertificates());
  return CURLE_OK;
}

/// What libcurl's callbacks work on.
struct Reply {
  CURL* easy;
  TransferResult* result;
  // Empty when the request names no host for its secrets; OnRequest is then not installed.
  std::optional<RedirectGuard> guard;
  // Counts down from the request's `largest_reply`.
  uint64_t body_left;
  size_t header_left = 1 << 20;  // of all responses; libcurl limits no trailers
  bool is_refused = false;       // the next request of a redirect

  /// Makes room for what the server has announced, so that a long body is not copied as it grows.
  void Append(const char* data, size_t size) {
    // An unknown length is announced as -1 and reserves nothing; a claim of 5 GB reserves 1 MiB,
    // and the body grows from there as data really arrives.
    constexpr curl_off_t kMostBelieved = 1 << 20;
    if (result->body.empty()) {
      curl_off_t announced = 0;
      curl_easy_getinfo(easy, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &announced);
      result->body.reserve(
          static_cast<size_t>(std::clamp<curl_off_t>(announced, 0, kMostBelieved)));
    }
    result->body.append(data, size);
  }
};

// libcurl takes any other answer than the size for an order to give up.

size_t OnBody(char* data, size_t, size_t size, void* user) {
  auto& reply = *static_cast<Reply*>(user);
  // A piece that does not fit is dropped whole: with a limit of 10, pieces of 6 and 5 bytes leave
  // 6 in the body and end the transfer.
  if (size > reply.body_left) return 0;
  reply.body_left -= size;
  // No exception may pass through libcurl's C code, so a failed allocation becomes a refusal.
  return CatchAll("[Transfer]OnBody", [&] { reply.Append(data, size); }) ? size : 0;
}

size_t OnHeader(char* data, size_t, size_t size, void* user) {
  auto& reply = *static_cast<Reply*>(user);
  if (size > reply.header_left) return 0;
  reply.header_left -= size;
  // Lines keep their line ends, and those of all responses in a redirect chain are gathered, empty
  // lines included; LastHeader relies on this to tell the responses apart.
  auto add = [&] { reply.result->header_lines.emplace_back(data, size); };
  return CatchAll("[Transfer]OnHeader", add) ? size : 0;
}

/// Comes before each request of a redirect chain, the first one too.
int OnRequest(void* user, char*, char*, int, int) {
  auto& reply = *static_cast<Reply*>(user);
  const char* url = "";
  curl_easy_getinfo(reply.easy, CURLINFO_EFFECTIVE_URL, &url);
  // Set before the check, so that an exception in it counts as a refusal.
  reply.is_refused = true;
  CatchAll("[Transfer]OnRequest", [&] { reply.is_refused = !reply.guard->Allows(url); });
  return reply.is_refused ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
}

int OnSocket(void*, curl_socket_t socket, curlsocktype) {
  platform::KeepFromPrograms(socket);
  return CURL_SOCKOPT_OK;
}

List MakeList(const std::vector<std::string>& lines) {
  List list;
  for (const std::string& line : lines) {
    curl_slist* longer = curl_slist_append(list.get(), line.c_str());
    // The list built so far is still owned by `list` and is freed on return.
    if (longer == nullptr) return nullptr;
    // Appending returns the same head once the list has one; a reset without this release would
    // free the very nodes it is about to own.
    list.release();
    list.reset(longer);
  }
  // Also null when there are no lines, so a caller must look at `lines` to recognise a failure.
  return list;
}

void SetCertificate(CURL* easy) {
  CertificateInfo info = GetCertificateInfo();
  curl_easy_setopt(easy, CURLOPT_KEYPASSWD, info.key_password.c_str());
  for (const auto& [option, file] : {std::pair(CURLOPT_SSLCERT, info.certificate_file),
                                     std::pair(CURLOPT_SSLKEY, info.key_file)}) {
    // libcurl copies string options, so the temporary path may go at once.
    if (!file.empty()) curl_easy_setopt(easy, option, platform::SystemPath(file).c_str());
  }
}

/// False when the library has a proxy that cannot be used.
bool SetProxy(CURL* easy, const TransferRequest& request) {
  curl_easy_setopt(easy, CURLOPT_PROXY, "");  // else libcurl asks the environment
  curl_easy_setopt(easy, CURLOPT_NOPROXY, "");
  // A false result does not stop the transfer; TransferOver records it in `proxy_failed`.
  const bool success = !IsProxyEnable() || SetCurlProxy(easy, request.url);
  if (request.system_proxy) SetSystemProxy(easy, request.url);
  return success;
}

void SetOptions(CURL* easy, const TransferRequest& request) {
  constexpr long kBufferSize = 128 * 1024;  // a block of cloud storage in four steps
  curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());
  curl_easy_setopt(easy, CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
  curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(easy, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(easy, CURLOPT_FOLLOWLOCATION, request.follow_redirects ? 1L : 0L);
  // A 21st redirect ends the transfer with an error.
  curl_easy_setopt(easy, CURLOPT_MAXREDIRS, 20L);
  if (request.post) {
    curl_easy_setopt(easy, CURLOPT_POST, 1L);
    // With an explicit size the body may contain zero bytes.
    curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE,
                     static_cast<curl_off_t>(request.body.size()));
    // libcurl does not copy this, so the request's body must stay in place until the transfer has
    // ended.
    curl_easy_setopt(easy, CURLOPT_POSTFIELDS, request.body.data());
  }

  curl_easy_setopt(easy, CURLOPT_SSL_VERIFYPEER, 1L);
  curl_easy_setopt(easy, CURLOPT_SSL_VERIFYHOST, 2L);
  // Clears libcurl's default files and folders, for servers and https proxies alike, so that it
  // does not load them for every context; the callback below supplies the shared store.
  for (CURLoption store :
       {CURLOPT_CAINFO, CURLOPT_CAPATH, CURLOPT_PROXY_CAINFO, CURLOPT_PROXY_CAPATH}) {
    curl_easy_setopt(easy, store, nullptr);
  }
  curl_easy_setopt(easy, CURLOPT_SSL_CTX_FUNCTION, UseTrustedCertificates);

  curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS,
                   static_cast<long>(request.connect_limit.count()));
  // Zero means no limit to libcurl, which is why Again never lets a limit shrink to zero.
  curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS, static_cast<long>(request.total_limit.count()));
  curl_easy_setopt(easy, CURLOPT_BUFFERSIZE, kBufferSize);
  curl_easy_setopt(easy, CURLOPT_UPLOAD_BUFFERSIZE, kBufferSize);
  // Keeps libcurl from using signals for timeouts, which does not go together with threads.
  // SIGPIPE is then left to the caller, and Transfer blocks it.
  curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // waits for no name server
}

void SetCallbacks(Reply* reply) {
  curl_easy_setopt(reply->easy, CURLOPT_WRITEFUNCTION, OnBody);
  // libcurl keeps this bare pointer, so the Reply must neither move nor end before the transfer
  // does.
  curl_easy_setopt(reply->easy, CURLOPT_WRITEDATA, reply);
  curl_easy_setopt(reply->easy, CURLOPT_HEADERFUNCTION, OnHeader);
  curl_easy_setopt(reply->easy, CURLOPT_HEADERDATA, reply);
  curl_easy_setopt(reply->easy, CURLOPT_SOCKOPTFUNCTION, OnSocket);
  if (!reply->guard) return;
  curl_easy_setopt(reply->easy, CURLOPT_PREREQFUNCTION, OnRequest);
  curl_easy_setopt(reply->easy, CURLOPT_PREREQDATA, reply);
}

/// Runs the transfer to its end, or until `stop`. Answers libcurl's result.
int Perform(CURLM* connections, CURL* easy, std::stop_token stop) {
  // Polls are limited to 50 ms until that much time has passed, then to a minute. Activity on the
  // socket, libcurl's own timeouts and a wake-up end a poll sooner.
  constexpr std::chrono::milliseconds kPatience{50}, kLongestPoll{60'000};
  if (curl_multi_add_handle(connections, easy) != CURLM_OK) return CURLE_FAILED_INIT;
  // curl_multi_wakeup may be called from any thread. A wake-up that comes just before a poll ends
  // that poll at once, so a stop between the check and the poll is not missed.
  std::stop_callback wake(stop, [&] { curl_multi_wakeup(connections); });
  const auto start = std::chrono::steady_clock::now();
  std::optional<WaitsForOthers> waits;  // when the server takes its time

  // Stays when a stop ends the loop before libcurl has a result.
  int code = CURLE_ABORTED_BY_CALLBACK;
  int running = 1;
  while (running != 0 && !stop.stop_requested()) {
    CURLMcode state = curl_multi_perform(connections, &running);
    if (state == CURLM_OK && running != 0) {
      if (!waits && std::chrono::steady_clock::now() - start >= kPatience) waits.emplace();
      const auto limit = waits ? kLongestPoll : kPatience;
      state = curl_multi_poll(connections, nullptr, 0, static_cast<int>(limit.count()), nullptr);
    }
    if (state != CURLM_OK) {
      code = CURLE_FAILED_INIT;
      break;
    }
  }
  int left = 0;
  // Runs after a stop too: a transfer that had just finished then keeps its real result.
  while (const CURLMsg* message = curl_multi_info_read(connections, &left)) {
    if (message->msg == CURLMSG_DONE) code = message->data.result;
  }
  // Must come before the easy handle is cleaned up, and after the messages are read, since
  // removing it invalidates them.
  curl_multi_remove_handle(connections, easy);
  return code;
}

bool IsEmptyLine(const std::string& line) { return line == "\r\n" || line == "\n"; }

std::chrono::microseconds Time(CURL* easy, CURLINFO which) {
  curl_off_t time = 0;
  curl_easy_getinfo(easy, which, &time);
  return std::chrono::microseconds(time);
}

void ReadOutcome(CURL* easy, TransferResult* result) {
  long status = 0, opened = 0;
  const char* url = nullptr;
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
  curl_easy_getinfo(easy, CURLINFO_NUM_CONNECTS, &opened);
  curl_easy_getinfo(easy, CURLINFO_EFFECTIVE_URL, &url);
  result->status = static_cast<int>(status);
  // Counts new connections over the whole redirect chain, so a single one makes this false.
  result->kept_connection = opened == 0;
  // Copied, because the text belongs to the easy handle, which ends with TransferOver.
  if (url != nullptr) result->effective_url = url;
  result->connect_time = Time(easy, CURLINFO_CONNECT_TIME_T);
  result->total_time = Time(easy, CURLINFO_TOTAL_TIME_T);
}

/// Whether the last response came with all of its header. libcurl takes less for a success.
bool HasWholeHeader(const TransferResult& result) {
  constexpr int kFirstFinalStatus = 200;
  const std::span<const std::string> header = LastHeader(result.header_lines);
  // A connection that closes after "HTTP/1.1 200 OK" and one more line gives a header without an
  // empty line at its end, and so false. Interim answers below 200 do not count either.
  return result.status >= kFirstFinalStatus && !header.empty() && IsEmptyLine(header.back());
}

TransferResult TransferOver(CURLM* connections, const TransferRequest& request,
                            std::stop_token stop) {
  TransferResult result;
  Easy easy(curl_easy_init());
  std::vector<std::string> lines = request.headers;
  // As a line of ours: libcurl would take a cookie of its own along to any host.
  if (!request.cookie.empty()) lines.push_back("Cookie: " + request.cookie);
  List headers = MakeList(lines);
  // Null headers are a failure only if there were lines to put in.
  if (connections == nullptr || !easy || (!headers && !lines.empty())) {
    result.code = CURLE_FAILED_INIT;
    return result;
  }

  List connect_to;
  if (!request.connect_to.empty()) connect_to = MakeList({request.connect_to});
  Reply reply{.easy = easy.get(), .result = &result, .body_left = request.largest_reply};
  if (!request.secrets_for.empty()) reply.guard.emplace(request.url, request.secrets_for);
  // Starts empty, since libcurl need not write a message for each error.
  char error[CURL_ERROR_SIZE] = "";
  SetOptions(easy.get(), request);
  SetCallbacks(&reply);
  result.proxy_failed = !SetProxy(easy.get(), request);
  if (request.client_certificate) SetCertificate(easy.get());
  curl_easy_setopt(easy.get(), CURLOPT_HTTPHEADER, headers.get());
  curl_easy_setopt(easy.get(), CURLOPT_CONNECT_TO, connect_to.get());
  curl_easy_setopt(easy.get(), CURLOPT_ERRORBUFFER, error);

  result.code = Perform(connections, easy.get(), stop);
  result.error = error;
  ReadOutcome(easy.get(), &result);
  // Checked first: libcurl reports a refusal by OnRequest as an abort by callback, the same code
  // as for a stop. The other code lets callers tell them apart.
  if (reply.is_refused) {
    result.code = CURLE_REMOTE_ACCESS_DENIED;
    result.error = "a redirect leads away from " + request.secrets_for;
  } else if (result.code == CURLE_OK && !HasWholeHeader(result)) {
    result.code = CURLE_WEIRD_SERVER_REPLY;
    result.error = "the reply ends in its header";
  }
  return result;
}

/// Whether the server had closed a kept connection before the request came. libcurl itself notices
/// most of them.
bool WasClosedMeanwhile(const TransferResult& result) {
  constexpr int kRequestTimeout = 408;  // some say so
  // On a new connection the failure has some other cause, so the request is not repeated.
  if (!result.kept_connection) return false;
  if (!result.header_lines.empty()) return result.status == kRequestTimeout;
  // Without a single header line only these three fit a closed connection; a timeout, for
  // instance, does not.
  return result.code == CURLE_SEND_ERROR || result.code == CURLE_RECV_ERROR ||
         result.code == CURLE_GOT_NOTHING;
}

/// With the time that is left.
TransferRequest Again(TransferRequest request, std::chrono::microseconds spent) {
  constexpr std::chrono::milliseconds kNoLimit{0}, kShortest{1};
  if (request.total_limit != kNoLimit) {
    // With a limit of 1000 ms and 400.5 ms spent, 599 ms are left. If more than the limit was
    // spent, the result is negative and becomes 1 ms.
    const auto left = std::chrono::floor<std::chrono::milliseconds>(request.total_limit - spent);
    request.total_limit = std::max(left, kShortest);
  }
  return request;
}

std::atomic<int> transfers = 0;  // under way

struct CountTransfer {
  // Counting in constructor and destructor covers every way out of Transfer, the early return too.
  CountTransfer() { ++transfers; }
  ~CountTransfer() { --transfers; }
};

}  // namespace

bool IsTransferring() { return transfers != 0; }

std::span<const std::string> LastHeader(std::span<const std::string> header_lines) {
  auto is_status = [](const std::string& line) { return line.starts_with("HTTP/"); };
  // Searches from the back, so that of a redirect and its target the target's header is found.
  auto status = std::ranges::find_if(header_lines.rbegin(), header_lines.rend(), is_status);
  if (status == header_lines.rend()) return {};
  // The base of a reverse iterator lies one past its element, hence the step back.
  auto begin = status.base() - 1;
  auto end = std::find_if(begin, header_lines.end(), IsEmptyLine);
  // Includes the empty line but no trailers after it. Without an empty line the span runs to the
  // end, which HasWholeHeader recognises. It points into the caller's lines and must not outlive
  // them.
  return {begin, end == header_lines.end() ? end : end + 1};
}

std::string_view TransferErrorText(int code) {
  return curl_easy_strerror(static_cast<CURLcode>(code));
}

TransferResult Transfer(const TransferRequest& request, std::stop_token stop) {
  CountTransfer count;
  platform::BlockPipeSignal block;
  // Nothing is taken from the pool or sent when the stop came first.
  if (stop.stop_requested()) return {.code = CURLE_ABORTED_BY_CALLBACK};

  // Shared ownership keeps this pool alive until the connections are handed back.
  const std::shared_ptr<ConnectionPool> pool = ConnectionPool::Current();
  Connections connections = pool->Take();
  TransferResult result = TransferOver(connections.get(), request, stop);
  if (WasClosedMeanwhile(result)) {
    // Drops all the old connections, since others among them may be closed as well. If this yields
    // null, TransferOver answers CURLE_FAILED_INIT.
    connections.reset(curl_multi_init());
    result = TransferOver(connections.get(), Again(request, result.total_time), stop);
  }
  // After a failure or a stop the connections are closed here instead, so the next transfer does
  // not inherit them.
  if (result.code == CURLE_OK && !stop.stop_requested()) pool->Keep(std::move(connections));
  return result;
}

}  // namespace pelmo
