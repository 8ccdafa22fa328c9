"""Players and their accounts: 700001 is the player Ada, whose account is 900001."""
import time

from methods import method

FIRST_PLAYER, FIRST_ACCOUNT, COUNT = 700001, 900001, 1000

NAMES = {700001: "Ada", 700002: "Björn", 700003: "Chloé", 700004: "Dora"}
FRIENDS = {700001: {700002, 700003}, 700002: {700001}, 700003: {700001}}
BANNED = {700013}
WISHES = {900001: [2000124, 2000125]}

OK, UNKNOWN_PLAYER, NOT_A_FRIEND = 0, 2250001, 2250009


def is_player(player):
    return FIRST_PLAYER <= player < FIRST_PLAYER + COUNT


def account_of(player):
    """The account of a player; 0 for an unknown one."""
    return player - FIRST_PLAYER + FIRST_ACCOUNT if is_player(player) else 0


def player_of(account):
    player = account - FIRST_ACCOUNT + FIRST_PLAYER
    return player if is_player(player) else 0


def asker(request, caller):
    """The player and the game that a request's stamp names. The caller must be this player or the player's account."""
    credential = request["stamp"]["credential"]
    player, game = credential["userid"], credential["gameid"]
    owner = (account_of(player), 0) if caller.is_account else (player, game)
    if owner != (caller.user, caller.game) or not game:
        raise ValueError("the stamp does not name who is calling")
    return player, game


def wishes(account):
    return WISHES.get(account, [])


@method("OrvaIDServer.GetHvbid")
def get_hvbid(request, caller):
    return {"result": OK, "openid": request["openid"], "game_id": request["game_id"],
            "hvb_id": account_of(request["openid"])}


@method("OrvaIDServer.GetBatchHvbid")
def get_batch_hvbid(request, caller):
    if len(request["openid"]) > 50:
        raise ValueError("more than 50 players at once")
    return {"result": OK, "success_ids": [
        {"openid": player, "hvb_id": account_of(player)} for player in request["openid"] if is_player(player)]}


@method("OrvaIDServer.QueryOrvaid")
def query_orvaid(request, caller):
    return {"result": OK, "game_id": request["game_id"], "hvb_id": request["hvb_id"],
            "orvaid": player_of(request["hvb_id"])}


@method("UserProfileServer.GetBatchUserProfile")
def get_batch_user_profile(request, caller):
    asker = request["self_orvaid"] or player_of(request["self_hvbid"])
    friends_only = request["request_type"] == 1

    def profile(player):
        if not is_player(player):
            return {"orvaid": player, "state": UNKNOWN_PLAYER}
        if friends_only and player != asker and player not in FRIENDS.get(asker, ()):
            return {"orvaid": player, "state": NOT_A_FRIEND}
        return {"orvaid": player, "state": OK, "orva_level": player % 10,
                "nick_name": NAMES.get(player, f"Player {player}"),
                "avatar_url": f"http://{caller.site}/pictures/{player}.png"}

    return {"result": OK, "gameid": request["gameid"],
            "user_profile_list": [profile(asked["orvaid"]) for asked in request["user_profile_list"]]}


@method("UserProfileServer.GetIPCountryInfo")
def get_ip_country_info(request, caller):
    return {"result": OK, "country_code": "SE", "currency_code": "SEK"}


@method("AntiCheatServer.QueryPlayerIsBanned")
def query_player_is_banned(request, caller):
    now, banned = int(time.time()), request["orvaid"] in BANNED
    answer = {"result": OK, "gameid": request["gameid"], "orvaid": request["orvaid"], "server_time": now,
              "player_banned_status": "kEnumPlayerBannedStatusYes" if banned else "kEnumPlayerBannedStatusNo"}
    return answer | ({"ban_end_time": now + 86400} if banned else {})


@method("UserProfileServer.MarkUserStartedThirdpartyGamePlatform")
def mark_user_started(request, caller):
    return {"result": OK}


@method("UserProfileServer.QueryThirdpartyGamePlatformUserProfile")
def query_game_profile(request, caller):
    asked = request["user_profile_list"][0]
    name = NAMES.get(player_of(asked["hvbid"]), "Somebody")
    return {"result": OK, "user_profile_list": [{"nick_name": f"{name} of {request['gameid']}"}]}


@method("SessionKeeperServer.GetAuthSessionTicket")
def get_auth_session_ticket(request, caller):
    return {"result": OK, "ticket": f"session of {request['player']['orvaid']}"}
