/*
 * Writes sequences to a file in a test folder and compares its bytes with groups built by hand,
 * both grouped by package and in plain opening order.
 */
#include "vfs/file_sequence.h"

#include <gtest/gtest.h>

#include "codec/byte_reader.h"
#include "platform/file.h"
#include "platform/process_testing.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

class FileSequenceTest : public platform::FolderTest {
 protected:
  std::string Written(const FileSequence& sequence, bool group_by_package) {
    return sequence.WriteFile(path_, group_by_package) ? *platform::ReadWholeFile(path_) : "failed";
  }

  const std::u16string path_ = platform::Utf8ToWide(Path("sequence"));
};

std::string Group(const PackageUuid& package, std::initializer_list<uint32_t> files) {
  ByteWriter out;
  out.Bytes(package).U32(static_cast<uint32_t>(files.size()));
  for (uint32_t file : files) out.U32(file);
  return out.Take();
}

TEST_F(FileSequenceTest, WritesFirstOpeningsInOrderOrByPackage) {
  // The uuid of a sorts behind that of b, yet a is opened first, so the expected order shows that
  // groups follow the opening and not the uuid.
  const PackageUuid a = {9}, b = {1};
  FileSequence sequence;
  EXPECT_EQ(Written(sequence, true), "DATA");

  sequence.Record(a, 5);
  sequence.Record(a, 7);
  sequence.Record(a, 5);
  sequence.Record(b, 3);
  sequence.Record(a, 9);
  // The next two writes must replace the file although it is read-only.
  ASSERT_TRUE(platform::SetFileAttributes(path_, platform::kAttributeReadOnly));
  EXPECT_EQ(Written(sequence, true), "DATA" + Group(a, {5, 7, 9}) + Group(b, {3}));
  EXPECT_EQ(Written(sequence, false), "DATA" + Group(a, {5, 7}) + Group(b, {3}) + Group(a, {9}));

  sequence.Clear();
  EXPECT_EQ(Written(sequence, false), "DATA");
}

TEST_F(FileSequenceTest, TellsNoMorePackagesApartThanItsNumbersDo) {
  FileSequence sequence;
  for (int i = 0; i < 300; ++i) {
    // The second byte keeps uuids distinct beyond 255: 256 becomes {0, 1}.
    sequence.Record({static_cast<uint8_t>(i), static_cast<uint8_t>(i >> 8)}, 1);
  }
  // The mark takes 4 bytes, and each of the 256 groups has a uuid of 16, a count of 4 and one
  // index of 4.
  EXPECT_EQ(Written(sequence, true).size(), 4u + 256 * 24);
}

}  // namespace
}  // namespace pelmo::vfs
