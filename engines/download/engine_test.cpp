// The engine as the library has it: a shared object behind its contract.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <chrono>
#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>

#include "codec/encoding.h"
#include "contract/download.h"
#include "http/http_testing.h"
#include "platform/module.h"
#include "platform/process_testing.h"
#include "service/sandbox_testing.h"

namespace download {
namespace {

namespace fs = std::filesystem;
using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;

constexpr uint32_t kLarge = 8'000'000;

/// What the sandbox's files hold.
std::string Content(size_t size, uint32_t first = 1) {
  // Four spare bytes let the last number be written whole. For a size of 5, numbers go to 0 and 4,
  // the second reaching up to byte 8, and the rest is cut off. As each number occurs once, a piece
  // in the wrong place shows.
  std::string content(size + 4, '\0');
  for (size_t at = 0; at < size; at += 4, ++first) std::memcpy(&content[at], &first, 4);
  content.resize(size);
  return content;
}

struct TaskReport {
  Vandu::DownloadProgress progress;
  uint64_t size = 0, total = 0;  // without the limit of 32 bits
  bool has_ended = false;
  uint32_t error = 0;
};

// Collects what the engine's thread reports and lets the test's thread wait for it. The mutex
// guards the tasks; the two pointers are set before the engine starts.
class Reports final : public Vandu::IDownloadCallBack {
 public:
  void OnDownloadTaskProgress(uint32_t task, uint32_t status,
                              const Vandu::DownloadProgress* progress) override {
    Change([&] {
      // Copied, because the engine's struct lives only as long as this call. The full sizes also
      // have to be fetched now, as the next report, perhaps of another task, replaces them.
      tasks_[task].progress = *progress;
      get_sizes(engine, &tasks_[task].size, &tasks_[task].total);
      tasks_[task].has_ended = status == Vandu::kDownloadFinished;
    });
  }
  // The sizes of the last progress report stay, so a test can still see how far a failed task
  // came.
  void OnDownloadFail(uint32_t task, uint32_t error) override {
    Change([&] {
      tasks_[task].has_ended = true;
      tasks_[task].error = error;
    });
  }
  void OnDownloadSwitch(uint32_t) override {}

  /// Waits until the task has ended, or so much of it has come. It is forgotten then.
  TaskReport Wait(uint32_t task, uint64_t downloaded = UINT64_MAX) {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(changed_.wait_for(lock, std::chrono::seconds(60), [&] {
      // The default can't be reached by any file, so only the end counts then.
      return tasks_[task].has_ended || tasks_[task].size >= downloaded;
    }));
    // The entry starts anew, so a task that is stopped and started again can be waited for again.
    // Once a Wait has seen the end, another one without a new start would run into the 60 seconds.
    return std::exchange(tasks_[task], {});
  }

  Vandu::IDownloadObject* engine = nullptr;
  Vandu::GetReportedSizesFunction* get_sizes = nullptr;

 private:
  void Change(const std::function<void()>& change) {
    std::lock_guard lock(mutex_);
    change();
    changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<uint32_t, TaskReport> tasks_;
};

// Loads a copy of the engine from the test's own folder and drives it through the contract's
// functions only, against the sandbox's web server. Being in a subfolder, the copy doesn't appear
// in Names, and files next to that subfolder can serve as its settings.
class DownloadEngine : public pelmo::platform::FolderTest {
 protected:
  DownloadEngine() {
    fs::create_directories(Path("VanduDL"));
    fs::copy(ORVA_DOWNLOAD_ENGINE, Path("VanduDL"));
    Begin();
  }
  // Ends the engine's thread while reports_ still exists, since members are destroyed only after
  // this body.
  ~DownloadEngine() override { engine_->Release(); }

  // A function of its own because ASSERT_EQ needs one that returns void, which a constructor
  // isn't.
  void Begin() {
    const auto module = pelmo::platform::Module::Load(Path("VanduDL/VanduDL.dll"));
    auto* create = module.Find<Vandu::CreateDownloadObjectFunction>(Vandu::kCreateDownloadObject);
    engine_ = create();
    reports_.engine = engine_;
    reports_.get_sizes = module.Find<Vandu::GetReportedSizesFunction>(Vandu::kGetReportedSizes);
    set_proxy_ = module.Find<Vandu::SetDownloadProxyFunction>(Vandu::kSetDownloadProxy);
    // Must come before Init, which starts the thread that reads the callback without a lock.
    engine_->SetCallBack(&reports_);
    const Vandu::VanduDlInitBlock block;
    ASSERT_EQ(engine_->Init(&block), 1U);
  }
  /// As when the game ends and starts again.
  void BeginAgain() {
    // Release leaves the partial files, and the new engine has only those to go by. It also counts
    // its tasks from the start again, so numbers in reports_ can come back.
    engine_->Release();
    Begin();
  }

  std::string Read(const std::string& name) const {
    return pelmo::Common::ReadFileToString(Path(name));
  }
  std::string Url(const std::string& name, size_t size = kLarge) const {
    return site_.Url("/files/" + std::to_string(size) + "/" + name);
  }
  uint32_t Start(const std::string& url, const std::string& name) {
    const uint32_t task = engine_->CreateTask(url.c_str(), Path(name).c_str());
    EXPECT_EQ(engine_->StartTask(task), 1U);
    return task;
  }
  /// A task that has got something, and will not get all of it soon.
  uint32_t StartSlowly(const std::string& name) {
    // The fault counts for one request, so the request after a stop runs at full speed.
    site_.SetFaults(R"([{"do": "slow", "speed": 2000000, "times": 1, "path": "/files/"}])");
    const uint32_t task = Start(Url(name), name);
    // Returns at the first report that shows at least one byte, which means that a part lies on
    // the disk.
    reports_.Wait(task, 1);
    return task;
  }
  /// How the server answered the requests for a file.
  std::vector<int> Statuses(const std::string& name) const {
    std::vector<int> statuses;
    for (const Json::Value& request : site_.AskJson("/sandbox/requests")) {
      if (request["path"].asString().ends_with("/" + name)) {
        statuses.push_back(request["status"].asInt());
      }
    }
    return statuses;
  }
  /// All that lies in the folder, but for the engine.
  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder_)) {
      // Parts and tags are counted too, so tests notice whatever is left behind.
      if (entry.is_regular_file()) names.push_back(entry.path().filename());
    }
    return names;
  }

  const pelmo::SandboxHost& site_ = pelmo::SandboxHost::Instance();
  Reports reports_;
  Vandu::IDownloadObject* engine_ = nullptr;
  Vandu::SetDownloadProxyFunction* set_proxy_ = nullptr;
};

TEST_F(DownloadEngine, BringsManyFiles) {
  // Seven tasks for three places: four have to wait until others end.
  ASSERT_EQ(engine_->SetConcurrency(3), 1U);
  std::ofstream(Path("5")) << "an older one";
  std::map<uint32_t, size_t> tasks;
  for (const size_t size : {0, 1, 5, 100'000, 3'000'000, 5'000'001}) {
    // The space and the bytes beyond ASCII have to be escaped by the engine; the local name is
    // just the size.
    tasks[Start(Url("a b\xC3\xA4.bin", size), std::to_string(size))] = size;
  }
  // The server redirects this one, and the 77 bytes come from the second address.
  tasks[Start(site_.Url("/web/leave?to=/files/77/x"), "77")] = 77;
  for (const auto& [task, size] : tasks) {
    const TaskReport report = reports_.Wait(task);
    EXPECT_EQ(report.error, 0U) << size;
    EXPECT_EQ(report.progress.downloaded, size);
    EXPECT_EQ(report.progress.total, size);
    EXPECT_TRUE(Read(std::to_string(size)) == Content(size)) << size;
  }
  EXPECT_EQ(Names().size(), tasks.size());
}

TEST_F(DownloadEngine, GoesOnAfterTheConnectionBroke) {
  site_.SetFaults(R"([{"do": "cut", "bytes": 3000000, "times": 2, "path": "/files/"}])");
  // With nine more characters for "_orvapart" the name would have 264, more than the file system
  // takes, so the part needs another name.
  const std::string name(255, 'c');  // the longest that a file can have
  EXPECT_EQ(reports_.Wait(Start(Url("cut"), name)).error, 0U);
  EXPECT_TRUE(Read(name) == Content(kLarge));
  // The first request brings 3'000'000 bytes, the second goes on from there, and the third gets
  // the last 2'000'000.
  EXPECT_THAT(Statuses("cut"), testing::ElementsAre(200, 206, 206));
}

TEST_F(DownloadEngine, MakesThreeAttemptsBeforeItGivesUp) {
  site_.SetFaults(R"([{"do": "cut", "bytes": 3000000, "times": 1, "path": "/busy"},
                      {"do": "status", "status": 503, "times": 2, "path": "/busy"},
                      {"do": "status", "status": 503, "path": "/down"}])");
  const uint32_t busy = Start(Url("busy"), "busy"), down = Start(Url("down"), "down");
  EXPECT_EQ(reports_.Wait(busy, 1).total, kLarge) << "also while it waits";
  EXPECT_EQ(reports_.Wait(busy).error, 0U);
  EXPECT_TRUE(Read("busy") == Content(kLarge));
  // The request that was cut brought bytes and doesn't count as a failed attempt. If it did, the
  // second 503 would be the third failure and end the task.
  EXPECT_THAT(Statuses("busy"), testing::ElementsAre(200, 503, 503, 206));
  EXPECT_EQ(reports_.Wait(down).error, 503U);
  EXPECT_THAT(Statuses("down"), testing::ElementsAre(503, 503, 503));
}

TEST_F(DownloadEngine, GoesOnWithWhatItWasStoppedAt) {
  const uint32_t task = StartSlowly("paused");
  EXPECT_EQ(engine_->StopTask(task), 1U);
  const auto size = fs::file_size(Path("paused_orvapart"));
  EXPECT_FALSE(fs::exists(Path("paused")));
  EXPECT_EQ(engine_->StartTask(task), 1U);
  EXPECT_EQ(reports_.Wait(task).error, 0U);
  EXPECT_TRUE(Read("paused") == Content(kLarge)) << size;
  // A 206 shows that only the rest was sent. How the first request was logged is left open, as it
  // was broken off.
  EXPECT_THAT(Statuses("paused"), testing::ElementsAre(testing::_, 206));

  StartSlowly("later");
  BeginAgain();
  // The new engine knows the part only from the disk. The address differs in its query alone,
  // which must not keep it from going on.
  EXPECT_EQ(reports_.Wait(Start(Url("later") + "?signed=anew", "later")).error, 0U);
  EXPECT_TRUE(Read("later") == Content(kLarge));
  EXPECT_THAT(Names(), testing::UnorderedElementsAre("paused", "later"));
}

TEST_F(DownloadEngine, DoesNotGoOnWithWhatAPowerCutHasEmptied) {
  const uint32_t task = StartSlowly("emptied");
  EXPECT_EQ(engine_->StopTask(task), 1U);
  const std::string part = Path("emptied_orvapart");
  const auto size = fs::file_size(part);
  // Shrinking and growing leaves the right length but nothing except zeros, so the length can't
  // tell that the part is useless.
  fs::resize_file(part, 0);
  fs::resize_file(part, size);
  fs::last_write_time(part, fs::file_time_type::clock::now() - std::chrono::years(20));
  EXPECT_EQ(engine_->StartTask(task), 1U);
  EXPECT_EQ(reports_.Wait(task).error, 0U);
  // Only the content proves it: with the zeros kept, the task would end without an error as well.
  EXPECT_TRUE(Read("emptied") == Content(kLarge));
}

TEST_F(DownloadEngine, BeginsAnewWithAnotherFile) {
  const uint32_t task = StartSlowly("changed");
  EXPECT_EQ(engine_->StopTask(task), 1U);
  site_.SetFaults(R"([{"do": "change", "path": "/files/"}])");
  EXPECT_EQ(engine_->StartTask(task), 1U);
  EXPECT_EQ(reports_.Wait(task).error, 0U);
  // The changed file counts from 2, so any bytes kept from the old part would differ.
  EXPECT_TRUE(Read("changed") == Content(kLarge, 2));

  // The same tag, but of another address.
  EXPECT_EQ(engine_->StopTask(StartSlowly("other")), 1U);
  EXPECT_EQ(reports_.Wait(Start(Url("new"), "other")).error, 0U);
  // A single 200 means that the engine didn't even ask for a rest.
  EXPECT_THAT(Statuses("new"), testing::ElementsAre(200));
}

TEST_F(DownloadEngine, MixesNoTwoFilesWhenTheServerDoesNotCompareThem) {
  EXPECT_EQ(engine_->StopTask(StartSlowly("mixed")), 1U);
  site_.SetFaults(R"([{"do": "change", "path": "/files/"}])");
  // The server sends the rest of the changed file although the part is of the old one, so the
  // engine itself has to notice.
  EXPECT_EQ(reports_.Wait(Start(Url("mixed") + "?careless", "mixed")).error, 0U);
  EXPECT_TRUE(Read("mixed") == Content(kLarge, 2));
}

TEST_F(DownloadEngine, AsksOnWhenTheServerSendsOnlySomeOfTheRest) {
  EXPECT_EQ(engine_->StopTask(StartSlowly("pieces")), 1U);
  // The server sends at most 3'000'000 bytes at once. After a part of 1'000'000, for instance,
  // three more answers are needed: 3, 3 and 1 million.
  EXPECT_EQ(reports_.Wait(Start(Url("pieces") + "?most=3000000", "pieces")).error, 0U);
  EXPECT_TRUE(Read("pieces") == Content(kLarge));
}

TEST_F(DownloadEngine, BeginsAnewWhenSomebodyElseHasFinishedTheFile) {
  const uint32_t task = StartSlowly("shared");
  EXPECT_EQ(engine_->StopTask(task), 1U);
  // Holds back the answer, so that the part can be taken away while the request is under way.
  site_.SetFaults(R"([{"do": "delay", "seconds": 0.5, "times": 1, "path": "/files/"}])");
  EXPECT_EQ(engine_->StartTask(task), 1U);
  while (Statuses("shared").size() < 2) std::this_thread::yield();  // it has asked for the rest
  // Leaves the folder as another process would that has completed the file.
  fs::rename(Path("shared_orvapart"), Path("shared"));
  fs::remove(Path("shared_orvatag"));
  EXPECT_EQ(reports_.Wait(task).error, 0U);
  EXPECT_TRUE(Read("shared") == Content(kLarge));
  // The 206 belongs to a part that is gone, so a third request fetches everything.
  EXPECT_THAT(Statuses("shared"), testing::ElementsAre(testing::_, 206, 200));
}

TEST_F(DownloadEngine, GivesAFileTheNameThatWasAskedFor) {
  fs::create_directory(Path("Maps"));
  std::ofstream(Path("Maps/map.pak")) << "another";
  // The folder is found in spite of its other case, but a file whose name differs in case is
  // another file and must stay.
  EXPECT_EQ(reports_.Wait(Start(Url("x", 5), "maps/MAP.pak")).error, 0U);
  EXPECT_EQ(Read("Maps/MAP.pak"), Content(5));
  EXPECT_EQ(Read("Maps/map.pak"), "another");
}

TEST_F(DownloadEngine, WritesTheFileBehindALinkButNoDevice) {
  fs::create_directory(Path("disk"));
  std::ofstream(Path("disk/moved")) << "an older one";
  for (const char* name : {"moved", "deleted"})
    fs::create_symlink(Path("disk/") + name, Path(name));
  // A link to a link whose target doesn't exist yet: the download has to create disk/deleted.
  fs::create_symlink("deleted", Path("link"));
  fs::create_symlink("/dev/null", Path("device"));
  for (const char* name : {"moved", "link", "device"}) {
    EXPECT_EQ(reports_.Wait(Start(Url(name, 5), name)).error, 0U) << name;
    // For the device this shows that the link itself was replaced, as reading /dev/null gives
    // nothing.
    EXPECT_EQ(Read(name), Content(5)) << name;
  }
  EXPECT_EQ(Read("disk/moved") + Read("disk/deleted"), Content(5) + Content(5));
  EXPECT_TRUE(fs::is_character_file("/dev/null"));
}

TEST_F(DownloadEngine, CountsBeyondFourGigabytes) {
  constexpr uint64_t kSize = 5'000'000'000;
  const pelmo::HttpTestServer server;
  std::ofstream(Path("huge_orvapart")) << "";
  // Gives the part its length without writing gigabytes.
  fs::resize_file(Path("huge_orvapart"), kSize - 4);
  std::ofstream(Path("huge_orvatag")) << "\"tag\"\n127.0.0.1:" << server.port() << "/say";
  const TaskReport report = reports_.Wait(
      Start(server.Saying("HTTP/1.1 206 \r\nContent-Length: 5\r\n"
                          "Content-Range: bytes 4999999995-4999999999/5000000000\r\n\r\n12345"),
            "huge"));
  EXPECT_EQ(report.error, 0U);
  // The 32-bit number stops at its maximum, while the sizes fetched separately are exact.
  EXPECT_EQ(report.progress.total, UINT32_MAX);
  EXPECT_EQ(report.size, kSize);
  EXPECT_EQ(report.total, kSize);
  EXPECT_EQ(fs::file_size(Path("huge")), kSize);
}

TEST_F(DownloadEngine, UsesTheProxyThatItIsTold) {
  const pelmo::HttpTestServer proxy;
  // By itself libcurl would go past every proxy now; the one that was set has to win.
  setenv("no_proxy", "*", 1);
  const std::string url = "http://far.test/page";
  set_proxy_(engine_, ("http://127.0.0.1:" + proxy.port()).c_str(), "user%41", "a:b");
  EXPECT_EQ(reports_.Wait(Start(url, "page")).error, 0U);
  EXPECT_THAT(Read("page"),
              testing::AllOf(testing::StartsWith("GET " + url),
                             testing::HasSubstr("Proxy-Authorization: Basic " +
                                                pelmo::Common::Base64Encode("user%41:a:b"))));
  set_proxy_(engine_, "", "", "");
  // An empty address takes the proxy away again. 6 is libcurl's code for a host that can't be
  // resolved.
  EXPECT_EQ(reports_.Wait(Start(url, "page")).error, 6U) << "nobody else knows that host";
}

TEST_F(DownloadEngine, SaysWhyItFailed) {
  // Writing beyond 100'000 bytes fails, which only the file of 2'000'000 attempts.
  const rlimit small{100'000, RLIM_INFINITY};  // as if the disk were full
  setrlimit(RLIMIT_FSIZE, &small);
  site_.SetFaults(R"([{"do": "cut", "path": "/files/99"}])");
  // Errors are the HTTP status where the server refused, libcurl's own code (1 for the scheme, 7
  // for no connection, 18 for a file cut short), or a number above 10'000 for trouble with the
  // disk.
  const struct {
    std::string url;
    std::string name;
    uint32_t error;
  } cases[] = {
      {site_.Url("/files/none"), "404", 404},
      {site_.Url("/status/304"), "304", 304},
      {"file:///etc/hosts", "scheme", 1},
      {site_.Url("/web/leave?to=file:///etc/hosts"), "redirect", 1},
      {"http://127.0.0.1:1/", "refused", 7},
      {Url("x", 99), "cut", 18},
      {Url("x", 2'000'000), "full", 10'112},
      {Url("x", 5), "no/folder", 10'003},
  };
  std::vector<uint32_t> tasks;
  for (const auto& [url, name, error] : cases) {
    // Creates nothing for "no/folder", whose folder is missing, so that case reads as empty below.
    std::ofstream(Path(name)) << "an older one";
    tasks.push_back(Start(url, name));
  }
  for (size_t i = 0; const auto& [url, name, error] : cases) {
    EXPECT_EQ(reports_.Wait(tasks[i++]).error, error) << name;
    EXPECT_EQ(Read(name), error == 10'003 ? "" : "an older one");
  }
  // Eight cases, of which seven have their older file. One more would be a leftover part.
  EXPECT_EQ(Names().size(), std::size(cases) - 1) << "parts that nobody can go on with";
}

TEST_F(DownloadEngine, BeginsNothingThatDoesNotFit) {
  const pelmo::HttpTestServer server;
  // Still fits into 64 bits with a sign, but on no disk.
  const std::string most = "9000000000000000000";
  const std::string whole =
      server.Saying("HTTP/1.1 200 \r\nETag: \"tag\"\r\nContent-Length: " + most + "\r\n\r\n345");
  EXPECT_EQ(reports_.Wait(Start(whole, "map")).error, 10'112U);
  EXPECT_THAT(Names(), testing::IsEmpty());

  std::ofstream(Path("map_orvapart")) << "123";
  std::ofstream(Path("map_orvatag")) << "\"tag\"\n127.0.0.1:" << server.port() << "/say";
  const std::string rest = server.Saying(
      "HTTP/1.1 206 \r\nContent-Length: 3\r\nContent-Range: bytes 2-4/" + most + "\r\n\r\n345");
  EXPECT_EQ(reports_.Wait(Start(rest, "map")).error, 10'112U);
  // The answer starts at byte 2, so the last byte of "123" was given up for it. The two before it
  // are still good.
  EXPECT_EQ(Read("map_orvapart"), "12") << "it can go on once there is room";
}

TEST_F(DownloadEngine, MakesSomeRoomOnAFullDiskAndGoesOnLater) {
  constexpr uint32_t kSize = 72'000'000, kFull = 70'000'000, kRoom = 64 << 20;
  rlimit disk{kFull, RLIM_INFINITY};  // as if it were full then
  setrlimit(RLIMIT_FSIZE, &disk);
  EXPECT_EQ(reports_.Wait(Start(Url("map", kSize), "map")).error, 10'112U);
  // 64 << 20 is 67'108'864, so 2'891'136 of the 70'000'000 bytes are kept and the rest is given
  // back to the full disk.
  EXPECT_EQ(fs::file_size(Path("map_orvapart")), kFull - kRoom);
  disk.rlim_cur = RLIM_INFINITY;
  setrlimit(RLIMIT_FSIZE, &disk);
  EXPECT_EQ(reports_.Wait(Start(Url("map", kSize), "map")).error, 0U);
  EXPECT_TRUE(Read("map") == Content(kSize));
  // The second task got only the rest, so the shortened part was still usable.
  EXPECT_THAT(Statuses("map"), testing::ElementsAre(200, 206));
}

TEST_F(DownloadEngine, TrustsNoStranger) {
  unsetenv("SSL_CERT_FILE");
  // Replaces "http" by "https" and keeps the rest of the address. Without the variable the
  // sandbox's certificate is unknown, for which libcurl's code is 60.
  const std::string url = "https" + Url("safe", 5).substr(4);
  EXPECT_EQ(reports_.Wait(Start(url, "safe")).error, 60U);
}

TEST_F(DownloadEngine, TrustsWhomTheLibraryTrusts) {
  // Has to happen before the variable is removed. The settings lie one folder above the engine and
  // name the copy relative to themselves.
  fs::copy_file(std::getenv("SSL_CERT_FILE"), Path("ca.pem"));
  std::ofstream(Path("orva.cfg")) << "[service]\nca_file = ca.pem";
  unsetenv("SSL_CERT_FILE");
  const std::string url = "https" + Url("safe", 5).substr(4);
  EXPECT_EQ(reports_.Wait(Start(url, "safe")).error, 0U);
}

TEST_F(DownloadEngine, KeepsItsSpeedLimits) {
  constexpr uint32_t kSize = 500'000;
  const auto seconds = [&](int files) {
    const auto start = Clock::now();
    std::vector<uint32_t> tasks;
    for (int i = 0; i < files; ++i) {
      const std::string name = std::to_string(i);
      tasks.push_back(engine_->CreateTask(Url(name, kSize).c_str(), Path(name).c_str()));
      // A lone file has its own limit; several have none, so that only the total limit slows them.
      EXPECT_EQ(engine_->SetTaskSpeedLimit(tasks.back(), files == 1 ? kSize : 0), 1U);
      EXPECT_EQ(engine_->StartTask(tasks.back()), 1U);
    }
    for (const uint32_t task : tasks) EXPECT_EQ(reports_.Wait(task).error, 0U);
    return std::chrono::duration<double>(Clock::now() - start).count();
  };
  // 500'000 bytes at 500'000 a second take about one second. The margin allows for the tenth of a
  // second that may be saved up.
  EXPECT_GT(seconds(1), 0.8);
  EXPECT_EQ(engine_->SetOption(Vandu::kTotalSpeedLimit, 2 * kSize), 1U);
  // Three files make 1'500'000 bytes, which take about 1.5 seconds at 1'000'000 a second for all
  // together.
  EXPECT_GT(seconds(3), 1.3);
}

TEST_F(DownloadEngine, NoticesAFullDiskAlsoAfterAPause) {
  const rlimit disk{99'000, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &disk);
  // At most 20'000 bytes are saved up at this speed, so the transfer pauses several times before
  // it reaches the limit of 99'000.
  EXPECT_EQ(engine_->SetOption(Vandu::kTotalSpeedLimit, 200'000), 1U);
  EXPECT_EQ(reports_.Wait(Start(Url("map", 100'000), "map")).error, 10'112U);
  // The part is smaller than the room that is freed on a full disk, so nothing of it remains.
  EXPECT_THAT(Names(), testing::IsEmpty());
}

TEST_F(DownloadEngine, LeavesNothingOfWhatIsGivenUp) {
  const uint32_t task = StartSlowly("unwanted");
  EXPECT_EQ(engine_->DeleteTask(task), 1U);
  StartSlowly("rest");
  BeginAgain();
  EXPECT_THAT(Names(), testing::Contains("rest_orvapart"));
  // This task was never started, yet deleting it removes the part that the earlier engine left.
  EXPECT_EQ(engine_->DeleteTask(engine_->CreateTask(Url("rest").c_str(), Path("rest").c_str())),
            1U);
  // Release waits for the engine's thread, which removes given-up files before it ends, so the
  // folder can be checked right away.
  BeginAgain();
  EXPECT_THAT(Names(), testing::IsEmpty());
}

TEST_F(DownloadEngine, TakesAFileAgainAtOnce) {
  for (int round = 0; round < 60; ++round) {  // gives up at another moment each time
    const uint32_t task = Start(Url("busy"), "busy");
    // From 0 to 11.8 ms, to meet the engine while it waits, prepares or receives. Every other
    // round stops the task first, so that DeleteTask finds no transfer.
    std::this_thread::sleep_for(std::chrono::microseconds(round * 200));
    if (round % 2 == 0) engine_->StopTask(task);
    EXPECT_EQ(engine_->DeleteTask(task), 1U);
  }
  EXPECT_EQ(reports_.Wait(Start(Url("busy"), "busy")).error, 0U);
  EXPECT_TRUE(Read("busy") == Content(kLarge));
  EXPECT_THAT(Names(), testing::ElementsAre("busy"));
}

TEST_F(DownloadEngine, RefusesWhatItDoesNotHave) {
  EXPECT_EQ(engine_->CreateTask("", "x"), Vandu::kNoDownload);
  for (const uint32_t task : {77U, Vandu::kNoDownload}) {
    EXPECT_EQ(engine_->StartTask(task), 0U);
    EXPECT_EQ(engine_->StopTask(task), 0U);
    EXPECT_EQ(engine_->DeleteTask(task), 0U);
    EXPECT_EQ(engine_->SetTaskSpeedLimit(task, 1), 0U);
  }
  EXPECT_EQ(engine_->SetOption(Vandu::kPeerUpload, 1), 0U);
  EXPECT_EQ(engine_->SetOption(Vandu::kPeerUpload, 0), 1U);

  const uint32_t task = Start(Url("done", 5), "done");
  reports_.Wait(task);
  // Stopping an ended task succeeds without changing its state, which is why deleting it leaves
  // the finished file alone.
  EXPECT_EQ(engine_->StopTask(task), 1U);
  EXPECT_EQ(engine_->DeleteTask(task), 1U);
  EXPECT_EQ(Read("done"), Content(5));
}

}  // namespace
}  // namespace download
