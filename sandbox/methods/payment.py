"""The shop: goods have prices in cents, orders wait to be paid on the payment page, and everybody has
one coupon."""
import itertools

from methods import method

OK, NO_SUCH_ORDER = 0, 1

PRICES = {1001: 500, 1002: 1250}  # others cost 100
COUPON_TYPE, COUPON_VALUE = 1, 50

orders, numbers = {}, itertools.count(1)  # orders by their tokens


def price_of(product):
    return PRICES.get(product, 100)


def coupon(account):
    return {"gift": f"COUPON-{account}", "gift_type": COUPON_TYPE, "max_gift_value": COUPON_VALUE,
            "desc": "Half off a small thing", "used_state": "GiftUsedState_Unused"}


def place_order(account, game):
    token = f"order-{next(numbers)}"
    orders[token] = {"account": account, "game": game, "state": "PaymentState_BuyGoodsOk"}
    return token


def payment_page(token, request, goods=()):
    """Shows what is paid, as "NUMBERxCOUNT" for each of the goods."""
    shown = ",".join(f"{number}x{count}" for number, count in goods)
    return f"token_id={token}&channel={request['purchase_channel']}&goods={shown}"


@method("PaymentServer.BuyGoods")
def buy_goods(request, caller):
    token = place_order(request["hvbid"], request["game_id"])
    page = payment_page(token, request, [(request["goods_id"], request["goods_num"])])
    return {"result": OK, "hvbid": request["hvbid"], "url_params": page}


@method("PaymentServer.BuyGoodsList")
def buy_goods_list(request, caller):
    token = place_order(request["hvbid"], request["game_id"])
    goods = [(item["goods_id"], item["goods_num"]) for item in request["goods_basic_request_info_list"]]
    return {"result": OK, "hvbid": request["hvbid"], "url_params": payment_page(token, request, goods),
            "orderid": request["orderid"], "offerid": "1"}


@method("PaymentServer.GeneratePaymentUrlByOrderId")
def generate_payment_url(request, caller):
    return {"result": OK, "url_params": payment_page(request["orva_order_id"], request), "offerid": "1"}


@method("PaymentLogServer.QueryPaymentState")
def query_payment_state(request, caller):
    """The state of the account's last order in a game."""
    for token, order in reversed(orders.items()):
        if (order["account"], order["game"]) == (request["hvb_id"], request["game_id"]):
            return {"result": OK, "hvb_id": request["hvb_id"], "token_id": token, "payment_state": order["state"]}
    return {"result": NO_SUCH_ORDER, "err_msg": "no order"}


@method("PaymentServer.BuyShoppingCart")
def buy_shopping_cart(request, caller):
    token = place_order(request["hvbid"], game=0)
    goods = [(item["product_id"], item["product_num"]) for item in request["product_info_list"]]
    return {"result": OK, "hvbid": request["hvbid"], "url_params": payment_page(token, request, goods)}


@method("PaymentServer.CancelShoppingCartOrder")
def cancel_shopping_cart_order(request, caller):
    order = orders.pop(request["token_id"], None)
    return {"result": OK if order else NO_SUCH_ORDER, "hvbid": request["hvbid"], "token_id": request["token_id"]}


@method("GiftServer.QueryUserGift")
def query_user_gift(request, caller):
    gifts = [coupon(request["hvbid"])] if request["gift_type"] in (0, COUPON_TYPE) else []
    return {"result": OK, "hvbid": request["hvbid"], "gift_info_list": gifts}


@method("PriceServer.GetShoppingCartPrice")
def get_shopping_cart_price(request, caller):
    """Prices a cart. Coupons reduce the total."""
    def cost(commodity):
        cents = price_of(commodity["product_id"]) * commodity["num"]
        return {"original_price_for_corra": cents, "final_price_for_corra": cents,
                "original_price": cents / 100, "final_price": cents / 100, "currency": "CNY"}

    commodities = [{"game_id": commodity["game_id"], "product_id": commodity["product_id"], "num": commodity["num"],
                    **cost(commodity)} for commodity in request["commodity_list"]]
    full = sum(commodity["original_price_for_corra"] for commodity in commodities)
    gifts = [gift["gift"] for gift in request["total_info"]["use_gift_list"]]
    final = max(0, full - COUPON_VALUE * gifts.count(f"COUPON-{request['hvbid']}"))
    return {"result": OK, "hvbid": request["hvbid"], "commodity_list": commodities, "total_info": {
        "original_price_for_corra": full, "final_price_for_corra": final, "original_price": full / 100,
        "final_price": final / 100, "currency": "CNY", "use_gift_list": [{"gift": gift} for gift in gifts]}}
