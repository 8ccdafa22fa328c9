/*
 * Checks the key agreement, the block arithmetic and the refusal to write without a key, and also
 * the time format that log lines and file names use. The curve is checked against a known multiple
 * of its base point, so that two equal mistakes on both sides can't cancel out.
 */
#include "base/log_crypt.h"

#include <gtest/gtest.h>
#include <openssl/err.h>

#include <ctime>

#include "base/log_time.h"

namespace pelmo {
namespace {

template <size_t kSize>
std::string Hex(const std::array<uint8_t, kSize>& bytes) {
  std::string text;
  for (uint8_t byte : bytes)
    text += "0123456789abcdef"[byte >> 4], text += "0123456789abcdef"[byte & 15];
  return text;
}

constexpr std::string_view kTwiceTheBasePoint =
    "c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5"
    "1ae168fea63dc339a3c58419466ceaeef7f632653266d0e1236431a950cfe52a";

TEST(LogKeys, AgreeWithOtherPrograms) {
  // Numbers are big-endian, so a 3 in the last byte is the number 3. Three times twice the base
  // point is six times the base point, whose X is expected below.
  LogPrivateKey three{};
  three.back() = 3;
  std::array<uint8_t, 32> secret;
  ASSERT_TRUE(EcdhSharedSecret(*ReadLogPublicKey(kTwiceTheBasePoint), three, &secret));
  EXPECT_EQ(Hex(secret), "ffff545360959643e166e08fae68f48355a9c2350144701e2ad9b57a0c9b2729");
}

TEST(LogKeys, AgreeWithEachOther) {
  LogPublicKey public_key[2];
  LogPrivateKey private_key[2];
  std::array<uint8_t, 32> secret[2];
  for (int i : {0, 1}) ASSERT_TRUE(EcdhMakeKey(&public_key[i], &private_key[i]));
  for (int i : {0, 1}) ASSERT_TRUE(EcdhSharedSecret(public_key[1 - i], private_key[i], &secret[i]));
  EXPECT_EQ(secret[0], secret[1]);
  EXPECT_NE(public_key[0], public_key[1]);
}

TEST(LogKeys, ComeFromSettings) {
  // One text of each kind: 128 hex digits, an empty one, and one that fails the length check.
  const LogServiceKeys keys = ReadLogServiceKeys({kTwiceTheBasePoint, "", "no key"});
  EXPECT_EQ(Hex(keys[0]), kTwiceTheBasePoint);
  EXPECT_EQ(Hex(keys[1]), kSandboxLogKeys[1]);
  EXPECT_EQ(keys[2], LogPublicKey{});
}

TEST(LogCrypt, HoldsBackWhatFillsNoBlock) {
  LogCrypt crypt({.compress = false}, kDefaultLogServiceKeys);
  std::string out;
  // 13 bytes give one block and carry 5; 3 more fill the second block. The next 5 wait until the
  // final call pads them to 8. A final call with nothing carried adds nothing.
  const std::tuple<std::string_view, bool, size_t> pieces[] = {{"thirteen byte", false, 8},
                                                               {"and", false, 8},
                                                               {"fives", false, 0},
                                                               {"", true, 8},
                                                               {"", true, 0},
                                                               {"1", true, 8}};
  for (const auto& [text, final, size] : pieces) {
    EXPECT_TRUE(crypt.Encrypt(text, &out, final));
    EXPECT_EQ(out.size(), size) << text;
  }
}

TEST(LogCrypt, WritesNothingWithoutAKey) {
  LogServiceKeys no_point = kDefaultLogServiceKeys;
  // One changed bit in X takes the point off the curve.
  no_point[0][5] ^= 1;
  std::string out;
  EXPECT_FALSE(LogCrypt({}, no_point).Encrypt("text", &out));
  // The keys have the indexes 0 to 2, so 3 is refused before any key is made.
  EXPECT_FALSE(LogCrypt({}, kDefaultLogServiceKeys, 3).Encrypt("text", &out));
  EXPECT_EQ(ERR_peek_error(), 0u) << "the host would take it for its own";
}

TEST(LogTime, TakesTheRulesOfStrftimeAndDigitsForTheFraction) {
  const LogTimestamp time{1'591'624'907, 7'654'321};
  // The fraction has nine digits, 007654321. A digit from 1 to 9 behind %f says how many of them
  // to show, and without one it is six. A 0 is no such digit and stays as text, and %% hides the f
  // behind it.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"%f", "007654"}, {"%f3%f", "007007654"}, {"%f9.", "007654321."}, {"%%f", "%f"},
      {"%%%f1", "%0"},  {"%f0", "0076540"},     {"%Y-", "2020-"}};
  for (const auto& [format, expected] : cases) EXPECT_EQ(FormatLogTime(time, format), expected);

  char local[64];
  const time_t seconds = time.seconds;
  std::strftime(local, sizeof local, "%Y-%m-%d_%H-%M-%S.007654 %a %j", std::localtime(&seconds));
  EXPECT_EQ(FormatLogTime(time) + FormatLogTime(time, " %a %j"), local);
  EXPECT_NEAR(static_cast<double>(LogTimeNow().seconds - std::time(nullptr)), 0, 2);
}

}  // namespace
}  // namespace pelmo
