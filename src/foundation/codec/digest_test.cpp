/*
 * Checks the digest functions against fixed values, against each other and against input that
 * cannot be read. The file functions read a file written by the fixture and must agree with the
 * functions that take the same bytes directly. The slice list is computed from string streams, one
 * of which breaks off midway, so that the running states, the final digest and the empty result
 * are all covered.
 */
#include "codec/digest.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "codec/encoding.h"
#include "platform/process_testing.h"

namespace pelmo {
namespace {

class DigestFiles : public platform::FolderTest {
 protected:
  // The temporary stream is closed at the end of its statement, so the content is written out
  // before the path is returned. A second call replaces the content of the first.
  std::string Write(std::string_view content) const {
    std::ofstream(Path("file"), std::ios::binary) << content;
    return Path("file");
  }
};

TEST(Digest, KnowsThePublishedValues) {
  EXPECT_EQ(Md5HexOfString(""), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(Md5HexOfString("abc"), "900150983cd24fb0d6963f7d28e17f72");
  EXPECT_EQ(BytesToHexString(Sha1Digest("abc")), "A9993E364706816ABA3E25717850C26C9CD0D89D");
  EXPECT_EQ(BytesToLowerHexString(Sha256OfString("abc")),
            "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST_F(DigestFiles, AreReadWhole) {
  // 300,001 bytes are 4,687 blocks of 64 and 33 bytes more, so the digest ends with a partial
  // block.
  const std::string long_text(300'001, 'x');
  for (std::string_view content : {std::string_view("abc"), std::string_view(long_text)}) {
    const std::string path = Write(content);
    EXPECT_EQ(Md5HexOfFile(path), Md5HexOfString(content));
    EXPECT_EQ(Sha1HexOfFile(path), BytesToHexString(Sha1Digest(content)));
    std::stop_source stop;
    // Stopped before the call, so the result must be empty although the file is readable.
    stop.request_stop();
    EXPECT_EQ(Sha1HexOfFile(path, stop.get_token()), "");
  }
}

TEST_F(DigestFiles, GiveNothingWhenTheyCannotBeRead) {
  const std::string empty = Write("");
  EXPECT_EQ(Md5HexOfFile(empty), Md5HexOfString(""));
  EXPECT_EQ(Sha1HexOfFile(empty), "");
  // On Linux this file opens, but reading it at address 0 fails, so the error comes only after the
  // opening.
  const std::string fails_while_it_is_read = "/proc/self/mem";
  for (const std::string& path : {Path("no such file"), folder_, fails_while_it_is_read}) {
    EXPECT_EQ(Md5HexOfFile(path), "") << path;
    EXPECT_EQ(Sha1HexOfFile(path), "") << path;
  }
}

TEST(SliceSha1List, HoldsTheRunningStateOfEachSlice) {
  constexpr uint32_t kSlice = 1'048'576;
  // Two and a half slices: 2 * 1,048,576 + 524,288 bytes.
  const std::string content(2'621'440, 'a');
  std::istringstream stream(content);
  std::map<uint64_t, SliceSha1> slices;
  std::vector<uint64_t> progress;
  const std::string whole =
      ComputeSliceSha1List(stream, kSlice, &slices, [&](uint64_t total, uint64_t done) {
        EXPECT_EQ(total, content.size());
        progress.push_back(done);
      });

  EXPECT_EQ(whole, BytesToLowerHexString(Sha1Digest(content)));
  EXPECT_EQ(progress, (std::vector<uint64_t>{kSlice, 2 * kSlice, content.size()}));
  // Has to come before the lookups below, because operator[] would add a slice that is missing.
  ASSERT_EQ(slices.size(), 3u);
  EXPECT_EQ(slices[0].sha1, "0a560be70dd43f123a08f3519016b87dfc0a1eb6");
  EXPECT_EQ(slices[kSlice].sha1, "d7a690d1b94baf0819425a2fd7530988754204d2");
  EXPECT_EQ(slices[kSlice].size, kSlice);
  EXPECT_EQ(slices[2 * kSlice].offset, 2 * kSlice);
  EXPECT_EQ(slices[2 * kSlice].size, 524'288u);
  EXPECT_EQ(slices[2 * kSlice].sha1, whole);
}

TEST(SliceSha1List, PutsTheDigestIntoTheLastFullSlice) {
  // The text ends exactly with the second slice of 64. No empty third slice may follow, and the
  // second must hold the finished digest, not the running state.
  std::istringstream stream(std::string(128, 'a'));
  std::map<uint64_t, SliceSha1> slices;
  const std::string whole = ComputeSliceSha1List(stream, 64, &slices);
  ASSERT_EQ(slices.size(), 2u);
  EXPECT_EQ(slices[64].sha1, whole);
}

TEST(SliceSha1List, IsEmptyWhenThereIsNoWholeStream) {
  struct FailingDisk : std::stringbuf {
    using std::stringbuf::stringbuf;
    // An istream catches what its buffer throws and sets badbit, so this shows up as a failed read
    // once 128 characters or fewer are left.
    std::streamsize xsgetn(char* out, std::streamsize size) override {
      if (in_avail() <= 128) throw std::ios_base::failure("read error");
      return std::stringbuf::xsgetn(out, size);
    }
  } disk(std::string(256, 'a'));
  std::istream broken(&disk);
  std::istringstream empty, whole(std::string(256, 'a'));
  const std::tuple<const char*, std::istream*, uint32_t> cases[] = {
      {"empty", &empty, 64},
      {"breaks off", &broken, 64},
      {"slices end within a block", &whole, 100},
      {"no slices", &whole, 0}};
  for (const auto& [why, stream, slice_size] : cases) {
    // The entry put in beforehand shows that a failed call also empties the map.
    std::map<uint64_t, SliceSha1> slices = {{7, {}}};
    EXPECT_EQ(ComputeSliceSha1List(*stream, slice_size, &slices), "") << why;
    EXPECT_TRUE(slices.empty()) << why;
  }
}

}  // namespace
}  // namespace pelmo
