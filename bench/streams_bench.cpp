// Stream files against libcurl alone, which makes the same requests to the same server over one
// connection. The server answers everything alike, so that the client is the limit.
#include <curl/curl.h>

#include <filesystem>
#include <thread>

#include "base/log.h"
#include "compare.h"
#include "core/common_info.h"
#include "loopback_server.h"
#include "object_store/nim_tickets.h"
#include "orva/callback_mgr.h"
#include "orva/share/proto/cs/user_space_message.pb.h"
#include "orva/storage.h"
#include "platform/process.h"
#include "service/service_invoke.h"
#include "service_reply.h"

namespace {

using namespace pelmo;

constexpr uint32_t kPiece = 1 << 20, kPieces = 100, kFiles = 100;
constexpr uint32_t kAhead = 8;                         // requests that a game has under way
constexpr uint64_t kEnd = uint64_t{kPiece} * kPieces;  // of each object, whatever is written

void Check(bool condition, const char* what) {
  if (condition) return;
  fmt::print(stderr, "streams_bench: {}\n", what);
  std::exit(1);
}

std::string Reply(const std::string& header, const std::string& body = {}) {
  return fmt::format("HTTP/1.1 200 OK\r\n{}Content-Length: {}\r\n\r\n{}", header, body.size(),
                     body);
}

/// A reply with signatures for any path, all of which lead to one object.
std::string Tickets(const std::string& url) {
  ::orva::BatchGetTicketResponse response;
  response.set_retcode(0);
  for (uint32_t kind = 1; kind <= 7; ++kind) {
    auto& data = *response.add_sign_datas();
    data.set_retcode(0);
    data.set_sign("signature");
    data.set_url(url);
    data.mutable_req_params()->set_sw_id(1);
    data.mutable_req_params()->set_seg(kind);
  }
  return ServiceReply(TeaEncrypt(response.SerializeAsString(), kServiceKey));
}

std::string List() {
  std::string files;
  for (uint32_t i = 0; i < kFiles; ++i) {
    files += fmt::format(R"({}{{"name": "file{}", "filesize": 1}})", i == 0 ? "" : ",", i);
  }
  return R"({"data": {"listover": true, "infos": [)" + files + "]}}";
}

size_t Ignore(char*, size_t, size_t size, void*) { return size; }

class CurlAlone {
 public:
  CurlAlone() {
    headers_ = curl_slist_append(curl_slist_append(nullptr, "Expect:"), "Authorization: signature");
    curl_easy_setopt(easy_, CURLOPT_HTTPHEADER, headers_);
    curl_easy_setopt(easy_, CURLOPT_PROXY, "");
    curl_easy_setopt(easy_, CURLOPT_WRITEFUNCTION, Ignore);
  }
  ~CurlAlone() {
    curl_easy_cleanup(easy_);
    curl_slist_free_all(headers_);
  }

  void Post(const std::string& url, const std::string& body) {
    curl_easy_setopt(easy_, CURLOPT_NOBODY, 0L);
    curl_easy_setopt(easy_, CURLOPT_POST, 1L);
    curl_easy_setopt(easy_, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
    curl_easy_setopt(easy_, CURLOPT_POSTFIELDS, body.data());
    Perform(url);
  }
  void Get(const std::string& url) {
    curl_easy_setopt(easy_, CURLOPT_HTTPGET, 1L);
    Perform(url);
  }
  void Head(const std::string& url) {
    curl_easy_setopt(easy_, CURLOPT_NOBODY, 1L);
    Perform(url);
  }

 private:
  void Perform(const std::string& url) {
    curl_easy_setopt(easy_, CURLOPT_URL, url.c_str());
    Check(curl_easy_perform(easy_) == CURLE_OK, "libcurl alone does not get through");
  }

  CURL* const easy_ = curl_easy_init();
  curl_slist* headers_ = nullptr;
};

/// A game that waits for its answers.
class Game final : public IOrvaEvent {
 public:
  Game() {
    for (uint32_t event :
         {kAsyncReadStreamFileResult, kAsyncWriteStreamFileResult, kAsyncListFileResult}) {
      CallbackMgr::Instance().AddCallback(event, this);
    }
  }
  void Await(uint32_t answers) {
    while (answers_ < answers) {
      CallbackMgr::Instance().PeekEvents();
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    answers_ = 0;
  }

 private:
  void OnOrvaEvent(uint32_t, EventBase* event) override {
    Check(event->result == kSuccess, "a request fails");
    ++answers_;
  }
  uint32_t answers_ = 0;
};

/// The store, and the servers that sign requests to it.
struct Cloud {
  LoopbackServer store{
      {{"HEAD /object", fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n\r\n", kEnd)},
       {"GET /object", Reply("", std::string(kPiece, 'x'))},
       {fmt::format("position={}", kEnd),
        Reply(fmt::format("x-nim-next-append-position: {}\r\n", kEnd))},
       {"op=list", Reply("", List())}}};
  const std::string object = fmt::format("http://127.0.0.1:{}/object", store.port());
  LoopbackServer servers{{{"BatchGetTicket", Tickets(object)}}};
  const std::string call = fmt::format("http://127.0.0.1:{}/BatchGetTicket", servers.port());
};

void CompareWrites(const char* name, uint32_t size, uint32_t count, const Cloud& cloud,
                   Game& game) {
  const std::string bytes(size, 'x');
  const std::string append = fmt::format("{}?append&position={}", cloud.object, kEnd);
  CurlAlone alone;
  IOrvaStreamFile* const file =
      StorageHvbHelper::Instance().OpenStreamFile("replay", {.open_mode = 2}, nullptr);
  Compare(
      name, Unit::kMegabytesPerSecond, static_cast<double>(size) * count,
      [&] {
        for (uint32_t i = 0; i < count; ++i) file->AsyncWrite(bytes.data(), size, "");
        game.Await(count);
      },
      [&] {
        for (uint32_t i = 0; i < count; ++i) alone.Post(append, bytes);
      });
  file->Release();
}

void CompareReads(const Cloud& cloud, Game& game) {
  CurlAlone alone;
  IOrvaStreamFile* const file = StorageHvbHelper::Instance().OpenStreamFile("replay", {}, nullptr);
  Compare(
      "read, 1 MiB pieces", Unit::kMegabytesPerSecond, kEnd,
      [&] {
        for (uint32_t i = 0; i < kPieces; ++i) {
          file->AsyncRead(static_cast<int32_t>(i * kPiece), kPiece, "");
        }
        game.Await(kPieces);
      },
      [&] {
        for (uint32_t i = 0; i < kPieces; ++i) alone.Get(cloud.object);
      });
  file->Release();
}

/// Each size costs a signature and a question.
void CompareLists(const Cloud& cloud, Game& game) {
  CurlAlone alone;
  const std::string request(400, 'x');
  Compare(
      "list of 100 files, 10 ms away", Unit::kMilliseconds, 1,
      [&] {
        ForgetTickets();
        StorageHvbHelper::Instance().AsyncListStreamFiles("*", {}, "");
        game.Await(1);
      },
      [&] {
        alone.Get(cloud.object + "?op=list");
        for (uint32_t i = 0; i < kFiles; ++i) {
          alone.Post(cloud.call, request);
          alone.Head(cloud.object);
        }
      },
      2);
}

}  // namespace

int main() {
  const std::string folder = std::filesystem::temp_directory_path() /
                             fmt::format("orva_streams_bench_{}", platform::CurrentProcessId());
  std::filesystem::create_directories(folder);
  logger::Instance().Init({.name = "bench", .folder = folder + "/log"});
  logger::Instance().SetFileLevel(kWarning);  // as it is in a game
  CommonInfo::Instance().SetLongValue(LongKey::kGame, ServiceTicket().game_id);
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, ServiceTicket().user_id);
  CommonInfo::Instance().SetWStringValue(FolderKey::kCloudRootFolder, folder);
  StorageHvbHelper::Instance().SetStorageID(ServiceTicket().game_id, 1);
  ServiceInvoke::SetGameTicket(ServiceTicket());
  static Cloud cloud;
  ServiceInvoke::ServiceInit("127.0.0.1", cloud.servers.port(), "http");
  Game game;
  PrintHead("stream files", "libcurl alone");
  CompareWrites("write, 1 MiB pieces", kPiece, kPieces, cloud, game);
  CompareWrites("write, 1,000 byte pieces", 1000, 1000, cloud, game);
  CompareReads(cloud, game);
  cloud.store.SetDistance(std::chrono::milliseconds(10));
  cloud.servers.SetDistance(std::chrono::milliseconds(10));
  CompareLists(cloud, game);
  logger::Instance().Stop();
  std::filesystem::remove_all(folder);
}
