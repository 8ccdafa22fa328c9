#include "codec/tea.h"

#include <gtest/gtest.h>

#include <array>

#include "codec/string_encoder.h"
#include "codec/tea_blocks.h"

namespace pelmo {
namespace {

constexpr std::array<uint8_t, 16> kKey = {'7', '.', '0', '6', '0', '6', '0', '6',
                                          '0', '8', '0', '8', '0', '8', '2', '0'};

std::string FromHex(std::string_view hex) {
  std::string bytes;
  for (size_t i = 0; i < hex.size(); i += 2) {
    bytes += static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
  }
  return bytes;
}

TEST(Tea, ReadsWhatOtherProgramsWrite) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"6a2d52cf16fa79139076b150467cf170", "a"},
      {"c69da3ea14cd59294d7704b4106fd9354fb180c009e457a2", "is_crypt=0"},
  };
  for (const auto& [hex, expected] : cases) {
    EXPECT_EQ(TeaDecrypt(FromHex(hex), kKey), expected);
    std::string text = FromHex(hex);
    EXPECT_TRUE(DecryptString(&text));
    EXPECT_EQ(text, expected);
  }
}

TEST(Tea, ComesBackAtAnyLengthAndLooksDifferentEachTime) {
  for (size_t size = 0; size < 40; ++size) {
    const std::string text(size, 'x');
    const std::string bytes = TeaEncrypt(text, kKey);
    EXPECT_EQ(bytes.size(), (size + 17) / 8 * 8) << size;
    EXPECT_NE(bytes, TeaEncrypt(text, kKey)) << size;
    EXPECT_EQ(TeaDecrypt(bytes, kKey), text) << size;
  }
}

TEST(Tea, RefusesWhatItDidNotMake) {
  const std::string bytes = TeaEncrypt("sixteen and more bytes", kKey);
  for (size_t size : {0, 7, 8, 17}) EXPECT_FALSE(TeaDecrypt(bytes.substr(0, size), kKey)) << size;
  for (size_t i = 0; i < bytes.size(); ++i) {
    std::string damaged = bytes;
    damaged[i] ^= 0x10;
    EXPECT_FALSE(TeaDecrypt(damaged, kKey)) << i;
  }
  EXPECT_FALSE(TeaDecrypt(FromHex("f76ed98149851495050158ff1315210d"), kKey))
      << "tells of more random bytes than it has";
}

TEST(StringEncoder, RefusesEmptyTextsAndKeepsWhatItCannotRead) {
  std::string text;
  EXPECT_FALSE(EncryptString(&text));
  EXPECT_FALSE(DecryptString(&text));
  text = "plain text of 24 bytes..";
  EXPECT_FALSE(DecryptString(&text));
  EXPECT_EQ(text, "plain text of 24 bytes..");
}

TEST(StringEncoder, TakesAKeyOfItsOwn) {
  std::string text = "announcement";
  ASSERT_TRUE(EncryptString(&text));
  SetStringEncoderKey("another key text, longer than needed");
  EXPECT_FALSE(DecryptString(&text));
  SetStringEncoderKey("7.06060608080820");
  EXPECT_TRUE(DecryptString(&text));
  EXPECT_EQ(text, "announcement");
}

TEST(TeaBlocks, EnciphersManyBlocksAsItDoesEachAlone) {
  std::array<uint8_t, 16> key{};
  const auto encipher = [&](const std::string& text) {
    std::string out(text.size(), '\0');
    EncipherTeaBlocks(text.data(), out.data(), text.size(), key);
    return out;
  };
  EXPECT_EQ(encipher(std::string(8, '\0')), FromHex("98f789a883802d18"));
  for (uint8_t i = 0; i < 16; ++i) key[i] = i;
  EXPECT_EQ(encipher(FromHex("0001020304050607")), FromHex("5197dfca3f652f37"));

  std::string text, expected;
  for (int block = 0; block < 80; ++block) {
    EXPECT_EQ(encipher(text), expected) << block;
    const std::string next = std::to_string(10'000'000 + block * 12'345);
    text += next;
    expected += encipher(next);
  }
}

}  // namespace
}  // namespace pelmo
