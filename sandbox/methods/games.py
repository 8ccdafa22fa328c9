"""The games of this platform, as its web site describes them."""
from methods import web_query

GAMES = {2000123: "The Example", 2000124: "Harbour Lights", 2000125: "Nine Lanterns"}


def describe(game):
    return {"game_id": str(game), "game_name": GAMES[game], "comments": "", "poster_url_v": "", "banner_icon_url": ""}


def reply(items):
    return {"result": {"error_code": 0, "error_message": ""}, "items": items}


@web_query("/web/data_filter/game_info/by_platform")
def games_of_platform(query, caller):
    return reply([{"game_id": str(game)} for game in GAMES])


@web_query("/web/data_filter/game_info/by_game_id")
def games_by_id(query, caller):
    wanted = query.get("filters")
    found = [describe(int(game)) for game in query["game_ids"] if int(game) in GAMES]
    return reply([{name: text for name, text in game.items() if not wanted or name in wanted} for game in found])
