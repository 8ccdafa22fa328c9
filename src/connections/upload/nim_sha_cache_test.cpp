/*
 * Checks that digests are remembered only for files that stayed unchanged during the reading, and
 * that a stop ends the reading early.
 */
#include "upload/nim_sha_cache.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "codec/encoding.h"
#include "platform/process_testing.h"

namespace pelmo {
namespace {

TEST(NimShaCache, KnowsUnchangedFilesOnly) {
  const platform::TestFolder folder;
  const std::string path = folder / "file";
  auto write = [&](const std::string& text) { std::ofstream(path) << text; };
  auto digest = [](const std::string& text, const NimFileState& file) {
    std::istringstream stream(text);
    const auto digests = GetNimDigests(stream, file, {});
    return digests ? digests->whole : "";
  };
  auto sha = [](const std::string& text) { return BytesToLowerHexString(Sha1Digest(text)); };

  write("old");
  const NimFileState before(path);
  // Five bytes after three: the size tells the states apart even when both writes get the same
  // time.
  write("newer");  // while the old bytes are read
  EXPECT_EQ(digest("old", before), sha("old"));
  EXPECT_EQ(digest("newer", NimFileState(path)), sha("newer"));
  // The stream holds other text, so getting the digest of "newer" proves that the remembered one
  // was used.
  EXPECT_EQ(digest("is not read", NimFileState(path)), sha("newer"));
  EXPECT_EQ(digest("text", NimFileState("")), sha("text"));  // no file
}

TEST(NimShaCache, EndsAtTheStop) {
  std::stop_source stop;
  stop.request_stop();
  std::istringstream stream(std::string(3 * kNimSliceSize, 'x'));
  EXPECT_EQ(GetNimDigests(stream, NimFileState(""), stop.get_token()), nullptr);
  // One of the three slices was read before the stop took effect.
  EXPECT_EQ(stream.rdbuf()->in_avail(), 2 * kNimSliceSize);
}

}  // namespace
}  // namespace pelmo
