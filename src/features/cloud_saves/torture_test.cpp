// Several players on two machines, with everything that can go wrong: processes are killed at any
// moment, the network fails, players change machines without waiting for uploads, sign in during
// another player's upload, go back to old versions, and decide conflicts either way.
//
// In each round a game writes a new line into a save. Afterwards every line whose upload was
// reported is in some version in the cloud. Every other line is still on its machine, unless its
// player gave it up. Saves that are never uploaded stay on their machine until the game removes
// them.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <random>
#include <set>
#include <sstream>

#include "cloud_saves/saves_testing.h"
#include "core/common_info.h"
#include "storage/storage_helper.h"
#include "work_content/installed_content.h"

namespace pelmo {
namespace {

namespace fs = std::filesystem;

/// Carries reports from the process of a round to the test: one word and a line or a name each.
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

/// What happens in one round.
struct Evening {
  OrvaID player;
  std::string machine;
  std::string own_folder;  // for a game that keeps all players' saves in a folder of its own
  std::string line;
  bool is_offline;
  bool keeps_local;  // how the player decides a conflict
  bool goes_back;    // to an old version of the saves
  bool uploads;      // the saves, after the game
  bool tidies_up;    // removes all saves that are never uploaded
  int leaves_after;  // microseconds after the upload began; 0: the player waits for its end
};

class Game {
 public:
  explicit Game(const Evening& evening) : own_folder_(evening.own_folder) {
    CommonInfo& common = CommonInfo::Instance();
    common.SetLongValue(LongKey::kGame, kExample);
    common.SetLongValue(LongKey::kPlayer, evening.player);
    common.SetWStringValue(FolderKey::kCloudRootFolder, evening.machine);
    StorageHvbHelperImpl::Instance().SetPartners(
        {.finish_replacement = [](const std::string& root, uint64_t work) {
          FinishReplacementIfUnclaimed(work, GenerateLocalPath(root, work, ""));
        }});
  }

  std::string Load(const std::string& name) const {
    if (!own_folder_.empty()) return Common::ReadFileToString(own_folder_ + '/' + name);
    IOrvaFile* const file = Saves().OpenFile(name, nullptr);
    if (file == nullptr) return "";
    std::string text(file->GetSize(), '\0');
    text.resize(file->Read(text.data(), static_cast<uint32_t>(text.size()), nullptr));
    file->Release();
    return text;
  }
  bool Save(const std::string& name, const std::string& text) const {
    if (!own_folder_.empty()) {
      return Common::CreateDirectoryRecursively(own_folder_) &&
             platform::ReplaceFile(own_folder_ + '/' + name, text);
    }
    return Write(Saves().CreateFile(name, nullptr), text);
  }
  /// Makes a save that is never uploaded.
  bool SaveHere(const std::string& name, const std::string& text) const {
    return own_folder_.empty() && Save(name, text) &&
           Saves().SetSyncFileOption(name, {.no_upload = true}) == kSuccess;
  }
  std::vector<std::string> FindSavesHere() const {
    OrvaArray<OrvaBaseString> names;
    if (own_folder_.empty()) Saves().ListFiles(&names);
    std::vector<std::string> here(names.begin(), names.end());
    std::erase_if(here, [this](const std::string& name) {
      return !name.starts_with("here") || Load(name).empty();
    });
    return here;
  }
  bool Remove(const std::string& name) const { return Saves().RemoveFile(name) == kSuccess; }

 private:
  static StorageHvbHelper& Saves() { return StorageHvbHelper::Instance(); }
  static bool Write(IOrvaFile* file, const std::string& text) {
    if (file == nullptr) return false;
    OrvaResult result;
    file->Write(text.data(), static_cast<uint32_t>(text.size()), &result);
    file->Release();
    return result == kSuccess;
  }

  const std::string own_folder_;
};

/// Drops old lines, but keeps more than ever wait for an upload.
std::string Append(std::string log, const std::string& line) {
  log += line + "\n";
  constexpr size_t kLongest = 1000;
  return log.size() <= kLongest ? log : log.substr(log.find('\n', log.size() - kLongest) + 1);
}

void GoBack(Machine& machine, Told& told, const Reports& reports) {
  if (!machine.saves().AsyncListRecentStorages() || told.NextCode() != 0) return;
  if (told.versions_.empty()) return;
  reports.Tell("gives-up");
  const SpaceWorkVersionInfo version = told.versions_[told.versions_.size() / 2];
  if (machine.saves().AsyncRevertStorageToVersion(version)) told.NextCode();
}

/// A whole round: the check before the game, the game, the upload.
void Play(const Evening& evening, const Reports& reports) {
  Told told;
  Machine machine(evening.machine, &told, evening.own_folder, evening.player);
  const uint32_t status = machine.Start();
  const bool is_asked = status == kSDKErrorSyncConflict || status == kSDKErrorNotSamePlayer;
  if (evening.keeps_local && (is_asked || status == kSDKErrorSyncNeedUpload)) {
    if (machine.Upload() == 0) reports.Tell("uploaded");
  } else if (is_asked || status == kSDKErrorSyncNeedDownload) {
    if (status == kSDKErrorSyncConflict) reports.Tell("gives-up");
    if (machine.Download() != 0) return;
  }
  if (evening.goes_back) GoBack(machine, told, reports);

  const Game game(evening);
  for (const std::string& name : game.FindSavesHere()) {
    reports.Tell("finds", name);
    if (!evening.tidies_up) continue;
    reports.Tell("removes", name);
    if (game.Remove(name)) reports.Tell("removed", name);
  }
  reports.Tell("found-all");
  const bool is_saved = game.Save("log.sav", Append(game.Load("log.sav"), evening.line));
  if (!is_saved) return reports.Tell("fails");
  reports.Tell("wrote", evening.line);
  if (game.SaveHere("here" + evening.line, "text")) reports.Tell("keeps", "here" + evening.line);
  if (!evening.uploads) return;
  machine.Exit();
  machine.saves().SynSvrFromClient();
  if (evening.leaves_after != 0) {
    usleep(static_cast<useconds_t>(evening.leaves_after));
    OrvaRemoteStorageImpl::OnPlayerLeaves();
  }
  if (told.NextCode() == 0) reports.Tell("uploaded");
}

class Torture : public testing::Test {
 protected:
  struct Place {
    std::set<std::string> waiting;  // lines that were not uploaded yet
    std::set<std::string> here;     // saves that are never uploaded
  };

  Torture() {
    for (OrvaID player = kAda; player < kAda + kPlayers; ++player) {
      tickets_[player] = SandboxHost::Instance().NewTicket<OrvaServiceGameTicket>(
          "player=" + std::to_string(player) + "&game=" + std::to_string(kExample));
    }
  }

  int Random(int end) { return static_cast<int>(random_() % static_cast<unsigned>(end)); }

  Evening Draw(int round) {
    const int machine = Random(2), player = Random(kPlayers);
    const std::string folder = folders_[machine];
    return {.player = kAda + static_cast<OrvaID>(player),
            .machine = folder + "/" + std::to_string(player),
            .own_folder = player < kPlayers / 2 ? "" : folder + "/own/saves",
            .line = "line" + std::to_string(round) + "end",
            .is_offline = Random(10) == 0,
            .keeps_local = Random(2) == 0,
            .goes_back = Random(10) == 0,
            .uploads = Random(4) != 0,
            .tidies_up = Random(3) == 0,
            .leaves_after = Random(5) == 0 ? 1 + Random(100'000) : 0};
  }

  /// A fault of the servers, if any, which begins with one of the next requests.
  std::string DrawFault() {
    const std::string after = R"(", "after": )" + std::to_string(Random(40));
    switch (Random(6)) {
      case 0:
        return R"([{"do": "refuse)" + after + "}]";
      case 1:
        return R"([{"do": "lose)" + after + R"(, "times": 1}])";
      default:
        return "[]";
    }
  }

  void Round(const Evening& evening, int kill_after) {
    const std::string fault = DrawFault();
    SandboxHost::Instance().SetFaults(fault);
    Reports reports;
    const pid_t child = fork();
    if (child == 0) {
      OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
      if (evening.is_offline) OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
      ServiceInvoke::SetGameTicket(tickets_[evening.player]);
      Play(evening, reports);
      if (HasFailure()) reports.Tell("fails");
      _exit(0);
    }
    if (kill_after >= 0) {
      usleep(static_cast<useconds_t>(kill_after) * 1000);
      kill(child, SIGKILL);
    }
    const std::string words = reports.Read();
    waitpid(child, nullptr, 0);
    SandboxHost::Instance().SetFaults("[]");
    story_ += evening.machine.substr(evening.machine.size() - 3) + ", " + fault + ", offline " +
              std::to_string(evening.is_offline) + ", killed after " + std::to_string(kill_after) +
              " ms\n" + words;
    if (story_.size() > 3000) story_.erase(0, 1000);
    Note(words, &places_[evening.machine]);
  }

  void Note(const std::string& words, Place* place) {
    std::istringstream told(words);
    std::set<std::string> found;
    for (std::string word, line; told >> word >> line;) {
      ASSERT_NE(word, "fails") << story_;
      if (word == "keeps") place->here.insert(line);
      if (word == "keeps") kept_.insert(line);
      if (word == "finds") found.insert(line);
      if (word == "removes") place->here.erase(line);
      if (word == "removed" && kept_.contains(line)) removed_.insert(line);
      ASSERT_FALSE(word == "finds" && removed_.contains(line)) << line << " is back\n" << story_;
      ASSERT_TRUE(word != "found-all" || std::ranges::includes(found, place->here)) << story_;
      if (word == "wrote") place->waiting.insert(line);
      if (word == "gives-up") place->waiting.clear();
      if (word == "uploaded") stored_.merge(std::exchange(place->waiting, {}));
    }
  }

  /// All files of a machine, also those that were set aside.
  static std::string EverythingOn(const std::string& folder) {
    std::string all;
    std::error_code error;
    for (const auto& entry : fs::recursive_directory_iterator(folder, error)) {
      if (entry.is_regular_file(error)) {
        all += Common::ReadFileToString(entry.path().string()) + '\n';
      }
    }
    EXPECT_FALSE(error && fs::exists(folder)) << error.message();
    return all;
  }
  static bool Has(const std::string& all, const std::string& line) {
    return all.find(line + "\n") != std::string::npos;
  }

  void Check() {
    const std::string cloud = SandboxHost::Instance().Ask("/sandbox/versions");
    ASSERT_EQ(cloud.find("is missing"), std::string::npos) << cloud << '\n' << story_;
    for (const std::string& line : stored_) {
      ASSERT_TRUE(Has(cloud, line)) << line << " was stored\n" << story_;
    }
    for (const std::string& machine : folders_) {
      const std::string here = EverythingOn(machine);
      for (const auto& [folder, place] : places_) {
        if (!folder.starts_with(machine)) continue;
        for (const std::string& line : place.waiting) {
          ASSERT_TRUE(Has(here, line) || Has(cloud, line)) << line << " of " << folder << '\n'
                                                           << story_;
        }
      }
    }
  }

  static constexpr int kPlayers = 4;  // the last two of them play a game with a folder of its own
  const std::string folders_[2] = {NewFolder("torture_a"), NewFolder("torture_b")};
  std::map<OrvaID, OrvaServiceGameTicket> tickets_;
  std::mt19937 random_;
  std::map<std::string, Place> places_;  // by the players' folders
  std::set<std::string> stored_;
  std::set<std::string> kept_, removed_;  // saves that are never uploaded
  std::string story_;                     // of the last rounds
};

TEST_F(Torture, LosesNothing) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the thread sanitizer does not watch forked processes";
#endif
  const char* wish = getenv("ORVA_TORTURE");  // SECONDS or SECONDS:SEED
  const int seconds = wish != nullptr ? std::atoi(wish) : 30;
  const char* colon = wish != nullptr ? std::strchr(wish, ':') : nullptr;
  const unsigned seed =
      colon != nullptr ? static_cast<unsigned>(std::atoi(colon + 1)) : std::random_device()();
  SCOPED_TRACE("ORVA_TORTURE=" + std::to_string(seconds) + ":" + std::to_string(seed));
  random_.seed(seed);
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
  int round = 0;
  for (; std::chrono::steady_clock::now() < end; ++round) {
    Round(Draw(round), Random(3) == 0 ? -1 : Random(600));
    if (!HasFatalFailure()) Check();
    if (HasFailure()) return;
  }
  RecordProperty("rounds", round);
  std::printf("%d rounds, %zu lines stored\n", round, stored_.size());
  EXPECT_GT(stored_.size(), 0u);
}

}  // namespace
}  // namespace pelmo
