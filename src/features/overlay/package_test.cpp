/*
 * Builds packages from envelopes and checks their bytes at fixed offsets. BytesOf takes the two
 * steps of a caller, looking up the command and filling the package, and turns either refusal into
 * an empty string. The offsets are written out here and not taken from the table, so moving a
 * tested field there fails a test.
 */
#include "overlay/package.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "core/platform_info.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

// Eight different bytes, so a wrong order or a lost half shows.
constexpr uint64_t kGame = 0x0102030405060708;

std::string BytesOf(const GameMessage& envelope) {
  OverlayPackage package;
  const OverlayCommand* command = FindOverlayCommand(envelope.cmd());
  if (command == nullptr || !FillOverlayPackage(*command, envelope, &package)) return "";
  return {reinterpret_cast<const char*>(package.data()), kOverlayPackageSize};
}

// Fills the low bytes of `number`, which is right on a little-endian system; `size` is at most 8.
uint64_t NumberAt(const std::string& bytes, size_t offset, size_t size = 4) {
  uint64_t number = 0;
  std::memcpy(&number, bytes.data() + offset, size);
  return number;
}

GameMessage Envelope(OrvaCommands command) {
  GameMessage envelope;
  envelope.set_cmd(command);
  return envelope;
}

TEST(OverlayPackage, HoldsNothingButItsFields) {
  GameMessage envelope = Envelope(ORVA_GT_CLOSE_BROWSER_REQUEST);
  envelope.mutable_close_browser_request()->set_game_id(kGame);
  envelope.mutable_close_browser_request()->set_browser_id(0x11223344);
  const std::string bytes = BytesOf(envelope);
  ASSERT_EQ(bytes.size(), 11'656u);
  // The length is given because the text contains zeros. 0x7535 at 4 is command 30005, and 0x2D88
  // at 16 is the size 11,656. The comparison stops before offset 24, where the tick count differs
  // from run to run.
  EXPECT_EQ(bytes.substr(0, 24),
            std::string("\0\0\0\0\x35\x75\0\0\0\0\0\0\0\0\0\0\x88\x2D\0\0\0\0\0\0", 24));
  EXPECT_EQ(bytes.substr(28, 12), "\x08\x07\x06\x05\x04\x03\x02\x01\x44\x33\x22\x11");
  EXPECT_EQ(bytes.find_first_not_of('\0', 40), bytes.npos);
}

TEST(OverlayPackage, PutsEachKindOfFieldInItsPlace) {
  GameMessage page = Envelope(ORVA_GT_CREATE_BROWSER_REQUEST);
  auto& request = *page.mutable_create_browser_request();
  request.set_game_id(kGame);
  request.set_url("http://elsewhere.test/");
  request.set_window_type(::orva::orva_common_protocol::ORVA_BROWSER_WINDOW_PURCHASE);
  request.set_has_refresh_button(true);
  const std::string created = BytesOf(page);
  EXPECT_STREQ(created.c_str() + 48, "http://elsewhere.test/");
  EXPECT_EQ(NumberAt(created, 2096), 2u);
  EXPECT_EQ(NumberAt(created, 2100), 0u);
  EXPECT_EQ(NumberAt(created, 2104), 1u);

  GameMessage language = Envelope(ORVA_GT_CHANGE_INPUT_LANGUAGE_RESPONSE);
  auto& change = *language.mutable_input_language_change_response();
  change.set_game_id(kGame);
  change.set_language_id(9);
  // The inner message repeats the game and the language with other values, 1 and 7. They must not
  // reach the package: only `state` is taken from it.
  change.mutable_language_state()->set_game_id(1);
  change.mutable_language_state()->set_language_id(7);
  change.mutable_language_state()->set_state(3);
  const std::string changed = BytesOf(language);
  EXPECT_EQ(NumberAt(changed, 44, 8), kGame);
  EXPECT_EQ(NumberAt(changed, 52), 9u) << "the outer one";
  EXPECT_EQ(NumberAt(changed, 56), 3u);

  GameMessage tips = Envelope(ORVA_GT_SHOW_USERSPACE_TIPS);
  tips.mutable_show_userspace_tips()->set_sw_id(5);
  tips.mutable_show_userspace_tips()->set_orva_id(6);
  EXPECT_EQ(NumberAt(BytesOf(tips), 36, 8), 6u);
  EXPECT_EQ(NumberAt(BytesOf(tips), 44, 8), 5u);
}

TEST(OverlayPackage, SaysInWhichLanguageTextIsAskedFor) {
  GameMessage envelope = Envelope(ORVA_GT_SHOW_SOFT_KEYBOARD);
  // The language the game asks for, the platform's, and the number expected at 4168. The game's
  // own choice wins, and ZH_hk shows that case doesn't matter.
  const std::tuple<uint32_t, const char*, uint32_t> cases[] = {
      {3, "zh_CN", 3}, {0, "zh_CN", 1}, {0, "ZH_hk", 2}, {0, "en_US", 0}};
  for (const auto& [asked, platform, expected] : cases) {
    OrvaPlatformInfo::Instance().SetPlatformLanguage(platform);
    envelope.mutable_show_soft_keyboard()->set_show_text_language(asked);
    EXPECT_EQ(NumberAt(BytesOf(envelope), 4168), expected) << platform;
  }
  envelope.clear_show_soft_keyboard();
  EXPECT_FALSE(BytesOf(envelope).empty()) << "stands for its defaults";
}

TEST(OverlayPackage, TakesTwoDialogs) {
  GameMessage envelope = Envelope(ORVA_GT_DISPLAY_CROSS_DIALOG);
  auto& dialog = *envelope.mutable_display_cross_dialog();
  // Both parameters are set, so the result shows that the type picks one: 11 for type 1, 12 for
  // type 8.
  dialog.mutable_friend_list()->set_backup(11);
  dialog.mutable_live_commenting()->set_game_playing_state(12);
  for (const auto& [type, parameter] : {std::pair(1, 11u), {8, 12u}}) {
    dialog.set_cross_type(static_cast<::orva::orva_common_protocol::OrvaCrossType>(type));
    const std::string bytes = BytesOf(envelope);
    EXPECT_EQ(NumberAt(bytes, 44), 4u);
    EXPECT_EQ(NumberAt(bytes, 48), parameter);
  }
  dialog.set_cross_type(::orva::orva_common_protocol::CROSS_FRIEND_INVITE_TIPS_REQUEST);
  EXPECT_EQ(BytesOf(envelope), "");
}

TEST(OverlayPackage, IsRefusedRatherThanWrong) {
  EXPECT_EQ(BytesOf(Envelope(ORVA_GT_CREATE_BROWSER_REQUEST)), "") << "without a request";
  EXPECT_EQ(BytesOf(Envelope(ORVA_GT_CREATE_IM_CHANNEL_REQUEST)), "") << "not for the overlay";

  GameMessage page = Envelope(ORVA_GT_NAVIGATE_REQUEST);
  // 9 bytes and 2038 more make 2047, the longest address that fits with its ending zero; the last
  // one lands at 40 + 2046. The host is none of the platform's, so nothing is added.
  page.mutable_navigate_web_request()->set_url("http://a/" + std::string(2038, 'x'));
  EXPECT_EQ(BytesOf(page).at(40 + 2046), 'x');
  page.mutable_navigate_web_request()->mutable_url()->push_back('x');
  EXPECT_EQ(BytesOf(page), "") << "half an address";
  // The length 11 keeps the zero, and the b after it, in the text.
  page.mutable_navigate_web_request()->set_url(std::string("http://a/\0b", 11));
  EXPECT_EQ(BytesOf(page), "") << "half an address";

  GameMessage text = Envelope(ORVA_GT_SHOW_SOFT_KEYBOARD);
  // The room for 2047 bytes would take just one of the last character's three, so that character
  // is left out whole.
  text.mutable_show_soft_keyboard()->set_tips_text(std::string(2046, 'x') + "你");
  EXPECT_EQ(std::strlen(BytesOf(text).c_str() + 2092), 2046u) << "no part of a character";
  text.mutable_show_soft_keyboard()->set_original_text(std::string(2048, 'x'));
  EXPECT_EQ(BytesOf(text), "") << "the game would get back half of its text";
}

}  // namespace
}  // namespace pelmo
