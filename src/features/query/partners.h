// Functions of other components that the queries need and can't include. `src/api` sets them when
// the library starts; a function that isn't set refuses every request.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "orva/id.h"
#include "orva/payment.h"

namespace pelmo {

struct QueryPartners {
  // The payment. Both answer whether the request was sent. The answer, an `OrvaPayProductResponse`
  // or an `OrvaQueryOrderStatusResponse`, then comes under the tag, whose handler must be
  // registered before.
  std::function<bool(const OrvaPayProductRequest& request, uint32_t tag)> send_pay_goods_request =
      [](const OrvaPayProductRequest&, uint32_t) { return false; };
  std::function<bool(OrvaGameID game_id, uint32_t tag)> query_order_status =
      [](OrvaGameID, uint32_t) { return false; };

  // Translate between the identifier under which a player is shown and the real one, which the
  // servers know. 0: there is none.
  std::function<OrvaID(OrvaID display_id)> get_real_orva_id = [](OrvaID id) { return id; };
  std::function<OrvaID(OrvaID real_id)> get_orva_display_id = [](OrvaID id) { return id; };

  /// Takes the answer to a game's call that was relayed through the platform's client.
  std::function<void(uint32_t tag, const std::string& data, uint32_t result)> answer_relayed_call =
      [](uint32_t, const std::string&, uint32_t) {};
};

}  // namespace pelmo
