#include "service/pb_authentication.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "codec/encoding.h"
#include "codec/tea.h"
#include "orva/share/proto/orva_common_message.pb.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

constexpr BodyKey kGameKey = {1, 2, 3}, kAccountKey = {4, 5, 6};

OrvaServiceGameTicket GameTicket(std::string_view bytes) {
  OrvaServiceGameTicket ticket;
  ticket.game_id = 2000123;
  ticket.user_id = 700001;
  ticket.key_id = 7;
  ticket.body_key = kGameKey;
  ticket.ticket_length = static_cast<uint16_t>(bytes.size());
  std::ranges::copy(bytes, ticket.ticket.begin());
  return ticket;
}

OrvaServiceTicket AccountTicket(std::string_view bytes, std::string_view region) {
  OrvaServiceTicket ticket;
  ticket.user_id = 900001;
  ticket.body_key = kAccountKey;
  ticket.ticket_length = static_cast<uint16_t>(bytes.size());
  std::ranges::copy(bytes, ticket.ticket.begin());
  ticket.agent_client_type = 2;
  ticket.client_type = 99;  // there is no such type
  ticket.login_account_type = 7;
  std::ranges::copy(region, ticket.home_region.begin());
  return ticket;
}

::orva::Credential Decode(const std::string& text) {
  ::orva::Credential credential;
  EXPECT_TRUE(credential.ParseFromString(Common::Base64Decode(text)));
  return credential;
}

TEST(ContentLengthCrc, IsThatOfTheDigits) {
  const std::pair<size_t, uint32_t> cases[] = {
      {123, 2286445522}, {0, 4108050209}, {16, 1212055764}};
  for (const auto& [length, crc] : cases) EXPECT_EQ(ContentLengthCrc(length), crc) << length;
}

TEST(PbAuthentication, ShowsTheGamesTicketElseTheAccounts) {
  ServiceInvoke::SetGameTicket({});
  ServiceInvoke::SetOrvaTicket({});
  PbAuthentication nobody(true, nullptr);
  EXPECT_EQ(nobody.GetCredential(1), "");
  EXPECT_FALSE(nobody.EncryptBody("body"));
  EXPECT_FALSE(nobody.DecryptBody(TeaEncrypt("body", BodyKey{})));

  ServiceInvoke::SetOrvaTicket(AccountTicket("account's", "CN"));
  PbAuthentication account(true, nullptr);
  ServiceInvoke::SetGameTicket(GameTicket("game's"));
  PbAuthentication game(true, nullptr);

  ::orva::Credential credential = Decode(account.GetCredential(1));
  EXPECT_EQ(credential.ShortDebugString(),
            R"(userid: 900001 userid_type: EnumUserIdTypeHvbId gameid: 0 )"
            R"(encrypted_hvb_ticket: "account\'s" )"
            R"(agent_client_type: EnumAgentClientTypePelmoClientHK personal_home_region: "CN" )"
            R"(login_account_type: EnumLoginAccountTypePhone)");
  credential = Decode(game.GetCredential(1));
  EXPECT_EQ(credential.ShortDebugString(),
            R"(userid: 700001 userid_type: EnumUserIdTypeOrvaId gameid: 2000123 keyid: 7 )"
            R"(encrypted_game_ticket: "game\'s")");
  EXPECT_EQ(TeaDecrypt(*account.EncryptBody("body"), kAccountKey), "body");
  EXPECT_EQ(TeaDecrypt(*game.EncryptBody("body"), kGameKey), "body");
}

TEST(PbAuthentication, BelievesNoLengthThatIsTooLong) {
  OrvaServiceGameTicket game = GameTicket("game's");
  for (uint16_t length : {0, 1025, 0xFFFF}) {
    game.ticket_length = length;
    const ::orva::Credential credential = Decode(PbAuthentication(true, &game).GetCredential(1));
    EXPECT_FALSE(credential.has_keyid() || credential.has_encrypted_game_ticket()) << length;
  }
  OrvaServiceTicket account = AccountTicket("", std::string(24, 'x'));  // without a zero
  account.ticket_length = 257;
  ServiceInvoke::SetOrvaTicket(account);
  ServiceInvoke::SetGameTicket({});
  const ::orva::Credential credential = Decode(PbAuthentication(true, nullptr).GetCredential(1));
  EXPECT_EQ(credential.encrypted_hvb_ticket(), "");
  EXPECT_EQ(credential.personal_home_region(), std::string(24, 'x'));
}

TEST(PbAuthentication, ReadsNoBodyUnderAnotherKeyAndNoEmptyOne) {
  const OrvaServiceGameTicket ticket = GameTicket("game's");
  const PbAuthentication call(true, &ticket);
  EXPECT_EQ(call.DecryptBody(TeaEncrypt("reply", kGameKey)), "reply");
  EXPECT_FALSE(call.DecryptBody(TeaEncrypt("reply", kAccountKey)));
  EXPECT_FALSE(call.DecryptBody(TeaEncrypt("", kGameKey)));
}

TEST(PbAuthentication, VouchesForPlainBodies) {
  const OrvaServiceGameTicket ticket = GameTicket("game's");
  const ::orva::Credential credential = Decode(PbAuthentication(false, &ticket).GetCredential(16));
  ::orva::TicketValidator validator;
  const auto plain = TeaDecrypt(credential.encrypted_validator(), kGameKey);
  ASSERT_TRUE(plain && validator.ParseFromString(*plain));
  EXPECT_EQ(validator.userid(), 700001);
  EXPECT_EQ(validator.gameid(), 2000123);
  EXPECT_EQ(validator.random(), credential.random());
  EXPECT_EQ(validator.content_len_crc(), 1212055764);
}

TEST(PbAuthentication, TakesOnlyAPlainReplyThatIsVouchedFor) {
  const OrvaServiceGameTicket ticket = GameTicket("game's");
  PbAuthentication call(false, &ticket);
  call.GetCredential(16);

  const auto reply_header = [](const std::function<void(::orva::TicketValidator&)>& change,
                               const BodyKey& key = kGameKey) {
    ::orva::TicketValidator validator;
    validator.set_random(5);
    validator.set_userid(700001);
    validator.set_gameid(2000123);
    validator.set_content_len_crc(ContentLengthCrc(123));
    change(validator);
    ::orva::Credential credential;
    credential.set_userid(700001);
    credential.set_random(5);
    credential.set_encrypted_validator(TeaEncrypt(validator.SerializeAsString(), key));
    return Common::Base64Encode(credential.SerializeAsString());
  };
  const std::string good = reply_header([](auto&) {});
  EXPECT_TRUE(call.CheckResponseCredential(good, 123));
  EXPECT_TRUE(call.CheckResponseCredential(good.substr(0, 9) + "=\r\n " + good.substr(9), 123));

  const std::string bad[] = {
      reply_header([](auto& validator) { validator.set_random(6); }),
      reply_header([](auto& validator) { validator.set_userid(700002); }),
      reply_header([](auto& validator) { validator.set_gameid(2000124); }),
      reply_header([](auto& validator) { validator.set_content_len_crc(ContentLengthCrc(124)); }),
      reply_header([](auto&) {}, kAccountKey),
      good.substr(0, good.size() / 2),
      "",
      std::string(100'000, 'A'),
  };
  for (const std::string& header : bad) {
    EXPECT_FALSE(call.CheckResponseCredential(header, 123)) << header.substr(0, 100);
  }
}

}  // namespace
}  // namespace pelmo
