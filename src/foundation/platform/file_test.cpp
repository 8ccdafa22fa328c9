#include "platform/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>

#include "platform/error.h"
#include "platform/process_testing.h"
#include "platform/random.h"
#include "platform/text.h"

namespace pelmo::platform {
namespace {

using FileTest = FolderTest;

std::optional<File> OpenToWrite(const std::string& path) {
  return File::Open(path, Access::kReadWrite, Share::kRead, Disposition::kOpenAlways);
}

TEST_F(FileTest, IsFoundUnderEverySpelling) {
  ASSERT_TRUE(CreateFolder(Path("Data")) && CreateFolder(Path("Data/UI")));
  ASSERT_TRUE(ReplaceFile(Path("Data/UI/Main.lua"), "main"));
  const std::string found = Path("Data/UI/Main.lua");
  const std::string spellings[] = {
      found,
      "C:" + PortablePath(found),
      PortablePath(Path("data\\\\ui//MAIN.LUA\\")),
  };
  for (const std::string& path : spellings) EXPECT_EQ(SystemPath(path), found) << path;
  EXPECT_EQ(SystemPath(Utf8ToWide(Path("DATA\\ui\\main.lua"))), found);

  // What is missing stays as it was asked for, below what is there.
  EXPECT_EQ(SystemPath(Path("data\\New\\x.txt")), Path("Data/New/x.txt"));
  // The exact name goes before others.
  ASSERT_TRUE(ReplaceFile(Path("Data/UI/other"), ""));
  std::ofstream(Path("Data/UI/MAIN.lua")) << "second";
  EXPECT_EQ(SystemPath(Path("data/ui/MAIN.lua")), Path("Data/UI/MAIN.lua"));
  EXPECT_EQ(SystemPath(Path("data/ui/Main.lua")), found);
  EXPECT_EQ(SystemPath(PathText::AsSpelt(Path("data\\ui"))), Path("data/ui"));

  for (const char* root : {"C:\\", "D:", "\\", "/"}) EXPECT_TRUE(DirectoryExists(root)) << root;
  EXPECT_FALSE(PathExists(""));
}

TEST_F(FileTest, IsFoundByNamesThatAreKnown) {
  ASSERT_TRUE(CreateFolder(Path("Data")) && ReplaceFile(Path("Data/Old"), ""));
  const KnownNames known_names;
  EXPECT_EQ(SystemPath(Path("data/OLD")), Path("Data/Old"));
  EXPECT_EQ(SystemPath(Path("data/New")), Path("Data/New"));
  ASSERT_TRUE(ReplaceFile(Path("Data/New"), ""));
  EXPECT_EQ(SystemPath(Path("data/NEW")), Path("Data/New")) << "made since";
  std::ofstream(Path("Data/other")) << "by somebody else";
  EXPECT_EQ(SystemPath(Path("data/other")), Path("Data/other"));
  ASSERT_TRUE(DeleteFile(Path("Data/Old")));
  EXPECT_EQ(SystemPath(Path("data/OLD")), Path("Data/OLD")) << "gone since";
}

TEST_F(FileTest, HasOneRealPlaceBehindLinks) {
  ASSERT_TRUE(CreateFolder(Path("real")) && ReplaceFile(Path("real/file"), ""));
  std::filesystem::create_directory_symlink("real", Path("folder"));
  std::filesystem::create_symlink("folder/file", Path("link"));
  const std::string real = std::filesystem::canonical(Path("real"));
  EXPECT_EQ(RealPath(Path("LINK")), PortablePath(real + "/file"));
  EXPECT_EQ(RealPath(Path("folder/New/x")), PortablePath(real + "/New/x"));
}

TEST_F(FileTest, HasManyReadersOrOneWriter) {
  struct Use {
    Access access;
    Share share;
  };
  constexpr Use kReader{Access::kRead, Share::kRead}, kWriter{Access::kReadWrite, Share::kRead},
      kSharing{Access::kWrite, Share::kAll};
  const struct {
    Use first, second;
    bool together;
  } cases[] = {
      {kReader, kReader, true},   {kReader, kWriter, false},  {kWriter, kReader, false},
      {kWriter, kWriter, false},  {kWriter, kSharing, false}, {kSharing, kSharing, true},
      {kSharing, kWriter, false},
  };
  const std::string path = Path("package");
  const auto open = [&](Use use, Disposition disposition = Disposition::kOpenExisting) {
    return File::Open(path, use.access, use.share, disposition);
  };
  ASSERT_TRUE(ReplaceFile(path, "bytes"));
  for (const auto& [first, second, together] : cases) {
    SCOPED_TRACE(&first - &cases[0].first);
    {
      const auto here = open(first);
      EXPECT_EQ(open(second).has_value(), together);
      EXPECT_TRUE(together || LastError() == kSharingViolation);
    }
    ChildProcess other([&](const auto& ready) {
      const auto there = open(first);
      ready();
      return pause();
    });
    ASSERT_TRUE(other.WaitUntilReady());
    EXPECT_EQ(open(second).has_value(), together);
    EXPECT_FALSE(open(kWriter, Disposition::kCreateAlways));
    EXPECT_FALSE(DeleteFile(path));
    EXPECT_EQ(LastError(), kSharingViolation);
    EXPECT_EQ(ReadWholeFile(path), "bytes") << "emptied before it was locked";
    other.Kill();
    EXPECT_TRUE(open(kWriter));
  }
  EXPECT_TRUE(DeleteFile(path));
  EXPECT_FALSE(DeleteFile(path));
  EXPECT_EQ(LastError(), kFileNotFound);
}

TEST_F(FileTest, IsNeverLostBetweenOpeningAndLocking) {
  // Each process appends or deletes. A file that was opened must be the one that its name leads to.
  const std::string path = Path("contended");
  const auto work = [&](const auto&) {
    for (int i = 0; i < 2000; ++i) {
      if (auto file = OpenToWrite(path)) {
        if (!file->IsSameFile(path)) return 1;
        file->Close();
      }
      if (SmallRandom() % 2 == 0) DeleteFile(path);
    }
    return 0;
  };
  ChildProcess a(work), b(work), c(work);
  EXPECT_EQ(a.Wait() + b.Wait() + c.Wait(), 0);
}

TEST_F(FileTest, ReadsWritesAndReportsErrors) {
  const std::string path = Path("file");
  auto file = File::Open(path, Access::kReadWrite, Share::kRead, Disposition::kCreateNew);
  ASSERT_TRUE(file);
  EXPECT_TRUE(file->Write("0123456789") && file->WriteAt(2, std::as_bytes(std::span("ab", 2))));
  std::string text(20, '-');
  const auto buffer = std::as_writable_bytes(std::span(text));
  EXPECT_EQ(file->ReadAt(1, buffer), 9u);
  EXPECT_EQ(text.substr(0, 10), "1ab456789-");
  EXPECT_EQ(file->ReadAt(uint64_t{5} << 30, buffer), 0u);
  EXPECT_TRUE(file->Truncate(3) && file->Sync());
  EXPECT_EQ(file->Size(), 3u);
  EXPECT_TRUE(file->Close());
  EXPECT_FALSE(file->Write("x"));
  EXPECT_EQ(LastError(), kInvalidHandle);

  mkfifo(Path("fifo").c_str(), 0600);
  const std::tuple<std::string, Disposition, uint32_t> cases[] = {
      {path, Disposition::kCreateNew, kFileExists},
      {Path("missing"), Disposition::kOpenExisting, kFileNotFound},
      {Path("missing/file"), Disposition::kOpenAlways, kPathNotFound},
      {Path("file/file"), Disposition::kOpenAlways, kPathNotFound},
      {Path(std::string(300, 'x')), Disposition::kOpenAlways, kNameTooLong},
      {folder_, Disposition::kOpenExisting, kAccessDenied},
      {Path("fifo"), Disposition::kOpenExisting, kAccessDenied},
  };
  for (const auto& [name, disposition, error] : cases) {
    EXPECT_FALSE(File::Open(name, Access::kRead, Share::kRead, disposition)) << name;
    EXPECT_EQ(LastError(), error) << name;
  }
  EXPECT_FALSE(ReadWholeFile(Path("fifo")));
  EXPECT_FALSE(ReadWholeFile("/dev/zero"));
  EXPECT_EQ(ReadWholeFile(path, 3), "01a");
  EXPECT_FALSE(ReadWholeFile(path, 2));
  EXPECT_FALSE(ReadWholeFile("/proc/self/maps", 100)) << "tells no size";
  EXPECT_GT(ReadWholeFile("/proc/self/maps")->size(), 100u);
}

TEST_F(FileTest, IsReplacedInOneStep) {
  const std::string path = Path("settings");
  ASSERT_TRUE(ReplaceFile(path, std::string(1000, 'a')));
  ChildProcess writer([&](const auto&) {
    for (int i = 0; i < 500; ++i) {
      if (!ReplaceFile(path, std::string(i * 100 + 1, static_cast<char>('a' + i % 26)))) return 1;
    }
    return 0;
  });
  for (int i = 0; i < 2000; ++i) {
    const auto text = ReadWholeFile(path);
    ASSERT_TRUE(text && !text->empty());
    ASSERT_EQ(text->find_first_not_of(text->front()), text->npos);
  }
  EXPECT_EQ(writer.Wait(), 0);

  int64_t last = GetFileInfo(path)->write_time + 100'000'000;
  ASSERT_TRUE(SetFileWriteTime(path, last));  // as by a clock that was ahead
  for (int i = 0; i < 20; ++i) {
    ASSERT_TRUE(ReplaceFile(path, "x"));
    const int64_t time = GetFileInfo(path)->write_time;
    EXPECT_GT(time, last) << "a change that nobody notices";
    last = time;
  }
  auto old = File::Open(path, Access::kRead, Share::kAll, Disposition::kOpenExisting);
  ASSERT_TRUE(old && ReplaceFile(path, "x") && old->SetWriteTime(last));
  EXPECT_GT(GetFileInfo(path)->write_time, last) << "it is another file by now";

  chmod(path.c_str(), 0640);
  std::filesystem::create_symlink("settings", Path("link"));
  EXPECT_TRUE(ReplaceFile(Path("link"), "through the link"));
  EXPECT_EQ(ReadWholeFile(path), "through the link");
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0640));
  mkfifo(Path("pipe").c_str(), 0600);
  std::filesystem::create_symlink("pipe", Path("to pipe"));
  EXPECT_FALSE(ReplaceFile(Path("to pipe"), "no file"));
  EXPECT_TRUE(std::filesystem::is_fifo(Path("pipe")));
  int nameless[2];
  ASSERT_EQ(pipe(nameless), 0);
  std::filesystem::create_symlink("/proc/self/fd/" + std::to_string(nameless[1]), Path("stdout"));
  EXPECT_FALSE(ReplaceFile(Path("stdout"), "no file"));
  EXPECT_TRUE(std::filesystem::is_symlink(Path("stdout")));
  for (const int end : nameless) close(end);
  EXPECT_EQ(ListFolder(folder_)->size(), 5u) << "something was left behind";
}

TEST_F(FileTest, SurvivesAFullDisk) {
  const std::string path = Path("file");
  ASSERT_TRUE(ReplaceFile(path, "old"));
  ChildProcess child([&](const auto&) {
    LimitFileSizes(10'000);
    return ReplaceFile(path, std::string(20'000, 'x')) || LastError() != kDiskFull ? 1 : 0;
  });
  EXPECT_EQ(child.Wait(), 0);
  EXPECT_EQ(ReadWholeFile(path), "old");
  EXPECT_EQ(ListFolder(folder_)->size(), 1u);
}

TEST_F(FileTest, KeepsOffTheStandardStreams) {
  ChildProcess child([&](const auto&) {
    for (int stream : {0, 1, 2}) close(stream);
    auto file = OpenToWrite(Path("file"));
    const bool printed = write(1, "printed by the host", 19) > 0;
    return !file || printed ? 1 : 0;
  });
  EXPECT_EQ(child.Wait(), 0);
}

TEST_F(FileTest, FoldersTellWhatTheyHold) {
  ASSERT_TRUE(CreateFolder(Path("folder")));
  EXPECT_FALSE(CreateFolder(Path("FOLDER")));
  EXPECT_EQ(LastError(), kAlreadyExists);
  ASSERT_TRUE(ReplaceFile(Path("folder/file"), "12345"));
  ASSERT_TRUE(SetFileAttributes(Path("folder/file"), kAttributeReadOnly));
  constexpr int64_t kTime = 132'000'000'001'234'567;
  ASSERT_TRUE(SetFileWriteTime(Path("folder/file"), kTime));
  std::filesystem::create_symlink("..", Path("folder/up"));
  std::filesystem::create_symlink("nowhere", Path("folder/dead"));

  auto entries = ListFolder(Path("folder")).value();
  std::ranges::sort(entries, {}, &FileInfo::name);
  ASSERT_EQ(entries.size(), 3u);
  EXPECT_EQ(entries[0].attributes, kAttributeLink);
  EXPECT_EQ(entries[1].attributes, kAttributeReadOnly);
  EXPECT_EQ(entries[1].size, 5u);
  EXPECT_EQ(entries[1].write_time, kTime);
  EXPECT_EQ(entries[2].attributes, kAttributeFolder | kAttributeLink);

  EXPECT_FALSE(RemoveFolder(Path("folder")));
  EXPECT_EQ(LastError(), kDirectoryNotEmpty);
  EXPECT_FALSE(DeleteFile(Path("folder")));
  for (const char* name : {"up", "dead", "file"}) {
    EXPECT_TRUE(DeleteFile(Path("folder/") + name)) << name;
  }
  EXPECT_TRUE(RemoveFolder(Path("folder")));
  EXPECT_TRUE(DirectoryExists(folder_)) << "the link was followed";
  EXPECT_FALSE(ListFolder(Path("folder")));
  EXPECT_EQ(LastError(), kPathNotFound);
  EXPECT_EQ(CheckReadable(Path("folder/file")), kFileNotFound);
  EXPECT_EQ(CheckReadable(folder_), kNoError);
}

TEST_F(FileTest, MovesInPlaceOfAnother) {
  ASSERT_TRUE(ReplaceFile(Path("from"), "new") && ReplaceFile(Path("to"), "old"));
  EXPECT_FALSE(MoveFile(Path("from"), Path("missing/to")));
  EXPECT_EQ(LastError(), kPathNotFound);
  EXPECT_TRUE(MoveFile(Path("from"), Path("to")));
  EXPECT_EQ(ReadWholeFile(Path("to")), "new");
  EXPECT_FALSE(MoveFile(Path("from"), Path("to")));
  EXPECT_EQ(LastError(), kFileNotFound);
  EXPECT_EQ(GetFileInfo(Path("to"))->name, "to");
  EXPECT_EQ(GetFileInfo(Path("to"))->attributes, kAttributeNormal);
}

TEST_F(FileTest, IniValuesAreReadAsTheyStand) {
  const std::string path = Path("orva.cfg");
  ASSERT_TRUE(ReplaceFile(
      path,
      "\xEF\xBB\xBF[first]\r\nlevel=+1\r\n; [log]\r\n[Log]\r\n Level = 3x\r\nlevel=5\r\n"
      "name=\" a = b \"\nlow=-7\nhuge=99999999999\nword=high\n[other\nlevel=8"));
  const std::tuple<const char*, const char*, int> cases[] = {
      {"log", "LEVEL", 3}, {"log", "low", -7},    {"log", "huge", INT32_MAX}, {"log", "word", 4},
      {"log", "none", 4},  {"other", "level", 8}, {"nothing", "level", 4},    {"first", "level", 1},
  };
  for (const auto& [section, key, value] : cases) {
    EXPECT_EQ(IniInt(ReadIniText(path, section, key).value_or(""), 4), value)
        << section << " " << key;
  }
  EXPECT_EQ(ReadIniText(path, "log", "name"), " a = b ");
  EXPECT_EQ(ReadIniText(Path("missing"), "log", "level"), std::nullopt);
}

}  // namespace
}  // namespace pelmo::platform
