// The two tickets that prove to the platform's servers who is calling. They travel between
// processes as they stand here.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace pelmo {

using BodyKey = std::array<uint8_t, 16>;

#pragma pack(push, 1)

/// Of the player's platform account.
struct OrvaServiceTicket {
  int32_t status = 0;
  uint64_t user_id = 0;  // 0: there is no ticket
  BodyKey body_key{};
  uint8_t reserved = 0;
  uint16_t ticket_length = 0;
  std::array<char, 256> ticket{};
  uint32_t client_random = 0;
  uint32_t server_random = 0;
  uint32_t agent_client_type = 0;
  uint32_t client_type = 0;
  uint32_t login_account_type = 0;
  std::array<char, 24> home_region{};
};

/// Of a player for one game. It goes before the account's ticket.
struct OrvaServiceGameTicket {
  uint64_t game_id = 0;
  uint32_t state = 0;
  uint64_t user_id = 0;  // 0: there is no ticket
  uint32_t reserved[2] = {};
  uint64_t credential_user_id = 0;
  uint64_t credential_game_id = 0;
  uint64_t key_id = 0;  // tells the server which body key this is
  BodyKey body_key{};
  uint8_t key_end = 0;
  uint16_t ticket_length = 0;
  std::array<char, 1024> ticket{};
  uint32_t random[2] = {};
  uint32_t expire_time = 0;
};

#pragma pack(pop)

static_assert(sizeof(OrvaServiceTicket) == 331);
static_assert(sizeof(OrvaServiceGameTicket) == 1107);

/// The ticket's own bytes; none when its length cannot be true.
template <typename Info>
std::string_view TicketBytes(const Info& info) {
  size_t length = info.ticket_length;
  return {info.ticket.data(), length <= info.ticket.size() ? length : 0};
}

}  // namespace pelmo
