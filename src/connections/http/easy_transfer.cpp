#include "http/easy_transfer.h"

#include <openssl/ssl.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include "base/catch_all.h"
#include "base/log.h"
#include "core/settings.h"
#include "http/curl_library.h"
#include "http/curl_proxy.h"
#include "http/redirect_guard.h"
#include "http/transfer_settings.h"
#include "platform/authorities.h"
#include "platform/free_with.h"
#include "platform/process.h"
#include "platform/thread.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using Easy = std::unique_ptr<CURL, FreeWith<curl_easy_cleanup>>;
using List = std::unique_ptr<curl_slist, FreeWith<curl_slist_free_all>>;

/// The certificates that servers are checked against.
X509_STORE* TrustedCertificates() {
  static X509_STORE* const store = [] {
    const std::string file = SettingPath(Setting::kCaFile);
    bool complete = false;
    X509_STORE* trusted = platform::LoadAuthorities(file, &complete);
    if (!complete) ORVA_LOG(kError, "[Transfer]no certificates of authorities in [{}]", file);
    return trusted;
  }();
  return store;
}

CURLcode UseTrustedCertificates(CURL*, void* context, void*) {
  SSL_CTX_set1_cert_store(static_cast<SSL_CTX*>(context), TrustedCertificates());
  return CURLE_OK;
}

/// The data of libcurl's callbacks for one transfer.
struct Reply {
  CURL* easy;
  TransferResult* result;
  FileReceiver* file;  // or null
  std::optional<RedirectGuard> guard;
  uint64_t body_left;
  size_t header_left = 1 << 20;  // of all responses; libcurl limits no trailers
  bool is_refused = false;       // a redirect led where the transfer's secrets may not go

  /// Makes room for what the server has announced, so that a long body is not copied as it grows.
  void Append(const char* data, size_t size) {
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

// libcurl breaks the transfer off when a callback answers another number than the size of its data.

size_t OnBody(char* data, size_t, size_t size, void* user) {
  auto& reply = *static_cast<Reply*>(user);
  if (size > reply.body_left) return 0;
  reply.body_left -= size;
  return CatchAll("[Transfer]OnBody", [&] { reply.Append(data, size); }) ? size : 0;
}

size_t OnFileBytes(char* data, size_t, size_t size, void* user) {
  bool is_taken = false;
  const auto take = [&] { is_taken = static_cast<FileReceiver*>(user)->OnBytes({data, size}); };
  return CatchAll("[Transfer]OnFileBytes", take) && is_taken ? size : 0;
}

int OnReceived(void* user, curl_off_t total, curl_off_t received, curl_off_t, curl_off_t) {
  bool goes_on = false;
  CatchAll("[Transfer]OnReceived", [&] {
    goes_on = static_cast<FileReceiver*>(user)->OnReceived(static_cast<uint64_t>(received),
                                                           static_cast<uint64_t>(total));
  });
  return goes_on ? 0 : 1;
}

size_t OnHeader(char* data, size_t, size_t size, void* user) {
  auto& reply = *static_cast<Reply*>(user);
  if (size > reply.header_left) return 0;
  reply.header_left -= size;
  auto add = [&] { reply.result->header_lines.emplace_back(data, size); };
  return CatchAll("[Transfer]OnHeader", add) ? size : 0;
}

/// Comes before each request: the first one, those of redirects, and what libcurl sends again.
int OnRequest(void* user, char*, char*, int, int) {
  auto& reply = *static_cast<Reply*>(user);
  ++reply.result->requests;
  if (!reply.guard) return CURL_PREREQFUNC_OK;
  const char* url = "";
  curl_easy_getinfo(reply.easy, CURLINFO_EFFECTIVE_URL, &url);
  reply.is_refused = true;
  CatchAll("[Transfer]OnRequest", [&] { reply.is_refused = !reply.guard->Allows(url); });
  return reply.is_refused ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
}

/// A body on its way to the server.
struct Sending {
  BodySource* source;
  uint64_t sent = 0;
};

size_t OnRead(char* data, size_t, size_t size, void* user) {
  auto& sending = *static_cast<Sending*>(user);
  const uint64_t left = sending.source->size() - sending.sent;
  if (left == 0) return 0;
  size_t count = 0;
  const std::span place(data, static_cast<size_t>(std::min<uint64_t>(size, left)));
  CatchAll("[Transfer]OnRead", [&] { count = sending.source->Read(sending.sent, place); });
  sending.sent += count;
  return count != 0 ? count : CURL_READFUNC_ABORT;
}

/// libcurl calls this when the server has closed a kept connection and the body is sent again.
int OnSeek(void* user, curl_off_t offset, int) {
  static_cast<Sending*>(user)->sent = static_cast<uint64_t>(offset);
  return CURL_SEEKFUNC_OK;
}

int OnSocket(void*, curl_socket_t socket, curlsocktype) {
  platform::KeepFromPrograms(socket);
  return CURL_SOCKOPT_OK;
}

List MakeList(const std::vector<std::string>& lines) {
  List list;
  for (const std::string& line : lines) {
    curl_slist* longer = curl_slist_append(list.get(), line.c_str());
    if (longer == nullptr) return nullptr;
    list.release();
    list.reset(longer);
  }
  return list;
}

void SetCertificate(CURL* easy) {
  CertificateInfo info = GetCertificateInfo();
  curl_easy_setopt(easy, CURLOPT_KEYPASSWD, info.key_password.c_str());
  for (const auto& [option, file] : {std::pair(CURLOPT_SSLCERT, info.certificate_file),
                                     std::pair(CURLOPT_SSLKEY, info.key_file)}) {
    if (!file.empty()) curl_easy_setopt(easy, option, platform::SystemPath(file).c_str());
  }
}

/// Chooses the proxy of a transfer. False when the library's own proxy can't be used.
bool SetProxy(CURL* easy, const TransferRequest& request) {
  curl_easy_setopt(easy, CURLOPT_PROXY, "");  // else libcurl asks the environment
  curl_easy_setopt(easy, CURLOPT_NOPROXY, "");
  const bool success = !IsProxyEnable() || SetCurlProxy(easy, request.url);
  if (request.system_proxy) SetSystemProxy(easy, request.url);
  return success;
}

/// libcurl allocates its buffers anew for each transfer. With larger ones short transfers take
/// several times as long, since the heap then returns the memory to the system each time.
void SetBuffers(CURL* easy, const TransferRequest& request) {
  constexpr long kReceived = 64 * 1024;
  constexpr uint64_t kLeastSent = 16 * 1024, kMostSent = 128 * 1024;
  const uint64_t body = request.source != nullptr ? request.source->size() : request.body.size();
  curl_easy_setopt(easy, CURLOPT_BUFFERSIZE, kReceived);
  curl_easy_setopt(easy, CURLOPT_UPLOAD_BUFFERSIZE,
                   static_cast<long>(std::clamp(body, kLeastSent, kMostSent)));
}

void SetOptions(CURL* easy, const TransferRequest& request) {
  curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());
  curl_easy_setopt(easy, CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
  AllowOnlyHttp(easy);
  curl_easy_setopt(easy, CURLOPT_FOLLOWLOCATION, request.follow_redirects ? 1L : 0L);
  curl_easy_setopt(easy, CURLOPT_MAXREDIRS, 20L);
  curl_easy_setopt(easy, CURLOPT_FORBID_REUSE, request.send_once ? 1L : 0L);
  if (request.post) {
    curl_easy_setopt(easy, CURLOPT_POST, 1L);
    curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE,
                     static_cast<curl_off_t>(request.body.size()));
    curl_easy_setopt(easy, CURLOPT_POSTFIELDS, request.body.data());
  } else if (request.method == "HEAD") {
    curl_easy_setopt(easy, CURLOPT_NOBODY, 1L);
  } else if (!request.method.empty()) {
    curl_easy_setopt(easy, CURLOPT_CUSTOMREQUEST, request.method.c_str());
  }

  curl_easy_setopt(easy, CURLOPT_SSL_VERIFYPEER, 1L);
  curl_easy_setopt(easy, CURLOPT_SSL_VERIFYHOST, 2L);
  for (CURLoption store :
       {CURLOPT_CAINFO, CURLOPT_CAPATH, CURLOPT_PROXY_CAINFO, CURLOPT_PROXY_CAPATH}) {
    curl_easy_setopt(easy, store, nullptr);
  }
  curl_easy_setopt(easy, CURLOPT_SSL_CTX_FUNCTION, UseTrustedCertificates);

  curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS,
                   static_cast<long>(request.connect_limit.count()));
  curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS, static_cast<long>(request.total_limit.count()));
  if (request.idle_limit.count() != 0) {
    constexpr long kHardlyAByte = 8;  // bytes in a second that still count as silence
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, kHardlyAByte);
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_TIME, static_cast<long>(request.idle_limit.count()));
  }
  SetBuffers(easy, request);
  curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // waits for no name server
}

void SetReceiver(CURL* easy, FileReceiver* file) {
  curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, OnFileBytes);
  curl_easy_setopt(easy, CURLOPT_WRITEDATA, file);
  curl_easy_setopt(easy, CURLOPT_XFERINFOFUNCTION, OnReceived);
  curl_easy_setopt(easy, CURLOPT_XFERINFODATA, file);
  curl_easy_setopt(easy, CURLOPT_NOPROGRESS, 0L);
  curl_easy_setopt(easy, CURLOPT_FAILONERROR, 1L);
  curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);
  curl_easy_setopt(easy, CURLOPT_LOW_SPEED_TIME, 5L);
  curl_easy_setopt(easy, CURLOPT_COOKIEFILE, "");  // no file, but libcurl minds cookies
}

void SetCallbacks(Reply* reply) {
  curl_easy_setopt(reply->easy, CURLOPT_WRITEFUNCTION, OnBody);
  curl_easy_setopt(reply->easy, CURLOPT_WRITEDATA, reply);
  curl_easy_setopt(reply->easy, CURLOPT_HEADERFUNCTION, OnHeader);
  curl_easy_setopt(reply->easy, CURLOPT_HEADERDATA, reply);
  curl_easy_setopt(reply->easy, CURLOPT_SOCKOPTFUNCTION, OnSocket);
  if (reply->file != nullptr) SetReceiver(reply->easy, reply->file);
  curl_easy_setopt(reply->easy, CURLOPT_PREREQDATA, reply);
  if (curl_easy_setopt(reply->easy, CURLOPT_PREREQFUNCTION, OnRequest) == CURLE_OK) return;
  // A libcurl from before 7.80 doesn't call `OnRequest`. So the request counts as sent in any case,
  // libcurl gets no kept connection, over which it might send the request twice, and secrets follow
  // no redirect.
  reply->result->requests = 1;
  curl_easy_setopt(reply->easy, CURLOPT_FORBID_REUSE, 1L);
  if (reply->guard) curl_easy_setopt(reply->easy, CURLOPT_FOLLOWLOCATION, 0L);
}

void SetSource(CURL* easy, Sending* sending) {
  curl_easy_setopt(easy, CURLOPT_POSTFIELDS, nullptr);
  curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE,
                   static_cast<curl_off_t>(sending->source->size()));
  curl_easy_setopt(easy, CURLOPT_READFUNCTION, OnRead);
  curl_easy_setopt(easy, CURLOPT_READDATA, sending);
  curl_easy_setopt(easy, CURLOPT_SEEKFUNCTION, OnSeek);
  curl_easy_setopt(easy, CURLOPT_SEEKDATA, sending);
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
  result->kept_connection = opened == 0;
  if (url != nullptr) result->effective_url = url;
  result->connect_time = Time(easy, CURLINFO_CONNECT_TIME_T);
  result->total_time = Time(easy, CURLINFO_TOTAL_TIME_T);
}

/// Whether the header of the last response is complete. libcurl reports success also for a header
/// that was cut off.
bool HasWholeHeader(const TransferResult& result) {
  constexpr int kFirstFinalStatus = 200;
  const std::span<const std::string> header = LastHeader(result.header_lines);
  return result.status >= kFirstFinalStatus && !header.empty() && IsEmptyLine(header.back());
}

}  // namespace

struct EasyTransfer::State {
  const TransferRequest& request;
  TransferResult result;
  char error[CURL_ERROR_SIZE] = "";
  List headers, connect_to;
  Sending sending{request.source};
  Easy easy{curl_easy_init()};  // declared last, so destroyed before the members that it points to
  Reply reply{.easy = easy.get(),
              .result = &result,
              .file = request.file,
              .body_left = request.largest_reply};

  /// False when libcurl has no memory.
  bool SetUp() {
    std::vector<std::string> lines = request.headers;
    // The cookie is set as a header line, which libcurl sends to the first host only. A cookie that
    // libcurl is given as an option would follow redirects to any host.
    if (!request.cookie.empty()) lines.push_back("Cookie: " + request.cookie);
    headers = MakeList(lines);
    if (!easy || (!headers && !lines.empty())) return false;

    if (!request.connect_to.empty()) connect_to = MakeList({request.connect_to});
    if (!request.secrets_for.empty()) reply.guard.emplace(request.url, request.secrets_for);
    SetOptions(easy.get(), request);
    SetCallbacks(&reply);
    if (request.source != nullptr) SetSource(easy.get(), &sending);
    result.proxy_failed = !SetProxy(easy.get(), request);
    if (request.client_certificate) SetCertificate(easy.get());
    curl_easy_setopt(easy.get(), CURLOPT_HTTPHEADER, headers.get());
    curl_easy_setopt(easy.get(), CURLOPT_CONNECT_TO, connect_to.get());
    curl_easy_setopt(easy.get(), CURLOPT_ERRORBUFFER, error);
    return true;
  }
};

EasyTransfer::EasyTransfer(const TransferRequest& request)
    : state_(std::make_unique<State>(request)), is_set_up_(state_->SetUp()) {}

EasyTransfer::~EasyTransfer() { curl_multi_remove_handle(connections_, easy()); }

CURL* EasyTransfer::easy() const { return state_->easy.get(); }

bool EasyTransfer::Begin(CURLM* connections) {
  if (!is_set_up_ || curl_multi_add_handle(connections, easy()) != CURLM_OK) return false;
  connections_ = connections;
  return true;
}

TransferResult EasyTransfer::End(int code) {
  curl_multi_remove_handle(std::exchange(connections_, nullptr), easy());
  TransferResult& result = state_->result;
  result.code = code;
  if (!is_set_up_) return std::move(result);
  result.error = state_->error;
  ReadOutcome(easy(), &result);
  if (state_->reply.is_refused) {
    result.code = CURLE_REMOTE_ACCESS_DENIED;
    result.error = "a redirect leads away from " + state_->request.secrets_for;
  } else if (result.code == CURLE_OK && !HasWholeHeader(result)) {
    result.code = CURLE_WEIRD_SERVER_REPLY;
    result.error = "the reply ends in its header";
  }
  return std::move(result);
}

std::span<const std::string> LastHeader(std::span<const std::string> header_lines) {
  auto is_status = [](const std::string& line) { return line.starts_with("HTTP/"); };
  auto status = std::ranges::find_if(header_lines.rbegin(), header_lines.rend(), is_status);
  if (status == header_lines.rend()) return {};
  auto begin = status.base() - 1;
  auto end = std::find_if(begin, header_lines.end(), IsEmptyLine);
  return {begin, end == header_lines.end() ? end : end + 1};
}

std::string_view TransferErrorText(int code) {
  const char* const text = curl_easy_strerror(static_cast<CURLcode>(code));
  return text != nullptr ? text : "libcurl is not open";
}

}  // namespace pelmo
