#include "codec/byte_reader.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace pelmo {
namespace {

TEST(ByteReader, ReadsWhatTheWriterWrote) {
  ByteWriter out;
  out.U8(0x81).U16(0x8283).U32(0x84858687).U64(0x88898A8B8C8D8E8F).Bytes("text");
  EXPECT_EQ(out.bytes().substr(1, 2), "\x83\x82") << "little-endian";

  ByteReader in(out.bytes());
  EXPECT_EQ(in.U8(), 0x81u);
  EXPECT_EQ(in.U16(), 0x8283u);
  EXPECT_EQ(in.U32(), 0x84858687u);
  EXPECT_EQ(in.U64(), 0x88898A8B8C8D8E8Fu);
  EXPECT_EQ(in.Text(4), "text");
  EXPECT_EQ(in.left(), 0u);
  EXPECT_TRUE(in.ok());
}

TEST(ByteReader, StaysFailedBehindTheEnd) {
  ByteReader in("abc");
  EXPECT_EQ(in.U32(), 0u);
  EXPECT_EQ(in.U8(), 0u) << "a later field must not be read in place of an earlier one";
  EXPECT_FALSE(in.ok());

  ByteReader huge("abc");
  EXPECT_TRUE(huge.Bytes(UINT64_MAX).empty());
  EXPECT_FALSE(huge.ok());
}

TEST(ByteView, TakesBytesInAnyForm) {
  const std::vector<uint8_t> vector = {'a', 'b'};
  const std::array<std::byte, 2> array = {std::byte{'a'}, std::byte{'b'}};
  for (ByteView view :
       {ByteView("ab"), ByteView(vector), ByteView(array), ByteView(vector.data(), 2)}) {
    EXPECT_EQ(view.size(), 2u);
  }
  EXPECT_EQ(ByteView(array).text(), "ab");
}

}  // namespace
}  // namespace pelmo
