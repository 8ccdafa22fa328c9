#include "account/player.h"

#include <gtest/gtest.h>

#include "account/login_helper.h"
#include "core/common_info.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

constexpr OrvaGameID kGame = 2000123, kOtherGame = 2000124;

GameTicketInfo Ticket(OrvaID player, uint64_t key_id, OrvaGameID game = kGame) {
  return {.game_id = game, .orva_id = player, .credential = {.key_id = key_id}};
}

Player Ada() {
  return {.id = 700001,
          .account = 900001,
          .name = "Ada",
          .picture_url = "http://127.0.0.1/ada.png",
          .game_ticket = Ticket(700001, 1)};
}

uint64_t KeyInUse() { return ServiceInvoke::GetGameTicket()->key_id; }
std::string Text(TextKey key) { return CommonInfo::Instance().GetStringValue(key); }

TEST(Player, LeavesNothingToTheNextOne) {
  Player ada = Ada();
  ada.usid = "usid";
  ada.web_ticket = "web";
  ada.business_ticket = "business";
  SetPlayer(ada);
  AppstoreInfo& tickets = AppstoreInfo::Instance();
  EXPECT_EQ(tickets.UpdateOrvaTicket({.user_id = ada.account, .ticket_length = 1}), kSuccess);
  EXPECT_EQ(CurrentPlayer(), ada.id);
  EXPECT_EQ(CurrentAccount(), ada.account);
  EXPECT_EQ(KeyInUse(), 1u);
  const std::pair<TextKey, std::string> texts[] = {{TextKey::kPlayerName, "Ada"},
                                                   {TextKey::kWebTicket, "web"},
                                                   {TextKey::kBusinessTicket, "business"}};
  for (const auto& [key, text] : texts) EXPECT_EQ(Text(key), text);

  SetPlayer({.id = ada.id, .name = "Ada L."});
  EXPECT_EQ(Text(TextKey::kPlayerName), "Ada L.");
  EXPECT_EQ(Text(TextKey::kWebTicket), "web") << "the same player keeps what is not told anew";
  EXPECT_EQ(KeyInUse(), 1u);

  tickets.UpdateGameTicket(Ticket(ada.id, 2, kOtherGame));
  SetPlayer({.id = 700002});
  EXPECT_EQ(CurrentPlayer(), 700002u);
  EXPECT_EQ(CurrentAccount(), 0u);
  for (const auto& [key, text] : texts) EXPECT_EQ(Text(key), "");
  EXPECT_EQ(GetPlayer().usid, "");
  EXPECT_EQ(KeyInUse(), 0u);
  GameTicketInfo ticket;
  for (OrvaGameID game : {kGame, kOtherGame}) {
    EXPECT_EQ(tickets.GetGameTicketInfo(game, &ticket), kFailure);
  }
  EXPECT_EQ(uint64_t{tickets.GetOrvaTicket().user_id}, 0u);
  EXPECT_EQ(uint64_t{ServiceInvoke::GetOrvaTicket()->user_id}, 0u);
}

TEST(Player, OfTheClientPlaysOnlyWhileNobodyElseDoes) {
  int other_players = 0;
  OnOtherPlayer([&] { ++other_players; });
  Player ada = Ada();
  EXPECT_TRUE(SetClientPlayer({}));
  EXPECT_EQ(other_players, 0);
  EXPECT_TRUE(SetClientPlayer(ada));
  EXPECT_EQ(CurrentPlayer(), ada.id);
  EXPECT_EQ(other_players, 1);

  ada.name = "another name";
  ada.game_ticket = Ticket(ada.id, 2);
  EXPECT_TRUE(SetClientPlayer(ada));
  EXPECT_EQ(KeyInUse(), 2u);
  EXPECT_EQ(Text(TextKey::kPlayerName), "Ada");
  RenewClientTickets("Ada's", "");
  EXPECT_EQ(Text(TextKey::kWebTicket), "Ada's");

  EXPECT_TRUE(SetClientPlayer({.account = ada.account, .web_ticket = "new"}));
  EXPECT_EQ(CurrentPlayer(), ada.id) << "the client may know only the account";
  EXPECT_EQ(KeyInUse(), 2u);
  EXPECT_EQ(Text(TextKey::kWebTicket), "new");

  const Player bo{.id = 700002, .game_ticket = Ticket(700002, 3), .web_ticket = "Bo's"};
  EXPECT_FALSE(SetClientPlayer(bo));
  RenewClientTickets("", "Bo's sign");
  EXPECT_EQ(CurrentPlayer(), ada.id);
  EXPECT_EQ(KeyInUse(), 2u);
  EXPECT_EQ(Text(TextKey::kWebTicket), "new");

  SetPlayer({.id = bo.id});
  EXPECT_EQ(Text(TextKey::kWebTicket), "Bo's") << "was kept for him";
  EXPECT_EQ(GetPlayer().sign_ticket, "Bo's sign");
  EXPECT_EQ(other_players, 2);
  OnOtherPlayer([] {});
}

TEST(Player, TakesNoTicketFromAnEarlierLogin) {
  Player ada = Ada();
  ada.usid = "one";
  SetPlayer(ada);
  ada.game_ticket = Ticket(ada.id, 2);
  EXPECT_TRUE(RenewGameTicket(ada));
  EXPECT_EQ(KeyInUse(), 2u);
  SetPlayer({.id = 700002, .usid = "two", .game_ticket = Ticket(700002, 3)});
  EXPECT_FALSE(RenewGameTicket(ada));
  EXPECT_EQ(CurrentPlayer(), 700002u);
  EXPECT_EQ(KeyInUse(), 3u);
}

TEST(Player, IsHisAccountOnThePlatformsSide) {
  SetPlayer({.account = 900001});
  int leaving = 0;
  BeforeOtherPlayer([&](OrvaID, const Player&) { ++leaving; });
  SetPlayer({.account = 900001, .web_ticket = "web"});
  EXPECT_EQ(leaving, 0);
  SetPlayer({.account = 900002});
  EXPECT_EQ(leaving, 1) << "his saves would be the next one's";
  BeforeOtherPlayer([](OrvaID, const Player&) {});
}

TEST(LoginHelper, TellsWhoIsSignedIn) {
  OrvaLoginHelperImpl helper;
  OrvaID player = 0;
  OrvaLoggedUserInfo info;
  EXPECT_EQ(helper.GetLoggedUserID(nullptr), kFailure) << "nobody is: that comes first";
  EXPECT_EQ(helper.GetLoggedUserInfo(&info), kFailure);

  SetPlayer(Ada());
  EXPECT_EQ(helper.GetLoggedUserID(nullptr), kErrorInvalidParam);
  EXPECT_EQ(helper.GetLoggedUserID(&player), kSuccess);
  EXPECT_EQ(player, 700001u);
  EXPECT_EQ(helper.GetLoggedUserInfo(&info), kSuccess);
  EXPECT_EQ(info.orva_id, 700001u);
  EXPECT_EQ(info.nickname, "Ada");
  EXPECT_EQ(info.avatar_url, "http://127.0.0.1/ada.png");
}

}  // namespace
}  // namespace pelmo
