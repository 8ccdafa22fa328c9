#include "query/query_testing.h"

namespace pelmo {
namespace {

constexpr char kOrder[] = R"({"game_id": 5, "product_id": 6, "product_num": 7, "refer_price": 8})";

void AnswerPay(uint32_t tag, int32_t result, const std::string& url) {
  auto answer = std::make_shared<OrvaPayProductResponse>();
  *answer = {result, tag, url};
  CallbackMgr::Instance().FireEvent(kOrvaPayProductResponse, answer, tag);
}

void AnswerOrder(uint32_t tag, int32_t result, uint32_t state, const std::string& error) {
  auto answer = std::make_shared<OrvaQueryOrderStatusResponse>();
  *answer = {result, tag, "order-1", state, error};
  CallbackMgr::Instance().FireEvent(kOrvaQueryOrderStatusResponse, answer, tag);
}

TEST(PaymentQueries, BringEachAnswerToItsOwnCaller) {
  auto& queries = QueryProtocolMgrImpl::Instance();
  std::vector<uint32_t> tags;
  queries.SetPartners(
      {.send_pay_goods_request = [&](const OrvaPayProductRequest& request, uint32_t tag) {
        EXPECT_EQ(request.game_id, 5u);
        EXPECT_EQ(request.goods_id, 6u);
        EXPECT_EQ(request.goods_num, 7);
        EXPECT_EQ(request.refer_price, 8);
        tags.push_back(tag);
        return true;
      }});
  const uint32_t first = queries.PayProductRequest(kOrder);
  const uint32_t second = queries.PayProductRequest(kOrder);
  ASSERT_EQ(tags.size(), 2u);
  for (int i : {1, 0}) {
    AnswerPay(tags[i], 0, "https://pay.test/é" + std::to_string(i));
    const uint32_t tag = i == 0 ? first : second;
    const auto result = Receive<OrvaPayProductResult>(kOrvaPayProductResult, tag);
    EXPECT_EQ(result.event_tag, tag);
    EXPECT_EQ(result.result_json,
              R"({"pay_url":"https://pay.test/é)" + std::to_string(i) + R"(","result":0})");
  }
}

TEST(PaymentQueries, AnswerInJsonThatFits) {
  auto& queries = QueryProtocolMgrImpl::Instance();
  uint32_t payment_tag = 0;
  queries.SetPartners({.send_pay_goods_request =
                           [&](const OrvaPayProductRequest&, uint32_t tag) {
                             payment_tag = tag;
                             return true;
                           },
                       .query_order_status =
                           [&](OrvaGameID game_id, uint32_t tag) {
                             EXPECT_EQ(game_id, 5u);
                             payment_tag = tag;
                             return true;
                           }});
  const std::string fitting(511 - std::string(R"({"pay_url":"","result":0})").size(), 'u');
  const struct {
    int32_t result;
    std::string url;
    std::string json;
  } payments[] = {
      {7, "not to be seen", R"({"pay_url":"","result":7})"},
      {0, fitting, R"({"pay_url":")" + fitting + R"(","result":0})"},
      {0, fitting + "u", R"({"pay_url":"","result":1010004})"},
  };
  for (const auto& [result, url, json] : payments) {
    const uint32_t tag = queries.PayProductRequest(kOrder);
    AnswerPay(payment_tag, result, url);
    EXPECT_EQ(Receive<OrvaPayProductResult>(kOrvaPayProductResult, tag).result_json, json);
  }

  const struct {
    int32_t result;
    std::string error;
    std::string json;
  } orders[] = {
      {0, "", R"({"order_info":{"err_msg":"","status":-1,"token_id":"order-1"},"result":0})"},
      {5, "", R"({"order_info":"","result":5})"},
      {0, std::string(600, 'x'), R"({"order_info":"","result":1010004})"},
  };
  for (const auto& [result, error, json] : orders) {
    const uint32_t tag = queries.QueryOrderStatus(R"({"game_id": 5})");
    AnswerOrder(payment_tag, result, static_cast<uint32_t>(-1), error);
    EXPECT_EQ(Receive<OrvaQueryOrderStatusResult>(kOrvaQueryOrderStatusResult, tag).result_json,
              json);
  }
}

TEST(PaymentQueries, AreReadyForAnAnswerBeforeTheyAsk) {
  auto& queries = QueryProtocolMgrImpl::Instance();
  struct Handler final : IOrvaCallResult {
    void OnOrvaCallResult(uint32_t, void* result, uint32_t) override {
      json = static_cast<OrvaPayProductResult*>(result)->result_json;
    }
    std::string json;
  } handler;
  queries.SetPartners({.send_pay_goods_request = [&](const OrvaPayProductRequest&, uint32_t tag) {
    // The caller's tag is the next one after the payment's.
    CallbackMgr::Instance().AddCallResult(kOrvaPayProductResult, &handler, tag + 1);
    AnswerPay(tag, 0, "at once");
    CallbackMgr::Instance().PeekEvents();
    return true;
  }});
  EXPECT_NE(queries.PayProductRequest(kOrder), 0u);
  CallbackMgr::Instance().PeekEvents();
  EXPECT_EQ(handler.json, R"({"pay_url":"at once","result":0})");
}

TEST(PaymentQueries, RefuseWhatIsNoOrder) {
  auto& queries = QueryProtocolMgrImpl::Instance();
  int asked = 0;
  queries.SetPartners({.send_pay_goods_request = [&](const OrvaPayProductRequest&, uint32_t) {
    ++asked;
    return false;
  }});
  for (const char* text : {
           static_cast<const char*>(nullptr),
           "",
           "{",
           "[1]",
           "{}",
           R"({"game_id": 0, "product_id": 6, "product_num": 7, "refer_price": 8})",
           R"({"game_id": "5", "product_id": 6, "product_num": 7, "refer_price": 8})",
           R"({"game_id": 5, "product_id": 6, "product_num": 7})",
           R"({"game_id": 5, "product_id": -6, "product_num": 7, "refer_price": 8})",
           R"({"game_id": 5, "product_id": 6, "product_num": 2147483648, "refer_price": 8})",
           R"({"game_id": 5, "product_id": 6, "product_num": 7, "refer_price": 4294967296})",
       }) {
    EXPECT_EQ(queries.PayProductRequest(text), 0u) << (text == nullptr ? "null" : text);
    EXPECT_EQ(asked, 0);
  }
  EXPECT_EQ(queries.PayProductRequest(kOrder), 0u) << "the payment refuses";
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(queries.QueryOrderStatus(R"({"game_id": 5})"), 0u) << "there is no payment";
}

}  // namespace
}  // namespace pelmo
