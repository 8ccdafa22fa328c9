#include "http/transfer.h"

#include <curl/curl.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <atomic>
#include <memory>

#include "base/catch_all.h"
#include "base/log.h"
#include "core/sdk_global.h"
#include "core/settings.h"
#include "http/curl_proxy.h"
#include "platform/free_with.h"
#include "platform/thread.h"

namespace pelmo {
namespace {

using Easy = std::unique_ptr<CURL, FreeWith<curl_easy_cleanup>>;
using Multi = std::unique_ptr<CURLM, FreeWith<curl_multi_cleanup>>;
using List = std::unique_ptr<curl_slist, FreeWith<curl_slist_free_all>>;

/// The certificates that servers are checked against. Reading them takes longer than a whole small
/// transfer, so all transfers share one store.
X509_STORE* TrustedCertificates() {
  static X509_STORE* const store = [] {
    X509_STORE* trusted = X509_STORE_new();
    const std::string& file = SettingText(Setting::kCaFile);
    bool loaded = file.empty()
                      ? X509_STORE_set_default_paths(trusted) == 1
                      : X509_STORE_load_file(trusted, platform::SystemPath(file).c_str()) == 1;
    if (!loaded) ORVA_LOG(kError, "[Transfer]no certificates of authorities in [{}]", file);
    return trusted;
  }();
  return store;
}

CURLcode UseTrustedCertificates(CURL*, void* context, void*) {
  SSL_CTX_set1_cert_store(static_cast<SSL_CTX*>(context), TrustedCertificates());
  return CURLE_OK;
}

/// What a reply may still bring.
struct Reply {
  CURL* easy;
  TransferResult* result;
  uint64_t body_left;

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

// libcurl takes any other answer than the size for an order to give up.

size_t OnBody(char* data, size_t, size_t size, void* user) {
  auto& reply = *static_cast<Reply*>(user);
  if (size > reply.body_left) return 0;
  reply.body_left -= size;
  return CatchAll("[Transfer]OnBody", [&] { reply.Append(data, size); }) ? size : 0;
}

/// libcurl itself limits what may come here.
size_t OnHeader(char* data, size_t, size_t size, void* user) {
  auto& reply = *static_cast<Reply*>(user);
  auto add = [&] { reply.result->header_lines.emplace_back(data, size); };
  return CatchAll("[Transfer]OnHeader", add) ? size : 0;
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
  CertificateInfo info = OrvaSDKGlobal::Instance().GetCertificateInfo();
  curl_easy_setopt(easy, CURLOPT_KEYPASSWD, info.key_password.c_str());
  for (const auto& [option, file] : {std::pair(CURLOPT_SSLCERT, info.certificate_file),
                                     std::pair(CURLOPT_SSLKEY, info.key_file)}) {
    if (!file.empty()) curl_easy_setopt(easy, option, platform::SystemPath(file).c_str());
  }
}

/// False when the library has a proxy that cannot be used.
bool SetProxy(CURL* easy, const TransferRequest& request) {
  curl_easy_setopt(easy, CURLOPT_PROXY, "");  // else libcurl asks the environment
  curl_easy_setopt(easy, CURLOPT_NOPROXY, "");
  const bool success =
      !OrvaSDKGlobal::Instance().IsProxyEnable() || SetCurlProxy(easy, request.url);
  if (request.system_proxy) SetSystemProxy(easy, request.url);
  return success;
}

void SetOptions(CURL* easy, const TransferRequest& request) {
  constexpr long kBufferSize = 256 * 1024;  // a block of cloud storage in two steps
  curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());
  curl_easy_setopt(easy, CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
  curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(easy, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(easy, CURLOPT_FOLLOWLOCATION, request.follow_redirects ? 1L : 0L);
  curl_easy_setopt(easy, CURLOPT_MAXREDIRS, 20L);
  if (request.post) {
    curl_easy_setopt(easy, CURLOPT_POST, 1L);
    curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE,
                     static_cast<curl_off_t>(request.body.size()));
    curl_easy_setopt(easy, CURLOPT_POSTFIELDS, request.body.data());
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
  curl_easy_setopt(easy, CURLOPT_BUFFERSIZE, kBufferSize);
  curl_easy_setopt(easy, CURLOPT_UPLOAD_BUFFERSIZE, kBufferSize);
  curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // waits for no name server
}

/// Runs the transfer to its end, or until `stop`. Answers libcurl's result.
int Perform(CURL* easy, std::stop_token stop) {
  Multi multi(curl_multi_init());
  if (!multi || curl_multi_add_handle(multi.get(), easy) != CURLM_OK) return CURLE_FAILED_INIT;
  std::stop_callback wake(stop, [&] { curl_multi_wakeup(multi.get()); });

  int code = CURLE_ABORTED_BY_CALLBACK;
  int running = 1;
  while (running != 0 && !stop.stop_requested()) {
    CURLMcode state = curl_multi_perform(multi.get(), &running);
    if (state == CURLM_OK && running != 0) {
      state = curl_multi_poll(multi.get(), nullptr, 0, 60'000, nullptr);
    }
    if (state != CURLM_OK) {
      code = CURLE_FAILED_INIT;
      break;
    }
  }
  int left = 0;
  while (const CURLMsg* message = curl_multi_info_read(multi.get(), &left)) {
    if (message->msg == CURLMSG_DONE) code = message->data.result;
  }
  curl_multi_remove_handle(multi.get(), easy);
  return code;
}

std::chrono::microseconds Time(CURL* easy, CURLINFO which) {
  curl_off_t time = 0;
  curl_easy_getinfo(easy, which, &time);
  return std::chrono::microseconds(time);
}

std::atomic<int> transfers = 0;  // under way

struct CountTransfer {
  CountTransfer() { ++transfers; }
  ~CountTransfer() { --transfers; }
};

}  // namespace

bool IsTransferring() { return transfers != 0; }

std::span<const std::string> LastHeader(std::span<const std::string> header_lines) {
  auto is_status = [](const std::string& line) { return line.starts_with("HTTP/"); };
  auto is_empty = [](const std::string& line) { return line == "\r\n" || line == "\n"; };
  auto status = std::ranges::find_if(header_lines.rbegin(), header_lines.rend(), is_status);
  if (status == header_lines.rend()) return {};
  auto begin = status.base() - 1;
  auto end = std::find_if(begin, header_lines.end(), is_empty);
  return {begin, end == header_lines.end() ? end : end + 1};
}

std::string_view TransferErrorText(int code) {
  return curl_easy_strerror(static_cast<CURLcode>(code));
}

TransferResult Transfer(const TransferRequest& request, std::stop_token stop) {
  CountTransfer count;
  platform::BlockPipeSignal block;
  TransferResult result;
  if (stop.stop_requested()) {
    result.code = CURLE_ABORTED_BY_CALLBACK;
    return result;
  }
  Easy easy(curl_easy_init());
  std::vector<std::string> lines = request.headers;
  // As a line of ours: libcurl would take a cookie of its own along to any host.
  if (!request.cookie.empty()) lines.push_back("Cookie: " + request.cookie);
  List headers = MakeList(lines);
  if (!easy || (!headers && !lines.empty())) {
    result.code = CURLE_FAILED_INIT;
    return result;
  }

  List connect_to;
  if (!request.connect_to.empty()) connect_to = MakeList({request.connect_to});
  Reply reply{easy.get(), &result, request.largest_reply};
  char error[CURL_ERROR_SIZE] = "";
  SetOptions(easy.get(), request);
  result.proxy_failed = !SetProxy(easy.get(), request);
  if (request.client_certificate) SetCertificate(easy.get());
  curl_easy_setopt(easy.get(), CURLOPT_HTTPHEADER, headers.get());
  curl_easy_setopt(easy.get(), CURLOPT_CONNECT_TO, connect_to.get());
  curl_easy_setopt(easy.get(), CURLOPT_WRITEFUNCTION, OnBody);
  curl_easy_setopt(easy.get(), CURLOPT_WRITEDATA, &reply);
  curl_easy_setopt(easy.get(), CURLOPT_HEADERFUNCTION, OnHeader);
  curl_easy_setopt(easy.get(), CURLOPT_HEADERDATA, &reply);
  curl_easy_setopt(easy.get(), CURLOPT_ERRORBUFFER, error);

  result.code = Perform(easy.get(), stop);
  long status = 0;
  const char* url = nullptr;
  curl_easy_getinfo(easy.get(), CURLINFO_RESPONSE_CODE, &status);
  curl_easy_getinfo(easy.get(), CURLINFO_EFFECTIVE_URL, &url);
  result.status = static_cast<int>(status);
  if (url != nullptr) result.effective_url = url;
  result.connect_time = Time(easy.get(), CURLINFO_CONNECT_TIME_T);
  result.total_time = Time(easy.get(), CURLINFO_TOTAL_TIME_T);
  result.error = error;
  return result;
}

}  // namespace pelmo
