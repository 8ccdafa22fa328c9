// The download engine beside the curl command, which fetches the same large file, and beside
// libcurl alone, which fetches the same small files as many at a time.
#include <fmt/format.h>

#include <atomic>
#include <cstdio>
#include <filesystem>

#include "compare.h"
#include "contract/download.h"
#include "curl_files.h"
#include "loopback_server.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/shell_testing.h"

namespace {

using std::filesystem::path;

// Serves a large and a small reply from this process and times how fast they become files. Engine
// drives the download engine through its interface: Fetch starts all tasks and sleeps on a counter
// that the engine's callbacks bring down to zero. CurlFiles and a curl command do the same work
// for comparison. Engine and CurlFiles are built once, so only their transfers are timed.
constexpr size_t kLargeSize = 512 << 20, kSmallSize = 4096;
constexpr uint32_t kFiles = 1000, kAtOnce = 10;

void Check(bool condition, const char* what) {
  if (condition) return;
  fmt::print(stderr, "download_bench: {}\n", what);
  std::exit(1);
}

/// Each run downloads to a new folder, since games mostly fetch new files.
path NewFolder(const path& parent) {
  static int number = 0;
  const path folder = parent / std::to_string(++number);
  std::filesystem::create_directories(folder);
  return folder;
}

std::string Reply(size_t size) {
  return fmt::format("HTTP/1.1 200 OK\r\nETag: \"1\"\r\nContent-Length: {}\r\n\r\n{}", size,
                     std::string(size, 'x'));
}

class Engine final : public Vandu::IDownloadCallBack {
 public:
  Engine() {
    const auto module = pelmo::platform::Module::Load(ORVA_DOWNLOAD_ENGINE);
    engine_ = module.Find<Vandu::CreateDownloadObjectFunction>(Vandu::kCreateDownloadObject)();
    engine_->SetCallBack(this);
    const Vandu::VanduDlInitBlock block;
    Check(engine_->Init(&block) == 1 && engine_->SetConcurrency(kAtOnce) == 1, "no engine");
  }
  ~Engine() { engine_->Release(); }

  void Fetch(const std::string& url, const path& folder, uint32_t files) {
    // Set before the first task starts, as a callback may count down at once.
    left_ = files;
    std::vector<uint32_t> tasks;
    for (uint32_t i = 0; i < files; ++i) {
      tasks.push_back(engine_->CreateTask(url.c_str(), (folder / std::to_string(i)).c_str()));
      engine_->StartTask(tasks.back());
    }
    // Only the last file wakes the waiter, and the loop looks again before it trusts a wake-up.
    // The tasks are deleted after all have finished.
    for (uint32_t left = left_; left != 0; left = left_) left_.wait(left);
    for (const uint32_t task : tasks) engine_->DeleteTask(task);
  }

 private:
  void OnDownloadTaskProgress(uint32_t, uint32_t status, const Vandu::DownloadProgress*) override {
    if (status == Vandu::kDownloadFinished && --left_ == 0) left_.notify_all();
  }
  // One failure ends the program, since Fetch would otherwise wait forever for a counter that
  // can't reach zero.
  void OnDownloadFail(uint32_t, uint32_t) override { Check(false, "a download fails"); }
  void OnDownloadSwitch(uint32_t) override {}

  Vandu::IDownloadObject* engine_;
  std::atomic<uint32_t> left_ = 0;
};

}  // namespace

int main() {
  const path folder = std::filesystem::temp_directory_path() /
                      fmt::format("orva_download_bench_{}", pelmo::platform::CurrentProcessId());
  static LoopbackServer server({{"/large", Reply(kLargeSize)}, {"/small", Reply(kSmallSize)}});
  const std::string host = fmt::format("http://127.0.0.1:{}", server.port());
  Engine engine;

  PrintHead("a large file", "curl command");
  const std::string command = fmt::format("curl -s --noproxy '*' {}/large -o ", host);
  Compare(
      "512 MB", Unit::kMegabytesPerSecond, kLargeSize,
      [&] { engine.Fetch(host + "/large", NewFolder(folder), 1); },
      [&] {
        const std::string file = pelmo::platform::Quoted(NewFolder(folder) / "0");
        // The sync is part of the timed command, so the file is on the disk when the clock stops.
        Check(std::system((command + file + " && sync " + file).c_str()) == 0,
              "the curl command fails");
      });

  PrintHead("small files, ten at a time", "libcurl alone");
  CurlFiles alone(host + "/small", kAtOnce);
  Compare(
      "1,000 of 4 KB", Unit::kMilliseconds, kFiles,
      [&] { engine.Fetch(host + "/small", NewFolder(folder), kFiles); },
      [&] { alone.Fetch(NewFolder(folder), kFiles); });
  // Until here the files of all runs stay: seven runs of both sides leave 14 large files, about
  // 7.5 GB.
  std::filesystem::remove_all(folder);
}
