// One player, two machines, and everything that can go wrong: games crash, processes are killed at
// any moment, he plays here and there without waiting, and decides one way or the other.
//
// Each game writes a line of its own into a save. After each round every line whose upload was
// reported is in the cloud, in some version, and every other one is still on its machine, unless he
// gave it up.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <set>
#include <sstream>

#include "cloud_saves/saves_testing.h"

namespace pelmo {
namespace {

namespace fs = std::filesystem;

/// What a machine's process tells before it is gone: one word and a line of a save at a time.
class Reports {
 public:
  Reports() { EXPECT_EQ(pipe(ends_), 0); }
  ~Reports() { close(ends_[0]); }

  void Tell(const std::string& word, const std::string& line = "-") const {
    const std::string text = word + " " + line + "\n";
    [[maybe_unused]] const ssize_t size = write(ends_[1], text.data(), text.size());
  }
  std::string Read() {
    close(ends_[1]);
    std::string all;
    char part[4096];
    for (ssize_t size; (size = read(ends_[0], part, sizeof part)) > 0;) {
      all.append(part, static_cast<size_t>(size));
    }
    return all;
  }

 private:
  int ends_[2];
};

struct Choice {
  bool keeps_local;  // where both sides have changed
  bool uploads;      // else he just goes away
  std::string line;
};

/// An evening: look what is new, play, carry it to the cloud.
void Play(const std::string& folder, const Choice& choice, const Reports& reports) {
  Told told;
  Machine machine(folder, &told);
  uint32_t status = machine.Start();
  if (status == kSDKErrorSyncConflict || status == kSDKErrorSyncNeedUpload) {
    if (choice.keeps_local) {
      reports.Tell("uploads");
      if (machine.Upload() == 0) reports.Tell("uploaded");
    } else if (status == kSDKErrorSyncConflict) {
      reports.Tell("gives-up");
      status = kSDKErrorSyncNeedDownload;
    }
  }
  if (status == kSDKErrorSyncNeedDownload && machine.Download() != 0) return;
  machine.Save("log.sav", machine.Load("log.sav") + choice.line + "\n");
  reports.Tell("wrote", choice.line);
  if (!choice.uploads) return;
  machine.Exit();
  if (machine.Upload() == 0) reports.Tell("uploaded");
}

class Torture : public testing::Test {
 protected:
  static constexpr int kMachines = 2;

  /// All files of a machine, also those that were set aside.
  static std::string EverythingOn(const std::string& folder) {
    std::ostringstream all;
    std::error_code error;
    for (const auto& entry : fs::recursive_directory_iterator(folder, error)) {
      if (entry.is_regular_file(error)) all << std::ifstream(entry.path()).rdbuf() << '\n';
    }
    return all.str();
  }
  static bool Has(const std::string& all, const std::string& line) {
    return all.find(line + "\n") != std::string::npos;
  }

  void Round(int machine, const Choice& choice, int kill_after) {
    Reports reports;
    const pid_t child = fork();
    if (child == 0) {
      OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
      Play(folders_[machine], choice, reports);
      _exit(0);
    }
    if (kill_after >= 0) {
      usleep(static_cast<useconds_t>(kill_after) * 1000);
      kill(child, SIGKILL);
    }
    std::istringstream told(reports.Read());
    waitpid(child, nullptr, 0);
    std::set<std::string>& waiting = waiting_[machine];
    for (std::string word, line; told >> word >> line;) {
      if (word == "wrote") waiting.insert(line);
      if (word == "gives-up") waiting.clear();
      if (word == "uploaded") stored_.merge(std::exchange(waiting, {}));
    }
  }

  void Check() {
    const std::string cloud = SandboxHost::Instance().Ask("/sandbox/versions?work=4001");
    ASSERT_EQ(cloud.find("is missing"), std::string::npos) << cloud;
    for (const std::string& line : stored_) ASSERT_TRUE(Has(cloud, line)) << line << " was stored";
    for (int machine = 0; machine < kMachines; ++machine) {
      const std::string here = EverythingOn(folders_[machine]);
      for (const std::string& line : waiting_[machine]) {
        ASSERT_TRUE(Has(here, line) || Has(cloud, line)) << line << " of machine " << machine;
      }
    }
  }

  const std::string folders_[kMachines] = {NewFolder("torture_a"), NewFolder("torture_b")};
  std::set<std::string> waiting_[kMachines];  // lines that the cloud need not have yet
  std::set<std::string> stored_;
};

TEST_F(Torture, LosesNothing) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "it does not watch the copies of a process";
#endif
  SandboxHost::Instance();
  const char* wish = getenv("ORVA_TORTURE");  // SECONDS or SECONDS:SEED
  const int seconds = wish != nullptr ? std::atoi(wish) : 30;
  const char* colon = wish != nullptr ? std::strchr(wish, ':') : nullptr;
  const unsigned seed =
      colon != nullptr ? static_cast<unsigned>(std::atoi(colon + 1)) : std::random_device()();
  SCOPED_TRACE("ORVA_TORTURE=" + std::to_string(seconds) + ":" + std::to_string(seed));
  std::mt19937 random(seed);
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
  int round = 0;
  for (; std::chrono::steady_clock::now() < end; ++round) {
    const int machine = static_cast<int>(random() % kMachines);
    const Choice choice{.keeps_local = random() % 2 == 0,
                        .uploads = random() % 4 != 0,
                        .line = "line" + std::to_string(round) + "end"};
    Round(machine, choice, random() % 3 == 0 ? -1 : static_cast<int>(random() % 600));
    Check();
    if (HasFatalFailure()) return;
  }
  RecordProperty("rounds", round);
  std::printf("%d rounds, %zu lines stored\n", round, stored_.size());
  EXPECT_GT(stored_.size(), 0u);
}

}  // namespace
}  // namespace pelmo
