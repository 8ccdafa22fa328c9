/*
 * Drives the facade through its public calls on real folders and on packages made in a temporary
 * test folder. The fixture supplies short helpers that write, mount, read and list, and that turn
 * failures into texts like "(none)", so an expectation fits on one line. The tests cover which
 * mount wins, the last error, refused arguments, the end of handles with their mount, copying,
 * upgrading and reading ahead. Several of them look at the disk or the raw bytes afterwards,
 * because a call's result alone wouldn't show damage.
 */
#include "vfs/vfs_helper.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/inotify.h>

#include <functional>

#include "codec/byte_reader.h"
#include "package/error.h"
#include "package/old_package_testing.h"
#include "platform/file.h"
#include "platform/process_testing.h"
#include "platform/text.h"
#include "vfs/v_file_sys.h"

namespace pelmo::vfs {
namespace {

using platform::Utf8ToWide;
using platform::WideToUtf8;
using testing::ElementsAre;

// Each test gets its own folder and an initialized facade with a cache of 1 << 20 = 1,048,576
// bytes. Names given to the helpers are relative to that folder, while mount places are virtual
// paths.
class VFSHelperTest : public platform::FolderTest {
 protected:
  VFSHelperTest() { vfs_.Init(1 << 20); }

  std::u16string Wide(const std::string& name) const { return Utf8ToWide(Path(name)); }

  // Creates the parent folders too, so "folder/sub/Only.txt" needs no preparation.
  void WriteDisk(const std::string& name, std::string_view content) {
    std::filesystem::create_directories(std::filesystem::path(Path(name)).parent_path());
    ASSERT_TRUE(platform::ReplaceFile(Path(name), content));
  }
  std::string ReadDisk(const std::string& name) const {
    return platform::ReadWholeFile(Path(name)).value_or("(none)");
  }

  // Read-only unless asked otherwise, which lets a test mount the same source twice.
  uint32_t Mount(const std::string& name, const char16_t* place, bool read_only = true) {
    return vfs_.Mount(Wide(name).c_str(), place, nullptr, 0, read_only);
  }
  uint32_t Create(const std::string& name, const char16_t* place,
                  const PackageParameters& how = {}) {
    return vfs_.CreateVFSFile(Wide(name).c_str(), &how, place);
  }
  // Creates the entry and then appends the content in a single call; either failure makes it
  // false.
  bool Put(uint32_t root, const char16_t* path, std::string_view content, uint32_t filter = 0,
           uint32_t piece = 0) {
    return vfs_.CreateFile(root, path, false, filter, piece) &&
           vfs_.AppendFile(root, path, content.data(), static_cast<uint32_t>(content.size()));
  }

  std::string Get(const char16_t* path) {
    const uint32_t file = vfs_.OpenFile(path);
    if (file == 0) return "(none)";
    // The extra byte asks for more than the file holds, so content beyond the reported size would
    // show. It also keeps the request above 0 for an empty file, which ReadFile would refuse.
    std::string content(vfs_.GetFileSize(file) + 1, '\0');
    uint32_t read = 0;
    const bool success =
        vfs_.ReadFile(file, content.data(), static_cast<uint32_t>(content.size()), &read);
    content.resize(read);
    // CloseFile stands first in the condition, so the file is closed after a failed read too.
    return vfs_.CloseFile(file) && success ? content : "(broken)";
  }

  // Folders get a trailing "/". An unknown folder gives an empty list, as the loop never starts
  // with listing 0.
  std::vector<std::string> List(const char16_t* folder) {
    std::vector<std::string> names;
    VFSFileInfo info;
    const uint32_t listing = vfs_.FindFirstChild(folder, &info);
    for (bool more = listing != 0; more; more = vfs_.FindNextChild(listing, &info)) {
      names.push_back(WideToUtf8(info.name) + (info.is_folder() ? "/" : ""));
    }
    // Reaching the end must not have closed the listing, so closing it still has to succeed.
    EXPECT_TRUE(listing == 0 || vfs_.FindClose(listing));
    return names;
  }

  VFSHelper vfs_;
};

// A package and a folder share the place "ui", and a second folder is mounted below it. "both.txt"
// exists in both with different texts, so the content tells which mount answered.
TEST_F(VFSHelperTest, ServesOnePathFromSeveralMounts) {
  WriteDisk("folder/both.txt", "from the folder");
  WriteDisk("folder/sub/Only.txt", "only here");
  const uint32_t package = Create("ui.vfs", u"ui");
  ASSERT_TRUE(Put(package, u"both.txt", "from the package"));
  ASSERT_TRUE(Put(package, u"new/inner/x.txt", "x"));
  ASSERT_NE(Mount("folder", u"ui"), 0u);
  ASSERT_NE(Mount("folder/sub", u"ui\\deep"), 0u);

  EXPECT_EQ(Get(u"ui\\both.txt"), "from the package");
  EXPECT_EQ(Get(u"UI/sub/ONLY.TXT"), "only here");
  EXPECT_EQ(Get(u"ui\\deep\\Only.txt"), "only here");
  // "ui2" begins with the same letters as "ui" but is another folder.
  EXPECT_EQ(Get(u"ui2\\both.txt"), "(none)");
  vfs_.SetVFSFirst(false);
  EXPECT_EQ(Get(u"ui\\both.txt"), "from the folder");
  // Folders come first now, but a path they lack still falls through to the package.
  EXPECT_EQ(Get(u"ui\\new\\inner\\x.txt"), "x");
  // A listing shows a single mount: "new/" is missing here, and "sub/" is missing once packages
  // come first again.
  EXPECT_THAT(List(u"ui"), ElementsAre("both.txt", "sub/"));
  vfs_.SetVFSFirst(true);
  EXPECT_THAT(List(u"ui"), ElementsAre("both.txt", "new/"));

  VFSFileInfo info;
  ASSERT_TRUE(vfs_.GetFileInfo(u"ui\\sub\\only.txt", &info));
  EXPECT_EQ(info.size, 9u);
  // 16 is the length of "from the package"; the folder's text has 15.
  EXPECT_EQ(vfs_.GetFileSizeByPath(u"ui\\both.txt"), 16u);
  EXPECT_TRUE(vfs_.FileExists(u"ui\\sub"));
}

// An unrelated error is planted first. Successful calls, a negative FileExists and an empty
// listing must leave it alone, and only the failed OpenFile may replace it.
TEST_F(VFSHelperTest, KeepsTheLastErrorOverSuccess) {
  WriteDisk("folder/a", "a");
  ASSERT_NE(Mount("folder", u"m"), 0u);
  SetLastError(kErrorLoaderStop);
  EXPECT_EQ(Get(u"m\\a"), "a");
  EXPECT_FALSE(vfs_.FileExists(u"m\\b"));
  EXPECT_THAT(List(u"m\\b"), ElementsAre());
  EXPECT_EQ(vfs_.GetLastError(), kErrorLoaderStop);
  EXPECT_EQ(vfs_.OpenFile(u"elsewhere"), 0u);
  EXPECT_EQ(vfs_.GetLastError(), kErrorNotFound);
}

// The same steps run on a compressed package and on a plain folder, so both file systems have to
// agree on positions.
TEST_F(VFSHelperTest, FollowsPositionsWithinAFile) {
  WriteDisk("folder/digits", "0123456789");
  const uint32_t package = Create("a.vfs", u"p", {.compress_type = 1});
  ASSERT_TRUE(Put(package, u"digits", "0123456789"));
  ASSERT_NE(Mount("folder", u"f"), 0u);
  for (const char16_t* path : {u"p\\digits", u"f\\digits"}) {
    const uint32_t file = vfs_.OpenFile(path);
    ASSERT_NE(file, 0u);
    char text[8] = {};
    uint32_t read = 0;
    // Three before the end of 10 bytes is position 7, leaving "789" to read.
    EXPECT_EQ(vfs_.SeekFile(file, -3, 2), 7u);
    EXPECT_TRUE(vfs_.ReadFile(file, text, 8, &read));
    EXPECT_EQ(std::string(text, read), "789");
    EXPECT_TRUE(vfs_.ReadFile(file, text, 8, &read));
    // Reading at the end succeeds with 0 bytes instead of failing.
    EXPECT_EQ(read, 0u);
    // From position 10, -11 would lead to -1 and is refused without moving. The next step shows
    // that: 10 further on is 20, which is allowed although it lies beyond the end.
    EXPECT_EQ(vfs_.SeekFile(file, -11, 1), kInvalidSize);
    EXPECT_EQ(vfs_.SeekFile(file, 10, 1), 20u);
    EXPECT_TRUE(vfs_.ReadFile(file, text, 8, &read));
    EXPECT_EQ(read, 0u);
    EXPECT_TRUE(vfs_.CloseFile(file));
    // The number is unknown once the file is closed.
    EXPECT_FALSE(vfs_.CloseFile(file));
  }
}

// One table pairs calls that must fail with the last error each has to leave.
TEST_F(VFSHelperTest, RefusesWhatMakesNoSense) {
  WriteDisk("folder/f", "f");
  // The padding makes the file long enough to be examined as a package, so that Mount fails with
  // kErrorNoPackage.
  WriteDisk("file", "no package, but long enough to hold a head" + std::string(200, ' '));
  const uint32_t folder = Mount("folder", u"m"), writable = Create("a.vfs", u"w");
  ASSERT_TRUE(Put(writable, u"f", "f"));
  const uint32_t file = vfs_.OpenFile(u"m\\f");
  // The longest path allowed and one unit more: the first is merely not found, the second is an
  // invalid argument.
  const std::u16string longest(512, u'n'), too_long(513, u'n');
  char byte;
  uint32_t read;
  VFSFileInfo info;

  // The calls run later and in order, on shared mounts and one open file, so a case must not
  // change what the following ones rely on.
  const std::pair<std::function<bool()>, uint32_t> cases[] = {
      {[&] { return vfs_.Init(0); }, kErrorInitialized},
      {[&] { return vfs_.OpenFile(nullptr) != 0; }, kErrorInvalidArgument},
      {[&] { return vfs_.OpenFile(longest.c_str()) != 0; }, kErrorNotFound},
      {[&] { return vfs_.OpenFile(too_long.c_str()) != 0; }, kErrorInvalidArgument},
      {[&] { return vfs_.OpenFile(u"\\..\\f") != 0; }, kErrorInvalidArgument},
      {[&] { return vfs_.ReadFile(file, &byte, 0, &read); }, kErrorInvalidArgument},
      {[&] { return vfs_.ReadFile(file + 9, &byte, 1, &read); }, kErrorInvalidArgument},
      {[&] { return vfs_.SeekFile(file, 0, 3) != kInvalidSize; }, kErrorInvalidArgument},
      {[&] { return vfs_.FindNextChild(7, &info); }, kErrorInvalidArgument},
      {[&] { return vfs_.Unmount(99); }, kErrorInvalidArgument},
      {[&] { return vfs_.SetWorkDirectory(u"relative"); }, kErrorInvalidArgument},
      {[&] { return Mount("missing", u"m") != 0; }, kErrorNotFound},
      {[&] { return Mount("file", u"m") != 0; }, kErrorNoPackage},
      {[&] { return Mount("folder", u"M") != 0; }, kErrorMountedTwice},
      {[&] { return Mount("folder", u"n", false) != 0; }, kErrorMountedTwice},
      {[&] { return Create("a.vfs", u"m") != 0; }, kErrorExists},
      {[&] { return vfs_.CreateFile(writable, u"x", false, 0, 4097); }, kErrorInvalidArgument},
      {[&] { return vfs_.CreateFile(folder, u"x", false, 0, 0); }, kErrorReadOnly},
      {[&] { return vfs_.AppendFile(writable, u"f", &byte, 0); }, kErrorInvalidArgument},
      {[&] { return vfs_.DeleteFile(folder, u"f"); }, kErrorReadOnly},
      {[&] { return vfs_.DeleteFile(writable, u"g"); }, kErrorNotFound},
      {[&] { return vfs_.DeleteFile(writable, u"\\"); }, kErrorRootStays},
      {[&] { return vfs_.UpdateKey(folder, "k", 1); }, kErrorReadOnly},
      {[&] { return vfs_.CopyFiles(writable, u"f", folder, u"g", nullptr); }, kErrorReadOnly},
      {[&] { return vfs_.CopyFiles(writable, u"f", writable, u"F", nullptr); },
       kErrorInvalidArgument},
      {[&] { return vfs_.UpgradeToV2(Wide("a.vfs").c_str(), false, nullptr, 0, nullptr); },
       kErrorOpen},
      {[&] { return vfs_.BeginLoadFileSet(0xFFFFFFFF); }, kErrorInvalidArgument},
      {[&] { return vfs_.EndLoadFileSet(1); }, kErrorInvalidArgument},
      {[&] { return VFSHelper::DestroyVFS(nullptr); }, kErrorInvalidArgument},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    // Cleared each time, so an error left by the case before can't pass for the expected one.
    SetLastError(kErrorNone);
    EXPECT_FALSE(cases[i].first()) << "case " << i;
    EXPECT_EQ(vfs_.GetLastError(), cases[i].second) << "case " << i;
  }
  // The refused appends, deletions and copies onto itself must have left the file as it was.
  EXPECT_EQ(Get(u"w\\f"), "f");
}

// Unmount is called while a file and a listing are still open. Both numbers must be dead
// afterwards, without a call to CloseFile or FindClose.
TEST_F(VFSHelperTest, EndsEverythingOfAMountWithIt) {
  const uint32_t writer = Create("a.vfs", u"m");
  ASSERT_TRUE(Put(writer, u"f", "old"));
  const uint32_t file = vfs_.OpenFile(u"m\\f");
  VFSFileInfo info;
  const uint32_t listing = vfs_.FindFirstChild(u"m", &info);
  ASSERT_TRUE(file != 0 && listing != 0);
  ASSERT_TRUE(vfs_.Unmount(writer));
  uint32_t read;
  char text[3];
  EXPECT_FALSE(vfs_.ReadFile(file, text, 3, &read));
  EXPECT_FALSE(vfs_.FindNextChild(listing, &info));

  ASSERT_NE(Mount("a.vfs", u"one"), 0u);
  ASSERT_NE(Mount("a.vfs", u"two"), 0u) << "reading may have several mounts";
  EXPECT_EQ(Get(u"two\\f"), "old");
  VFSInfo package;
  // The package is found although the name is written in other case than at its mount.
  ASSERT_TRUE(vfs_.GetVFSInfo(Wide("A.VFS").c_str(), &package));
  EXPECT_EQ(package.blockSize, 4096u);

  // Uninit takes the remaining mounts along, and Mount is refused until the next Init.
  ASSERT_TRUE(vfs_.Uninit());
  EXPECT_EQ(Get(u"one\\f"), "(none)");
  EXPECT_EQ(Mount("a.vfs", u"one"), 0u);
  EXPECT_EQ(vfs_.GetLastError(), kErrorNotInitialized);
  // A cache of 0 bytes must still serve files.
  ASSERT_TRUE(vfs_.Init(0));
  ASSERT_NE(Mount("a.vfs", u"one"), 0u);
  EXPECT_EQ(Get(u"C:\\one\\f"), "old") << "the work directory is the root again";
}

// Notes the listener's calls as texts, so that their order and numbers can be compared in one go.
class CopyLog : public ICopyFilesListener {
 public:
  void OnCopyBegin(uint32_t count) override { log.push_back("begin " + std::to_string(count)); }
  void OnCopyProgress(uint32_t number, const char16_t* path, uint32_t size) override {
    log.push_back(fmt::format("{} {} {}", number, WideToUtf8(path), size));
  }
  void OnCopyEnd(bool success) override { log.push_back(success ? "done" : "failed"); }

  std::vector<std::string> log;
};

// Carries a tree from a folder through two packages into another folder and compares the result on
// disk. Big, empty and enciphered files take the same way.
TEST_F(VFSHelperTest, CopiesTreesBetweenFoldersAndPackages) {
  const std::string big(5 << 20, 'b');
  WriteDisk("in/a.txt", "text");
  WriteDisk("in/sub/big.bin", big);
  WriteDisk("in/sub/empty", "");
  const uint32_t folder = Mount("in", u"in");
  const uint32_t zlib = Create("zlib.vfs", u"zlib", {.compress_type = 1});
  const uint32_t keyed = Create("keyed.vfs", u"keyed", {.key = "secret"});
  std::filesystem::create_directories(Path("out"));
  const uint32_t out = Mount("out", u"out", false);

  CopyLog listener;
  ASSERT_TRUE(vfs_.CopyFiles(folder, u"\\", zlib, u"all", &listener));
  // The count given at the start covers the files and not the folder "sub". Paths are relative to
  // the copied root, and 5 << 20 is 5,242,880.
  EXPECT_THAT(listener.log, ElementsAre("begin 3", "1 \\a.txt 4", "2 \\sub\\big.bin 5242880",
                                        "3 \\sub\\empty 0", "done"));
  VFSFileInfo info;
  ASSERT_TRUE(vfs_.GetFileInfo(u"zlib\\all\\sub\\big.bin", &info));
  EXPECT_EQ(info.filterId, 1);
  // The piece size is 4 << 20 = 4,194,304, so the big file takes two pieces and the copy crosses
  // from one to the next.
  EXPECT_EQ(info.pieceSize, 4u << 20);

  // The two packages have different keys, so this content has to be read with one and written anew
  // with the other to come out right.
  ASSERT_TRUE(Put(zlib, u"all/enciphered", "bound to the key", 3));
  ASSERT_TRUE(vfs_.CopyFiles(zlib, u"all", keyed, u"\\", nullptr));
  ASSERT_TRUE(vfs_.CopyFiles(keyed, u"\\", out, u"\\", nullptr));
  EXPECT_EQ(ReadDisk("out/a.txt"), "text");
  // Compared inside EXPECT_TRUE, so a failure doesn't print 5 MB.
  EXPECT_TRUE(ReadDisk("out/sub/big.bin") == big);
  EXPECT_EQ(ReadDisk("out/sub/empty"), "");
  EXPECT_EQ(ReadDisk("out/enciphered"), "bound to the key");

  ASSERT_TRUE(vfs_.CopyFiles(zlib, u"all/enciphered", out, u"a.txt", nullptr));
  EXPECT_EQ(ReadDisk("out/a.txt"), "bound to the key") << "files are replaced";
  // A file can't take the place of a folder, nor below a folder that of a file. Each direction has
  // its own error.
  EXPECT_FALSE(vfs_.CopyFiles(zlib, u"all/enciphered", out, u"sub", nullptr));
  EXPECT_EQ(vfs_.GetLastError(), kErrorFileOntoFolder);
  EXPECT_FALSE(vfs_.CopyFiles(zlib, u"all", out, u"a.txt", nullptr));
  EXPECT_EQ(vfs_.GetLastError(), kErrorFolderOntoFile);

  ASSERT_TRUE(vfs_.DeleteFile(zlib, u"all/sub"));
  EXPECT_THAT(List(u"zlib\\all"), ElementsAre("a.txt", "enciphered"));
}

// Symbolic links make one folder reachable by several paths, so comparing path texts isn't enough
// to see that source and target overlap.
TEST_F(VFSHelperTest, NeverCopiesOrDeletesMoreThanItShould) {
  WriteDisk("top/a/f", "f");
  WriteDisk("precious/f", "f");
  std::filesystem::create_directory_symlink(Path("precious"), Path("top/link"));
  std::filesystem::create_directory_symlink(Path("top"), Path("other_top"));
  // Each of these points from "top" to the folder above, which contains "top" again. Following
  // them would go round without end.
  for (const char* up : {"top/up", "top/also_up"}) {
    std::filesystem::create_directory_symlink("..", Path(up));
  }
  // "top/a" is reachable as "a" in the first mount, as the root of the second and as "a" in the
  // third.
  const uint32_t top = Mount("top", u"t", false), inner = Mount("top/a", u"a", false);
  const uint32_t same = Mount("other_top", u"s", false);

  EXPECT_FALSE(vfs_.CopyFiles(top, u"a", inner, u"\\", nullptr)) << "one folder by two mounts";
  EXPECT_FALSE(vfs_.CopyFiles(top, u"\\", inner, u"copy", nullptr)) << "would never end";
  EXPECT_FALSE(vfs_.CopyFiles(top, u"a", same, u"a", nullptr)) << "one folder through a link";
  EXPECT_FALSE(vfs_.CopyFiles(top, u"\\", same, u"copy", nullptr)) << "would never end";
  const uint32_t package = Create("a.vfs", u"p");
  CopyLog log;
  ASSERT_TRUE(vfs_.CopyFiles(same, u"\\", package, u"\\", &log));
  EXPECT_THAT(log.log, ElementsAre("begin 1", "1 \\a\\f 1", "done")) << "nothing behind links";
  EXPECT_EQ(ReadDisk("top/a/f"), "f");
  // Deleting a link removes the link alone; the folder it points to keeps its file.
  ASSERT_TRUE(vfs_.DeleteFile(top, u"link"));
  EXPECT_EQ(ReadDisk("precious/f"), "f");
  EXPECT_FALSE(std::filesystem::exists(Path("top/link")));
}

/// A package can hold any name. None leads out of the folder that it is unpacked to.
TEST_F(VFSHelperTest, KeepsForeignNamesInTheirFolder) {
  WriteDisk("victim", "untouched");
  WriteDisk("out/f", "f");
  const uint32_t out = Mount("out", u"out", false);
  // Each name leads upwards, one of them with mixed separators. Unpacked into "out", "\..\victim"
  // would be the file "victim" beside it.
  for (const std::u16string folder : {u"\\..", u"\\a/..", u"\\..\\.."}) {
    IdPool ids;
    PageCache cache;
    VFileSys package(ids, ids, cache);
    // The package is built on a VFileSys directly, because the facade would normalize such paths
    // before they reach it.
    ASSERT_NE(package.CreatePackage(Wide("hostile.vfs"), {}), 0u);
    package.CreateFile(u"\\..", true, 0, 0);
    package.CreateFile(folder, true, 0, 0);
    const std::u16string file = folder + u"\\victim";
    // The file system may already refuse the name; then there is simply nothing to fill.
    if (package.CreateFile(file, false, 0, 0)) package.FillFile(file, ByteView("!"), 1);
    ASSERT_TRUE(package.Unload());

    const uint32_t hostile = Mount("hostile.vfs", u"h");
    // Two outcomes are fine: the package doesn't mount, or it mounts and copying from it fails.
    if (hostile != 0) {
      EXPECT_FALSE(vfs_.CopyFiles(hostile, u"\\", out, u"\\", nullptr));
      vfs_.Unmount(hostile);
    }
    platform::DeleteFile(Path("hostile.vfs"));
  }
  EXPECT_EQ(ReadDisk("victim"), "untouched");
}

// Joins the listener's calls into one line, which shows their order and each percentage.
class UpgradeLog : public IVFSUpgradeListener {
 public:
  void OnStart() override { log += "start"; }
  void OnProgress(uint32_t percent) override { log += fmt::format(" {}", percent); }
  void OnResult(bool success, const char16_t* text) override {
    log += (success ? " done: " : " failed: ") + WideToUtf8(text);
  }

  std::string log;
};

// An old package can't be mounted, but it can be described and converted in place. Afterwards it
// has to behave like a new one, writing included.
TEST_F(VFSHelperTest, ConvertsOldPackages) {
  const OldPackage old{.entries = {{.name = "dir", .is_folder = true}, {"file", "hello", 5, 0}}};
  WriteDisk("old.vfs", old.Write());
  VFSInfo info;
  EXPECT_EQ(Mount("old.vfs", u"old"), 0u);
  EXPECT_EQ(vfs_.GetLastError(), kErrorOldVersion);
  ASSERT_TRUE(vfs_.GetVFSInfo(Wide("old.vfs").c_str(), &info));
  EXPECT_EQ(info.freeBytes, 512u);

  UpgradeLog listener;
  ASSERT_TRUE(vfs_.UpgradeToV2(Wide("old.vfs").c_str(), false, nullptr, 0, &listener));
  EXPECT_EQ(listener.log, "start 0 1 33 65 97 98 99 100 done: Upgrade successful.");
  const uint32_t root = Mount("old.vfs", u"old", false);
  EXPECT_EQ(Get(u"old\\dir\\file"), "hello");
  // Adds a file after the conversion and mounts the package again, so old and new content are both
  // read from what reached the disk.
  EXPECT_TRUE(Put(root, u"new", std::string(2000, 'n')));
  EXPECT_TRUE(vfs_.Unmount(root));
  ASSERT_NE(Mount("old.vfs", u"old"), 0u);
  EXPECT_EQ(Get(u"old\\dir\\file"), "hello");
  EXPECT_EQ(Get(u"old\\new"), std::string(2000, 'n'));
}

// The error of a failed read ahead arises in the loader's thread and must not show up in the
// caller's. Nor may it stop the loader from going on to the next file.
TEST_F(VFSHelperTest, KeepsTheLastErrorWhileItReadsAhead) {
  const uint32_t writer = Create("a.vfs", u"p", {.compress_type = 1});
  ASSERT_TRUE(Put(writer, u"broken", std::string(9000, 'b')));
  ASSERT_TRUE(vfs_.Unmount(writer));
  // Four bytes behind a block's head at offset 4096 are overwritten on disk, after the package was
  // unmounted.
  std::string package = ReadDisk("a.vfs");
  package.replace(4096 + kBlockHeadSize, 4, "????");
  WriteDisk("a.vfs", package);
  WriteDisk("folder/next", "next");
  ASSERT_TRUE(Mount("a.vfs", u"p") != 0 && Mount("folder", u"f") != 0);

  const int watch = inotify_init1(IN_CLOEXEC);
  // The watch is set before anything is queued, so the access can't be missed.
  ASSERT_GE(inotify_add_watch(watch, Path("folder/next").c_str(), IN_ACCESS), 0);
  SetLastError(kErrorNone);
  vfs_.PreLoad(u"p\\broken");
  vfs_.PreLoad(u"f\\next");
  inotify_event event;
  // Blocks until "next" is read, which spares the test a guess at how long the loader takes. By
  // then the broken file has had its turn.
  EXPECT_EQ(read(watch, &event, sizeof event), ssize_t{sizeof event}) << "the next one is read";
  EXPECT_EQ(vfs_.GetLastError(), kErrorNone);
  close(watch);
}

// Records one set, checks the bytes written for it, and then has them read back.
TEST_F(VFSHelperTest, ReadsAFileSetAheadTheNextTime) {
  constexpr uint32_t kSet = 770'077;
  // A relative name, since the set file goes to the process's current folder and not to the test's
  // own. That is why the test deletes it at the end.
  const std::string set_file = fmt::format("VFS_FILE_SET_{}.bin", kSet);
  const uint32_t writer = Create("a.vfs", u"m", {.compress_type = 1});
  ASSERT_TRUE(Put(writer, u"one", std::string(9000, '1')));
  ASSERT_TRUE(Put(writer, u"two", std::string(9000, '2')));
  ASSERT_TRUE(vfs_.Unmount(writer));
  ASSERT_NE(Mount("a.vfs", u"m"), 0u);

  ASSERT_TRUE(vfs_.BeginLoadFileSet(kSet));
  EXPECT_FALSE(vfs_.BeginLoadFileSet(kSet));
  Get(u"m\\two");
  // The wrong id is refused and leaves the set open, so the right one still works on the next
  // line.
  EXPECT_FALSE(vfs_.EndLoadFileSet(kSet + 1));
  ASSERT_TRUE(vfs_.EndLoadFileSet(kSet));
  // Opened after the set has ended, so it belongs to the full sequence only.
  Get(u"m\\one");
  ASSERT_TRUE(vfs_.OutputSequenceFile(Wide("all").c_str()));
  VFSInfo info;
  ASSERT_TRUE(vfs_.GetVFSInfo(Wide("a.vfs").c_str(), &info));
  // Builds the expected bytes by hand: for {2, 1} the mark, the package's uuid, the count 2 and
  // then 2 and 1.
  const auto sequence = [&](std::initializer_list<uint32_t> files) {
    ByteWriter out;
    out.Bytes("DATA").Bytes(info.uuid).U32(static_cast<uint32_t>(files.size()));
    for (uint32_t file : files) out.U32(file);
    return out.Take();
  };
  EXPECT_EQ(platform::ReadWholeFile(set_file), sequence({2}));
  // The order is that of opening, not of the indexes: "two" came first.
  EXPECT_EQ(ReadDisk("all"), sequence({2, 1}));

  // This time the set file exists, so it is parsed and its files are queued.
  EXPECT_TRUE(vfs_.BeginLoadFileSet(kSet));
  EXPECT_TRUE(vfs_.EndLoadFileSet(kSet));
  // No mark, a short one, one in the wrong case, and a correct one followed by a record that ends
  // too early.
  for (std::string_view bad : {"", "DAT", "data", "DATA and something cut short"}) {
    ASSERT_TRUE(platform::ReplaceFile(set_file, bad));
    // A fresh object for each content, because a set stays begun even when its file is refused.
    VFSHelper other;
    EXPECT_FALSE(other.BeginLoadFileSet(kSet)) << bad;
    EXPECT_EQ(other.GetLastError(), kErrorFileSet) << bad;
  }
  platform::DeleteFile(set_file);
}

}  // namespace
}  // namespace pelmo::vfs
