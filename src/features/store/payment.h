// The payment, with the operations that the queries use.
#pragma once

#include <cstdint>

#include "orva/payment.h"

namespace pelmo {

class OrvaPaymentImpl final : public OrvaPayment {
 public:
  static OrvaPaymentImpl& Instance();

  std::uint32_t SendPayGoodsRequest(const OrvaPayProductRequest& request) override;
  std::uint32_t SendPayGoodsListRequest(const OrvaPayProductListRequest& request) override;
  std::uint32_t QueryOrderStatus(OrvaGameID game_id) override;
  std::uint32_t QueryUserGift(const char* params_json) override;
  std::uint32_t GetShoppingCartPrice(const char* params_json) override;
  std::uint32_t BuyShoppingCart(const char* params_json) override;
  std::uint32_t CancelShoppingCartOrder(const char* params_json) override;
  std::uint32_t AsyncGetPaymentURL(const OrvaGetPaymentURLInfo& info) override;

  // The answer comes under the given tag, whose handler must be registered before. False when the
  // request is refused.
  bool SendPayGoodsRequest(const OrvaPayProductRequest& request, uint32_t tag);
  bool QueryOrderStatus(OrvaGameID game_id, uint32_t tag);
};

}  // namespace pelmo
