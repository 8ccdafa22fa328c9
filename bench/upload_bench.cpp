// Uploads to the object store against libcurl alone, which sends the same forms to the same server.
// The server is a loop that answers everything alike, so that the client is the limit.
#include <curl/curl.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "base/log.h"
#include "codec/digest.h"
#include "codec/encoding.h"
#include "compare.h"
#include "loopback_server.h"
#include "platform/process.h"
#include "upload/nim_form.h"
#include "upload/nim_uploader.h"

namespace {

using namespace pelmo;

constexpr size_t kSlice = 1 << 20, kSlices = 100, kSmallFiles = 1000, kSmallSize = 10'000;

void Check(bool condition, const char* what) {
  if (condition) return;
  fmt::print(stderr, "upload_bench: {}\n", what);
  std::exit(1);
}

/// Puts the next bytes of a file into a form, whose memory it uses again.
void MakeForm(const std::map<std::string, std::string>& fields, std::ifstream& file, size_t size,
              std::string* form) {
  const std::string begin = FormFields(fields) + FormFile(), end = FormEnd();
  form->resize(begin.size() + size + end.size());
  char* const content = std::ranges::copy(begin, form->data()).out;
  file.read(content, static_cast<std::streamsize>(size));
  std::ranges::copy(end, content + size);
}

size_t Ignore(char*, size_t, size_t size, void*) { return size; }

/// Sends forms, two at a time, over connections that it keeps.
class CurlAlone {
 public:
  explicit CurlAlone(const std::string& url) {
    headers_ = curl_slist_append(headers_, "Expect:");
    headers_ = curl_slist_append(headers_, FormContentType().c_str());
    for (CURL*& easy : easy_) {
      easy = curl_easy_init();
      curl_easy_setopt(easy, CURLOPT_URL, url.c_str());
      curl_easy_setopt(easy, CURLOPT_HTTPHEADER, headers_);
      curl_easy_setopt(easy, CURLOPT_UPLOAD_BUFFERSIZE, 128L * 1024);
      curl_easy_setopt(easy, CURLOPT_PROXY, "");
      curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, Ignore);
    }
  }
  ~CurlAlone() {
    for (CURL* easy : easy_) curl_easy_cleanup(easy);
    curl_multi_cleanup(multi_);
    curl_slist_free_all(headers_);
  }

  /// `next_form` makes them, until it answers false.
  template <typename NextForm>
  void Send(NextForm next_form, size_t at_once) {
    size_t under_way = 0;
    auto start = [&](size_t place) {
      if (!next_form(&forms_[place])) return;
      curl_easy_setopt(easy_[place], CURLOPT_POSTFIELDSIZE_LARGE,
                       static_cast<curl_off_t>(forms_[place].size()));
      curl_easy_setopt(easy_[place], CURLOPT_POSTFIELDS, forms_[place].data());
      curl_multi_add_handle(multi_, easy_[place]);
      ++under_way;
    };
    for (size_t place = 0; place < at_once; ++place) start(place);
    while (under_way != 0) {
      int running = 0, left = 0;
      curl_multi_perform(multi_, &running);
      while (const CURLMsg* message = curl_multi_info_read(multi_, &left)) {
        Check(message->data.result == CURLE_OK, "libcurl alone does not get through");
        CURL* const easy = message->easy_handle;
        curl_multi_remove_handle(multi_, easy);
        --under_way;
        start(static_cast<size_t>(std::ranges::find(easy_, easy) - easy_.begin()));
      }
      if (running != 0) curl_multi_poll(multi_, nullptr, 0, 1000, nullptr);
    }
  }

 private:
  CURLM* const multi_ = curl_multi_init();
  std::array<CURL*, 2> easy_{};
  std::array<std::string, 2> forms_;
  curl_slist* headers_ = nullptr;
};

void Upload(const std::string& path, const std::string& url) {
  const NimUploadRequest request{.source_path = path, .ticket = "ticket", .url = url};
  Check(NimUploader().UploadFile(request) != 0, "an upload fails");
}

void CompareLargeFile(const std::string& path, const std::string& url) {
  std::ofstream(path, std::ios::binary) << std::string(kSlice * kSlices, 'x');
  CurlAlone alone(url);
  auto send_slices = [&] {
    std::ifstream file(path, std::ios::binary);
    size_t slice = 0;
    auto next_form = [&](std::string* form) {
      if (slice == kSlices) return false;
      const std::string offset = std::to_string(kSlice * slice++);
      MakeForm({{"op", "upload_slice_data"}, {"offset", offset}}, file, kSlice, form);
      return true;
    };
    alone.Send(next_form, 2);
  };
  constexpr double kSize = kSlice * kSlices;
  Compare(
      "100 MiB, digests known", Unit::kMegabytesPerSecond, kSize, [&] { Upload(path, url); },
      send_slices, 15);
  Compare(
      "100 MiB for the first time (libcurl and SHA-1)", Unit::kMegabytesPerSecond, kSize,
      [&] {
        const auto now = std::filesystem::file_time_type::clock::now();
        std::filesystem::last_write_time(path, now);
        Upload(path, url);
      },
      [&] {
        std::ifstream file(path, std::ios::binary);
        std::map<uint64_t, SliceSha1> slices;
        ComputeSliceSha1List(file, kSlice, &slices);
        send_slices();
      });
}

void CompareSmallFiles(const std::string& folder, const std::string& url,
                       const LoopbackServer& server) {
  std::vector<std::string> paths;
  for (size_t i = 0; i < kSmallFiles; ++i) {
    paths.push_back(folder + "/" + std::to_string(i));
    std::ofstream(paths.back()) << std::string(kSmallSize, 'x');
  }
  CurlAlone alone(url);
  const size_t connections = server.connections();
  Compare(
      "1,000 files of 10,000 bytes (libcurl and SHA-1)", Unit::kPerSecond, kSmallFiles,
      [&] {
        for (const std::string& path : paths) Upload(path, url);
      },
      [&] {
        auto next = paths.begin();
        auto next_form = [&](std::string* form) {
          if (next == paths.end()) return false;
          std::ifstream file(*next++, std::ios::binary);
          const std::string no_sha(40, '0');
          MakeForm({{"op", "upload"}, {"sha", no_sha}}, file, kSmallSize, form);
          const std::string_view content(form->end() - FormEnd().size() - kSmallSize,
                                         form->end() - FormEnd().size());
          form->replace(form->find(no_sha), no_sha.size(),
                        BytesToLowerHexString(Sha1Digest(content)));
          return true;
        };
        alone.Send(next_form, 1);
      });
  fmt::print("connections for all of these: {}\n", server.connections() - connections);
}

}  // namespace

int main() {
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() /
      fmt::format("orva_upload_bench_{}", platform::CurrentProcessId());
  std::filesystem::create_directories(folder);
  logger::Instance().Init({.name = "bench", .folder = folder / "log"});
  logger::Instance().SetFileLevel(kWarning);  // as it is in a game
  const std::string reply = R"({"code":0,"data":{"session":"s","listparts":[]}})";
  static LoopbackServer server(
      {{"/object",
        fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n\r\n{}", reply.size(), reply)}});
  const std::string url = fmt::format("http://127.0.0.1:{}/object", server.port());
  PrintHead("uploads to the object store", "libcurl alone");
  CompareSmallFiles(folder, url, server);
  CompareLargeFile(folder / "large", url);
  logger::Instance().Stop();
  std::filesystem::remove_all(folder);
}
