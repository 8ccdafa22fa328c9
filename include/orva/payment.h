// Buying goods with the player's platform account.
//
//   OrvaPayment& payment = OrvaPayment::Instance();
//   std::uint32_t tag = payment.SendPayGoodsRequest(request);
//   if (tag != 0) CallbackMgr::Instance().AddCallResult(kOrvaPayProductResponse, handler, tag);
//
// A player must be signed in. Operations answer a tag, and the handler of that tag gets one record
// of the class that the comment names. A tag of 0 means that the request was refused. Add the
// handler before the next `OrvaFireEvents` ("orva/callback_mgr.h"). Result 0 is success. The
// platform keeps all prices; the library passes them on as they are. The library opens no page: the
// game has to show the player the operator's page for paying, whose parameters are the `url_params`
// of the order. The library doesn't know the address of that page: ask the operator for it.
//
// `SendPayGoodsRequest` gives no order number by which a game could recognise the order later. A
// game that delivers goods uses `SendPayGoodsListRequest`, which carries an order number of the
// game's own.
//
// Four operations take and answer JSON, where goods have a `product_id` or a `goods_id`: both are
// the same number. For a cart that is no valid JSON the call answers a tag, but no record comes.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/export.h"
#include "orva/id.h"

namespace pelmo {

struct OrvaPayProductRequest {
  OrvaGameID game_id = 0;  // the game that sells the goods
  std::uint32_t goods_id = 0;
  std::int32_t goods_num = 0;
  std::int32_t refer_price = 0;  // the price that the game has shown
};

struct OrvaPayProductResponse {
  std::int32_t result = 0;  // an `OrvaResult`, as in all records
  std::uint32_t tag = 0;
  OrvaBaseString url_params;  // parameters of the page where the player pays
};

struct OrvaPayGoods {
  std::uint32_t goods_id = 0;
  std::int32_t goods_num = 0;
  std::int32_t goods_price = 0;
};

struct OrvaPayProductListRequest {
  OrvaGameID game_id = 0;
  OrvaBaseString order_id;  // chosen by the game
  OrvaBaseString extra_info;
  OrvaBaseString goods_list_name;
  OrvaBaseString goods_list_desc;
  OrvaBaseString goods_pic_url;
  std::uint64_t goods_count = 0;  // how many elements of `goods` are used
  OrvaPayGoods goods[20];
  OrvaBaseString currency;
  OrvaBaseString promoter;     // may be empty
  std::uint32_t accuracy = 0;  // unit of the prices: 1 whole, 2 tenths, 3 hundredths; 0 unknown
};

struct OrvaPayProductListResponse {
  std::int32_t result = 0;
  std::uint32_t tag = 0;
  OrvaBaseString order_id;
  OrvaBaseString url_params;
  OrvaBaseString disable_channels;
  OrvaBaseString offer_id;
};

struct OrvaQueryOrderStatusResponse {
  std::int32_t result = 0;
  std::uint32_t tag = 0;
  OrvaBaseString token_id;  // identifies the order
  /// 100 ordered, 200 paid, 300 delivered, 400 to be paid back, 500 paid back. 101, 201 and 301
  /// mean that the order, the payment or the delivery has failed. 0 is unknown.
  std::uint32_t payment_state = 0;
  OrvaBaseString err_msg;
};

// Records with JSON, which has these members and some more. Members that the servers don't send are
// left out.

/// {"result": 0, "gifts": [{"gift": "...", "gift_type": 1, "desc", "expire_time", "used_state"}]}
struct QueryUserGiftResponseInfo {
  std::uint32_t tag = 0;
  OrvaBaseString json;
};

/// {"result": 0, "commodity_list": [{"game_id", "product_id": "12", "num", "product_name",
/// "original_price": 9.99, "final_price", "currency": "CNY"}], "total_info": {"original_price",
/// "final_price", "currency"}}
struct GetShoppingCartPriceResponseInfo {
  std::uint32_t tag = 0;
  OrvaBaseString json;
};

/// {"result": 0, "url_params": "..."}
struct BuyShoppingCartResponseInfo {
  std::uint32_t tag = 0;
  OrvaBaseString json;
};

/// {"result": 0, "token_id": "..."}
struct CancelShoppingCartOrderResponseInfo {
  std::uint32_t tag = 0;
  OrvaBaseString json;
};

struct OrvaGetPaymentURLInfo {
  OrvaGameID game_id = 0;
  OrvaID orva_id = 0;
  OrvaBaseString order_id;
  OrvaBaseString promoter;  // may be empty
};

struct OrvaGetPaymentURLResponse {
  std::uint32_t tag = 0;
  std::int32_t result = 0;
  OrvaGameID game_id = 0;
  OrvaID orva_id = 0;
  OrvaBaseString order_id;
  OrvaBaseString url_params;
  OrvaBaseString disable_channels;
  OrvaBaseString offer_id;
};

class IOrvaPayment {
 public:
  // Games call these operations by position: a new one comes last.

  virtual ~IOrvaPayment() = default;

  /// Orders goods of one kind. Answered by an `OrvaPayProductResponse`.
  virtual std::uint32_t SendPayGoodsRequest(const OrvaPayProductRequest& request) = 0;
  /// Orders several kinds of goods, under the game's own order number. Answered by an
  /// `OrvaPayProductListResponse`.
  virtual std::uint32_t SendPayGoodsListRequest(const OrvaPayProductListRequest& request) = 0;
  /// Asks for the state of the player's last order in a game. Answered by an
  /// `OrvaQueryOrderStatusResponse`.
  virtual std::uint32_t QueryOrderStatus(OrvaGameID game_id) = 0;

  /// {"gift_type": N}, where 0 means all gifts and 1 coupons. Answered by a
  /// `QueryUserGiftResponseInfo`.
  virtual std::uint32_t QueryUserGift(const char* params_json) = 0;
  /// {"commodity_list": [{"game_id", "goods_id": "12", "num", "use_gift_list": ["..."],
  /// "activity_id": "3"}], "total_info": ["..."]}. Answered by a
  /// `GetShoppingCartPriceResponseInfo`.
  virtual std::uint32_t GetShoppingCartPrice(const char* params_json) = 0;
  /// {"product_info_list": [{"game_id", "product_id", "product_num", "gift_info_list": [{"gift",
  /// "gift_type"}]}], "gift_info_list": [...]}. Answered by a `BuyShoppingCartResponseInfo`.
  virtual std::uint32_t BuyShoppingCart(const char* params_json) = 0;
  /// {"token_id": "..."}. Answered by a `CancelShoppingCartOrderResponseInfo`.
  virtual std::uint32_t CancelShoppingCartOrder(const char* params_json) = 0;

  /// Asks for the page where an order is paid. Answered by an `OrvaGetPaymentURLResponse`.
  virtual std::uint32_t AsyncGetPaymentURL(const OrvaGetPaymentURLInfo& info) = 0;
};

class OrvaPayment : public IOrvaPayment {
 public:
  ORVA_API static OrvaPayment& Instance();
};

}  // namespace pelmo
