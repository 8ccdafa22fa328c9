"""The games of this platform, as its web site describes them."""
from methods import method, web_query

GAMES = {2000123: "The Example", 2000124: "Harbour Lights", 2000125: "Nine Lanterns"}
LIBRARIES = {900001: {2000124: 0, 2000125: 1}}  # the games of accounts, and their states


def describe(game):
    return {"game_id": str(game), "game_name": GAMES[game], "comments": "", "poster_url_v": "", "banner_icon_url": ""}


def reply(items):
    return {"result": {"error_code": 0, "error_message": ""}, "items": items}


@web_query("/web/data_filter/game_info/by_platform")
def games_of_platform(query, caller):
    if int(query["platform_game_id"]) not in GAMES:
        raise ValueError("no game of this platform asks")
    return reply([{"game_id": str(game)} for game in GAMES])


@web_query("/web/data_filter/game_info/by_game_id")
def games_by_id(query, caller):
    wanted = query.get("filters")
    found = [describe(int(game)) for game in query["game_ids"] if int(game) in GAMES]
    return reply([{name: text for name, text in game.items() if not wanted or name in wanted} for game in found])


@method("AppStoreServer.QueryUserGameBatch")
def query_user_game_batch(request, caller):
    if len(request["game_id_list"]) > 50:
        raise ValueError("more than 50 games at once")
    library = LIBRARIES.get(request["hvbid"], {})
    return {"result": 0, "user_game_list": [{"game_id": game, "state": library[game], "expired_time": 0}
                                            for game in request["game_id_list"] if game in library]}
