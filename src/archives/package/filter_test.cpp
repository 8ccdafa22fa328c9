/*
 * Checks the filters in three ways: data survives encoding and decoding, the encoded bytes have
 * the expected layout, and unusable keys, seeds and inputs are refused with the right error code.
 */
#include "package/filter.h"

#include <gtest/gtest.h>

#include <string>

#include "codec/byte_reader.h"
#include "package/error.h"

namespace pelmo::vfs {
namespace {

std::string Text(const Buffer& buffer) { return std::string(ByteView(buffer).text()); }

TEST(Filter, GivesBackWhatItWasGiven) {
  RWFilterMgr filters;
  ASSERT_TRUE(filters.Init("k"));
  // `narrow` gets seed 4 while `wide` keeps seed 0 from its constructor, so two alphabets are
  // covered.
  CoderFilter narrow(false), wide(true);
  ASSERT_TRUE(narrow.SetSeedID(4));
  IRWFilter* const all[] = {filters.GetFilter(kZlibFilter), filters.GetFilter(kLzmaFilter),
                            filters.GetFilter(kAesFilter), &narrow, &wide};
  std::string calls;  // as in x86 code: the branch converter helps
  // Each call takes 5 bytes and its distance shrinks by 5, so all of them lead to the same target,
  // 90,005. With absolute targets the data repeats, which compresses better.
  for (uint32_t i = 0; i < 4'000; ++i) calls += ByteWriter().U8(0xE8).U32(90'000 - 5 * i).Take();

  for (const std::string& data : {std::string("x"), std::string(70'000, '\0'), calls}) {
    for (IRWFilter* filter : all) {
      Buffer encoded, decoded;
      ASSERT_TRUE(filter->Encode(ByteView(data), &encoded));
      // The zlib and LZMA filters need the size; AES and the coder ignore it.
      ASSERT_TRUE(filter->Decode(encoded, &decoded, static_cast<uint32_t>(data.size())));
      EXPECT_TRUE(Text(decoded) == data);
      EXPECT_FALSE(filter->Encode({}, &encoded));
      EXPECT_EQ(GetLastError(), kErrorFilterInput);
    }
  }
}

TEST(Filter, WritesTheDocumentedLayouts) {
  AESFilter aes;
  ASSERT_TRUE(aes.SetKey("secret"));
  Buffer out;
  // Input size, then output size and last byte. 17 bytes need two blocks: 32 and the count byte
  // make 33, with 15 zeros filled in.
  const std::pair<size_t, std::pair<size_t, int>> cases[] = {
      {5, {17, 11}}, {16, {17, 0}}, {17, {33, 15}}};
  for (const auto& [size, expected] : cases) {
    ASSERT_TRUE(aes.Encode(ByteView(std::string(size, 'x')), &out));
    EXPECT_EQ(out.size(), expected.first);
    EXPECT_EQ(Text(out).back(), expected.second);
  }

  ASSERT_TRUE(LZMAFilter().Encode(ByteView("hello hello hello"), &out));
  // After the converter byte come one byte of properties, four of dictionary size and eight of
  // original size, here the 17 characters of the text.
  ByteReader head(out);
  EXPECT_LE(head.U8(), 1);
  EXPECT_EQ(head.U8(), 0x5D);
  EXPECT_EQ(head.U32(), 16u << 20) << "whatever the encoder needed";
  EXPECT_EQ(head.U64(), 17u);
}

TEST(Filter, RefusesWhatItCannotDecode) {
  AESFilter aes;
  EXPECT_FALSE(aes.SetKey(std::string(33, 'k')));
  EXPECT_EQ(GetLastError(), kErrorInvalidArgument);
  ASSERT_TRUE(aes.SetKey("k"));
  ZlibFilter zlib;
  LZMAFilter lzma;
  CoderFilter narrow(false), wide(true);
  EXPECT_FALSE(narrow.SetSeedID(5));
  EXPECT_EQ(GetLastError(), kErrorCoderSeed);
  Buffer encoded;
  ASSERT_TRUE(zlib.Encode(ByteView(std::string(100, 'z')), &encoded));
  const std::string deflated = Text(encoded);
  ASSERT_TRUE(lzma.Encode(ByteView(std::string(100, 'l')), &encoded));
  const std::string packed = Text(encoded);

  struct Case {
    IRWFilter& filter;
    std::string data;
    uint32_t size;
    uint32_t error;
  };
  // For AES, 16 bytes lack the count byte, 18 leave a remainder of 2, and a count of 0x10 exceeds
  // the 15 allowed. For LZMA, 13 bytes are one short of converter byte and head, while 16 keep
  // these and cut the stream. In the last case the second byte of a wide symbol isn't zero.
  const Case cases[] = {
      {aes, std::string(16, 'x'), 0, kErrorFilterInput},
      {aes, std::string(18, 'x'), 0, kErrorFilterInput},
      {aes, std::string(17, '\x10'), 0, kErrorFilterInput},
      {zlib, deflated, 0, kErrorNoExpectedSize},
      {zlib, deflated, 99, kErrorZlibDecode},
      {zlib, deflated.substr(0, 5), 100, kErrorZlibDecode},
      {lzma, packed, 0, kErrorNoExpectedSize},
      {lzma, packed, 99, kErrorLzmaTooLarge},
      {lzma, packed.substr(0, 13), 100, kErrorLzmaHead},
      {lzma, packed.substr(0, 16), 100, kErrorLzmaDecode},
      {lzma, "\2" + packed.substr(1), 100, kErrorLzmaDecode},
      {narrow, "012", 0, kErrorFilterInput},
      {narrow, "0!", 0, kErrorCoderSymbol},
      {wide, "0123", 0, kErrorCoderSymbol},
  };
  for (const Case& c : cases) {
    Buffer out;
    // Cleared so that a code left by the previous case can't pass for this one. The pointer
    // difference prints the index of the failing case.
    SetLastError(kErrorNone);
    EXPECT_FALSE(c.filter.Decode(ByteView(c.data), &out, c.size)) << &c - cases;
    EXPECT_EQ(GetLastError(), c.error) << &c - cases;
  }
}

}  // namespace
}  // namespace pelmo::vfs
