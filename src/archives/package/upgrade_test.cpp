// Packages of version 1, and what their conversion makes of them.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>

#include "package/error.h"
#include "package/old_package_testing.h"
#include "package/package_testing.h"

namespace pelmo::vfs {
namespace {

using namespace std::string_literals;

// The fixture is its own listener: it writes each call into `log_`, so a test can compare the
// whole course of a conversion with one string.
class UpgradeTest : public PackageTest, public IVFSUpgradeListener {
 protected:
  void OnStart() override { log_ = "start"; }
  void OnProgress(uint32_t percent) override { log_ += fmt::format(" {}", percent); }
  void OnResult(bool success, const char16_t* text) override {
    log_ += (success ? " done: " : " failed: ") + platform::WideToUtf8(text);
  }

  // Puts `bytes` in place as "old.vfs" and converts that. The log is cleared first, since a
  // conversion that fails early never calls OnStart.
  bool Upgrade(const std::string& bytes, std::string_view key = "", bool wide_names = false) {
    log_.clear();
    return platform::ReplaceFile(Path("old.vfs"), bytes) &&
           VFileSys::UpgradeToVer2(Path("old.vfs"), wide_names, key, this);
  }

  // The stored form of a file's content, as a package with this filter would hold it.
  static std::string Encode(FilterId id, std::string_view text) {
    RWFilterMgr filters;
    Buffer encoded;
    EXPECT_TRUE(filters.GetFilter(id)->Encode(ByteView(text), &encoded));
    return std::string(ByteView(encoded).text());
  }

  std::string log_;
};

TEST_F(UpgradeTest, ReadsEveryCoding) {
  CoderFilter narrow(false), wide(true);
  AESFilter aes;
  ASSERT_TRUE(narrow.SetSeedID(3) && wide.SetSeedID(1) && aes.SetKey("secret"));
  const std::string text = Text(5'000);
  const std::string zlib = Encode(kZlibFilter, text), lzma = Encode(kLzmaFilter, text);
  // Three UTF-16 characters in six bytes, low byte first; the length is given because the text
  // contains zeros.
  const std::string wide_name("\x2D\x4E.\0x\0", 6);

  struct Case {
    OldPackage package;
    std::string stored;
    std::string name = "f.x";
    std::u16string new_name = u"f.x";
    std::string key = "";
  };
  // Covers the table before the data, both filters, and names and entries in each coding. With
  // minor version 2, the same `compress_type` 0 stands for LZMA instead of zlib.
  const Case cases[] = {
      {{}, text},
      {{.table_first = true}, text},
      {{.compress_type = 0}, zlib},
      {{.compress_type = 1}, lzma},
      {{.compress_type = 0, .minor_version = 2}, lzma},
      {{.entry_coding = 1, .coder_seed_id = 3, .coder = &narrow}, text},
      {{.entry_coding = 1, .coder_seed_id = 1, .coder = &wide}, text, wide_name, u"\u4E2D.x"},
      {{.compress_type = 0, .entry_coding = 2, .coder = &aes}, zlib, "f.x", u"f.x", "secret"},
  };
  for (const Case& c : cases) {
    OldPackage old = c.package;
    // Only the UTF-16 name has six bytes; "f.x" has three.
    const bool wide_names = c.name.size() == 6;
    // The file lies in the folder at index 0, so its full path has to be put together from two
    // records.
    old.entries = {{.name = wide_names ? std::string("d\0", 2) : "d", .is_folder = true},
                   {c.name, c.stored, 5'000, 0},
                   {.name = wide_names ? std::string("e\0", 2) : "e"}};
    ASSERT_TRUE(Upgrade(old.Write(), c.key, wide_names)) << &c - cases << log_;
    // The root counts as well, so there are four entries: 96 / 4 = 24 for each, reported as 25,
    // 49, 73 and 97. Then come the free chain, the tables and the end.
    EXPECT_EQ(log_, "start 0 1 25 49 73 97 98 99 100 done: Upgrade successful.");

    // It can be read and written like any other.
    Files expected = {{u"\\d", ""}, {u"\\d\\" + c.new_name, text}, {u"\\e", ""}};
    auto package = Open("old.vfs", false, c.key);
    ASSERT_NE(package, nullptr) << &c - cases;
    EXPECT_TRUE(Content(*package) == expected) << &c - cases;
    EXPECT_TRUE(Put(*package, u"\\new", text, kZlibFilter));
    // Unloaded and opened again, so that the second comparison sees what was really stored.
    ASSERT_TRUE(package->Unload());
    expected[u"\\new"] = text;
    EXPECT_TRUE(Content(*Open("old.vfs", true, c.key)) == expected) << &c - cases;
  }
}

TEST_F(UpgradeTest, MakesAPackageWithoutEntriesUsable) {
  // Such a package has no table at all, so the new tables have to go behind the head and the free
  // blocks.
  ASSERT_TRUE(Upgrade(OldPackage().Write()));
  auto package = Open("old.vfs", false);
  ASSERT_NE(package, nullptr);
  // The root must be accepted as a folder before a file is put below it.
  EXPECT_TRUE(package->CreateFile(u"\\", true, 0, 0) && Put(*package, u"\\f", Text(2'000)));
  ASSERT_TRUE(package->Unload());
  EXPECT_EQ(Content(*Open("old.vfs", true)), (Files{{u"\\f", Text(2'000)}}));
}

// Each case damages a small package in one way and expects a certain error, an unchanged file and
// nothing left over beside it.
TEST_F(UpgradeTest, LeavesWhatItCannotConvertAsItWas) {
  CoderFilter narrow(false);
  const OldPackage good{.entries = {{.name = "d", .is_folder = true}, {"f", "hello", 5, 0}}};
  // Changes the description before the package is written, so the result is well formed but has
  // unsuitable content.
  const auto with = [&](const std::function<void(OldPackage*)>& change) {
    OldPackage package = good;
    change(&package);
    return package.Write();
  };
  // Overwrites bytes of the finished package without moving the others, so the offsets below stay
  // right.
  const auto patch = [&](size_t at, std::string_view bytes) {
    return good.Write().replace(at, bytes.size(), bytes);
  };
  // The free block comes first, then the block of "f", then the table.
  constexpr size_t kFileRun = kHeadSize + kBlock, kTable = kFileRun + kBlock;
  ASSERT_NE(New()->CreatePackage(Path("new.vfs"), {}), 0u);

  struct Case {
    std::string package;
    uint32_t error;
    std::string log = "";
  };
  // An empty log means that the conversion failed before it began to write. The last three cases
  // fail later, in the chains. With the root there are three entries, hence 33, 65 and 97. In the
  // last case the run names itself as the next one; its head already has the new form when the
  // loop returns to it, so the tag no longer fits and the loop ends.
  const Case cases[] = {
      {*platform::ReadWholeFile(Path("new.vfs")), kErrorOldVersion},
      {"vfs", kErrorRead},
      {patch(0, "zip "), kErrorNoPackage},
      {patch(8, {"\0\0\0\0", 4}), kErrorBadBlock},
      {patch(kTable, "\xFF\xFF\xFF\xFF"), kErrorRead},
      {patch(kTable + 4, "head"), kErrorHeadTag},
      {patch(kTable + 4 + 57, "tail"), kErrorTailTag},
      {patch(kTable + 4 + 25, ByteWriter().U32(kTable + 4).bytes()), kErrorBrokenPath},
      {with([](OldPackage* p) { p->entries[0].is_folder = false; }), kErrorNoParent},
      {with([&](OldPackage* p) {
         *p = {.entry_coding = 1, .coder_seed_id = 5, .coder = &narrow, .entries = p->entries};
       }),
       kErrorCoderSeed},
      {with([](OldPackage* p) { p->entries[0].name = "\xC8\xCB"; }), kErrorBadName},  // page 936
      {with([](OldPackage* p) { p->entries[0].name = "d\0"s; }), kErrorBadName},      // UTF-16
      {patch(67, "\1").replace(kTable + 4, 4, 4, '\0'), kErrorEmptyRecord},
      {patch(kFileRun, "eerf"), kErrorBlockTag,
       "start 0 1 33 65 failed: Upgrade file: \\d\\f failed."},
      {patch(kHeadSize, "daeh"), kErrorBlockTag, "start 0 1 33 65 97 failed: Upgrade FBL failed."},
      {patch(kFileRun + 8, ByteWriter().U32(kFileRun).bytes()), kErrorBlockTag,
       "start 0 1 33 65 failed: Upgrade file: \\d\\f failed."},
  };
  for (const Case& c : cases) {
    EXPECT_FALSE(Upgrade(c.package)) << &c - cases;
    // Read right after the conversion, before another call can set a new error.
    EXPECT_EQ(GetLastError(), c.error) << &c - cases;
    EXPECT_EQ(log_, c.log) << &c - cases;
    EXPECT_TRUE(platform::ReadWholeFile(Path("old.vfs")) == c.package) << &c - cases;
    // "new.vfs" and "old.vfs" are all there may be; a third file would be an unfinished copy.
    EXPECT_EQ(platform::ListFolder(folder_)->size(), 2u) << "something was left behind";
  }
}

// The conversion replaces the file by a new one, so links and rights would be lost if they weren't
// carried over.
TEST_F(UpgradeTest, KeepsLinksAndRights) {
  const OldPackage old{.entries = {{"f", "hello", 5}}};
  ASSERT_TRUE(platform::ReplaceFile(Path("real.vfs"), old.Write()));
  constexpr std::filesystem::perms kRights{0640};
  std::filesystem::permissions(FolderTest::Path("real.vfs"), kRights);
  std::filesystem::create_symlink("real.vfs", FolderTest::Path("old.vfs"));
  // Called directly, because Upgrade would first write a package to "old.vfs", which is the link
  // here.
  ASSERT_TRUE(VFileSys::UpgradeToVer2(Path("old.vfs"), false, "", this)) << log_;
  // Opened by its real name, which shows that the target of the link was converted.
  EXPECT_EQ(Content(*Open("real.vfs", true)), (Files{{u"\\f", "hello"}}));
  EXPECT_TRUE(std::filesystem::is_symlink(FolderTest::Path("old.vfs")));
  EXPECT_EQ(std::filesystem::status(FolderTest::Path("real.vfs")).permissions(), kRights);
}

}  // namespace
}  // namespace pelmo::vfs
