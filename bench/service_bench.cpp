// Calls to the platform's servers against libcurl alone, which sends the same requests to the same
// server over one handle that keeps its connection; and the cipher of their bodies against the
// plain loop.
#include <curl/curl.h>
#include <fmt/format.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "base/common.h"
#include "base/log.h"
#include "codec/tea.h"
#include "compare.h"
#include "http/transfer.h"
#include "loopback_server.h"
#include "platform/process.h"
#include "platform/shell_testing.h"
#include "service/request_pack.h"
#include "service/service_invoke.h"
#include "service_reply.h"

namespace {

using namespace pelmo;

constexpr size_t kBlock = 512'000;
const std::string kSmallCall = "OrvaIDServer.GetHvbid", kUpload = "StorageServer.UploadFile",
                  kDownload = "StorageServer.DownLoadFile";

void Check(bool condition, const char* what) {
  if (condition) return;
  fmt::print(stderr, "service_bench: {}\n", what);
  std::exit(1);
}

size_t Append(char* data, size_t, size_t size, void* text) {
  static_cast<std::string*>(text)->append(data, size);
  return size;
}

/// The yardstick: libcurl with the same requests.
class CurlAlone {
 public:
  explicit CurlAlone(const std::string& url, const std::string& ca_file = {}) {
    curl_easy_setopt(easy_, CURLOPT_URL, url.c_str());
    curl_easy_setopt(easy_, CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
    curl_easy_setopt(easy_, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(easy_, CURLOPT_CONNECTTIMEOUT, 15L);
    curl_easy_setopt(easy_, CURLOPT_TIMEOUT, 15L);
    curl_easy_setopt(easy_, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy_, CURLOPT_PROXY, "");
    curl_easy_setopt(easy_, CURLOPT_WRITEFUNCTION, Append);
    curl_easy_setopt(easy_, CURLOPT_WRITEDATA, &reply_);
    if (!ca_file.empty()) curl_easy_setopt(easy_, CURLOPT_CAINFO, ca_file.c_str());
  }
  ~CurlAlone() { curl_easy_cleanup(easy_); }

  void Post(const std::vector<std::string>& headers, const std::string& body) {
    curl_slist* list = curl_slist_append(nullptr, "Expect:");
    for (const std::string& line : headers) list = curl_slist_append(list, line.c_str());
    curl_easy_setopt(easy_, CURLOPT_HTTPHEADER, list);
    curl_easy_setopt(easy_, CURLOPT_POST, 1L);
    curl_easy_setopt(easy_, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
    curl_easy_setopt(easy_, CURLOPT_POSTFIELDS, body.data());
    Get();
    curl_slist_free_all(list);
  }

  void Get() {
    reply_.clear();
    Check(curl_easy_perform(easy_) == CURLE_OK, "libcurl alone does not get through");
  }

 private:
  CURL* const easy_ = curl_easy_init();
  std::string reply_;
};

void CompareCalls(const char* name, const std::string& method, const std::string& body, int count) {
  const ServiceRequestPack pack(method, body, nullptr);
  const std::string url =
      fmt::format("http://127.0.0.1:{}{}", ServiceInvoke::GetServicePort(), pack.path());
  CurlAlone alone(url);
  Compare(
      name, Unit::kMilliseconds, count,
      [&] {
        std::string reply;
        for (int i = 0; i < count; ++i) {
          const InvokeResult result =
              ServiceInvoke::InvokeBufferWithQos(method, std::string(body), &reply);
          Check(result.ok && result.error == 0, "a call fails");
        }
      },
      [&] {
        for (int i = 0; i < count; ++i) alone.Post(pack.headers(), std::string(pack.body()));
      });
}

void CompareCalls() {
  static LoopbackServer server(
      {{kSmallCall, ServiceReply(TeaEncrypt(std::string(100, 'x'), kServiceKey))},
       {kUpload, ServiceReply("taken")},
       {kDownload, ServiceReply(std::string(kBlock, 'x'))}});
  ServiceInvoke::ServiceInit("127.0.0.1", server.port(), "http");
  ServiceInvoke::SetGameTicket(ServiceTicket());
  CompareCalls("1,000 small calls", kSmallCall, std::string(100, 'x'), 1000);
  CompareCalls("200 blocks of 512,000 bytes, up", kUpload, std::string(kBlock, 'x'), 200);
  CompareCalls("200 blocks of 512,000 bytes, down", kDownload, "which", 200);
}

/// A file with the system's certificate authorities and the one that has signed this server's
/// certificate.
std::string MakeAuthorities(const std::filesystem::path& folder) {
  const std::string own = folder / "own.pem", all = folder / "all.pem";
  const std::string command =
      "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=localhost "
      "-addext subjectAltName=DNS:localhost -keyout " +
      platform::Quoted(own) + " -out " + platform::Quoted(own + ".crt") + " 2> /dev/null";
  Check(std::system(command.c_str()) == 0, "openssl makes no certificate");
  const std::string certificate = Common::ReadFileToString(own + ".crt");
  std::ofstream(own, std::ios::app) << certificate;
  const char* authorities = curl_version_info(CURLVERSION_NOW)->cainfo;
  std::ofstream(all) << Common::ReadFileToString(authorities) << certificate;
  return all;
}

void CompareHttps(const std::filesystem::path& folder) {
  constexpr int kCount = 1000;
  const std::string authorities = MakeAuthorities(folder);
  SSL_CTX* tls = SSL_CTX_new(TLS_server_method());
  const std::string own = folder / "own.pem";
  Check(SSL_CTX_use_certificate_chain_file(tls, own.c_str()) == 1 &&
            SSL_CTX_use_PrivateKey_file(tls, own.c_str(), SSL_FILETYPE_PEM) == 1,
        "the certificate does not load");
  static LoopbackServer server({{"/page", ServiceReply("page")}}, tls);
  const std::string url = fmt::format("https://localhost:{}/page", server.port());
  setenv("SSL_CERT_FILE", authorities.c_str(), 1);
  CurlAlone alone(url, authorities);
  Compare(
      "1,000 small transfers over https", Unit::kMilliseconds, kCount,
      [&] {
        for (int i = 0; i < kCount; ++i) Check(Transfer({.url = url}).status == 200, "https fails");
      },
      [&] {
        for (int i = 0; i < kCount; ++i) alone.Get();
      });
}

uint64_t BigEndian(uint64_t value) { return __builtin_bswap64(value); }

uint64_t Load(const void* bytes) {
  uint64_t value;
  std::memcpy(&value, bytes, sizeof value);
  return BigEndian(value);
}

void Store(uint64_t value, char* bytes) {
  value = BigEndian(value);
  std::memcpy(bytes, &value, sizeof value);
}

/// The yardstick: the chained cipher alone, from one buffer to another.
class PlainLoop {
 public:
  void Encipher(const std::string& in, std::string* out) const {
    uint64_t enciphered = 0, before_cipher = 0;
    for (size_t at = 0; at < in.size(); at += 8) {
      const uint64_t next = Load(&in[at]) ^ enciphered;
      enciphered = EncipherBlock(next) ^ before_cipher;
      before_cipher = next;
      Store(enciphered, &(*out)[at]);
    }
  }

  void Decipher(const std::string& in, std::string* out) const {
    uint64_t enciphered = 0, before_cipher = 0;
    for (size_t at = 0; at < in.size(); at += 8) {
      const uint64_t next = Load(&in[at]);
      before_cipher = DecipherBlock(next ^ before_cipher);
      Store(before_cipher ^ enciphered, &(*out)[at]);
      enciphered = next;
    }
  }

 private:
  static constexpr uint32_t kDelta = 0x9E3779B9, kCycles = 16;

  uint64_t EncipherBlock(uint64_t block) const {
    auto y = static_cast<uint32_t>(block >> 32), z = static_cast<uint32_t>(block);
    for (uint32_t sum = kDelta, i = 0; i < kCycles; ++i, sum += kDelta) {
      y += ((z << 4) + a_) ^ (z + sum) ^ ((z >> 5) + b_);
      z += ((y << 4) + c_) ^ (y + sum) ^ ((y >> 5) + d_);
    }
    return uint64_t{y} << 32 | z;
  }

  uint64_t DecipherBlock(uint64_t block) const {
    auto y = static_cast<uint32_t>(block >> 32), z = static_cast<uint32_t>(block);
    for (uint32_t sum = kDelta * kCycles; sum != 0; sum -= kDelta) {
      z -= ((y << 4) + c_) ^ (y + sum) ^ ((y >> 5) + d_);
      y -= ((z << 4) + a_) ^ (z + sum) ^ ((z >> 5) + b_);
    }
    return uint64_t{y} << 32 | z;
  }

  const uint64_t first_ = Load(&kServiceKey[0]), second_ = Load(&kServiceKey[8]);
  const uint32_t a_ = static_cast<uint32_t>(first_ >> 32), b_ = static_cast<uint32_t>(first_);
  const uint32_t c_ = static_cast<uint32_t>(second_ >> 32), d_ = static_cast<uint32_t>(second_);
};

void CompareCipher() {
  constexpr int kCount = 50;
  const std::string text(100'000, 'x'), enciphered = TeaEncrypt(text, kServiceKey);
  std::string out(enciphered.size(), '\0');
  const PlainLoop plain;
  plain.Decipher(enciphered, &out);
  Check(out.find(text) != out.npos, "the plain loop does something else");
  const auto size = static_cast<double>(kCount * text.size());
  Compare(
      "enciphering", Unit::kMegabytesPerSecond, size,
      [&] {
        for (int i = 0; i < kCount; ++i) TeaEncrypt(text, kServiceKey);
      },
      [&] {
        for (int i = 0; i < kCount; ++i) plain.Encipher(text, &out);
      });
  Compare(
      "deciphering", Unit::kMegabytesPerSecond, size,
      [&] {
        for (int i = 0; i < kCount; ++i) TeaDecrypt(enciphered, kServiceKey);
      },
      [&] {
        for (int i = 0; i < kCount; ++i) plain.Decipher(enciphered, &out);
      });
}

}  // namespace

int main() {
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() /
      fmt::format("orva_service_bench_{}", platform::CurrentProcessId());
  std::filesystem::create_directories(folder);
  logger::Instance().Init({.name = "bench", .folder = folder.string()});
  logger::Instance().SetFileLevel(kWarning);  // as it is in a game
  PrintHead("calls to the platform's servers", "libcurl alone");
  CompareCalls();
  CompareHttps(folder);
  PrintHead("cipher of bodies", "plain loop");
  CompareCipher();
  logger::Instance().Stop();
  std::filesystem::remove_all(folder);
}
