#include "store/payment.h"

#include <iterator>

#include "base/log.h"
#include "base/redact.h"
#include "core/platform_info.h"
#include "orva/share/proto/cs/payment_log_message.pb.h"
#include "orva/share/proto/cs/payment_message.pb.h"
#include "store/payment_worker.h"

namespace pelmo {
namespace {

/// A call whose request and response are not logged, since they hold the address at which an order
/// can be paid.
constexpr ServerCall Call(std::string_view name, std::string_view method) {
  return {.name = name, .method = method, .request = "", .response = ""};
}

::orva::PurchaseChannel ChannelOfRegion() {
  constexpr uint32_t kOverseas = 2;
  return OrvaPlatformInfo::Instance().GetPlatformClientRegion() == kOverseas
             ? ::orva::PurchaseChannel_HVB_Windows_Overseas
             : ::orva::PurchaseChannel_HVB_Windows_BulkPay;
}

}  // namespace

OrvaPayment& OrvaPayment::Instance() { return OrvaPaymentImpl::Instance(); }

OrvaPaymentImpl& OrvaPaymentImpl::Instance() {
  static OrvaPaymentImpl& payment = *new OrvaPaymentImpl;
  return payment;
}

uint32_t OrvaPaymentImpl::SendPayGoodsRequest(const OrvaPayProductRequest& request) {
  return WithNewTag([&](uint32_t tag) { return SendPayGoodsRequest(request, tag); });
}

bool OrvaPaymentImpl::SendPayGoodsRequest(const OrvaPayProductRequest& order, uint32_t tag) {
  if (order.game_id == 0) {
    return ORVA_FAIL(false, "[OrvaPayment]SendPayGoodsRequest, game_id is invalid");
  }
  ORVA_LOG(kTrace,
           "[OrvaPayment]SendPayGoodsRequest, game_id = [{}], goods_id = [{}], goods_num = [{}], "
           "refer_price = [{}]",
           order.game_id, order.goods_id, order.goods_num, order.refer_price);
  return PostPayment<OrvaPayProductResponse>(
      kOrvaPayProductResponse, tag,
      [order, account = CurrentAccount()](OrvaPayProductResponse* record) {
        constexpr std::string_view kName = "[OrvaPayment]DoSendPayGoodsRequest";
        ORVA_LOG(kTrace, "{}, event_id = [{}]", kName, record->tag);
        ::orva::BuyGoodsRequest request;
        request.set_hvbid(account);
        request.set_game_id(order.game_id);
        request.set_goods_id(order.goods_id);
        request.set_goods_num(order.goods_num);
        request.set_goods_price_refer(order.refer_price);
        request.set_purchase_channel(ChannelOfRegion());
        ::orva::BuyGoodsResponse response;
        ServerCall call = Call(kName, "PaymentServer.BuyGoods");
        call.send_once = true;  // the order has no number by which the servers could know it again
        record->result = AskPayment(call, request, &response);
        ORVA_LOG(kTrace, "{}, result = [{}]", kName, record->result);
        if (response.has_url_params()) {
          ORVA_LOG(kTrace, "[OrvaPayment]ProcessPayGoodsResponse, url_params exist");
        }
        record->url_params = response.url_params();
        return true;
      });
}

uint32_t OrvaPaymentImpl::SendPayGoodsListRequest(const OrvaPayProductListRequest& order) {
  if (order.game_id == 0 || order.order_id.empty() || order.goods_count > std::size(order.goods)) {
    return ORVA_FAIL(0, "[OrvaPayment]SendPayGoodsListRequest, input param is invalid");
  }
  ORVA_LOG(kTrace, "[OrvaPayment]SendPayGoodsListRequest, game_id = [{}], order_id = [{}]",
           order.game_id, order.order_id.text());
  const auto fill = [order, account = CurrentAccount()](OrvaPayProductListResponse* record) {
    constexpr std::string_view kName = "[OrvaPayment]DoSendPayGoodsListRequest";
    ORVA_LOG(kTrace, "{}, event_id = [{}]", kName, record->tag);
    ::orva::BuyGoodsListRequest request;
    request.set_hvbid(account);
    request.set_game_id(order.game_id);
    request.set_orderid(order.order_id.text());
    request.set_extra_info(order.extra_info.text());
    request.set_goods_list_name(order.goods_list_name.text());
    request.set_goods_list_desc(order.goods_list_desc.text());
    request.set_goods_pic_url(order.goods_pic_url.text());
    for (uint64_t i = 0; i < order.goods_count; ++i) {
      ::orva::GoodsBasicRequestInfo& goods = *request.add_goods_basic_request_info_list();
      goods.set_goods_id(order.goods[i].goods_id);
      goods.set_goods_num(order.goods[i].goods_num);
      goods.set_goods_price(order.goods[i].goods_price);
    }
    request.set_currency(order.currency.text());
    if (!order.promoter.empty()) request.set_promoter(order.promoter.text());
    if (order.accuracy != 0) {
      SetEnum(&request, request.kAccuracyFieldNumber, static_cast<int32_t>(order.accuracy));
    }
    request.set_purchase_channel(ChannelOfRegion());
    ORVA_LOG(kTrace, "{}, req = [{}]", kName, Redact(request.ShortDebugString()));
    ::orva::BuyGoodsListResponse response;
    record->result = AskPayment(Call(kName, "PaymentServer.BuyGoodsList"), request, &response);
    record->order_id = response.orderid();
    record->url_params = response.url_params();
    record->disable_channels = response.disable_channels();
    record->offer_id = response.offerid();
    if (response.has_url_params()) response.set_url_params("***");
    ORVA_LOG(kTrace, "{}, rsp = [{}]", kName, Redact(response.ShortDebugString()));
    return true;
  };
  return WithNewTag([&](uint32_t tag) {
    return PostPayment<OrvaPayProductListResponse>(kOrvaPayProductListResponse, tag, fill);
  });
}

uint32_t OrvaPaymentImpl::QueryOrderStatus(OrvaGameID game_id) {
  return WithNewTag([&](uint32_t tag) { return QueryOrderStatus(game_id, tag); });
}

bool OrvaPaymentImpl::QueryOrderStatus(OrvaGameID game_id, uint32_t tag) {
  if (game_id == 0) {
    return ORVA_FAIL(false, "[OrvaPayment]QueryOrderStatus, game_id is invalid");
  }
  ORVA_LOG(kTrace, "[OrvaPayment]QueryOrderStatus, game_id = [{}]", game_id);
  return PostPayment<OrvaQueryOrderStatusResponse>(
      kOrvaQueryOrderStatusResponse, tag,
      [game_id, account = CurrentAccount()](OrvaQueryOrderStatusResponse* record) {
        ServerCall call =
            Call("[OrvaPayment]DoQueryOrderStatus", "PaymentLogServer.QueryPaymentState");
        call.failure = ", invoke failed, errCode = [{}]";
        ::orva::QueryPaymentStateRequest request;
        request.set_hvb_id(account);
        request.set_game_id(game_id);
        ::orva::QueryPaymentStateResponse response;
        record->result = AskPayment(call, request, &response);
        ORVA_LOG(kTrace, "{}, result = [{}]", call.name, record->result);
        record->token_id = response.token_id();
        if (response.has_payment_state()) {
          record->payment_state = static_cast<uint32_t>(response.payment_state());
        }
        if (response.has_err_msg()) {
          ORVA_LOG(kTrace, "[OrvaPayment]ProcessQueryOrderStatusResponse, err_msg = [{}]",
                   Redact(response.err_msg()));
        }
        record->err_msg = response.err_msg();
        return true;
      });
}

uint32_t OrvaPaymentImpl::AsyncGetPaymentURL(const OrvaGetPaymentURLInfo& info) {
  if (info.game_id == 0 || info.orva_id == 0 || info.order_id.empty()) {
    return ORVA_FAIL(0, "[OrvaPayment]AsyncGetPaymentURL, input param is invalid");
  }
  ORVA_LOG(kTrace,
           "[OrvaPayment]AsyncGetPaymentURL, game_id = [{}], orva_id = [{}], order_id = [{}]",
           info.game_id, info.orva_id, info.order_id.text());
  const auto fill = [info](OrvaGetPaymentURLResponse* record) {
    record->game_id = info.game_id;
    record->orva_id = info.orva_id;
    record->order_id = info.order_id;
    ::orva::GeneratePaymentUrlByOrderIdRequest request;
    request.set_orva_game_id(info.game_id);
    request.set_orva_id(info.orva_id);
    request.set_orva_order_id(info.order_id.text());
    if (!info.promoter.empty()) request.set_promoter(info.promoter.text());
    request.set_purchase_channel(ChannelOfRegion());
    ServerCall call =
        Call("[OrvaPayment]DoGetPaymentURL", "PaymentServer.GeneratePaymentUrlByOrderId");
    call.request = ", req = [{}]";
    call.response = ", rsp = [{}]";
    call.refusal = ", result = [{}]";
    ::orva::GeneratePaymentUrlByOrderIdResponse response;
    record->result = static_cast<int32_t>(call.Ask(request, &response));
    if (record->result != 0) return true;
    record->url_params = response.url_params();
    record->disable_channels = response.disable_channels();
    record->offer_id = response.offerid();
    return true;
  };
  return WithNewTag([&](uint32_t tag) {
    return PostPayment<OrvaGetPaymentURLResponse>(kOrvaGetPaymentURLResponse, tag, fill);
  });
}

}  // namespace pelmo
