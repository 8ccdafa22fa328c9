// The two tickets that prove to the platform's servers who is calling. These structures are also
// sent between processes, so their layout is fixed.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace pelmo {

using BodyKey = std::array<uint8_t, 16>;

#pragma pack(push, 1)

/// The ticket of the player's platform account.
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

/// A player's ticket for one game. Calls carry it instead of the account's ticket when there is
/// one.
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

/// The bytes of the ticket itself; none when the stated length is larger than the array.
template <typename Info>
std::string_view TicketBytes(const Info& info) {
  size_t length = info.ticket_length;
  return {info.ticket.data(), length <= info.ticket.size() ? length : 0};
}

}  // namespace pelmo
