// The yardstick for downloads: libcurl fetches many files, several at a time, over connections that
// it keeps. Each file gets its name only when it is complete, and is synced to the disk with its
// name, as in the library.
#pragma once

#include <curl/curl.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

// Runs a fixed set of curl handles in one multi handle and gives each the next file as soon as its
// last one is done. Fetch does all the work in the calling thread and returns when every file has
// its final name. The handles outlive a call, so later calls can use the open connections again.
class CurlFiles {
 public:
  CurlFiles(const std::string& url, size_t at_once) : fetchers_(at_once) {
    for (Fetcher& fetcher : fetchers_) {
      fetcher.easy = curl_easy_init();
      curl_easy_setopt(fetcher.easy, CURLOPT_URL, url.c_str());
      curl_easy_setopt(fetcher.easy, CURLOPT_PROXY, "");
      // Fetch gets the fetcher back from a finished handle by this pointer, so the vector must
      // never be resized.
      curl_easy_setopt(fetcher.easy, CURLOPT_PRIVATE, &fetcher);
    }
  }
  ~CurlFiles() {
    for (const Fetcher& fetcher : fetchers_) curl_easy_cleanup(fetcher.easy);
    curl_multi_cleanup(multi_);
  }
  CurlFiles(const CurlFiles&) = delete;
  CurlFiles& operator=(const CurlFiles&) = delete;

  void Fetch(const std::filesystem::path& folder, uint32_t files) {
    const int names = open(folder.c_str(), O_RDONLY | O_CLOEXEC);
    uint32_t next = 0, done = 0;
    const auto begin = [&](Fetcher& fetcher) {
      fetcher.name = folder / std::to_string(next++);
      fetcher.file = std::fopen((fetcher.name + ".part").c_str(), "wb");
      curl_easy_setopt(fetcher.easy, CURLOPT_WRITEDATA, fetcher.file);
      curl_multi_add_handle(multi_, fetcher.easy);
    };
    // Each fetcher begins without a look at the count, so `files` must be at least `at_once`.
    for (Fetcher& fetcher : fetchers_) begin(fetcher);
    while (done < files) {
      int number = 0;
      curl_multi_perform(multi_, &number);
      while (const CURLMsg* message = curl_multi_info_read(multi_, &number)) {
        if (message->data.result != CURLE_OK) std::abort();
        Fetcher* fetcher = nullptr;
        curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &fetcher);
        // The message is invalid after this, and the handle must be out before begin adds it
        // again.
        curl_multi_remove_handle(multi_, fetcher->easy);
        std::fflush(fetcher->file);
        // The content has to reach the disk before the name does.
        fdatasync(fileno(fetcher->file));
        std::fclose(fetcher->file);
        std::rename((fetcher->name + ".part").c_str(), fetcher->name.c_str());
        fsync(names);
        ++done;
        if (next < files) begin(*fetcher);
      }
      if (done < files) curl_multi_poll(multi_, nullptr, 0, 1000, nullptr);
    }
    close(names);
  }

 private:
  struct Fetcher {
    CURL* easy = nullptr;
    std::string name;
    FILE* file = nullptr;
  };
  CURLM* const multi_ = curl_multi_init();
  std::vector<Fetcher> fetchers_;
};
