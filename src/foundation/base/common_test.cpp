#include "base/common.h"
#include "base/folder_tree.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <optional>
#include <thread>
#include <vector>

#include "codec/string_encoder.h"
#include "platform/process_testing.h"
#include "platform/version_note.h"

ORVA_VERSION_NOTE(2, 3, 40, 5);

namespace pelmo {
namespace {

namespace fs = std::filesystem;

TEST(CommonText, IsTrimmedAndReplaced) {
  EXPECT_EQ(Common::Trim(" \t a b\r\n"), "a b");
  EXPECT_EQ(Common::Trim("\xC2\xA0 \n"), "\xC2\xA0");
  EXPECT_EQ(Common::Trim(" "), "");

  struct {
    std::string text;
    std::string_view from, to, all;
  } cases[] = {{"aaa", "a", "aa", "aaaaaa"},
               {"abab", "ab", "", ""},
               {"abc", "", "x", "abc"},
               {"abc", "d", "x", "abc"},
               {"aaa", "aa", "b", "ba"}};
  for (auto& c : cases) {
    Common::ReplaceAll(&c.text, c.from, c.to);
    EXPECT_EQ(c.text, c.all);
  }

  std::string first = "abab", last = "ab";
  EXPECT_TRUE(Common::ReplaceFirst(&first, "ab", "x"));
  EXPECT_EQ(first, "xab");
  EXPECT_FALSE(Common::ReplaceFirst(&first, "y", "x"));
  EXPECT_FALSE(Common::ReplaceFirst(&last, "ab", "")) << "nothing is left";
}

TEST(CommonText, TellsTheLibrarysOwnNames) {
  EXPECT_FALSE(Common::HasNoOrvaPrefix(nullptr));
  EXPECT_FALSE(Common::HasNoOrvaPrefix("OrvaKey"));
  for (const char* text : {"myorva", "orv", ""}) EXPECT_TRUE(Common::HasNoOrvaPrefix(text));
}

TEST(CommonText, HoldsNumbers) {
  const std::pair<std::string_view, std::optional<uint64_t>> cases[] = {
      {"42 ", 42},
      {" \t42", 42},
      {"18446744073709551615", UINT64_MAX},
      {"18446744073709551616", {}},
      {"-5", UINT64_MAX - 4},
      {"42x", {}},
      {"4 2", {}},
      {"0x10", {}},
      {"+-1", {}},
      {"", {}},
  };
  for (const auto& [text, expected] : cases) {
    uint64_t number = 99;
    EXPECT_EQ(Common::StringToU64(text, &number), expected.has_value()) << text;
    EXPECT_EQ(number, expected.value_or(99)) << text;
  }

  char buffer[21];
  EXPECT_TRUE(Common::FormatU64(buffer, 21, UINT64_MAX));
  EXPECT_EQ(std::string_view(buffer), "18446744073709551615");
  EXPECT_FALSE(Common::FormatU64(buffer, 20, UINT64_MAX));
  EXPECT_FALSE(Common::FormatU64(nullptr, 20, 1));
}

TEST(CommonText, HoldsVersions) {
  const std::pair<std::string_view, std::optional<uint64_t>> cases[] = {
      {"1.2.3.4", 281483566841860},
      {"1 2.3 4", 281483566841860},
      {"1.2.3.4.5", 281483566841860},
      {"1.2.3", {}},
      {"1.2.3.", {}},
      {"", {}}};
  for (const auto& [text, expected] : cases) {
    uint64_t number = 99;
    EXPECT_EQ(Common::VersionStringToU64(text, &number), expected.has_value()) << text;
    EXPECT_EQ(number, expected.value_or(99)) << text;
  }
}

TEST(CommonText, MakesGuids) {
  std::string first, second;
  EXPECT_TRUE(Common::GetGuidString(&first));
  EXPECT_TRUE(Common::GetGuidString(&second));
  EXPECT_NE(first, second);
  EXPECT_THAT(
      first, testing::MatchesRegex("[0-9A-F]{8}-[0-9A-F]{4}-[0-9a-f]{4}-[0-9A-F]{4}-[0-9A-F]{12}"));
}

TEST(CommonText, KnowsTheOtherEpoch) {
  EXPECT_EQ(Common::FileTimeToUnixTime(116'444'736'000'000'000), 0);
  EXPECT_EQ(Common::FileTimeToUnixTime(133'000'000'000'000'000), 1'655'526'400);
}

/// A folder of its own for each test, with texts for the names of a tree: "dir/file=content".
class CommonFiles : public testing::Test {
 protected:
  CommonFiles() : root_(fs::path(testing::TempDir()) / MakeName()) { fs::create_directory(root_); }
  ~CommonFiles() override { fs::remove_all(root_); }

  static std::string MakeName() {
    std::string guid;
    Common::GetGuidString(&guid);
    return "orva_common_" + guid;
  }

  void Write(const fs::path& path, std::string_view content) {
    fs::create_directories((root_ / path).parent_path());
    std::ofstream(root_ / path, std::ios::binary) << content;
  }

  /// All that lies below a folder, sorted; folders end with "/".
  std::vector<std::string> Tree(const fs::path& folder = {}) {
    std::vector<std::string> names;
    for (const auto& entry : fs::recursive_directory_iterator(root_ / folder)) {
      const bool is_folder = entry.is_directory() && !entry.is_symlink();
      names.push_back(entry.path().lexically_relative(root_ / folder).string() +
                      (is_folder ? "/" : ""));
    }
    std::ranges::sort(names);
    return names;
  }

  /// While the returned file is open, nobody else may read or delete it.
  std::optional<platform::File> OpenAlone(std::string_view name) {
    return platform::File::Open(Path(name), platform::Access::kWrite, platform::Share::kRead,
                                platform::Disposition::kOpenExisting);
  }

  std::string Path(std::string_view name) {
    std::string path = root_.string() + "/" + std::string(name);
    std::ranges::replace(path, '/', '\\');
    return path;
  }

  using Names = std::vector<std::string>;
  fs::path root_;
};

TEST_F(CommonFiles, ToldApart) {
  Write("dir/file", "12345");
  struct {
    std::string path;
    bool file, folder;
  } cases[] = {{"dir/file", true, false}, {"dir", false, true}, {"none", false, false}};
  for (const auto& c : cases) {
    EXPECT_EQ(Common::FileExists(Path(c.path)), c.file) << c.path;
    EXPECT_EQ(Common::DirectoryExists(Path(c.path)), c.folder) << c.path;
    EXPECT_EQ(Common::PathExists(Path(c.path)), c.file || c.folder) << c.path;
    uint64_t size = 0;
    EXPECT_EQ(Common::QueryFileSize(Path(c.path), &size), c.file) << c.path;
    EXPECT_EQ(Common::GetFileSize(Path(c.path)), c.file ? 5u : 0u) << c.path;
    EXPECT_EQ(Common::ReadFileToString(Path(c.path)), c.file ? "12345" : "") << c.path;
    std::string content = "old";
    EXPECT_EQ(Common::ReadFileW(Path(c.path), &content), c.file) << c.path;
    EXPECT_EQ(content, c.file ? "12345" : "old") << c.path;
  }
}

TEST_F(CommonFiles, FoldersAreMadeWithTheirParents) {
  EXPECT_TRUE(Common::CreateDirectoryRecursively(Path("a/b//c/")));
  EXPECT_TRUE(Common::CreateDirectoryRecursively(Path("a/b")));
  EXPECT_TRUE(Common::CreateParentFolder(Utf8ToWide(Path("d/e/file"))));
  EXPECT_TRUE(Common::CreateParentFolder("\\file_in_root"));
  EXPECT_TRUE(Common::CreateDirectoryRecursively("C:" + Path("f/g")));
  EXPECT_EQ(Tree(), (Names{"a/", "a/b/", "a/b/c/", "d/", "d/e/", "f/", "f/g/"}));

  Write("file", "");
  EXPECT_FALSE(Common::CreateDirectoryRecursively(Path("file")));
  EXPECT_FALSE(Common::CreateDirectoryRecursively(Path("file/a")));
  EXPECT_FALSE(Common::CreateDirectoryRecursively(""));
  std::string endless;
  for (int i = 0; i < 200'000; ++i) endless += "x\\";
  EXPECT_FALSE(Common::CreateDirectoryRecursively(Path("endless/" + endless)));
  EXPECT_FALSE(Common::PathExists(Path("endless")));
}

TEST_F(CommonFiles, FoldersAreMadeByManyAtOnce) {
  for (int round = 0; round < 50; ++round) {
    const std::string folder = Path(std::to_string(round) + "/a/b/c/d");
    std::atomic<int> made = 0;
    std::vector<std::jthread> makers;
    for (int i = 0; i < 4; ++i) {
      makers.emplace_back([&] { made += Common::CreateDirectoryRecursively(folder); });
    }
    makers.clear();
    EXPECT_EQ(made, 4);
  }
}

TEST_F(CommonFiles, FoldersAreEmptiedOrRemoved) {
  EXPECT_TRUE(Common::DeleteDirAndFile(Path("missing"), true, false));
  EXPECT_FALSE(Common::DeleteDirAndFile("", true, true));
  EXPECT_FALSE(Common::DeleteDirAndFile("\\", false, true));

  Write("tree/file", "x");
  Write("tree/sub/deep/file", "x");
  EXPECT_TRUE(Common::DeleteDirAndFile(Path("tree/"), false, false));
  EXPECT_EQ(Tree(), (Names{"tree/", "tree/sub/", "tree/sub/deep/"}));
  EXPECT_TRUE(Common::DeleteDirAndFile(Path("tree"), true, false));
  EXPECT_EQ(Tree(), Names{});
}

TEST_F(CommonFiles, DeletingStaysInsideTheFolder) {
  Write("outside/precious", "x");
  Write("tree/file", "x");
  fs::create_directory_symlink(root_ / "outside", root_ / "tree/link");
  fs::create_symlink(root_ / "outside/precious", root_ / "tree/file_link");
  fs::create_symlink("nowhere", root_ / "tree/dead_link");
  EXPECT_TRUE(Common::DeleteDirAndFile(Path("tree"), true, false));
  EXPECT_EQ(Tree(), (Names{"outside/", "outside/precious"}));

  fs::create_directory_symlink(root_ / "outside", root_ / "link");
  EXPECT_TRUE(Common::DeleteDirAndFile(Path("link"), true, false));
  EXPECT_EQ(Tree(), (Names{"outside/", "outside/precious"}));

  Write("tree/..\\outside\\precious", "x");  // one name, as a file on Linux may have it
  Common::DeleteDirAndFile(Path("tree"), true, true);
  EXPECT_EQ(Tree("outside"), Names{"precious"});
}

TEST_F(CommonFiles, FoldersAreCopied) {
  Write("from/file", "new");
  Write("from/sub/deep/file", std::string(3'000'000, 'x'));
  Write("to/file", "old content");
  Write("to/other", "stays");
  Write("to/FILE", "is another one");
  EXPECT_TRUE(Common::CopyDir(Path("from/*"), Path("TO")));
  EXPECT_EQ(Tree("to"), (Names{"FILE", "file", "other", "sub/", "sub/deep/", "sub/deep/file"}));
  EXPECT_EQ(Common::ReadFileToString(Path("to/file")), "new");
  EXPECT_EQ(Common::GetFileSize(Path("to/sub/deep/file")), 3'000'000u);
  EXPECT_EQ(platform::GetFileInfo(Path("to/file"))->write_time,
            platform::GetFileInfo(Path("from/file"))->write_time);

  EXPECT_TRUE(Common::CopyDir(Path("from"), Path("made/here")));
  EXPECT_EQ(Tree("made"), (Names{"here/", "here/from/", "here/from/file", "here/from/sub/",
                                 "here/from/sub/deep/", "here/from/sub/deep/file"}));
}

TEST_F(CommonFiles, PatternsChooseWhatIsCopied) {
  for (const char* name : {"from/preview.png", "from/Preview2.jpg", "from/content"})
    Write(name, "");
  struct {
    std::string pattern;
    bool copied;
    Names names;
  } cases[] = {
      {"from/preview*", true, {"Preview2.jpg", "preview.png"}},
      {"from/*w?.*G", true, {"Preview2.jpg"}},
      {"from/none*", false, {}},
      {"none/*", false, {}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Common::CopyDir(Path(c.pattern), Path("to")), c.copied) << c.pattern;
    EXPECT_EQ(Tree("to"), c.names) << c.pattern;
    fs::remove_all(root_ / "to");
  }
  fs::create_directory(root_ / "empty");
  EXPECT_TRUE(Common::CopyDir(Path("empty/*"), Path("to"))) << "all of nothing is copied";
}

TEST_F(CommonFiles, CopyingFollowsLinksOnBothSides) {
  Write("disk/sub/file", "new");
  Write("disk/file", "new");
  fs::create_directory(root_ / "from");
  fs::create_directory_symlink(root_ / "disk/sub", root_ / "from/sub");
  fs::create_symlink(root_ / "disk/file", root_ / "from/file");
  EXPECT_TRUE(Common::CopyDir(Path("from/*"), Path("to")));
  EXPECT_EQ(Tree("to"), (Names{"file", "sub/", "sub/file"}));
  EXPECT_FALSE(fs::is_symlink(root_ / "to/sub") || fs::is_symlink(root_ / "to/file"));

  Write("disk/sub/file", "old");
  Write("disk/file", "old");
  EXPECT_TRUE(Common::CopyDir(Path("to/*"), Path("from")));
  EXPECT_TRUE(fs::is_symlink(root_ / "from/sub") && fs::is_symlink(root_ / "from/file"));
  EXPECT_EQ(Common::ReadFileToString(Path("disk/sub/file")), "new");
  EXPECT_EQ(Common::ReadFileToString(Path("disk/file")), "new");
}

TEST_F(CommonFiles, CopyingRefusesNamesThatReadAsPaths) {
  Write("outside/secret", "x");
  Write("named/..\\outside\\secret", "y");  // one name, as a file on Linux may have it
  EXPECT_FALSE(Common::CopyDir(Path("named/*"), Path("to")));
  EXPECT_EQ(Common::ReadFileToString(Path("outside/secret")), "x");
}

TEST_F(CommonFiles, TreesHaveNoCircles) {
  Write("disk/big/file", "x");
  Write("tree/sub/file", "x");
  const std::pair<const char*, fs::path> links[] = {{"tree/big", root_ / "disk/big"},
                                                    {"disk/big/back", root_ / "tree/sub"},
                                                    {"disk/big/above", root_},
                                                    {"tree/sub/up", ".."},
                                                    {"tree/twin", "sub"},
                                                    {"tree/current", "big"},
                                                    {"tree/file", "sub/file"},
                                                    {"tree/deleted", "sub/deleted"},
                                                    {"disk/big/deleted", "nothing"},
                                                    {"tree/socket", root_ / "pipe"},
                                                    {"tree/lost", root_ / "unplugged"}};
  for (const auto& [link, target] : links) fs::create_symlink(target, root_ / link);
  for (const char* pipe : {"pipe", "tree/pipe"}) ASSERT_EQ(mkfifo((root_ / pipe).c_str(), 0600), 0);
  using Paths = std::set<std::string>;
  const auto files = [](const FolderTree& tree) {
    Paths paths;
    for (const TreeEntry& entry : tree.entries) {
      if (!entry.info.is_folder()) paths.insert(entry.path);
    }
    return paths;
  };
  const FolderTree tree = ReadFolderTree(Path("tree"));
  EXPECT_EQ(files(tree), (Paths{"big/file", "file", "sub/file"}));
  EXPECT_EQ(Paths(tree.inner_links.begin(), tree.inner_links.end()),
            (Paths{"big/above", "big/back", "current", "sub/up", "twin"}));
  EXPECT_EQ(tree.lost_links, std::vector<std::string>{"lost"});
  EXPECT_EQ(ReadFolderTree(Path("tree/lost")).lost_links, std::vector<std::string>{""});
  EXPECT_EQ(files(ReadFolderTree(Path("tree"), {.with_inner_links = true})),
            (Paths{"big/back/file", "big/file", "current/back/file", "current/file", "file",
                   "sub/file", "twin/file"}));
  EXPECT_TRUE(PlaceOfFile(Path("tree"), "file").utf8().ends_with("tree/file"))
      << "the other file must not change with it";
}

TEST_F(CommonFiles, CopyingTellsWhatItCouldNotCopy) {
  Write("from/file", std::string(20'000, 'x'));
  Write("to/file", "old");
  const auto full_disk = [&](const auto&) {
    platform::LimitFileSizes(10'000);
    return Common::CopyDir(Path("from/*"), Path("to")) ? 1 : 0;
  };
  EXPECT_EQ(platform::ChildProcess(full_disk).Wait(), 0);
  {
    const auto writer = OpenAlone("from/file");
    EXPECT_FALSE(Common::CopyDir(Path("from/*"), Path("to")));
  }
  EXPECT_EQ(Common::ReadFileToString(Path("to/file")), "old");
  EXPECT_EQ(Tree("to"), Names{"file"}) << "something was left behind";
}

TEST_F(CommonFiles, DeletingTellsWhatItCouldNotDelete) {
  Write("tree/sub/held", "x");
  const auto writer = OpenAlone("tree/sub/held");
  EXPECT_FALSE(Common::DeleteDirAndFile(Path("tree"), false, false));
  Write("tree/file", "x");
  Write("tree/sub/other", "x");
  EXPECT_FALSE(Common::DeleteDirAndFile(Path("tree"), true, true));
  EXPECT_EQ(Tree(), (Names{"tree/", "tree/sub/", "tree/sub/held"}));
}

TEST_F(CommonFiles, ACopyIntoItselfEnds) {
  Write("from/file", "x");
  EXPECT_TRUE(Common::CopyDir(Path("from/*"), Path("from/sub/copy")));
  EXPECT_TRUE(Common::FileExists(Path("from/sub/copy/file")));
}

TEST_F(CommonFiles, AreNamedByTheirContent) {
  Write("dir.x/\xE4\xB8\xAD.tar.Gz", "abc");
  Write("dir.x/plain", "abc");
  Write("dir.x/dot.", "abc");
  const std::pair<std::string, std::string> cases[] = {
      {"dir.x/\xE4\xB8\xAD.tar.Gz", "900150983cd24fb0d6963f7d28e17f72.Gz"},
      {"dir.x/plain", "900150983cd24fb0d6963f7d28e17f72"},
      {"dir.x/dot.", "900150983cd24fb0d6963f7d28e17f72"}};
  std::string name;
  for (const auto& [path, expected] : cases) {
    EXPECT_TRUE(Common::GenerateMd5Filename(Path(path), &name));
    EXPECT_EQ(name, expected);
  }
  EXPECT_FALSE(Common::GenerateMd5Filename(Path("missing"), &name));
  EXPECT_FALSE(Common::GenerateMd5Filename("\xFF", &name));
  EXPECT_FALSE(Common::GenerateMd5Filename("", &name));
}

TEST_F(CommonFiles, TellTheirVersion) {
  std::string version;
  EXPECT_TRUE(Common::GetCurrentModuleVersion(&version));
  EXPECT_EQ(version, "2.3.40.5");
  Write("plain", "text");
  EXPECT_FALSE(Common::GetFileVersion(Path("plain"), &version));
  EXPECT_FALSE(Common::GetFileVersion(Path("missing"), &version));
  EXPECT_EQ(version, "2.3.40.5");
}

/// Writes "log.info" beside this test program, which stands for the library's own folder here.
TEST(LogCrypt, IsSwitchedOffByAFile) {
  std::string system_folder = GetModuleDirectory();
  std::ranges::replace(system_folder, '\\', '/');
  const fs::path file = fs::path(system_folder) / "log.info";
  const std::pair<std::string, bool> cases[] = {
      {"is_crypt=0", false}, {"x is_crypt 0", false}, {"is_crypt=1", true}, {"", true}};

  EXPECT_TRUE(Common::IsLogCryptEnabled());
  for (auto [text, enabled] : cases) {
    EncryptString(&text);
    std::ofstream(file, std::ios::binary) << text;
    EXPECT_EQ(Common::IsLogCryptEnabled(), enabled);
  }
  std::ofstream(file, std::ios::binary) << "is_crypt=0";
  EXPECT_TRUE(Common::IsLogCryptEnabled()) << "only an enciphered switch counts";
  fs::remove(file);

  const fs::path second = file.parent_path() / "config/log.info";
  fs::create_directory(second.parent_path());
  std::string off = "is_crypt=0";
  EncryptString(&off);
  std::ofstream(second, std::ios::binary) << off;
  EXPECT_FALSE(Common::IsLogCryptEnabled());
  fs::remove_all(second.parent_path());
}

}  // namespace
}  // namespace pelmo
