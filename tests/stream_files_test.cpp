// A large file of a player's over several lives of his game: each is a process, and the file is in
// the cloud only.
#include <gtest/gtest.h>

#include "core/common_info.h"
#include "orva/platform.h"
#include "orva/storage.h"
#include "platform/process_testing.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

using platform::ChildProcess;

constexpr OrvaGameID kGame = 2000123;
// Under these options a write doesn't touch the old file before Close. The test relies on it: a
// game killed after its writes but before Close leaves the old file for the next one to load.
constexpr OrvaStreamFileOption kReplace{.use_temp_object = 1, .open_mode = 1};
constexpr char kName[] = "replays/the last one";

// One game in one process. Its operations end as events, which are merely counted and not matched
// to what began them, so one batch has to be awaited before the next begins.
class Game final : public IOrvaEvent {
 public:
  bool Start() {
    OrvaArray<OrvaBaseString> arguments;
    arguments.PushBack("--orva_dev_mode");
    const auto has_folder = [] {
      return !CommonInfo::Instance().GetWStringValue(FolderKey::kCloudRootFolder).empty();
    };
    // The folder of the cloud becomes known some frames after the start, and files can't be used
    // before that.
    if (!OrvaInitialize(kGame, arguments) || !PumpUntil(has_folder, OrvaFireEvents)) return false;
    for (const uint32_t event : {kAsyncReadStreamFileResult, kAsyncWriteStreamFileResult,
                                 kAsyncListFileResult, kAsyncDeleteStreamFileResult}) {
      OrvaRegisterEvent(event, this);
    }
    return true;
  }

  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    ++events_;
    // Not reset anywhere, so one failed operation makes every later Await false.
    if (event->result != kSuccess) ++failures_;
    if (event_id == kAsyncReadStreamFileResult) {
      loaded_ = static_cast<AsyncReadStreamFileResult*>(event)->data;
    } else if (event_id == kAsyncListFileResult) {
      list_ = *static_cast<AsyncListFileResult*>(event);
    }
  }

  static StorageHvbHelper& files() { return StorageHvbHelper::Instance(); }

  /// In three pieces. Null when one of them has failed.
  IOrvaStreamFile* Write(const std::string& piece) {
    IOrvaStreamFile* const file = files().OpenStreamFile(kName, kReplace, nullptr);
    // The pieces are sent off without a wait between them, and Await(3) then covers them all. The
    // file is returned still open, so that the caller decides whether Close is reached.
    for (int i = 0; file != nullptr && i < 3; ++i) {
      file->AsyncWrite(piece.data(), static_cast<uint32_t>(piece.size()), "");
    }
    return file != nullptr && Await(3) ? file : nullptr;
  }
  std::string Load() {
    IOrvaStreamFile* const file = files().OpenStreamFile(kName, {}, nullptr);
    if (file == nullptr) return "not open";
    // More than the 3'000'000 bytes that the test writes, so one read brings the whole file.
    file->AsyncRead(0, 10'000'000, "");
    const bool is_read = Await(1);
    file->Release();
    return is_read ? loaded_ : "not read";
  }
  /// Whether so many operations end, and well.
  bool Await(int count) {
    // Counting may begin after the operations have, because events are delivered in
    // OrvaFireEvents, which runs inside this wait.
    const int before = events_;
    return PumpUntil([&] { return events_ >= before + count; }, OrvaFireEvents) && failures_ == 0;
  }
  const AsyncListFileResult& list() const { return list_; }

 private:
  int events_ = 0, failures_ = 0;
  std::string loaded_;
  AsyncListFileResult list_;
};

/// What the game answers; 100 when it does not start.
int Play(const std::function<int(Game&)>& play) {
  return ChildProcess([&](const auto&) {
           // Left undeleted on purpose of its role as a registered handler: it has to live as long
           // as the process. The 100 below differs from the 0, 1 and 2 that the plays return.
           Game& game = *new Game;
           return game.Start() ? play(game) : 100;
         })
      .Wait();
}

// Four lives in a row, each building on the cloud that the one before it left: one closes and
// stops properly, one is killed before Close, one closes and exits at once, and the last checks
// and clears up.
TEST(StreamFiles, AreWholeHoweverTheirGameEnds) {
  const std::string old_piece(1'000'000, 'o'), new_piece(1'000'000, 'n');
  const std::string old_file = old_piece + old_piece + old_piece;
  const std::string new_file = new_piece + new_piece + new_piece;
  ASSERT_EQ(Play([&](Game& game) {
              IOrvaStreamFile* const file = game.Write(old_piece);
              const bool is_closed = file != nullptr && file->Close() == kSuccess;
              OrvaFinalize();
              return is_closed ? 0 : 1;
            }),
            0);
  ChildProcess killed([&](const auto& ready) {
    Game& game = *new Game;
    // Ready is told only after all three writes have ended, so the kill falls between the last
    // write and Close.
    if (game.Start() && game.Write(new_piece) != nullptr) ready();
    // pause() returns after a handled signal, hence the loop.
    for (;;) pause();
    return 0;
  });
  EXPECT_TRUE(killed.WaitUntilReady());
  killed.Kill();
  EXPECT_EQ(Play([&](Game& game) {
              if (game.Load() != old_file) return 1;
              IOrvaStreamFile* const file = game.Write(new_piece);
              // _exit runs neither destructors nor exit handlers, and OrvaFinalize isn't called,
              // so Close alone must have brought the new file to the cloud.
              _exit(file != nullptr && file->Close() == kSuccess ? 0 : 2);
            }),
            0)
      << "without a word to the library";
  EXPECT_EQ(Play([&](Game& game) {
              game.files().AsyncListStreamFiles("replays/*", {}, "");
              EXPECT_TRUE(game.Await(1));
              // One file and no more: the writes of the killed game have left nothing in the list.
              EXPECT_EQ(game.list().all_file_num, 1u);
              EXPECT_TRUE(game.Load() == new_file);
              game.files().AsyncDeleteStreamFile(game.list().file_list[0].filename, "");
              EXPECT_TRUE(game.Await(1));
              OrvaFinalize();
              // Expectations that fail here are recorded in the child process, so they reach the
              // parent only through the exit code.
              return testing::Test::HasFailure() ? 1 : 0;
            }),
            0);
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
