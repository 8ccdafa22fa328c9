// The download manager: how soon it gets through the many small files of a player's work, and what
// a fast download costs the game's frames.
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <thread>

#include "compare.h"
#include "curl_files.h"
#include "download/download_mgr.h"
#include "loopback_server.h"
#include "platform/process.h"
#include "tasks/task.h"

namespace {

using namespace pelmo;

// A run asks for 1,000 files, and kAtOnce goes to the libcurl side alone. kFrames counts pumps of
// the main thread's tasks, enough of them to give a steady time for a single one.
constexpr int kFiles = 1'000, kAtOnce = 6, kFrames = 2'000'000;

void Pump() { Async_task_mgr::Instance().RunMainThreadTasks(); }

struct Counter final : IDownload_mgr_event {
  void OnDownloadResult(uint32_t, OrvaGameID, const OrvaBaseString&, const OrvaBaseString&,
                        uint32_t result, bool, uint64_t, uint64_t) override {
    // A failed file ends the benchmark, so that quick failures can't pass for quick downloads.
    if (result != 0) std::abort();
    ++count;
  }
  int count = 0;
};

// Asks for all the files before the first pump and then pumps until each has reported. The files
// are named "0" to "999" in the folder. A file that never reports would keep the loop going for
// good.
void DownloadAll(const std::string& url, const std::filesystem::path& folder) {
  const auto counter = std::make_shared<Counter>();
  Download_mgr& downloads = Download_mgr::Instance();
  downloads.RegisterEventHandler(counter);
  for (int i = 0; i < kFiles; ++i) {
    downloads.download(url.c_str(), (folder / std::to_string(i)).c_str(), 1, 0, 1);
  }
  while (counter->count < kFiles) {
    Pump();
    // The wait between two looks is part of the measured time: the end may be noticed about 1 ms
    // late.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

/// The manager starts one file with each tick, even when the connection could take more.
void CompareSmallFiles(const std::filesystem::path& folder) {
  constexpr std::chrono::milliseconds kTick(30);
  const std::string file(10'000, 'x');
  // The server's detached threads go on using its members, so it has to outlive this function.
  static LoopbackServer server(
      {{"/small",
        fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n\r\n{}", file.size(), file)}});
  const std::string url = fmt::format("http://127.0.0.1:{}/small", server.port());
  auto download = [&] { DownloadAll(url, folder / "ours"); };
  const double ours = SecondsOf(download);
  // Read before libcurl starts, since the server counts for both: what is added later belongs to
  // libcurl.
  const size_t connections = server.connections();
  const char* const name = "1,000 of 10,000 bytes";
  PrintHead("a work of many small files", "one each 30 ms");
  // This yardstick is calculated, not measured: 1,000 files at 30 ms each make 30 s.
  PrintResult(name, Unit::kPerSecond, kFiles, ours,
              std::chrono::duration<double>(kFiles * kTick).count());

  std::filesystem::create_directories(folder / "theirs");
  auto fetch = [&] { CurlFiles(url, kAtOnce).Fetch(folder / "theirs", kFiles); };
  PrintHead("the same", "libcurl alone");
  PrintResult(name, Unit::kPerSecond, kFiles, ours, SecondsOf(fetch));
  fmt::print("connections for all of these: {} and {}\n", connections,
             server.connections() - connections);
}

struct Reports final : IEngineReports {
  void OnEngineProgress(EngineTask, const EngineProgress&) override {}
  void OnEngineResult(EngineTask, uint32_t, uint64_t) override {}
};

/// An engine reports for each piece of 16 KB that has come.
void PumpBeside(Download_event_handler& handler, int megabytes_per_second) {
  // One piece is 16,384 bytes, which takes 16,384,000 ns at 1 MB/s and 16,384 ns at 1,000 MB/s.
  // The speed must not be 0.
  const std::chrono::nanoseconds pause(16'384'000 / megabytes_per_second);
  std::atomic<bool> ends = false;
  std::thread engine([&] {
    for (uint32_t pieces = 0; !ends; ++pieces) {
      handler.OnProgress(1, pieces, 0, 0);
      std::this_thread::sleep_for(pause);
    }
  });
  for (int i = 0; i < kFrames; ++i) Pump();
  // Has to come before the join, which would otherwise wait forever. The join in turn keeps the
  // thread from outliving the locals that it refers to.
  ends = true;
  engine.join();
}

}  // namespace

int main() {
  const auto folder = std::filesystem::temp_directory_path() /
                      fmt::format("orva_downloads_bench_{}", platform::CurrentProcessId());
  CompareSmallFiles(folder);
  std::filesystem::remove_all(folder);

  Reports reports;
  const auto handler = std::make_shared<Download_event_handler>(reports);
  PrintHead("a game's frames while a file comes", "at 1 MB/s");
  Compare(
      "at 1,000 MB/s", Unit::kNanosecondsEach, kFrames, [&] { PumpBeside(*handler, 1000); },
      [&] { PumpBeside(*handler, 1); });
}
