// Packages of version 1, written here, and what their conversion makes of them.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>

#include "package/error.h"
#include "package/package_testing.h"

namespace pelmo::vfs {
namespace {

constexpr uint32_t kBlock = 512, kPayload = kBlock - 16;

struct OldEntry {
  std::string name;
  std::string stored;  // a file's content, after its filter
  uint32_t size = 0;   // before it
  int parent = -1;     // by its place in the table
  bool is_folder = false;
};

struct OldPackage {
  uint8_t compress_type = 2;  // neither zlib nor LZMA
  uint8_t entry_coding = 0;
  uint8_t coder_seed_id = 0;
  uint32_t minor_version = 0;
  IRWFilter* coder = nullptr;  // of the entries
  bool table_first = false;    // the data stands behind the table, not before it
  std::vector<OldEntry> entries;

  std::string Write() const {
    const std::string draft = WriteTable(0, 0);
    const uint32_t blocks =
        table_first ? kHeadSize + static_cast<uint32_t>(draft.size()) : kHeadSize;
    const std::string data = WriteBlocks(blocks);
    const uint32_t table = table_first ? kHeadSize : kHeadSize + static_cast<uint32_t>(data.size());
    std::string head = ByteWriter()
                           .Bytes("vfs ")
                           .U32(0)
                           .U32(kBlock)
                           .U32(minor_version)
                           .U32(1)
                           .U32(blocks)  // the free run stands first
                           .U32(entries.empty() ? 0 : table)
                           .Take();
    head.resize(kHeadSize);
    head[66] = static_cast<char>(compress_type);
    head[67] = static_cast<char>(entry_coding);
    head[68] = static_cast<char>(coder_seed_id);
    const std::string entry_bytes = entries.empty() ? "" : WriteTable(table, blocks);
    return table_first ? head + entry_bytes + data : head + data + entry_bytes;
  }

 private:
  static void AddRun(std::string_view tag, uint32_t next, std::string_view bytes,
                     std::string* out) {
    const size_t end = out->size() + kBlock;
    *out += ByteWriter().Bytes(tag).U32(1).U32(next).U32(77).Bytes(bytes).Take();
    out->resize(end);
  }

  /// A free run, then every file in runs of one block.
  std::string WriteBlocks(uint32_t start) const {
    std::string out;
    AddRun("eerf", 0, "", &out);
    for (const OldEntry& entry : entries) {
      for (size_t at = 0; at < entry.stored.size(); at += kPayload) {
        const bool is_last = at + kPayload >= entry.stored.size();
        const uint32_t next = start + static_cast<uint32_t>(out.size()) + kBlock;
        AddRun("daeh", is_last ? 0 : next, entry.stored.substr(at, kPayload), &out);
      }
    }
    return out;
  }

  std::string WriteTable(uint32_t start, uint32_t blocks) const {
    ByteWriter out;
    out.U32(static_cast<uint32_t>(entries.size()));
    std::vector<uint32_t> ids;
    uint32_t id = start + 4, run = blocks + kBlock;
    for (const OldEntry& entry : entries) {
      const auto stored = static_cast<uint32_t>(entry.stored.size());
      const std::string plain = ByteWriter()
                                    .Bytes("daeh")
                                    .U32(static_cast<uint32_t>(entry.name.size()))
                                    .Bytes(entry.name)
                                    .U32(entry.size)
                                    .U32(stored)
                                    .U32(entry.is_folder ? 2 : 0)
                                    .U32(stored > 0 ? run : 0)
                                    .U32(entry.parent < 0 ? 0 : ids[entry.parent])
                                    .Bytes(std::string(28, '\0'))
                                    .Bytes("liat")
                                    .Take();
      ids.push_back(id);
      id += static_cast<uint32_t>(plain.size());
      run += (stored + kPayload - 1) / kPayload * kBlock;
      if (coder == nullptr) {
        out.Bytes(plain);
        continue;
      }
      Buffer coded;
      EXPECT_TRUE(coder->Encode(ByteView(plain), &coded));
      out.U32(coded.size()).U32(static_cast<uint32_t>(plain.size())).Bytes(coded);
    }
    return out.Take();
  }
};

class UpgradeTest : public PackageTest, public IVFSUpgradeListener {
 protected:
  void OnStart() override { log_ = "start"; }
  void OnProgress(uint32_t percent) override { log_ += fmt::format(" {}", percent); }
  void OnResult(bool success, const char16_t* text) override {
    log_ += (success ? " done: " : " failed: ") + platform::ToUtf8(text);
  }

  bool Upgrade(const std::string& bytes, std::string_view key = "", bool wide_names = false) {
    log_.clear();
    return platform::ReplaceFile(Path("old.vfs"), bytes) &&
           VFileSys::UpgradeToVer2(Path("old.vfs"), wide_names, key, this);
  }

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
  const std::string wide_name("\x2D\x4E.\0x\0", 6);

  struct Case {
    OldPackage package;
    std::string stored;
    std::string name = "f.x";
    std::u16string new_name = u"f.x";
    std::string key = "";
  };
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
    const bool wide_names = c.name.size() == 6;
    old.entries = {{.name = wide_names ? std::string("d\0", 2) : "d", .is_folder = true},
                   {c.name, c.stored, 5'000, 0},
                   {.name = wide_names ? std::string("e\0", 2) : "e"}};
    ASSERT_TRUE(Upgrade(old.Write(), c.key, wide_names)) << &c - cases << log_;
    EXPECT_EQ(log_, "start 0 1 25 49 73 97 98 99 100 done: Upgrade successful.");

    // It can be read and written like any other.
    Files expected = {{u"\\d", ""}, {u"\\d\\" + c.new_name, text}, {u"\\e", ""}};
    auto package = Open("old.vfs", false, c.key);
    ASSERT_NE(package, nullptr) << &c - cases;
    EXPECT_TRUE(Content(*package) == expected) << &c - cases;
    EXPECT_TRUE(Put(*package, u"\\new", text, kZlibFilter));
    ASSERT_TRUE(package->Unload());
    expected[u"\\new"] = text;
    EXPECT_TRUE(Content(*Open("old.vfs", true, c.key)) == expected) << &c - cases;
  }
}

TEST_F(UpgradeTest, MakesAPackageWithoutEntriesUsable) {
  ASSERT_TRUE(Upgrade(OldPackage().Write()));
  auto package = Open("old.vfs", false);
  ASSERT_NE(package, nullptr);
  EXPECT_TRUE(package->CreateFile(u"\\", true, 0, 0) && Put(*package, u"\\f", Text(2'000)));
  ASSERT_TRUE(package->Unload());
  EXPECT_EQ(Content(*Open("old.vfs", true)), (Files{{u"\\f", Text(2'000)}}));
}

TEST_F(UpgradeTest, LeavesWhatItCannotConvertAsItWas) {
  CoderFilter narrow(false);
  const OldPackage good{.entries = {{.name = "d", .is_folder = true}, {"f", "hello", 5, 0}}};
  const auto with = [&](const std::function<void(OldPackage*)>& change) {
    OldPackage package = good;
    change(&package);
    return package.Write();
  };
  const auto patch = [&](size_t at, std::string_view bytes) {
    return good.Write().replace(at, bytes.size(), bytes);
  };
  constexpr size_t kFileRun = kHeadSize + kBlock, kTable = kFileRun + kBlock;
  ASSERT_NE(New()->CreatePackage(Path("new.vfs"), {}), 0u);

  struct Case {
    std::string package;
    uint32_t error;
    std::string log = "";
  };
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
      {patch(67, "\1").replace(kTable + 4, 4, 4, '\0'), kErrorEmptyRecord},
      {patch(kFileRun, "eerf"), kErrorBlockTag,
       "start 0 1 33 65 failed: Upgrade file: \\d\\f failed."},
      {patch(kHeadSize, "daeh"), kErrorBlockTag, "start 0 1 33 65 97 failed: Upgrade FBL failed."},
      {patch(kFileRun + 8, ByteWriter().U32(kFileRun).bytes()), kErrorBlockTag,
       "start 0 1 33 65 failed: Upgrade file: \\d\\f failed."},
  };
  for (const Case& c : cases) {
    EXPECT_FALSE(Upgrade(c.package)) << &c - cases;
    EXPECT_EQ(GetLastError(), c.error) << &c - cases;
    EXPECT_EQ(log_, c.log) << &c - cases;
    EXPECT_TRUE(platform::ReadWholeFile(Path("old.vfs")) == c.package) << &c - cases;
    EXPECT_FALSE(platform::PathExists(Path("old.vfs.upgrade"))) << &c - cases;
  }
}

}  // namespace
}  // namespace pelmo::vfs
