"""Players' works. A work has its public record and, while changes to it are under review, another one
that its creators see. Whoever asks names himself in the stamp; a request that comes again, as its GUID
tells, gets its first answer again."""
import copy
import dataclasses
import hashlib
import itertools
import json
import math
import time

from methods import method, players
from service.object_store import STORE
from service.stream_store import STREAMS
from service.tickets import PLAYER_USER

OK = 0
NO_SUCH_WORK, NOT_A_CREATOR, WRONG_VERSION, WRONG_LEVEL, UNDER_REVIEW = range(2240001, 2240006)
PRIVATE, PUBLIC = 0, 2
CHECKING = 0
GAME_SAVE = 3
BUCKET = "works-1"

works, reviews, versions = {}, {}, {}  # the records by the works' numbers, and each work's versions
review_lasts = math.inf  # seconds
subscribers, fans, scores = {}, {}, {}  # of works: players, and what players gave
numbers, storage_numbers = itertools.count(4001), itertools.count(3001)


def changed(record, **fields):
    """A copy, which still knows the defaults of its other fields."""
    record = copy.copy(record)
    record.update(fields)
    return record


def user_space_method(name):
    def register(function):
        answers = {}

        def answer(request, caller):
            player, game = players.asker(request, caller)
            guid = request["stamp"]["session_id"]["guid"]
            if request["stamp"]["credential"]["userid_type"] != PLAYER_USER or not guid:
                raise ValueError("the stamp names no player, or no request")
            if guid not in answers:
                answers[guid] = function(request, dataclasses.replace(caller, user=player, game=game))
            return answers[guid]

        return method("UserSpaceServer." + name)(answer)
    return register


def refuse(code, reason):
    return {"retcode": code, "retmsg": reason}


def is_creator(work, player):
    return player in work["creator_orva_ids"]


def is_visible(work, player):
    return is_creator(work, player) or work["share_level"] != PRIVATE


# ---- records -----------------------------------------------------------------------------------

def select(records, request, player):
    """As much of the records as was asked for."""
    hidden = {name for name, flag in (("detail", "with_detail"), ("metadatas", "with_metadatas")) if not request[flag]}
    for number in request["sw_ids"]:
        work = records.get(number)
        if work and is_visible(work, player):
            yield {name: value for name, value in work.items() if name not in hidden}


@user_space_method("QueryItems")
def query_items(request, caller):
    return {"retcode": OK, "items": list(select(works, request, caller.user))}


@user_space_method("QueryInCheckItems")
def query_in_check_items(request, caller):
    return {"retcode": OK, "items": list(select(reviews, request, caller.user))}


@user_space_method("QueryInCheckStatus")
def query_in_check_status(request, caller):
    return {"retcode": OK, "in_check_items": [{"sw_id": number, "check_status": reviews[number]["check_status"]}
                                              for number in request["sw_ids"] if number in reviews]}


def reviews_of(player, game):
    return [number for number, work in reviews.items() if is_creator(work, player) and work["game_id"] == game]


# ---- changes -----------------------------------------------------------------------------------

@user_space_method("CreateSpaceWork")
def create_space_work(request, caller):
    item = request["item"]
    if not is_creator(item, caller.user):
        return refuse(NOT_A_CREATOR, "a work is made by its creator")
    if item["share_level"] != PRIVATE:
        return refuse(WRONG_LEVEL, "a new work is private")
    now = int(time.time())
    work = changed(item, sw_id=next(numbers), version_id=0, create_time=now, last_update_time=now)
    works[work["sw_id"]] = work
    return {"retcode": OK, "item": work}


def storage_of(player, game, item):
    """The work that holds his saves. The platform has one made before his first game; `item` is an empty record."""
    for number, work in works.items():
        if (work["type"], work["game_id"]) == (GAME_SAVE, game) and is_creator(work, player):
            return number
    number, now = next(storage_numbers), int(time.time())
    works[number] = changed(item, sw_id=number, type=GAME_SAVE, game_id=game, creator_orva_ids=[player],
                            create_time=now, last_update_time=now)
    return number


def take_in(item, caller):
    """What is wrong with a change to a work, if anything."""
    work = works.get(item["sw_id"])
    if work is None:
        return refuse(NO_SUCH_WORK, "no such work")
    if not is_creator(work, caller.user):
        return refuse(NOT_A_CREATOR, "somebody else's work")
    if item["version_id"] not in (work["version_id"], work["version_id"] + 1):
        return refuse(WRONG_VERSION, "there is a newer version")
    if item["version_id"] > work["version_id"]:
        versions.setdefault(item["sw_id"], []).append({
            name: item[name] for name in ("sw_id", "version", "version_id", "file_size", "bucket_name",
                                          "computer_name", "game_launched_time")})
        versions[item["sw_id"]][-1]["last_update_time"] = int(time.time())
    return None


@user_space_method("EditSpaceWork")
def edit_space_work(request, caller):
    refusal = take_in(request["item"], caller)
    if refusal:
        return refusal
    work = changed(request["item"], last_update_time=int(time.time()))
    works[work["sw_id"]] = work
    return {"retcode": OK, "item": work}


@user_space_method("EditInCheckSpaceWork")
def edit_in_check_space_work(request, caller):
    number = request["item"]["sw_id"]
    if number in reviews:
        return refuse(UNDER_REVIEW, "the last changes are still under review")
    refusal = take_in(request["item"], caller)
    if not refusal:
        begin_review(request["item"])
    return refusal or {"retcode": OK}


def begin_review(work, **changes):
    reviews[work["sw_id"]] = changed(work, check_status=CHECKING, last_update_time=int(time.time()), **changes)


def share(number, player):
    """The player has confirmed in the platform's client that his mod is to be public. Answers whether it is his."""
    is_his = number in works and is_creator(works[number], player)
    if is_his and number not in reviews:
        begin_review(works[number], share_level=PUBLIC)
    return is_his


def end_reviews():
    """Everybody sees a change that has been under review long enough."""
    for number, work in list(reviews.items()):
        if time.time() - work["last_update_time"] >= review_lasts:
            del work["check_status"]
            works[number] = reviews.pop(number)


# ---- lists -------------------------------------------------------------------------------------

ORDERS = {1: "create_time", 2: "download_count"}  # others are by the last change


@user_space_method("QuerySpaceWork")
def query_space_work(request, caller):
    """The filter names players: whose works, and whose subscriptions and favourites."""
    def fits(number, work):
        return (work["game_id"] == request["game_id"]
                and (is_creator(work, caller.user) or work["share_level"] == PUBLIC)
                and (not request["type"] or work["type"] in request["type"])
                and (not request["creator_ids"] or set(request["creator_ids"]) & set(work["creator_orva_ids"]))
                and (not request["subscribe_ids"] or set(request["subscribe_ids"]) & subscribers.get(number, set()))
                and (not request["favorite_ids"] or set(request["favorite_ids"]) & fans.get(number, set())))

    field = ORDERS.get(request["order"], "last_update_time")
    found = sorted((number for number, work in works.items() if fits(number, work)),
                   key=lambda number: (works[number][field], number), reverse=True)
    first = request["start_index"]
    return {"retcode": OK, "total": len(found), "sw_ids": found[first:first + request["limit"]]}


@user_space_method("QuerySpaceWorkVersions")
def query_space_work_versions(request, caller):
    return {"retcode": OK, "versions": versions.get(request["sw_id"], [])}


# ---- what players think ------------------------------------------------------------------------

def add_subscriber(number, player):
    """Answers whether the player can see the work."""
    can_see = number in works and is_visible(works[number], player)
    if can_see:
        subscribers.setdefault(number, set()).add(player)
    return can_see


@user_space_method("Subscribe")
def subscribe(request, caller):
    is_done = add_subscriber(request["sw_id"], caller.user)
    return {"retcode": OK} if is_done else refuse(NO_SUCH_WORK, "no such work")


@user_space_method("Favorite")
def favorite(request, caller):
    fans.setdefault(request["sw_id"], set()).add(caller.user)
    return {"retcode": OK}


@user_space_method("Score")
def score(request, caller):
    scores.setdefault(request["sw_id"], {})[caller.user] = request["score"]
    return {"retcode": OK}


@user_space_method("QuerySubscribed")
def query_subscribed(request, caller):
    return {"retcode": OK, "is_subscribed": request["orva_id"] in subscribers.get(request["sw_id"], ())}


@user_space_method("QueryFavorited")
def query_favorited(request, caller):
    return {"retcode": OK, "is_favorite": request["orva_id"] in fans.get(request["sw_id"], ())}


@user_space_method("QueryScore")
def query_score(request, caller):
    return {"retcode": OK, "score": scores.get(request["sw_id"], {}).get(request["orva_id"], 0)}


@method("UserSpaceServer.GetScoreStats")
def get_score_stats(request, caller):
    """Everybody may ask."""
    def stats(given):
        return [{"score": value, "player_number": given.count(value)} for value in sorted(set(given), reverse=True)]

    return {"retcode": OK, "stats": [{"retcode": OK, "sw_id": number, "stats": stats(list(scores[number].values()))}
                                     for number in request["sw_ids"] if number in scores]}


# ---- leave to use the object store ---------------------------------------------------------------

WRITE, ONE_REQUEST = 2, 3


def sign(caller, number, bucket, kind):
    """For all objects of a work."""
    folder = f"{bucket}/{number}/"
    return {"sign": STORE.sign(folder, write=kind == WRITE), "url": f"http://{caller.site}/objects/{folder[:-1]}"}


def place_of(number, player, site):
    """Where the platform's client finds the files of a work, or None when the player may not see it."""
    work = works.get(number)
    if work is None or not work["version_id"] or not is_visible(work, player):
        return None
    folder = f"{work['bucket_name']}/{number}"
    return {"version_id": work["version_id"], "preview_url": work["preview_url"],
            "url": f"http://{site}/objects/{folder}", "sign": STORE.sign(folder + "/")}


def stored_files(number):
    """The content of all versions that players can go back to."""
    for version in versions.get(number, []):
        folder = f"{version['bucket_name']}/{number}/"
        content = json.loads(STORE.objects[f"{folder}description_{version['version_id']}.json"].data).get("content", {})
        for file in content.get("files", []):
            data = STORE.objects[folder + content["root_dir"] + file["file_path"]].data
            if hashlib.sha1(data).hexdigest() != file["sha"]:
                raise ValueError(f"{file['file_path']} of version {version['version_id']}")
            yield data


@user_space_method("QueryBucketList")
def query_bucket_list(request, caller):
    return {"retcode": OK, "recommend_bucket": {"bucket_name": BUCKET}}


@user_space_method("GetTicket")
def get_ticket(request, caller):
    return {"retcode": OK, "type": request["type"],
            **sign(caller, request["sw_id"], request["bucket_name"], request["type"])}


def sign_stream(caller, wanted):
    """For the files of a work that are written at their ends: one method and path, or all lists."""
    one_request = wanted["type"] == ONE_REQUEST
    path, what = (wanted["path"], wanted["method"]) if one_request else ("", "list")
    folder = f"/streams/{wanted['sw_id']}"
    return {"sign": STREAMS.sign(what, folder + path), "url": f"http://{caller.site}{folder}{path}"}


@user_space_method("BatchGetTicket")
def batch_get_ticket(request, caller):
    """In no order that a caller could rely on."""
    for wanted in request["params"]:
        work = works.get(wanted["sw_id"])
        if not wanted["bucket_name"] and not (work and is_creator(work, caller.user)):
            return refuse(NOT_A_CREATOR, "the player has no such work")
    return {"retcode": OK, "sign_datas": [
        {"retcode": OK, "req_params": wanted,
         **(sign(caller, wanted["sw_id"], wanted["bucket_name"], wanted["type"]) if wanted["bucket_name"]
            else sign_stream(caller, wanted))}
        for wanted in reversed(request["params"])]}
