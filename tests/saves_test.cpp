// A player's saves over many lives of his game. Each life is a process: it ends well, ends without
// a word, or is killed, and the next one looks for what it was told is written.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <memory>
#include <random>
#include <thread>

#include "core/common_info.h"
#include "core/sdk_global.h"
#include "orva/platform.h"
#include "orva/storage.h"
#include "platform/process_testing.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

using platform::ChildProcess;

constexpr OrvaGameID kGame = 2000123;

StorageHvbHelper& Saves() { return StorageHvbHelper::Instance(); }

/// Writes a save in one call, as games should. False when it is refused.
bool Save(const std::string& name, const std::string& bytes) {
  OrvaResult result;
  IOrvaFile* const file = Saves().CreateFile(name, &result);
  if (file == nullptr) return false;
  file->Write(bytes.data(), static_cast<uint32_t>(bytes.size()), &result);
  file->Close();
  file->Release();
  return result == kSuccess;
}

std::string Load(const std::string& name) {
  IOrvaFile* const file = Saves().OpenFile(name, nullptr);
  if (file == nullptr) return "missing";
  std::string bytes(file->GetSize(), '\0');
  bytes.resize(file->Read(bytes.data(), static_cast<uint32_t>(bytes.size()), nullptr));
  file->Release();
  return bytes;
}

/// Writes a save asynchronously, and doesn't wait for the event.
bool SaveLater(const std::string& name, const std::string& bytes) {
  static IOrvaFile* file;  // which the game still has at its end
  file = Saves().CreateFile(name, nullptr);
  return file != nullptr &&
         file->AsyncWrite(bytes.data(), static_cast<uint32_t>(bytes.size()), "") == kSuccess;
}

/// A game as its player starts it: the platform's client says who he is, and where his saves are.
bool StartGame() {
  OrvaArray<OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  const auto has_folder = [] {
    return !CommonInfo::Instance().GetWStringValue(FolderKey::kCloudRootFolder).empty();
  };
  return OrvaInitialize(kGame, arguments) && PumpUntil(has_folder, OrvaFireEvents);
}

/// Plays a game in a process of its own, and answers what `game` returned; 100 when it didn't
/// start.
int Play(const std::function<int()>& game) {
  return ChildProcess([&](const auto&) { return StartGame() ? game() : 100; }).Wait();
}

TEST(Saves, OutliveTheirGameHoweverItEnds) {
  const std::string large(5'000'000, 'x');
  EXPECT_EQ(Play([&] {
              const bool saved = Save("saves/slot1.sav", "one") && SaveLater("slot2.sav", large);
              OrvaFinalize();
              return saved ? 0 : 1;
            }),
            0);
  EXPECT_EQ(Play([&] {
              exit(SaveLater("slot3.sav", large) ? 0 : 1);
              return 2;
            }),
            0)
      << "without a word to the library";
  ChildProcess killed([&](const auto& ready) {
    if (StartGame() && Save("slot4.sav", "four")) ready();
    for (;;) pause();
    return 0;
  });
  EXPECT_TRUE(killed.WaitUntilReady());
  killed.Kill();

  EXPECT_EQ(Play([&] {
              EXPECT_EQ(Saves().GetFileCount(), 4u);
              EXPECT_EQ(Load("saves/slot1.sav"), "one");
              EXPECT_TRUE(Load("slot2.sav") == large);
              EXPECT_TRUE(Load("slot3.sav") == large);
              EXPECT_EQ(Load("slot4.sav"), "four");
              EXPECT_FALSE(Saves().FilePersisted("slot4.sav")) << "the cloud does not have it";
              OrvaFinalize();
              return testing::Test::HasFailure() ? 1 : 0;
            }),
            0);
}

TEST(Saves, CanBeWrittenInTheDestructorsOfTheGame) {
  // The handler was registered before the library's own, and so it runs after it.
  ChildProcess game([](const auto&) {
    static IOrvaFile* open = nullptr;
    std::atexit([] {
      OrvaID player;
      const bool saved =
          OrvaPlatformFactory()->LoginHelper()->GetLoggedUserID(&player) == kSuccess &&
          Save("at the end", "one") && SaveLater("later", "two") &&
          open->Write("three", 5, nullptr) == 5;
      if (!saved) _exit(2);
    });
    if (!StartGame()) return 100;
    open = Saves().CreateFile("open", nullptr);
    exit(0);
  });
  EXPECT_EQ(game.Wait(), 0);
  EXPECT_EQ(Play([] {
              EXPECT_EQ(Load("at the end"), "one");
              EXPECT_EQ(Load("later"), "two");
              EXPECT_EQ(Load("open"), "three");
              OrvaFinalize();
              EXPECT_FALSE(Save("at the end", "after it"));
              return testing::Test::HasFailure() ? 1 : 0;
            }),
            0);
}

TEST(Saves, AreThereAsSoonAsThePlayerIs) {
  ASSERT_EQ(Play([] { return Save("level", "12") ? 0 : 1; }), 0);
  for (int i = 0; i < 5; ++i) {
    ChildProcess game([](const auto&) {
      std::string level;
      std::thread loading([&] {
        while (CurrentPlayer() == 0) std::this_thread::yield();
        level = Load("level");
      });
      if (!StartGame()) _exit(100);
      loading.join();
      return level == "12" ? 0 : 1;
    });
    EXPECT_EQ(game.Wait(), 0);
  }
}

/// A save that repeats its version from the first byte to the last.
std::string Content(uint32_t version) {
  const std::string line = std::to_string(version) + "\n";
  std::string text;
  for (const size_t size = version * 7919 % 1'000'000 + 1; text.size() < size;) text += line;
  return text;
}

/// The version of a save; 0 when it is missing, cut off or mixed from two versions.
uint32_t VersionOf(const std::string& content) {
  const auto version = static_cast<uint32_t>(std::strtoul(content.c_str(), nullptr, 10));
  return Content(version) == content ? version : 0;
}

TEST(Saves, OfTwoProcessesAreAllThereAndWhole) {
  constexpr uint32_t kCount = 40;
  const auto name = [](size_t number, uint32_t i) {
    return "of " + std::to_string(number) + "/" + std::to_string(i);
  };
  std::vector<std::unique_ptr<ChildProcess>> games;
  for (size_t number = 0; number < 2; ++number) {
    games.push_back(std::make_unique<ChildProcess>([&, number](const auto& ready) {
      if (!StartGame()) return 1;
      ready();
      for (uint32_t i = 1; i <= kCount; ++i) {
        if (!Save(name(number, i), "save") || !Save("of both", Content(i))) return 2;
        if (VersionOf(Load("of both")) == 0) return 3;
      }
      return 0;
    }));
  }
  for (const auto& game : games) EXPECT_EQ(game->Wait(), 0);
  EXPECT_EQ(Play([&] {
              int missing = 0;
              for (size_t number = 0; number < 2; ++number) {
                for (uint32_t i = 1; i <= kCount; ++i) missing += Load(name(number, i)) != "save";
              }
              return missing;
            }),
            0);
}

// ---- Killed at any moment ----------------------------------------------------------------------

constexpr size_t kGames = 2, kSlots = 3;  // at a time, and for each

/// The last version of each save that its game was told is written; 0 for none.
using Versions = std::array<uint32_t, kGames * kSlots>;

std::string Name(size_t slot) { return "slots/" + std::to_string(slot); }

class KilledGame {
 public:
  KilledGame(size_t number, const std::string& folder, const Versions& versions) {
    if (pipe2(reports_, O_CLOEXEC) != 0) std::abort();
    process_ = std::make_unique<ChildProcess>([&](const auto& ready) {
      OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);  // asks no servers
      CommonInfo::Instance().SetLongValue(LongKey::kGame, kGame);
      CommonInfo::Instance().SetWStringValue(FolderKey::kCloudRootFolder, folder);
      CommonInfo::Instance().SetLongValue(LongKey::kPlayer, 700001);
      for (size_t slot = 0; slot < versions.size(); ++slot) {
        const std::string content = Load(Name(slot));
        const uint32_t version = VersionOf(content);
        const bool is_unwritten = content.empty() || content == "missing";
        if (version != 0 ? version >= versions[slot] : versions[slot] == 0 && is_unwritten) {
          continue;
        }
        std::cerr << "save " << slot << " of version " << versions[slot] << " is now "
                  << content.size() << " bytes, from " << content.substr(0, 10) << '\n';
        return 1;
      }
      ready();
      for (uint32_t version = *std::ranges::max_element(versions) + 1;; ++version) {
        const size_t slot = number * kSlots + version % kSlots;
        if (!Save(Name(slot), Content(version))) return 2;
        const uint32_t report[] = {static_cast<uint32_t>(slot), version};
        if (write(reports_[1], report, sizeof report) != sizeof report) return 3;
      }
    });
    close(reports_[1]);
  }
  ~KilledGame() { close(reports_[0]); }
  KilledGame(const KilledGame&) = delete;
  KilledGame& operator=(const KilledGame&) = delete;

  /// Whether it has found all that was written before.
  bool IsContent() { return process_->WaitUntilReady(); }
  void Kill(Versions* versions) {
    process_->Kill();
    uint32_t report[2];
    while (read(reports_[0], report, sizeof report) == sizeof report) {
      (*versions)[report[0]] = report[1];
    }
  }

 private:
  int reports_[2];
  std::unique_ptr<ChildProcess> process_;
};

class KilledSaves : public platform::FolderTest {};

TEST_F(KilledSaves, AreWholeWheneverTheyWereReportedWritten) {
  const auto seed = std::random_device()();
  std::mt19937 random(seed);
  Versions versions{};
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  const auto is_enough = [&](int round) {  // and each save has come to something
    return (round >= 200 || std::chrono::steady_clock::now() >= end) &&
           std::ranges::min(versions) > 0;
  };
  for (int round = 0; !is_enough(round); ++round) {
    std::vector<std::unique_ptr<KilledGame>> games;
    for (size_t i = 0; i < kGames; ++i) {
      games.push_back(std::make_unique<KilledGame>(i, folder_, versions));
    }
    for (const auto& game : games) {
      ASSERT_TRUE(game->IsContent()) << "seed " << seed << ", round " << round;
    }
    // Longer and longer, since a slow disk may need more time for the first save.
    const int longest_life = std::max(20'000, 200 * round);
    for (const auto& game : games) {
      std::this_thread::sleep_for(std::chrono::microseconds(random() % longest_life));
      game->Kill(&versions);
    }
  }
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
