/*
 * Pins down the encoded form of a package's head byte by byte and checks that decoding undoes
 * encoding. The tests build a head, encode it into a buffer of the largest possible size and read
 * it back whole, cut short or with changed bytes. The expected bytes stand here as literals, so a
 * change of layout fails even if encoder and decoder still agree with each other.
 */
#include "bus/head.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "codec/encoding.h"

namespace pelmo::bus {
namespace {

MlaneHead DataHead() {
  MlaneHead head{};
  head.BodyLen = 4;
  head.Dst = 0x0200000A;
  head.Src = 0x0100000A;
  head.Flag = MLANE_HEAD_FLAG_WITH_ROUTE;
  head.ExtHead.DataHead.Route = 1;
  head.ExtHead.DataHead.RouteAddr[0] = head.Src;
  return head;
}

// Takes the head by value: what encoding fills in stays in this copy, whose HeadLen tells how much
// of the buffer is used.
std::span<const std::byte> Encode(MlaneHead head, std::span<std::byte, kMaxEncodedHead> buffer) {
  EXPECT_EQ(mlane_encode_head(head, buffer), kMlaneOk);
  return buffer.first(head.HeadLen);
}

TEST(MlaneHead, HasTheBytesThatOthersRead) {
  std::array<std::byte, kMaxEncodedHead> buffer{};
  // Numbers are big-endian, so the body length 4 reads 00000004. The second byte, 0x34, is the
  // length 52: 26 fixed bytes, 2 for Route and IsDyed, 4 for one address, 16 for the time and 4
  // for ExtendFlag.
  EXPECT_EQ(
      BytesToHexString(Encode(DataHead(), buffer)),
      "02343706000000040200000A0100000A0000000001000000000001000100000A" + std::string(40, '0'));
  EXPECT_EQ(BytesToHexString(CounterfeitPackage()),
            "02303002" + std::string(32, '0') + "10" + std::string(54, '0'));
}

TEST(MlaneHead, ComesBackInEveryForm) {
  MlaneHead dyed = DataHead();
  mlane_dye_pkg(dyed, nullptr, 1);
  dyed.ExtHead.DataHead.Route = 32;
  dyed.ExtHead.DataHead.RouteAddr[31] = -5;
  dyed.Flag |= MLANE_HEAD_FLAG_WITH_TIMESTAMP;
  dyed.TimeStamp = {-1'700'000'000'000, 999'999, 7};
  dyed.ExtendFlag = MLANE_HEARTBEAT_MSG_TYPE_QUIT;
  MlaneHead syn{};
  syn.Cmd = 1;
  syn.ExtHead.SynHead = {1, 2};
  MlaneHead syn_v2{};
  syn_v2.Cmd = MLANE_HEAD_CMD_HANDSHAKE_CLI_SYN_V2;
  syn_v2.ExtHead.SynHeadV2 = {1, 0xFEDCBA98, 65535, 0x0123456789ABCDEF};

  // DyedID takes space only in a dyed head: 26 + 2 + 4 + 32 * 4 + 20 = 180, which is the maximum.
  const std::pair<MlaneHead, size_t> cases[] = {
      {DataHead(), 52}, {dyed, kMaxEncodedHead}, {syn, 48}, {syn_v2, 61}};
  for (auto [head, length] : cases) {
    std::array<std::byte, kMaxEncodedHead> buffer{};
    ASSERT_EQ(mlane_encode_head(head, buffer), kMlaneOk);
    EXPECT_EQ(head.HeadLen, length);
    MlaneHead read{};
    ASSERT_EQ(mlane_decode_head(read, std::span(buffer).first(length)), kMlaneOk);
    // Raw memory can be compared because the structs are packed and both heads start zeroed,
    // including the union's unused bytes.
    EXPECT_EQ(std::memcmp(&read, &head, sizeof head), 0) << length;
    for (size_t size = 0; size < length; ++size) {
      EXPECT_EQ(mlane_decode_head(read, std::span(buffer).first(size)), kMlaneHeadNotUnpacked);
    }
  }
}

TEST(MlaneHead, IsCheckedWhereItSaysWhatFollows) {
  std::array<std::byte, kMaxEncodedHead> buffer{};
  const size_t size = Encode(DataHead(), buffer).size();
  MlaneHead read{};
  for (size_t bit = 8; bit < 8 * size; ++bit) {
    buffer[bit / 8] ^= std::byte{1} << bit % 8;
    const MlaneResult result = mlane_decode_head(read, std::span(buffer).first(size));
    // The check sum covers the 20 bytes before the flags. A flipped bit behind them may still
    // cause another error, such as a bad route.
    EXPECT_EQ(result == kMlaneBadCheckSum, bit / 8 < kFlagOffset) << bit;
    buffer[bit / 8] ^= std::byte{1} << bit % 8;
  }

  MlaneHead head = DataHead();
  head.ExtHead.DataHead.Route = 33;
  EXPECT_EQ(mlane_encode_head(head, buffer), kMlaneBadRoute);
  Encode(DataHead(), buffer);
  // Byte 26 is Route. It lies behind the checked bytes, so the sum still holds and the route count
  // itself must be refused.
  buffer[26] = std::byte{33};
  EXPECT_EQ(mlane_decode_head(read, buffer), kMlaneBadRoute);
}

TEST(MlaneHead, OfTheFirstVersionHasNoTime) {
  std::array<std::byte, kMaxEncodedHead> buffer{};
  MlaneHead head{};
  head.Flag = MLANE_HEAD_FLAG_WITH_TIMESTAMP;
  head.ExtendFlag = 5;
  Encode(head, buffer);
  // Going from version 2 to 1 changes the bits 2 ^ 1 = 3. The sum is an XOR, so the same bits
  // change in its low byte, which is byte 3.
  buffer[0] = std::byte{1};
  buffer[3] ^= std::byte{3};  // the check sum
  MlaneHead read{};
  ASSERT_EQ(mlane_decode_head(read, std::span(buffer).first(28)), kMlaneOk);
  EXPECT_EQ(read.Flag, 0);
  EXPECT_EQ(read.ExtendFlag, 0);
}

TEST(MlaneHead, IsDyedWithANewNumberOrThatOfAnotherPackage) {
  MlaneHead first = DataHead(), second = DataHead(), third = DataHead();
  mlane_dye_pkg(first, nullptr, 1);
  mlane_dye_pkg(second, nullptr, 1);
  EXPECT_EQ(second.ExtHead.DataHead.DyedID, first.ExtHead.DataHead.DyedID + 1);
  // Without a reference there is no number to take over, and the head stays undyed.
  mlane_dye_pkg(third, nullptr, 2);
  EXPECT_EQ(third.ExtHead.DataHead.IsDyed, 0);
  mlane_dye_pkg(third, &first, 2);
  EXPECT_EQ(third.ExtHead.DataHead.DyedID, first.ExtHead.DataHead.DyedID);
}

TEST(MlaneErrorString, KnowsTheBusesCodes) {
  const std::pair<uint32_t, std::string_view> cases[] = {
      {0, "没有错误"},
      {5, "没有错误"},
      {0x82010445, "zookeeper鉴权失败"},
      {0x82010417, "mlane发送消息通道已满，不能再发送数据"},
      {0x82010446, "未知错误"},
      {0xFFFFFFFF, "未知错误"},
      {0x820103FF, "未知错误"}};
  // The cast makes the codes from 0x80000000 up negative. 5 stays positive and counts as no error.
  for (const auto& [code, text] : cases) {
    EXPECT_EQ(mlane_error_string(static_cast<int32_t>(code)), text) << code;
  }
}

}  // namespace
}  // namespace pelmo::bus
