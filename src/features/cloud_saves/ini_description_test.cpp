/*
 * Checks the comparison of saves, the description file's format and the flat names against fixed
 * tables and texts. The files are written to a `TestFolder`, and a failed comparison prints the
 * name of its case.
 */
#include "cloud_saves/ini_description.h"

#include <gtest/gtest.h>

#include "platform/process_testing.h"

namespace pelmo {
namespace {

using Names = std::vector<std::string>;

// The defaults describe a save that is unchanged, present and shared, so each case spells out only
// what differs.
StorageFileDescription Save(const std::string& version, const std::string& modify = "0",
                            const std::string& remove = "0", const std::string& no_upload = "0") {
  StorageFileDescription file;
  file.Version = version;
  file.Modify = modify;
  file.Remove = remove;
  file.NoUpload = no_upload;
  return file;
}

// The codes are plain numbers, so a changed constant fails here. The versions 9 and 10 would swap
// their results if they were compared as plain text. "removed here" expects the code for an upload
// with both lists empty, since only `has_pending_upload` is set.
TEST(IniDescription, ComparesBothSides) {
  const struct {
    const char* what;
    Descriptions local, cloud;
    uint32_t code;
    Names download, upload;
  } cases[] = {
      {"nothing at all", {}, {}, 0, {}, {}},
      {"changed here", {{"a", Save("3", "1")}}, {{"a", Save("3")}}, 1062013, {}, {"a"}},
      {"new here", {{"a", Save("0", "1")}}, {}, 1062013, {}, {"a"}},
      {"newer there", {{"a", Save("9")}}, {{"a", Save("10")}}, 1062012, {"a"}, {}},
      {"newer here", {{"a", Save("10")}}, {{"a", Save("9")}}, 1062011, {"a"}, {"a"}},
      {"new there", {}, {{"a", Save("1")}, {"b", Save("1", "0", "0", "1")}}, 1062012, {"a"}, {}},
      {"both changed", {{"a", Save("3", "1")}}, {{"a", Save("4")}}, 1062011, {"a"}, {"a"}},
      {"stays here", {{"a", Save("3", "1", "0", "1")}}, {{"a", Save("4")}}, 0, {}, {}},
      {"removed here", {{"a", Save("3", "0", "1")}}, {{"a", Save("3")}}, 1062013, {}, {}},
      {"never known there", {{"a", Save("3", "1", "1")}}, {}, 0, {}, {}},
  };
  // The names are bound in the order of the struct's fields, so the two must be changed together.
  for (const auto& [what, local, cloud, code, download, upload] : cases) {
    const SaveDifferences differences = CompareDescriptions(local, cloud);
    EXPECT_EQ(differences.Code(), code) << what;
    EXPECT_EQ(differences.download, download) << what;
    EXPECT_EQ(differences.upload, upload) << what;
  }
}

// Writing back what was read must give the same bytes, which fixes the order of the keys and the
// line ends. The second part reads a file as another program may write it.
TEST(IniDescription, IsReadAsOtherMachinesWriteIt) {
  const platform::TestFolder folder;
  const std::string path = folder / "description.ini";
  EXPECT_TRUE(ReadDescriptionFile(path)->empty()) << "a missing file";
  const std::string text =
      "[saves\\slot 1.sav]\r\nsize=20\r\nversion=12\r\nmd5=ab\r\nmodify=1\r\nremove=0\r\n"
      "noupload=0\r\ntimestamp=1700000000\r\n";
  // An assertion, because the lines below use the results without checking that there are any.
  ASSERT_TRUE(platform::ReplaceFile(path, text));
  const auto files = ReadDescriptionFile(path);
  EXPECT_EQ(files->at("saves\\slot 1.sav").Timestamp, "1700000000");
  ASSERT_TRUE(WriteDescriptionFile(path, *files));
  EXPECT_EQ(platform::ReadWholeFile(path), text);

  // UTF-16 with a byte order mark, a bare "\n" and the key "Modify" in another case than in
  // `kKeys`. The length of 26 bytes has to be given, because the text contains zero bytes and
  // would otherwise end at the first one.
  ASSERT_TRUE(
      platform::ReplaceFile(path, std::string_view("\xFF\xFE[\0\xE4\0]\0\n\0M\0o\0d\0i\0f\0y\0=\0"
                                                   "1\0",
                                                   26)));
  EXPECT_EQ(ReadDescriptionFile(path)->at("ä").Modify, "1");
  EXPECT_EQ(ReadDescriptionFile(path)->at("ä").Md5, "0") << "a missing key";
}

// The cases cover a "#" inside a folder, which is escaped, one without a folder, which stays, and
// leading or doubled slashes, which are dropped before the name is flattened.
TEST(IniDescription, MakesFlatNames) {
  const std::pair<const char*, const char*> cases[] = {{"saves\\slot#1.sav", "saves#slot#$1.sav"},
                                                       {"slot#1.sav", "slot#1.sav"},
                                                       {"/a//b.sav", "a#b.sav"}};
  for (const auto& [name, flat] : cases) EXPECT_EQ(EscapeServerPath(name), flat);
}

}  // namespace
}  // namespace pelmo
