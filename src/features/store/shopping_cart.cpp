// The payment's operations that take and answer JSON.
#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>

#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "orva/share/proto/cs/gift_message.pb.h"
#include "orva/share/proto/cs/payment_message.pb.h"
#include "orva/share/proto/cs/price_message.pb.h"
#include "platform/text.h"
#include "service/session_stamp.h"
#include "store/cart_json.h"
#include "store/payment.h"
#include "store/payment_worker.h"

namespace pelmo {
namespace {

constexpr ServerCall Call(std::string_view name, std::string_view method) {
  return {.name = name,
          .method = method,
          .request = "",
          .response = "",
          .failure = ", invoke failed, errCode = [{}]"};
}

/// Reads an identifier, which may be decimal text or a number. 0 when it has a sign.
uint64_t CartId(const Json::Value& value) {
  const std::string text = CartText(value);
  const size_t begin = std::min(text.find_first_not_of(platform::kWhiteSpace), text.size());
  uint64_t id = 0;
  std::from_chars(text.data() + begin, text.data() + text.size(), id);
  return id;
}

void FillGifts(const Json::Value& codes,
               google::protobuf::RepeatedPtrField<::orva::UseGiftInfo>* gifts) {
  for (const Json::Value& code : codes) gifts->Add()->set_gift(CartText(code));
}

void FillGifts(const Json::Value& list,
               google::protobuf::RepeatedPtrField<::orva::ShoppingCartGiftInfo>* gifts) {
  for (const Json::Value& item : list) {
    ::orva::ShoppingCartGiftInfo& gift = *gifts->Add();
    const Json::Value* const code = FindJsonMember(item, "gift");
    gift.set_gift(code != nullptr ? CartText(*code) : std::string());
    SetEnum(&gift, gift.kGiftTypeFieldNumber, CartNumber(item, "gift_type"));
  }
}

/// Sets the game's number. Games write its 32 bits with a sign, which is extended to 64 bits.
void SetGame(const Json::Value& item, auto* message) {
  if (FindJsonMember(item, "game_id") == nullptr) return;
  message->set_game_id(static_cast<uint64_t>(int64_t{CartNumber(item, "game_id")}));
}

void FillPriceRequest(const Json::Value& cart, ::orva::GetShoppingCartPriceRequest* request) {
  for (const Json::Value& item : CartList(cart, "commodity_list")) {
    ::orva::CommodityPurchasingInfo& commodity = *request->add_commodity_list();
    SetGame(item, &commodity);
    if (const auto* id = FindJsonMember(item, "goods_id")) commodity.set_product_id(CartId(*id));
    if (FindJsonMember(item, "num") != nullptr) {
      commodity.set_num(static_cast<uint32_t>(CartNumber(item, "num")));
    }
    FillGifts(CartList(item, "use_gift_list"), commodity.mutable_use_gift_list());
    if (const auto* id = FindJsonMember(item, "activity_id")) {
      commodity.mutable_activity_info()->set_activity_id(CartId(*id));
    }
  }
  const Json::Value* const total = FindJsonMember(cart, "total_info");
  if (total != nullptr && total->isArray()) {
    FillGifts(*total, request->mutable_total_info()->mutable_use_gift_list());
  }
}

void FillPurchase(const Json::Value& cart, ::orva::BuyShoppingCartRequest* request) {
  for (const Json::Value& item : CartList(cart, "product_info_list")) {
    ::orva::ShoppingCartProductInfo& product = *request->add_product_info_list();
    SetGame(item, &product);
    const Json::Value* const id = FindJsonMember(item, "product_id");
    const uint64_t number = id != nullptr ? CartId(*id) : 0;
    // The request fails without this required field, and nothing is ordered.
    if (number != 0 && number <= UINT32_MAX) product.set_product_id(static_cast<uint32_t>(number));
    if (FindJsonMember(item, "product_num") != nullptr) {
      product.set_product_num(CartNumber(item, "product_num"));
    }
    FillGifts(CartList(item, "gift_info_list"), product.mutable_gift_info_list());
  }
  FillGifts(CartList(cart, "gift_info_list"), request->mutable_gift_info_list());
}

/// Asks the server, and answers JSON that holds the result, for the caller to complete.
template <class Response>
Json::Value Ask(const ServerCall& call, const google::protobuf::Message& request,
                Response* response) {
  const int32_t result = AskPayment(call, request, response);
  ORVA_LOG(kTrace, "{}, result = [{}]", call.name, result);
  Json::Value answer;
  answer["result"] = static_cast<decltype(response->result())>(result);  // of the server's type
  return answer;
}

/// Reads the game's JSON and posts `work` with it, which answers the JSON for the game's record.
template <class Record, class Work>
uint32_t PostCart(std::string_view operation, std::string_view worker, uint32_t event_id,
                  const char* params_json, Work work) {
  if (params_json == nullptr) {
    return ORVA_FAIL(0, "[OrvaPayment]{}, input param is invalid", operation);
  }
  ORVA_LOG(kTrace, "[OrvaPayment]{}, params_json=[{}]", operation, Redact(HideGifts(params_json)));
  const auto fill = [worker, work, text = std::string(params_json)](Record* record) {
    Json::Value cart;
    if (!ParseJsonString(text, &cart) || !cart.isObject()) {
      return ORVA_FAIL(false, "{}, param params_json failed", worker);
    }
    record->json = JsonValueToString(work(cart));
    return true;
  };
  return WithNewTag([&](uint32_t tag) { return PostPayment<Record>(event_id, tag, fill); });
}

}  // namespace

uint32_t OrvaPaymentImpl::QueryUserGift(const char* params_json) {
  Json::Value params;
  if (params_json == nullptr || !ParseJsonString(params_json, &params)) {
    return ORVA_FAIL(0, "[OrvaPayment]QueryUserGift, param params_json failed");
  }
  if (FindJsonMember(params, "gift_type") == nullptr) {
    return ORVA_FAIL(0, "[OrvaPayment]QueryUserGift, member gift_type not found");
  }
  const int32_t type = CartNumber(params, "gift_type");
  ORVA_LOG(kTrace, "[OrvaPayment]QueryUserGift, gift_type=[{}]", type);
  const auto fill = [type, account = CurrentAccount()](QueryUserGiftResponseInfo* record) {
    ::orva::QueryUserGiftRequest request;
    request.set_hvbid(account);
    SetEnum(&request, request.kGiftTypeFieldNumber, type);
    ::orva::QueryUserGiftResponse response;
    Json::Value answer =
        Ask(Call("[OrvaPayment]QueryUserGift", "GiftServer.QueryUserGift"), request, &response);
    for (const auto& gift : response.gift_info_list()) {
      answer["gifts"].append(CartMessageToJson(gift));
    }
    record->json = JsonValueToString(answer);
    return true;
  };
  return WithNewTag([&](uint32_t tag) {
    return PostPayment<QueryUserGiftResponseInfo>(kQueryUserGiftResponseInfo, tag, fill);
  });
}

uint32_t OrvaPaymentImpl::GetShoppingCartPrice(const char* params_json) {
  static constexpr std::string_view kWorker = "[OrvaPayment]DoGetShoppingCartPrice";
  return PostCart<GetShoppingCartPriceResponseInfo>(
      "GetShoppingCartPrice", kWorker, kGetShoppingCartPriceResponseInfo, params_json,
      [account = CurrentAccount()](const Json::Value& cart) {
        ::orva::GetShoppingCartPriceRequest request;
        request.set_hvbid(account);
        FillPriceRequest(cart, &request);
        ::orva::GetShoppingCartPriceResponse response;
        Json::Value answer =
            Ask(Call(kWorker, "PriceServer.GetShoppingCartPrice"), request, &response);
        if (response.has_cur_time()) answer["cur_time"] = response.cur_time();
        for (const auto& commodity : response.commodity_list()) {
          answer["commodity_list"].append(CartMessageToJson(commodity));
        }
        if (response.has_total_info()) {
          answer["total_info"] = CartMessageToJson(response.total_info());
        }
        return answer;
      });
}

uint32_t OrvaPaymentImpl::BuyShoppingCart(const char* params_json) {
  static constexpr std::string_view kWorker = "[OrvaPayment]DoBuyShoppingCart";
  return PostCart<BuyShoppingCartResponseInfo>(
      "BuyShoppingCart", kWorker, kBuyShoppingCartResponseInfo, params_json,
      [account = CurrentAccount()](const Json::Value& cart) {
        ::orva::BuyShoppingCartRequest request;
        FillSessionStamp(&request);
        request.mutable_stamp()->mutable_credential()->set_userid(account);
        request.mutable_stamp()->mutable_credential()->set_userid_type(::orva::EnumUserIdTypeHvbId);
        request.set_hvbid(account);
        request.set_purchase_channel(::orva::PurchaseChannel_HVB_Windows_Marbo2_WithGift);
        FillPurchase(cart, &request);
        ::orva::BuyShoppingCartResponse response;
        Json::Value answer =
            Ask(Call(kWorker, "PaymentServer.BuyShoppingCart"), request, &response);
        if (response.has_url_params()) answer["url_params"] = response.url_params();
        return answer;
      });
}

uint32_t OrvaPaymentImpl::CancelShoppingCartOrder(const char* params_json) {
  static constexpr std::string_view kWorker = "[OrvaPayment]DoCancelShoppingCartOrder";
  return PostCart<CancelShoppingCartOrderResponseInfo>(
      "CancelShoppingCartOrder", kWorker, kCancelShoppingCartOrderResponseInfo, params_json,
      [account = CurrentAccount()](const Json::Value& cart) {
        ::orva::CancelShoppingCartOrderRequest request;
        request.set_hvbid(account);
        if (const auto* token = FindJsonMember(cart, "token_id")) {
          request.set_token_id(CartText(*token));
        }
        ::orva::CancelShoppingCartOrderResponse response;
        Json::Value answer =
            Ask(Call(kWorker, "PaymentServer.CancelShoppingCartOrder"), request, &response);
        if (response.has_token_id()) answer["token_id"] = response.token_id();
        return answer;
      });
}

}  // namespace pelmo
