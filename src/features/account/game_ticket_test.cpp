/*
 * Checks the conversion of both kinds of credentials field by field, and then the exact lengths at
 * which a key or a ticket stops fitting.
 */
#include "account/game_ticket.h"

#include <gmock/gmock.h>

#include <vector>

#include "orva/share/proto/cs/appstore_message.pb.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using ::testing::ElementsAre;

// Gives each field its own value, so that a mix-up of two fields would show. The site's credential
// has one random number, 8, which appears twice; the client's has two, 5 and 6, which must keep
// their order.
TEST(GameTicket, HoldsWhatItsCredentialSays) {
  ::orva::GameCredential site;
  site.set_orvaid(700001);
  site.set_game_id(2000123);
  site.set_key_id(7);
  site.set_session_key("0123456789abcdef");
  site.set_encrypted_game_ticket("ticket");
  site.set_server_random(8);
  site.set_ticket_expire_time(9);
  const std::optional<GameTicketInfo> ticket = ConvertUserGameInfoToGameTicket(site);
  ASSERT_TRUE(ticket);
  const GameCredentialBlock& block = ticket->credential;
  const std::vector<uint64_t> numbers = {ticket->game_id, ticket->orva_id, block.game_id,
                                         block.orva_id,   block.key_id,    block.ticket_length,
                                         block.random[0], block.random[1], block.expire_time};
  EXPECT_THAT(numbers, ElementsAre(2000123, 700001, 2000123, 700001, 7, 6, 8, 8, 9));
  // Comparing as C strings also shows that a zero follows the 16 characters of the key.
  EXPECT_STREQ(reinterpret_cast<const char*>(block.session_key.data()), "0123456789abcdef");
  EXPECT_STREQ(block.ticket.data(), "ticket");

  ::orva::orva_game_protocol::OrvaGameCredentialInfo client;
  client.set_client_random(5);
  client.set_server_random(6);
  const GameCredentialBlock of_client = ConvertUserGameInfoToGameTicket(client)->credential;
  EXPECT_EQ(uint32_t{of_client.random[0]}, 5u);
  EXPECT_EQ(uint32_t{of_client.random[1]}, 6u);
}

TEST(GameTicket, IsRefusedWhenItDoesNotFit) {
  // Each refused case breaks one limit only: a key of 18 with a ticket of 1, or a ticket of 1025
  // with a key of 16. The first case fills both blocks to the last byte.
  const struct {
    size_t key, ticket;
    bool fits;
  } cases[] = {{17, 1024, true}, {18, 1, false}, {16, 1025, false}};
  for (const auto& [key, ticket, fits] : cases) {
    ::orva::GameCredential credential;
    credential.set_session_key(std::string(key, 'k'));
    credential.set_encrypted_game_ticket(std::string(ticket, 't'));
    EXPECT_EQ(ConvertUserGameInfoToGameTicket(credential).has_value(), fits)
        << key << " " << ticket;
  }
}

}  // namespace
}  // namespace pelmo
