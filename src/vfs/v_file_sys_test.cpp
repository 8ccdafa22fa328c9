/*
 * Checks a package file system end to end on real files in a temporary folder: packages are
 * created, filled, closed, opened again and compared with texts that can be computed anew. The
 * fixture owns the folder and the id pools and page cache handed to its packages. Its helpers turn
 * package calls into plain values, so that a test compares optionals, null pointers or whole trees
 * as maps. A package must be unloaded or destroyed before its file is opened in another mode,
 * because a writer shuts out readers and other writers.
 */
#include "vfs/v_file_sys.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "base/encoding.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/text.h"
#include "vfs/error.h"

namespace pelmo::vfs {
namespace {

using namespace std::string_literals;
using platform::ToUtf8;

using Files = std::map<std::u16string, std::string>;  // what a package holds, folders as ""

// The process number in the folder's name keeps two runs at the same time apart. Packages live in
// the test bodies, so they are destroyed before the fixture empties the folder.
class PackageTest : public testing::Test {
 protected:
  PackageTest()
      : folder_(platform::TemporaryFolder() + "\\orva_package_test_" +
                std::to_string(platform::CurrentProcessId())) {
    platform::CreateFolder(folder_);
  }
  ~PackageTest() override {
    const auto files = platform::ListFolder(folder_);
    for (const auto& file : *files) {
      platform::DeleteFile(folder_ + "\\" + file.name);
    }
    platform::RemoveFolder(folder_);
  }

  std::u16string Path(std::string_view name) const {
    return platform::ToWide(folder_ + "\\" + std::string(name));
  }

  std::unique_ptr<VFileSys> New() { return std::make_unique<VFileSys>(systems_, files_, cache_); }

  std::unique_ptr<VFileSys> Open(std::string_view name, bool read_only, std::string_view key = "") {
    auto package = New();
    uint32_t count = 0;
    // Id 0 means failure. The package is destroyed on return, yet callers can still ask
    // GetLastError for the reason.
    uint32_t id = package->Load(Path(name), key, read_only, &count);
    if (id == 0) return nullptr;
    if (read_only) cache_.RegisterFileSystem(id, count);
    return package;
  }

  static bool Put(VFileSys& package, std::u16string_view path, std::string_view content,
                  FilterId filter = kNoFilter, uint32_t piece = 0) {
    // The last argument is the size of the whole file, not of this portion. Here they are equal,
    // so one call completes it.
    return package.CreateFile(path, false, filter, piece) &&
           package.FillFile(path, ByteView(content), static_cast<uint32_t>(content.size()));
  }

  /// The content, read in steps of an awkward size.
  static std::optional<std::string> Get(VFileSys& package, std::u16string_view path,
                                        size_t step = 3001) {
    uint32_t file = package.OpenFile(path);
    if (file == 0) return std::nullopt;
    std::string content, part(step, '\0');
    uint32_t read = 0;
    bool success;
    // Ends at the first read that yields nothing. A failed read turns the whole result into
    // nullopt, so a part is never taken for the content.
    do {
      success = package.ReadFile(file, std::as_writable_bytes(std::span(part)), &read);
      content.append(part, 0, read);
    } while (success && read > 0);
    package.CloseFile(file);
    return success ? std::optional(content) : std::nullopt;
  }

  // Walks the tree depth first, with the outer listing still open while a folder within it is
  // listed. A file that can't be read is entered as "(unreadable)", so a comparison fails instead
  // of missing it.
  static void Collect(VFileSys& package, const std::u16string& folder, Files* files) {
    VFSFileInfo info;
    auto listing = package.FindFirstChild(folder, &info);
    for (bool more = listing != nullptr; more; more = package.FindNextChild(*listing, &info)) {
      std::u16string path = (folder == u"\\" ? folder : folder + u"\\") + info.name;
      (*files)[path] = info.is_folder() ? "" : Get(package, path).value_or("(unreadable)");
      if (info.is_folder()) Collect(package, path, files);
    }
  }

  static Files Content(VFileSys& package) {
    Files files;
    Collect(package, u"\\", &files);
    return files;
  }

  const std::string folder_;
  IdPool systems_, files_;
  PageCache cache_;
};

// The same size and seed give the same text, because the standard fixes the sequence of
// minstd_rand. Tests can compute the expected content again instead of keeping it. The repeated
// words leave something to compress.
std::string Text(size_t size, uint32_t seed = 1) {
  std::minstd_rand random(seed);
  std::string text;
  while (text.size() < size) text += "word" + std::to_string(random() % 500) + " ";
  text.resize(size);
  return text;
}

TEST_F(PackageTest, KeepsContentsUnderEveryFilter) {
  struct Case {
    std::u16string path;
    size_t size;
    FilterId filter;
    uint32_t piece;
  };
  // 5,001 is no multiple of an AES block of 16 bytes (312 blocks and 9 bytes over), and 10,000 is
  // a piece size that isn't a power of two.
  const Case cases[] = {
      {u"\\plain", 10'000, kNoFilter, 0},      {u"\\zlib", 100'000, kZlibFilter, 0},
      {u"\\lzma", 70'000, kLzmaFilter, 0},     {u"\\aes", 5'001, kAesFilter, 0},
      {u"\\split", 50'000, kZlibFilter, 4096}, {u"\\odd", 50'000, kLzmaFilter, 10'000},
      {u"\\empty", 0, kZlibFilter, 0},         {u"\\one", 1, kNoFilter, 0}};
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {.key = "secret"}), 0u);
  for (const Case& c : cases) {
    EXPECT_TRUE(Put(*package, c.path, Text(c.size), c.filter, c.piece)) << ToUtf8(c.path);
  }
  ASSERT_TRUE(package->Unload());

  EXPECT_EQ(Open("a.vfs", true), nullptr);
  EXPECT_EQ(GetLastError(), kErrorWrongKey);
  // The old package is reset before Open runs. Assignment alone would open the file while the
  // reader still holds it, and the second round, which writes, would be refused.
  for (bool read_only : {true, false}) {
    package.reset();
    package = Open("a.vfs", read_only, "secret");
    ASSERT_NE(package, nullptr);
    for (const Case& c : cases) {
      EXPECT_TRUE(Get(*package, c.path) == Text(c.size)) << ToUtf8(c.path) << read_only;
      // This buffer is larger than the largest case, 100,000 bytes, so one read has room for a
      // whole file.
      EXPECT_TRUE(Get(*package, c.path, 200'000) == Text(c.size)) << ToUtf8(c.path);
    }
  }
}

TEST_F(PackageTest, HasTheDocumentedBytes) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {}), 0u);
  ASSERT_TRUE(package->Unload());
  std::string bytes = *platform::ReadWholeFile(Path("a.vfs"));
  // Asserted before the substr calls, which throw when they start beyond the end. The parts add
  // up: 4096 + 55 = 4151, and 19 more bytes make 4170.
  ASSERT_EQ(bytes.size(), 4170u);
  EXPECT_EQ(BytesToLowerHexString(std::string_view(bytes).substr(57, 16)),
            "b0b855185e6359fe290baa11a237b822");
  EXPECT_EQ(
      BytesToLowerHexString(std::string_view(bytes).substr(4096, 55)),
      "310016944b1fedce02bd2cefa268face83382531e91a4defd58ed0b0c7fc83f87ec4c247bf5f4defd58ed0b0c7"
      "fc83f87ec4c247bf5f03");
  EXPECT_EQ(BytesToLowerHexString(std::string_view(bytes).substr(4151)),
            "1100957e4cb926a67d560128308c185199060f");
}

TEST_F(PackageTest, ListsFoldersInOrderAndRefusesWhatCannotBe) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {}), 0u);
  EXPECT_TRUE(package->CreateFile(u"\\ui", true, 0, 0));
  EXPECT_TRUE(Put(*package, u"\\ui\\b", "b"));
  EXPECT_TRUE(Put(*package, u"\\ui.x", "x"));
  EXPECT_TRUE(Put(*package, u"\\ui\\A", "a"));
  EXPECT_THAT(Content(*package),
              testing::ElementsAre(testing::Pair(u"\\ui", ""), testing::Pair(u"\\ui.x", "x"),
                                   testing::Pair(u"\\ui\\A", "a"), testing::Pair(u"\\ui\\b", "b")));

  const std::pair<std::function<bool()>, uint32_t> cases[] = {
      {[&] { return package->CreateFile(u"\\UI", true, 0, 0); }, kErrorExists},
      {[&] { return package->CreateFile(u"\\no\\a", false, 0, 0); }, kErrorNoParent},
      {[&] { return package->CreateFile(u"\\ui.x\\a", false, 0, 0); }, kErrorParentIsFile},
      {[&] { return package->CreateFile(u"\\" + std::u16string(600, u'n'), false, 0, 0); },
       kErrorBadName},
      {[&] { return package->DeleteFile(u"\\"); }, kErrorRootStays},
      {[&] { return package->DeleteFile(u"\\ui"); }, kErrorFolderNotEmpty},
      {[&] { return package->DeleteFile(u"\\nothing"); }, kErrorNotFound},
      {[&] { return package->FillFile(u"\\ui.x", ByteView("y"), 1); }, kErrorFileHasContent},
      {[&] { return package->OpenFile(u"\\ui") != 0; }, kErrorIsFolder},
  };
  for (const auto& [operation, error] : cases) {
    EXPECT_FALSE(operation());
    EXPECT_EQ(GetLastError(), error);
  }
}

TEST_F(PackageTest, UsesFreedSpaceOnlyAfterClosing) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {}), 0u);
  ASSERT_TRUE(Put(*package, u"\\old", Text(40'000)));
  ASSERT_TRUE(package->Unload());
  uint64_t size = platform::GetFileInfo(Path("a.vfs"))->size;

  package = Open("a.vfs", false);
  ASSERT_TRUE(package->DeleteFile(u"\\old"));
  ASSERT_TRUE(package->Unload());
  package = Open("a.vfs", false);
  // 38,000 bytes fit into the 40,000 that \old has given up in an earlier opening. Appended
  // instead, they would exceed the 200 bytes of growth allowed below.
  ASSERT_TRUE(Put(*package, u"\\new", Text(38'000, 2)));
  ASSERT_TRUE(package->Unload());
  EXPECT_LT(platform::GetFileInfo(Path("a.vfs"))->size, size + 200);
  EXPECT_EQ(Content(*Open("a.vfs", true)), (Files{{u"\\new", Text(38'000, 2)}}));
}

/// What a killed writer leaves behind is what lies on the disk between two of its steps.
TEST_F(PackageTest, ComesBackWholeWhereverTheWriterDied) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {}), 0u);
  for (char16_t name : u"abcdef"s) {
    ASSERT_TRUE(Put(*package, std::u16string{u'\\', name}, Text(9'000, name)));
  }
  ASSERT_TRUE(package->Unload());
  // What each snapshot must show: the writer below isn't unloaded until the end, so none of its
  // steps may count before then.
  const Files before = Content(*Open("a.vfs", true));

  package = Open("a.vfs", false);
  int repaired = 0;
  // Copies the package and its backup, if there is one, as they lie on the disk, and opens the
  // copy because the writer still holds the original.
  auto snapshot = [&] {
    for (std::string_view end : {".vfs", "_VFS_BAK.tmp"}) {
      auto bytes = platform::ReadWholeFile(Path("a" + std::string(end)));
      if (bytes) platform::ReplaceFile(Path("copy" + std::string(end)), *bytes);
    }
    auto copy = Open("copy.vfs", true);
    ASSERT_NE(copy, nullptr);
    // Open succeeds after a repair too, and only the last error tells of it. It is cleared below
    // so that one repair isn't counted twice.
    repaired += GetLastError() == kErrorRepaired;
    EXPECT_TRUE(Content(*copy) == before);
    SetLastError(kErrorNone);
  };
  snapshot();
  for (char16_t name : u"ace"s) {
    ASSERT_TRUE(package->DeleteFile(std::u16string{u'\\', name}));
    snapshot();
    ASSERT_TRUE(package->CreateFile(std::u16string{u'\\', name}, false, kZlibFilter, 4096));
    // Only 8,192 of 20,000 bytes, so the snapshot catches a half-filled file. The next call brings
    // the missing 11,808.
    ASSERT_TRUE(package->FillFile(std::u16string{u'\\', name}, ByteView(Text(8192)), 20'000));
    snapshot();
    ASSERT_TRUE(package->FillFile(std::u16string{u'\\', name}, ByteView(Text(11'808)), 20'000));
    snapshot();
  }
  EXPECT_GT(repaired, 5);
  ASSERT_TRUE(package->Unload());
  EXPECT_EQ(Content(*Open("a.vfs", true)).at(u"\\a"), Text(8192) + Text(11'808));
}

TEST_F(PackageTest, NeedsItsOwnBackup) {
  for (const char* name : {"a.vfs", "a.pak"}) {
    auto package = New();
    ASSERT_NE(package->CreatePackage(Path(name), {}), 0u);
    ASSERT_TRUE(Put(*package, u"\\f", name));
  }
  auto writer = Open("a.vfs", false);
  EXPECT_EQ(Open("a.pak", false), nullptr) << "both would use one backup";
  EXPECT_NE(Open("a.pak", true), nullptr);
  ASSERT_TRUE(Put(*writer, u"\\g", "g"));
  // Taken in the middle of a change. Put back after the writer has closed, these bytes can't be
  // repaired, and the refused opening must leave them untouched.
  std::string broken = *platform::ReadWholeFile(Path("a.vfs"));
  ASSERT_TRUE(writer->Unload());

  ASSERT_TRUE(platform::ReplaceFile(Path("a.vfs"), broken));
  EXPECT_EQ(Open("a.vfs", true), nullptr);
  EXPECT_EQ(GetLastError(), kErrorRepairFailed);
  EXPECT_EQ(*platform::ReadWholeFile(Path("a.vfs")), broken);
}

TEST_F(PackageTest, KeepsWritersAndReadersApart) {
  ASSERT_NE(New()->CreatePackage(Path("a.vfs"), {}), 0u);
  auto reader = Open("a.vfs", true);
  EXPECT_NE(Open("a.vfs", true), nullptr);
  EXPECT_EQ(Open("a.vfs", false), nullptr);
  reader.reset();
  auto writer = Open("a.vfs", false);
  EXPECT_EQ(Open("a.vfs", true), nullptr);
}

TEST_F(PackageTest, ChangesItsKeyUnlessContentsDependOnIt) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {}), 0u);
  ASSERT_TRUE(Put(*package, u"\\f", Text(9'000), kZlibFilter));
  // Compressed content doesn't depend on the key, so the key may change. Once \g is enciphered the
  // change is refused and "other" stays in force.
  EXPECT_TRUE(package->UpdateKey("other"));
  ASSERT_TRUE(Put(*package, u"\\g", "enciphered", kAesFilter));
  EXPECT_FALSE(package->UpdateKey("third"));
  ASSERT_TRUE(package->Unload());
  EXPECT_EQ(Open("a.vfs", true), nullptr);
  EXPECT_EQ(Content(*Open("a.vfs", true, "other")),
            (Files{{u"\\f", Text(9'000)}, {u"\\g", "enciphered"}}));
}

/// Damaged or hostile packages give errors. The sanitizers watch over the rest.
TEST_F(PackageTest, SurvivesDamage) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {.block_size = 512, .data_offset = 156}), 0u);
  ASSERT_TRUE(Put(*package, u"\\zlib", Text(3'000), kZlibFilter, 4096));
  ASSERT_TRUE(Put(*package, u"\\lzma", Text(3'000), kLzmaFilter));
  ASSERT_TRUE(Put(*package, u"\\gone", Text(3'000)));
  ASSERT_TRUE(package->DeleteFile(u"\\gone"));
  ASSERT_TRUE(package->Unload());
  const std::string good = *platform::ReadWholeFile(Path("a.vfs"));

  std::minstd_rand random(7);
  for (int i = 0; i < 2'000; ++i) {
    std::string bad = good;
    if (i % 4 == 0) bad.resize(random() % good.size());
    // Overwrites one to four bytes, in even rounds within the first 156, which lie before the data
    // offset, otherwise anywhere. Every fourth package is cut first, possibly to nothing. The
    // fixed seed makes a failing round repeatable.
    for (int flips = random() % 4; flips >= 0 && !bad.empty(); --flips) {
      size_t at = random() % (i % 2 == 0 ? std::min<size_t>(bad.size(), 156) : bad.size());
      bad[at] = static_cast<char>(random());
    }
    ASSERT_TRUE(platform::ReplaceFile(Path("bad.vfs"), bad));
    for (bool read_only : {true, false}) {
      if (auto opened = Open("bad.vfs", read_only)) Content(*opened);
    }
  }
}

}  // namespace
}  // namespace pelmo::vfs
