// Saves against plain files. Pieces are read and written in files that are open on both sides, by
// `read` and `write`. Whole saves are replaced on both sides as they should be: beside the old one,
// with their bytes on the medium before they take its place. The library also keeps account of
// them.
//
// And the frames of a program that pumps the library's events while its saves go to the cloud,
// which copies them on this machine too: large saves against small ones.
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "cloud_saves/saves_testing.h"
#include "compare.h"
#include "core/common_info.h"
#include "core/sdk_global.h"
#include "orva/storage.h"
#include "service/sandbox_testing.h"

namespace {

using namespace pelmo;

const std::string folder = std::filesystem::temp_directory_path() / "orva_storage_bench";

void Check(bool good) {
  if (good) return;
  std::perror("storage_bench");
  std::exit(1);
}

void ComparePieces(const char* read_name, const char* write_name, uint32_t size, uint32_t count) {
  std::string piece(size, 'x');
  const double total = static_cast<double>(size) * count;
  StorageHvbHelper& saves = StorageHvbHelper::Instance();
  const std::string plain = folder + "/plain";

  // Each run writes a new file; to remove the last one is not part of it.
  IOrvaFile* save = nullptr;
  int file = -1;
  const auto write_save = [&] {
    OrvaResult result = kSuccess;
    for (uint32_t i = 0; i < count && result == kSuccess; ++i) {
      save->Write(piece.data(), size, &result);
    }
    Check(result == kSuccess);
  };
  const auto write_plain = [&] {
    for (uint32_t i = 0; i < count; ++i) Check(write(file, piece.data(), size) == size);
  };
  double ours = 1e9, theirs = 1e9;
  for (int run = 0; run < 9; ++run) {
    saves.RemoveFile("save");
    unlink(plain.c_str());
    save = saves.CreateFile("save", nullptr);
    file = open(plain.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0666);
    Check(save != nullptr && file >= 0);
    OrvaResult result;
    save->Write(piece.data(), 1, &result);  // the first write makes a save, on the medium
    Check(write(file, piece.data(), 1) == 1 && fdatasync(file) == 0);
    ours = std::min(ours, SecondsOf(write_save));
    theirs = std::min(theirs, SecondsOf(write_plain));
    save->Release();
    close(file);
  }
  PrintResult(write_name, Unit::kMegabytesPerSecond, total, ours, theirs);

  Compare(
      read_name, Unit::kMegabytesPerSecond, total,
      [&] {
        IOrvaFile* const reader = saves.OpenFile("save", nullptr);
        while (reader->Read(piece.data(), size, nullptr) == size) {
        }
        reader->Release();
      },
      [&] {
        const int reader = open(plain.c_str(), O_RDONLY | O_CLOEXEC);
        while (read(reader, piece.data(), size) == size) {
        }
        close(reader);
      },
      15);
}

void CompareWholeSaves(const char* name, uint32_t size) {
  constexpr int kSaves = 10;
  const std::string bytes(size, 'x');
  const std::string plain = folder + "/plain", beside = plain + ".new";
  Compare(
      name, Unit::kPerSecond, kSaves,
      [&] {
        for (int i = 0; i < kSaves; ++i) {
          OrvaResult result;
          IOrvaFile* const save = StorageHvbHelper::Instance().CreateFile("save", nullptr);
          save->Write(bytes.data(), size, &result);
          save->Close();
          save->Release();
          Check(result == kSuccess);
        }
      },
      [&] {
        for (int i = 0; i < kSaves; ++i) {
          const int file = open(beside.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0666);
          Check(write(file, bytes.data(), size) == size && fdatasync(file) == 0);
          Check(close(file) == 0 && rename(beside.c_str(), plain.c_str()) == 0);
        }
      });
}

/// The program that carries the saves to the cloud.
class Carrier {
 public:
  Carrier() {
    OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
    SandboxHost::Instance();
    const std::string place = folder + "/carried";  // where no saves are yet
    CommonInfo::Instance().SetWStringValue(FolderKey::kCloudRootFolder, place);
    RemoteStorageGameInfo info;
    info.game_id = CurrentGame();
    info.user_id = CurrentPlayer();
    info.file_path = place + "/cloud_storage";
    info.total_quota = UINT32_MAX;
    Check(saves_->Initial(info));
    saves_->BeginSynchronize(true, false);
    LongestFrame();
  }

  /// Uploads a save of that size, and answers the seconds that it took.
  double Upload(size_t size) {
    IOrvaFile* const save = StorageHvbHelper::Instance().CreateFile("large", nullptr);
    const std::string piece(1'000'000, 'x');
    for (size_t written = 0; written < size; written += piece.size()) {
      Check(save->Write(piece.data(), static_cast<uint32_t>(piece.size()), nullptr) != 0);
    }
    save->Release();
    saves_->SynSvrFromClient();
    return LongestFrame();
  }

 private:
  double LongestFrame() {
    auto frame = [] {
      PumpTasks();
      CallbackMgr::Instance().PeekEvents();
    };
    double longest = 0;
    while (told_.codes_.empty()) {
      longest = std::max(longest, SecondsOf(frame));
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    Check(told_.NextCode() == 0);
    return longest;
  }

  const std::shared_ptr<OrvaRemoteStorageImpl> saves_ = std::make_shared<OrvaRemoteStorageImpl>();
  Told told_;
};

void CompareFrames() {
  Carrier carrier;
  const double small = carrier.Upload(1'000'000), large = carrier.Upload(500'000'000);
  PrintResult("longest frame while 500 MB go up", Unit::kMilliseconds, 1, large, small);
}

}  // namespace

int main() {
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);  // no server tells the time
  std::filesystem::create_directories(folder);
  CommonInfo::Instance().SetLongValue(LongKey::kGame, 2000123);
  CommonInfo::Instance().SetWStringValue(FolderKey::kCloudRootFolder, folder);
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, 700001);
  PrintHead("saves", "plain file");
  ComparePieces("read, 64 KiB pieces", "write, 64 KiB pieces", 64 << 10, 512);
  ComparePieces("read, 1 MiB pieces", "write, 1 MiB pieces", 1 << 20, 64);
  CompareWholeSaves("replace a save of 100 KB", 100'000);
  CompareWholeSaves("replace a save of 10 MB", 10'000'000);
  PrintHead("frames", "1 MB saves");
  CompareFrames();
  std::filesystem::remove_all(folder);
}
