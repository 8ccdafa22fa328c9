// What the queries need of components in the rooms above. `src/api` plugs them in when the library
// starts; a partner that is missing refuses.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "orva/id.h"
#include "orva/payment.h"

namespace pelmo {

struct QueryPartners {
  // The payment. Both answer whether the request is on its way. Its record, an
  // `OrvaPayProductResponse` or an `OrvaQueryOrderStatusResponse`, then comes under the tag, whose
  // handler is there before the request is made.
  std::function<bool(const OrvaPayProductRequest& request, uint32_t tag)> send_pay_goods_request =
      [](const OrvaPayProductRequest&, uint32_t) { return false; };
  std::function<bool(OrvaGameID game_id, uint32_t tag)> query_order_status =
      [](OrvaGameID, uint32_t) { return false; };

  // A player may be shown under another identifier than the servers know. 0: there is none.
  std::function<OrvaID(OrvaID display_id)> get_real_orva_id = [](OrvaID id) { return id; };
  std::function<OrvaID(OrvaID real_id)> get_orva_display_id = [](OrvaID id) { return id; };

  /// Who relays calls of games to the platform client, and waits for the answers.
  std::function<void(uint32_t tag, const std::string& data, uint32_t result)> answer_relayed_call =
      [](uint32_t, const std::string&, uint32_t) {};
};

}  // namespace pelmo
