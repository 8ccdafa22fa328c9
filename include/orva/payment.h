// Buying goods with the player's platform account: what is asked, and the records that answer.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/id.h"

namespace pelmo {

struct OrvaPayProductRequest {
  OrvaGameID game_id = 0;  // who sells the goods
  std::uint32_t goods_id = 0;
  std::int32_t goods_num = 0;
  std::int32_t refer_price = 0;  // as the game shows it
};

struct OrvaPayProductResponse {
  std::int32_t result = 0;
  std::uint32_t tag = 0;
  OrvaBaseString url_params;  // of the page where the player pays
};

struct OrvaQueryOrderStatusResponse {
  std::int32_t result = 0;
  std::uint32_t tag = 0;
  OrvaBaseString token_id;
  std::uint32_t payment_state = 0;
  OrvaBaseString err_msg;
};

}  // namespace pelmo
