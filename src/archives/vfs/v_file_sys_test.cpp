/*
 * Checks the package file system against real files on disk: a test writes a package, closes it,
 * opens it again and compares contents, sizes or raw bytes. A writable open puts a backup beside
 * the package and a successful Unload removes it, so several tests capture both files in
 * mid-change and look at what the next Open makes of them. An outcome has two halves, the returned
 * value and the last error, which has to be read before another call replaces it. A package stays
 * open until its object is unloaded, reset or destroyed, so object lifetimes decide whether the
 * next Open succeeds.
 */
#include "vfs/v_file_sys.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "codec/encoding.h"
#include "package/error.h"
#include "package/package_testing.h"
#include "package/raw_package_testing.h"
#include "platform/file.h"
#include "platform/process_testing.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

using namespace std::string_literals;
using platform::WideToUtf8;

TEST_F(PackageTest, KeepsContentsUnderEveryFilter) {
  struct Case {
    std::u16string path;
    size_t size;
    FilterId filter;
    uint32_t piece;
  };
  // The sizes reach the edges of the coding: 50,000 bytes in pieces of 4,096 make twelve full
  // pieces and one of 848, while pieces of 10,000 come out even at five. 5,001 is no multiple of
  // the 16-byte AES block, and an empty file goes through a filter too.
  const Case cases[] = {
      {u"\\plain", 10'000, kNoFilter, 0},      {u"\\zlib", 100'000, kZlibFilter, 0},
      {u"\\lzma", 70'000, kLzmaFilter, 0},     {u"\\aes", 5'001, kAesFilter, 0},
      {u"\\split", 50'000, kZlibFilter, 4096}, {u"\\odd", 50'000, kLzmaFilter, 10'000},
      {u"\\empty", 0, kZlibFilter, 0},         {u"\\one", 1, kNoFilter, 0}};
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {.key = "secret"}), 0u);
  for (const Case& c : cases) {
    EXPECT_TRUE(Put(*package, c.path, Text(c.size), c.filter, c.piece)) << WideToUtf8(c.path);
  }
  ASSERT_TRUE(package->Unload());

  // Without the key the whole package is refused, not just the file behind the AES filter.
  EXPECT_EQ(Open("a.vfs", true), nullptr);
  EXPECT_EQ(GetLastError(), kErrorWrongKey);
  // The old package is let go before the next Open. In a plain assignment Open would run first,
  // while the reader of the first round still held the file, and the writable open would be
  // refused.
  for (bool read_only : {true, false}) {
    package.reset();
    package = Open("a.vfs", read_only, "secret");
    ASSERT_NE(package, nullptr);
    for (const Case& c : cases) {
      // Comparing inside EXPECT_TRUE keeps a failure from printing up to 100,000 characters; the
      // path and the mode are streamed instead.
      EXPECT_TRUE(Get(*package, c.path) == Text(c.size)) << WideToUtf8(c.path) << read_only;
      EXPECT_TRUE(Get(*package, c.path, 200'000) == Text(c.size)) << WideToUtf8(c.path);
    }
  }
}

// Pins the format byte for byte, where a round trip would still pass if writer and reader changed
// together. It also needs creation to be repeatable: a time or a random number in the compared
// ranges would fail it.
TEST_F(PackageTest, HasTheDocumentedBytes) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {}), 0u);
  ASSERT_TRUE(package->Unload());
  std::string bytes = *platform::ReadWholeFile(Path("a.vfs"));
  ASSERT_EQ(bytes.size(), 4170u);
  EXPECT_EQ(BytesToLowerHexString(std::string_view(bytes).substr(57, 16)),
            "b0b855185e6359fe290baa11a237b822");
  EXPECT_EQ(
      BytesToLowerHexString(std::string_view(bytes).substr(4096, 55)),
      "310016944b1fedce02bd2cefa268face83382531e91a4defd58ed0b0c7fc83f87ec4c247bf5f4defd58ed0b0c7"
      "fc83f87ec4c247bf5f03");
  // The last two ranges cover the file to its end: 4,096 + 55 = 4,151, and the 19 bytes from there
  // reach 4,170.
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
  // The space is freed in one session and used in the next, so the free list has to survive being
  // written and loaded again.
  ASSERT_TRUE(package->DeleteFile(u"\\old"));
  ASSERT_TRUE(package->Unload());
  package = Open("a.vfs", false);
  ASSERT_TRUE(Put(*package, u"\\new", Text(38'000, 2)));
  ASSERT_TRUE(package->Unload());
  // 38,000 bytes fit into the 40,000 that were freed. Had they been appended, the package would
  // have grown by far more than the 200 bytes allowed here.
  EXPECT_LT(platform::GetFileInfo(Path("a.vfs"))->size, size + 200);
  EXPECT_EQ(Content(*Open("a.vfs", true)), (Files{{u"\\new", Text(38'000, 2)}}));
}

/// A copy of the files between two steps of a writer is what the writer would leave if it were
/// killed there.
TEST_F(PackageTest, ComesBackWholeWhereverTheWriterDied) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {}), 0u);
  for (char16_t name : u"abcdef"s) {
    ASSERT_TRUE(Put(*package, std::u16string{u'\\', name}, Text(9'000, name)));
  }
  ASSERT_TRUE(package->Unload());
  const Files before = Content(*Open("a.vfs", true));

  package = Open("a.vfs", false);
  int repaired = 0;
  // The lambda has to return void, as a failed ASSERT_NE leaves it with a plain return. That ends
  // the snapshot but not the test around it.
  auto snapshot = [&] {
    for (const std::string end : {".vfs", "_VFS_BAK.tmp"}) {
      auto bytes = platform::ReadWholeFile(Path("a" + end));
      if (bytes) platform::ReplaceFile(Path("copy" + end), *bytes);
    }
    auto copy = Open("copy.vfs", true);
    ASSERT_NE(copy, nullptr);
    // Counts the copies that needed their backup. Without the reset below, one repair would be
    // counted again for a later copy that opened without any.
    repaired += GetLastError() == kErrorRepaired;
    EXPECT_TRUE(Content(*copy) == before);
    SetLastError(kErrorNone);
  };
  snapshot();
  for (char16_t name : u"ace"s) {
    ASSERT_TRUE(package->DeleteFile(std::u16string{u'\\', name}));
    snapshot();
    ASSERT_TRUE(package->CreateFile(std::u16string{u'\\', name}, false, kZlibFilter, 4096));
    // 8,192 bytes are two whole pieces of 4,096, and the 11,808 that follow complete the announced
    // 20,000. The snapshot between the two calls therefore catches a file that is filled only in
    // part.
    ASSERT_TRUE(package->FillFile(std::u16string{u'\\', name}, ByteView(Text(8192)), 20'000));
    snapshot();
    ASSERT_TRUE(package->FillFile(std::u16string{u'\\', name}, ByteView(Text(11'808)), 20'000));
    snapshot();
  }
  // Ten snapshots are taken, one before any change and three for each of the three files. More
  // than five must have been repaired, or the comparisons would say little about the backup.
  EXPECT_GT(repaired, 5);
  ASSERT_TRUE(package->Unload());
  // The other half of the promise: a writer that reaches Unload keeps its changes, here both parts
  // of the file in the order they were filled.
  EXPECT_EQ(Content(*Open("a.vfs", true)).at(u"\\a"), Text(8192) + Text(11'808));
}

/// Copies that differ in their extension share the place of their backups.
TEST_F(PackageTest, ComesBackBesideItsCopiesFromAnyMoment) {
  const auto bytes_of = [&](const char* name) { return *platform::ReadWholeFile(Path(name)); };
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {}), 0u);
  ASSERT_TRUE(Put(*package, u"\\f", Text(9'000)));
  // Read while the package is still open, so these bytes are marked as being in change. The backup
  // taken further down belongs to a later session and cannot repair them.
  const std::string during_earlier_change = bytes_of("a.vfs");
  ASSERT_TRUE(package->Unload());
  const std::string before_change = bytes_of("a.vfs");

  package = Open("a.vfs", false);
  ASSERT_TRUE(package->DeleteFile(u"\\f") && Put(*package, u"\\g", Text(20'000, 2)));
  // Package and backup are read at the same moment and fit together; the loop below puts this pair
  // back as a writer that died would have left it.
  const std::string during_change = bytes_of("a.vfs"), backup = bytes_of("a_VFS_BAK.tmp");
  ASSERT_TRUE(package->Unload());
  const std::string after_change = bytes_of("a.vfs");
  const Files before = {{u"\\f", Text(9'000)}}, after = {{u"\\g", Text(20'000, 2)}};

  // In each case a.old is one of the copies, while a.vfs needs the shared backup. Reading works if
  // the copy is complete or is the very state the backup belongs to. Writing is refused
  // throughout, since a new backup would replace the one a.vfs depends on.
  const struct {
    const std::string& copy;
    bool read_only;
    uint32_t error;
    Files files;
  } cases[] = {
      {during_earlier_change, true, kErrorRepairFailed, {}},
      {during_earlier_change, false, kErrorRepairFailed, {}},
      {before_change, true, kErrorNone, before},
      {before_change, false, kErrorCreate, {}},
      {during_change, true, kErrorRepaired, before},
      {during_change, false, kErrorCreate, {}},
      {after_change, true, kErrorNone, after},
      {after_change, false, kErrorCreate, {}},
  };
  int number = 0;
  for (const auto& [copy, read_only, error, files] : cases) {
    SCOPED_TRACE(number++);
    // All three files are put back in each round, because opening a.vfs at the end of a round
    // repairs it and would spoil the start of the next.
    ASSERT_TRUE(platform::ReplaceFile(Path("a.vfs"), during_change));
    ASSERT_TRUE(platform::ReplaceFile(Path("a_VFS_BAK.tmp"), backup));
    ASSERT_TRUE(platform::ReplaceFile(Path("a.old"), copy));
    SetLastError(kErrorNone);
    const auto opened = Open("a.old", read_only);
    EXPECT_EQ(GetLastError(), error);
    EXPECT_EQ(opened ? Content(*opened) : Files(), files);

    // Whatever happened to a.old, the backup must still be there and bring a.vfs back. This runs
    // while a.old may still be open.
    EXPECT_EQ(Content(*Open("a.vfs", true)), before);
    EXPECT_EQ(GetLastError(), kErrorRepaired);
  }
  EXPECT_NE(Open("a.old", false), nullptr) << "nobody needs the backup any more";
}

TEST_F(PackageTest, IsTheSameBehindLinksAndBelowAnyFolder) {
  std::filesystem::create_directory(FolderTest::Path("a:b"));
  // The link is made before its target exists, and its relative target is resolved from the folder
  // of the link. The backup must go by the resolved path: beside real.vfs and under its name, not
  // under that of the link.
  std::filesystem::create_symlink("a:b/real.vfs", FolderTest::Path("link.vfs"));
  ASSERT_NE(New()->CreatePackage(Path("a:b/real.vfs"), {}), 0u);
  auto package = Open("link.vfs", false);
  ASSERT_NE(package, nullptr);
  EXPECT_TRUE(platform::PathExists(Path("a:b/real_VFS_BAK.tmp")))
      << "whoever opens the file by its own path would not find it";
  ASSERT_TRUE(Put(*package, u"\\f", "f") && package->Unload());
  EXPECT_EQ(Content(*Open("a:b/real.vfs", true)), (Files{{u"\\f", "f"}}));
}

TEST_F(PackageTest, IsRepairedFromItsOwnCompleteBackupOnly) {
  // Both packages hold \f with their own name as its content, so a repair from the wrong package
  // would show in the contents.
  for (const char* name : {"a.vfs", "a.pak"}) {
    auto package = New();
    ASSERT_NE(package->CreatePackage(Path(name), {}), 0u);
    ASSERT_TRUE(Put(*package, u"\\f", name));
  }
  auto writer = Open("a.vfs", false);
  // Only writers need the place of the backup: a.pak can be read while a.vfs is being written, but
  // not opened for writing.
  EXPECT_EQ(Open("a.pak", false), nullptr) << "both would use one backup";
  EXPECT_NE(Open("a.pak", true), nullptr);
  ASSERT_TRUE(Put(*writer, u"\\g", "g"));
  const std::string broken = *platform::ReadWholeFile(Path("a.vfs"));
  const std::string backup = *platform::ReadWholeFile(Path("a_VFS_BAK.tmp"));
  ASSERT_TRUE(writer->Unload());
  EXPECT_FALSE(platform::PathExists(Path("a_VFS_BAK.tmp")));

  // Copies the backup and overwrites a single byte, so the original stays whole for the other
  // cases.
  const auto with = [&](size_t at, char byte) {
    return std::string(backup).replace(at, 1, 1, byte);
  };
  const std::pair<std::string, uint32_t> cases[] = {
      {"", kErrorRepairFailed},
      {with(kDirtyOffset, 1), kErrorRepairFailed},  // not complete
      {with(73, ~backup[73]), kErrorRepairFailed},  // of another package
      {backup.substr(0, 200), kErrorRepairFailed},
      {backup, kErrorRepaired},
  };
  for (const auto& [bytes, result] : cases) {
    ASSERT_TRUE(platform::ReplaceFile(Path("a.vfs"), broken));
    ASSERT_TRUE(platform::ReplaceFile(Path("a_VFS_BAK.tmp"), bytes));
    const auto package = Open("a.vfs", true);
    EXPECT_EQ(GetLastError(), result) << &bytes - &cases[0].first;
    if (result == kErrorRepaired) {
      ASSERT_NE(package, nullptr);
      EXPECT_EQ(Content(*package), (Files{{u"\\f", "a.vfs"}}));
    } else {
      EXPECT_EQ(package, nullptr);
      // A failed repair must leave the package as it was, so that the right backup can still mend
      // it later.
      EXPECT_TRUE(platform::ReadWholeFile(Path("a.vfs")) == broken);
    }
  }
}

TEST_F(PackageTest, LosesNothingOnAFullDisk) {
  const Files old = {{u"\\f", Text(9'000)}};
  // The temporary package is destroyed at the end of the statement and so closes the file before
  // the next line opens it for writing.
  ASSERT_NE(New()->CreatePackage(Path("a.vfs"), {}), 0u);
  ASSERT_TRUE(Put(*Open("a.vfs", false), u"\\f", old.at(u"\\f")));
  const uint64_t size = platform::GetFileInfo(Path("a.vfs"))->size;

  const auto write_within = [&](uint64_t limit) {
    // The limit is set in a child process, so the test itself can go on writing files. The result
    // comes back as exit code: 2 if the large file went in or could not be deleted, 1 if the small
    // one or Unload failed, 0 if all went well.
    platform::ChildProcess writer([&](const auto&) {
      platform::LimitFileSizes(limit);
      auto package = Open("a.vfs", false);
      // A failed Put still leaves the entry of \large behind, so it has to be deleted, and that
      // must work on a full disk too.
      if (Put(*package, u"\\large", Text(50'000)) || !package->DeleteFile(u"\\large")) return 2;
      const bool has_room = Put(*package, u"\\small", "small");
      return package->Unload() && has_room ? 0 : 1;
    });
    return writer.Wait();
  };
  // With the limit at the present size the package cannot grow, so the session ends in failure.
  // The next Open then has to go back to the backup.
  EXPECT_EQ(write_within(size), 1);
  EXPECT_EQ(Content(*Open("a.vfs", true)), old);
  EXPECT_EQ(GetLastError(), kErrorRepaired);

  EXPECT_EQ(write_within(size + 10'000), 0) << "the room is there once the large file is gone";
  Files changed = old;
  changed[u"\\small"] = "small";
  EXPECT_EQ(Content(*Open("a.vfs", true)), changed);
}

TEST_F(PackageTest, IsAsBeforeWhenAWriteFails) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {}), 0u);
  // The deleted file leaves free space in the package. Without it the comparison of freeBytes
  // below would compare zero with zero and prove nothing.
  ASSERT_TRUE(Put(*package, u"\\old", Text(9'000)) && package->DeleteFile(u"\\old"));
  ASSERT_TRUE(package->CreateFile(u"\\empty", false, 0, 0));
  ASSERT_TRUE(package->Unload());

  platform::ChildProcess writer([&](const auto&) {
    platform::LimitFileSizes(platform::GetFileInfo(Path("a.vfs"))->size);
    package = Open("a.vfs", false);
    VFSInfo before, after;
    package->GetPackageInfo(&before);
    if (package->FillFile(u"\\empty", ByteView(Text(50'000)), 50'000)) return 1;
    package->GetPackageInfo(&after);
    // A failed fill has to give back the blocks it had taken, or each failure would lose some of
    // the free space.
    if (before.freeBytes == 0 || after.freeBytes != before.freeBytes) return 2;
    return package->Unload() ? 0 : 3;
  });
  // Unlike on the full disk above, this session ends with a successful Unload: a write that was
  // undone is no reason to fall back to the backup.
  EXPECT_EQ(writer.Wait(), 0);
  EXPECT_FALSE(platform::PathExists(Path("a_VFS_BAK.tmp"))) << "nothing is left to repair";
  EXPECT_EQ(Content(*Open("a.vfs", true)), (Files{{u"\\empty", ""}}));
}

TEST_F(PackageTest, KeepsWritersAndReadersApart) {
  ASSERT_NE(New()->CreatePackage(Path("a.vfs"), {}), 0u);
  auto reader = Open("a.vfs", true);
  // This second reader is a temporary and gone after the line, so the refusal that follows is due
  // to the first one.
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
  EXPECT_TRUE(package->UpdateKey("other"));
  ASSERT_TRUE(Put(*package, u"\\g", "enciphered", kAesFilter));
  // The refused change must leave the key alone: the package still opens with "other" below, and
  // both files can be read.
  EXPECT_FALSE(package->UpdateKey("third"));
  ASSERT_TRUE(package->Unload());
  EXPECT_EQ(Open("a.vfs", true), nullptr);
  EXPECT_EQ(Content(*Open("a.vfs", true, "other")),
            (Files{{u"\\f", Text(9'000)}, {u"\\g", "enciphered"}}));
}

FileRecord Folder(uint32_t name) { return {.name_index = name, .attributes = kFolder}; }

TEST_F(PackageTest, RefusesImpossibleNumbers) {
  constexpr uint32_t kHuge = 0xFFFFFFFF;
  // Describes the five bytes of "hello" in the first run behind the head. The cases below start
  // from this valid record and falsify one thing at a time.
  const FileRecord plain{.name_index = 1,
                         .origin_size = 5,
                         .saved_size = 5,
                         .attributes = kPlainFile,
                         .first_run = kHeadSize};
  // Claims almost 4 GiB decoded from 8 stored bytes, so a reader that believed the size would be
  // led far beyond the data.
  const FileRecord packed{.name_index = 1,
                          .origin_size = kHuge,
                          .saved_size = 8,
                          .attributes = kFilteredFile,
                          .first_run = kHeadSize,
                          .filter_id = 1};
  // Takes the record by value, so changing it for one case leaves the shared plain and packed
  // records as they are.
  const auto change = [](FileRecord record, const std::function<void(FileRecord*)>& step) {
    step(&record);
    return record;
  };
  // The first run lies at kHeadSize, so a run that names kHeadSize as its successor follows
  // itself, and a walk along it would never end.
  const std::string end = PackBlockHead(1, 0), loop = PackBlockHead(1, kHeadSize);
  // 0x800001 blocks of 512 bytes are 4,294,967,808 bytes, which is 2^32 + 512.
  const std::string too_long = PackBlockHead(0x800001, 0);  // 512 bytes when cut to 32 bits

  struct Case {
    std::vector<FileRecord> records;
    std::string run;
    uint64_t first_free;
    uint32_t error;
  };
  // The first case is the control: it shows that the package built here is valid, so the errors of
  // the others come from their one false number. A first_free of kHeadSize turns the run into free
  // space. 900 bytes are more than one block holds and force a step to the next run, which 5 bytes
  // would not. With a huge origin size, pieces of 1 byte would need over four billion table
  // entries, and 1u << 31 overflows 32 bits when the number of pieces is rounded up.
  const Case cases[] = {
      {{Folder(0), plain}, end, 0, kErrorNone},
      {{Folder(0)}, loop, kHeadSize, kErrorBadBlock},
      {{Folder(0)}, too_long, kHeadSize, kErrorBadBlock},
      {{Folder(0)}, end, uint64_t{1} << 63, kErrorRead},
      {{Folder(0), Folder(9)}, end, 0, kErrorRecordWithoutName},
      {{Folder(0), plain, plain}, end, 0, kErrorSameName},
      {{plain}, end, 0, kErrorNoParent},
      {{change(plain, [](auto* r) { r->name_index = 0; }), plain}, end, 0, kErrorNoParent},
      // These load: only the file cannot be read.
      {{Folder(0), plain}, too_long, 0, kErrorBadBlock},
      {{Folder(0), change(plain, [](auto* r) { r->origin_size = r->saved_size = 900; })},
       loop,
       0,
       kErrorBadBlock},
      {{Folder(0), change(plain, [](auto* r) { r->origin_size = 900; })}, end, 0, kErrorRead},
      {{Folder(0), packed}, end, 0, kErrorFilterInput},
      {{Folder(0), change(packed, [](auto* r) { r->piece_size = 1; })}, end, 0, kErrorBadRecord},
      {{Folder(0), change(packed, [](auto* r) { r->piece_size = 1u << 31; })},
       end,
       0,
       kErrorBadRecord},
      {{Folder(0), change(packed, [](auto* r) { r->filter_id = 4; })}, end, 0, kErrorNoFilter},
  };
  for (const Case& c : cases) {
    RawPackage raw;
    // The order gives the names their indices, 0 for the root and 1 for \f, on which the records
    // rely. Index 9 in the cases has no name.
    raw.AddName("\\");
    raw.AddName("\\f");
    for (const FileRecord& record : c.records) raw.records.push_back(PackRecord(record));
    raw.blocks = c.run + "hello";
    // Fills the block with bytes other than zero, so that reading past the five bytes of "hello"
    // would show.
    raw.blocks.resize(512, '\xFF');
    raw.head.fbl_offset = c.first_free;
    ASSERT_TRUE(platform::ReplaceFile(Path("a.vfs"), raw.Seal()));
    SetLastError(kErrorNone);
    const auto package = Open("a.vfs", true);
    // A package that was refused counts as having no content, so cases that fail in Open and cases
    // that fail on reading are checked the same way.
    const auto content = package ? Get(*package, u"\\f") : std::nullopt;
    EXPECT_EQ(GetLastError(), c.error) << &c - cases;
    EXPECT_EQ(content, c.error == kErrorNone ? std::optional<std::string>("hello") : std::nullopt);
  }
}

/// Converters of old packages used to leave data behind the tables.
TEST_F(PackageTest, KeepsWhatLiesBehindItsTables) {
  const auto with_run_at = [](uint64_t offset) {
    RawPackage raw;
    raw.AddName("\\");
    raw.AddName("\\f");
    raw.records = {PackRecord(Folder(0)), PackRecord({.name_index = 1,
                                                      .origin_size = 5,
                                                      .saved_size = 5,
                                                      .attributes = kPlainFile,
                                                      .first_run = offset})};
    return raw.Seal();
  };
  std::string run = PackBlockHead(1, 0) + "hello";
  run.resize(512);
  // The run goes right behind the sealed package, whose length is known only once it is built. So
  // it is built twice, first with offset 0 to measure it, then with the real offset. This works
  // because the offset doesn't change the length.
  ASSERT_TRUE(platform::ReplaceFile(Path("a.vfs"), with_run_at(with_run_at(0).size()) + run));
  auto package = Open("a.vfs", false);
  ASSERT_NE(package, nullptr);
  // Adding a file has to find room for new data and tables without touching the run of \f, which
  // lies where a writer might expect the end of the package.
  ASSERT_TRUE(Put(*package, u"\\g", Text(3'000)));
  ASSERT_TRUE(package->Unload());
  EXPECT_EQ(Content(*Open("a.vfs", true)), (Files{{u"\\f", "hello"}, {u"\\g", Text(3'000)}}));
}

/// Damaged or hostile packages give errors. The sanitizers watch over the rest.
TEST_F(PackageTest, SurvivesDamage) {
  auto package = New();
  ASSERT_NE(package->CreatePackage(Path("a.vfs"), {.block_size = 512, .data_offset = 156}), 0u);
  ASSERT_TRUE(Put(*package, u"\\zlib", Text(3'000), kZlibFilter, 4096));
  ASSERT_TRUE(Put(*package, u"\\lzma", Text(3'000), kLzmaFilter));
  // The deleted file gives the package a free run, so the damage can hit the free list as well as
  // tables and contents.
  ASSERT_TRUE(Put(*package, u"\\gone", Text(3'000)));
  ASSERT_TRUE(package->DeleteFile(u"\\gone"));
  ASSERT_TRUE(package->Unload());
  const std::string good = *platform::ReadWholeFile(Path("a.vfs"));

  // The fixed seed makes the same 2,000 packages in each run, so a failure can be repeated.
  std::minstd_rand random(7);
  for (int i = 0; i < 2'000; ++i) {
    std::string bad = good;
    // Every fourth package is also cut short, possibly to nothing. The check for empty below then
    // avoids a remainder by zero.
    if (i % 4 == 0) bad.resize(random() % good.size());
    // Overwrites one to four bytes, as the loop also runs for 0. Even rounds stay within the first
    // 156 bytes, where random hits in the whole file would seldom land.
    for (int flips = random() % 4; flips >= 0 && !bad.empty(); --flips) {
      size_t at = random() % (i % 2 == 0 ? std::min<size_t>(bad.size(), 156) : bad.size());
      bad[at] = static_cast<char>(random());
    }
    ASSERT_TRUE(platform::ReplaceFile(Path("bad.vfs"), bad));
    for (bool read_only : {true, false}) {
      // Nothing is expected of the outcome, as a changed byte may be harmless or even get its old
      // value. The package closes at the end of the if, before the second mode opens the same
      // file.
      if (auto opened = Open("bad.vfs", read_only)) Content(*opened);
    }
  }
}

}  // namespace
}  // namespace pelmo::vfs
