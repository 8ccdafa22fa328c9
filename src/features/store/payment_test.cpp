#include "orva/payment.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/redact.h"
#include "core/common_info.h"
#include "core/platform_info.h"
#include "orva/callback_mgr.h"
#include "orva/share/proto/cs/gift_message.pb.h"
#include "service/sandbox_testing.h"
#include "store/cart_json.h"
#include "store/payment_worker.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

constexpr OrvaGameID kGame = 2000123;

OrvaPayment& Payment() { return OrvaPayment::Instance(); }

class PaymentTest : public testing::Test {
 protected:
  PaymentTest() { CommonInfo::Instance().SetLongValue(LongKey::kAccount, 900001); }

  /// Waits for the record of a tag.
  template <class Record>
  Record Wait(uint32_t event_id, uint32_t tag) {
    struct Handler final : IOrvaCallResult {
      void OnOrvaCallResult(uint32_t, void* result, uint32_t) override {
        record = *static_cast<Record*>(result);
        has_come = true;
      }
      Record record;
      bool has_come = false;
    } handler;
    EXPECT_NE(tag, 0u);
    CallbackMgr::Instance().AddCallResult(event_id, &handler, tag);
    EXPECT_TRUE(PumpUntil([&] {
      CallbackMgr::Instance().PeekEvents();
      return handler.has_come;
    }));
    EXPECT_EQ(handler.record.tag, tag);
    return handler.record;
  }
  std::string Price(const char* cart) {
    return Wait<GetShoppingCartPriceResponseInfo>(kGetShoppingCartPriceResponseInfo,
                                                  Payment().GetShoppingCartPrice(cart))
        .json.text();
  }
  /// Orders one kind of goods.
  Json::Value Buy(const std::string& product) {
    const std::string cart = R"({"product_info_list": [{"game_id": 7, )" + product + "}]}";
    const auto bought = Wait<BuyShoppingCartResponseInfo>(kBuyShoppingCartResponseInfo,
                                                          Payment().BuyShoppingCart(cart.c_str()));
    Json::Value answer;
    EXPECT_TRUE(ParseJsonString(bought.json.text(), &answer));
    return answer;
  }

  const SandboxHost& host_ = SandboxHost::Instance();
};

TEST_F(PaymentTest, OrdersGoodsAndTellsWhatBecameOfThem) {
  EXPECT_EQ(Payment().SendPayGoodsRequest({}), 0u);
  const auto paid = Wait<OrvaPayProductResponse>(
      kOrvaPayProductResponse,
      Payment().SendPayGoodsRequest({.game_id = kGame, .goods_id = 1001, .goods_num = 1}));
  EXPECT_EQ(paid.result, 0);
  const std::string page = paid.url_params.text();
  ASSERT_EQ(page.find("token_id="), 0u) << page;
  EXPECT_TRUE(page.ends_with("&channel=7&goods=1001x1")) << page;

  const auto state = Wait<OrvaQueryOrderStatusResponse>(kOrvaQueryOrderStatusResponse,
                                                        Payment().QueryOrderStatus(kGame));
  EXPECT_EQ(state.result, 0);
  EXPECT_EQ(state.payment_state, 100u);
  EXPECT_EQ(page.find(state.token_id.text()), 9u);
  const auto none = Wait<OrvaQueryOrderStatusResponse>(kOrvaQueryOrderStatusResponse,
                                                       Payment().QueryOrderStatus(7));
  EXPECT_EQ(none.result, 1);
  EXPECT_EQ(none.err_msg, "no order");

  // The next request would succeed, but the servers may have the order already.
  constexpr int kNothingCame = 1000052;
  for (const auto& [fault, result] :
       {std::pair(R"("status", "status": 500)", 1000500), {R"("lose")", kNothingCame}}) {
    host_.SetFaults(fmt::format(R"([{{"do": {}, "times": 1}}])", fault));
    EXPECT_EQ(
        Wait<OrvaPayProductResponse>(
            kOrvaPayProductResponse,
            Payment().SendPayGoodsRequest({.game_id = kGame, .goods_id = 1001, .goods_num = 1}))
            .result,
        result);
  }
}

TEST_F(PaymentTest, OrdersAListUnderTheGamesOwnNumber) {
  OrvaPayProductListRequest list;
  list.game_id = kGame;
  EXPECT_EQ(Payment().SendPayGoodsListRequest(list), 0u);
  list.order_id = "order 1";
  list.goods_count = 21;
  EXPECT_EQ(Payment().SendPayGoodsListRequest(list), 0u);
  list.goods_count = 3;
  for (uint32_t i = 0; i < 4; ++i) list.goods[i] = {1001 + i, 2, 500};
  const auto ordered = Wait<OrvaPayProductListResponse>(kOrvaPayProductListResponse,
                                                        Payment().SendPayGoodsListRequest(list));
  EXPECT_EQ(ordered.result, 0);
  EXPECT_EQ(ordered.order_id, "order 1");
  EXPECT_EQ(ordered.offer_id, "1");
  const std::string goods = ordered.url_params.text();
  EXPECT_TRUE(goods.ends_with("&channel=7&goods=1001x2,1002x2,1003x2")) << goods;

  const OrvaGetPaymentURLInfo order{kGame, 700001, "order 1", ""};
  EXPECT_EQ(Payment().AsyncGetPaymentURL({}), 0u);
  OrvaPlatformInfo::Instance().SetPlatformClientRegion(2);
  auto page = Wait<OrvaGetPaymentURLResponse>(kOrvaGetPaymentURLResponse,
                                              Payment().AsyncGetPaymentURL(order));
  OrvaPlatformInfo::Instance().SetPlatformClientRegion(0);
  EXPECT_EQ(page.result, 0);
  EXPECT_EQ(page.url_params, "token_id=order 1&channel=50&goods=");
  host_.AnswerNext("GeneratePaymentUrl", R"({"result": 5, "url_params": "x"})");
  page = Wait<OrvaGetPaymentURLResponse>(kOrvaGetPaymentURLResponse,
                                         Payment().AsyncGetPaymentURL(order));
  EXPECT_EQ(page.result, 1010013);
  EXPECT_EQ(page.url_params, "");
  EXPECT_EQ(page.order_id, "order 1");
}

TEST_F(PaymentTest, LetsNobodyPayForTheLastPlayer) {
  static std::atomic<bool> workers_are_free = false;
  for (int i = 0; i < 8; ++i) PostAsyncTask([] { workers_are_free.wait(false); });
  const uint32_t order = Payment().SendPayGoodsRequest({.game_id = kGame, .goods_num = 1});
  CommonInfo::Instance().SetLongValue(LongKey::kAccount, 900002);
  workers_are_free = true;
  workers_are_free.notify_all();
  EXPECT_EQ(Wait<OrvaPayProductResponse>(kOrvaPayProductResponse, order).result, 0);
  EXPECT_EQ(Wait<OrvaQueryOrderStatusResponse>(kOrvaQueryOrderStatusResponse,
                                               Payment().QueryOrderStatus(kGame))
                .err_msg,
            "no order");
}

TEST_F(PaymentTest, PricesBuysAndCancelsACart) {
  EXPECT_EQ(Price(R"({"commodity_list": [{"game_id": 7, "goods_id": "1002", "num": 2.9}],
                      "total_info": ["COUPON-900001"]})"),
            R"({"commodity_list":[{"currency":"CNY","final_price":25.0,)"
            R"("final_price_for_corra":2500,"game_id":7,"num":2,"original_price":25.0,)"
            R"("original_price_for_corra":2500,"product_id":"1002"}],"result":0,)"
            R"("total_info":{"currency":"CNY","final_price":24.5,"final_price_for_corra":2450,)"
            R"("original_price":25.0,"original_price_for_corra":2500,)"
            R"("use_gift_list":[{"gift":"COUPON-900001"}]}})");
  host_.AnswerNext("GetShoppingCartPrice", R"({"result": 0, "hvbid": 1, "commodity_list": [
      {"game_id": 4294967301, "product_id": 4294967301, "original_price": 9.99}]})");
  EXPECT_EQ(Price("{}"), R"({"commodity_list":[{"game_id":5,"original_price":9.9899997711181641,)"
                         R"("product_id":"4294967301"}],"result":0})");
  host_.AnswerNext("GetShoppingCartPrice", R"({"result": 4294967295, "hvbid": 1})");
  EXPECT_EQ(Price("{}"), R"({"result":4294967295})");
  EXPECT_NE(Price(R"({"commodity_list": [{"game_id": 7, "goods_id": "-1"}]})")
                .find(R"("product_id":"0")"),
            std::string::npos);

  EXPECT_EQ(Payment().BuyShoppingCart(nullptr), 0u);
  const Json::Value answer = Buy(R"("product_id": 1002, "product_num": 1, "gift_info_list": [{}])");
  EXPECT_EQ(answer["result"], 0);
  const std::string page = answer["url_params"].asString(),
                    token = page.substr(9, page.find('&') - 9);
  EXPECT_TRUE(page.ends_with("&channel=5&goods=1002x1")) << page;
  for (const int result : {0, 1}) {
    const std::string order = R"({"token_id": ")" + token + "\"}";
    EXPECT_EQ(
        Wait<CancelShoppingCartOrderResponseInfo>(kCancelShoppingCartOrderResponseInfo,
                                                  Payment().CancelShoppingCartOrder(order.c_str()))
            .json,
        R"({"result":)" + std::to_string(result) + R"(,"token_id":")" + token + "\"}");
  }
}

TEST_F(PaymentTest, OrdersTheProductsOfACartOrNothing) {
  const std::pair<const char*, const char*> cases[] = {
      {R"("product_id": "1002", "product_num": " 2")", "1002x2"},
      {R"("product_id": "4294967295", "product_num": 1)", "4294967295x1"},
      {R"("product_id": "4294968298", "product_num": 1)", ""},  // 1002 in its low 32 bits
      {R"("product_id": "sword", "product_num": 1)", ""},
      {R"("product_id": 0, "product_num": 1)", ""},
      {R"("product_num": 1)", ""}};
  for (const auto& [product, goods] : cases) {
    const Json::Value answer = Buy(product);
    const std::string page = answer["url_params"].asString();
    EXPECT_EQ(page.substr(page.rfind('=') + 1), goods) << product;
    EXPECT_EQ(answer["result"] == 0, *goods != '\0') << product;
  }
}

TEST_F(PaymentTest, ListsGifts) {
  const auto gifts = [&](const char* params) -> std::string {
    return Wait<QueryUserGiftResponseInfo>(kQueryUserGiftResponseInfo,
                                           Payment().QueryUserGift(params))
        .json.text();
  };
  for (const char* const refused : {"", "{}", "[1]", "{"}) {
    EXPECT_EQ(Payment().QueryUserGift(refused), 0u) << refused;
  }
  EXPECT_EQ(gifts(R"({"gift_type": 2})"), R"({"result":0})");
  EXPECT_EQ(gifts(R"({"gift_type": true})"),
            R"({"gifts":[{"desc":"Half off a small thing","gift":"COUPON-900001","gift_type":1,)"
            R"("max_gift_value":50,"used_state":1}],"result":0})");
}

TEST(PaymentLog, ShowsCartsWithoutCodesAndTokens) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"commodity_list":[{"num":2,"use_gift_list":["A"]}],"total_info":["B"]})",
       R"({"commodity_list":[{"num":2,"use_gift_list":["***"]}],"total_info":["***"]})"},
      {R"({"gift_info_list":[{"gift":"A","gift_type":1}]})",
       R"({"gift_info_list":[{"gift":"***","gift_type":1}]})"},
      {R"({"token_id":"order-1"})", R"({"token_id":"***"})"},
      {R"({"gift":"A)", "***"}};
  for (const auto& [cart, shown] : cases) EXPECT_EQ(Redact(HideGifts(cart)), shown);
}

TEST(PaymentRequest, TellsTheServerOfTypesThatAreNewerThanTheLibrary) {
  ::orva::QueryUserGiftRequest request;
  for (const int32_t type : {1, 6}) {
    request.Clear();
    SetEnum(&request, request.kGiftTypeFieldNumber, type);
    EXPECT_EQ(request.SerializePartialAsString(), std::string("\x18") + static_cast<char>(type));
  }
}

}  // namespace
}  // namespace pelmo
