"""Messages between players."""
from methods import method, players

OK, NOT_A_FRIEND = 0, 2020001

messages = []  # that were delivered: from and to accounts, with their type and bytes


def deliver(request, receivers):
    messages.extend({"from": request["from_hvb_id"], "to": receiver, "type": request["message_type"],
                     "message": request["message"].encode(errors="surrogateescape").hex()} for receiver in receivers)
    return {"result": OK}


def friends_of(account):
    return {players.account_of(friend) for friend in players.FRIENDS.get(players.player_of(account), ())}


@method("FriendsServer.PushMessageToOneFriend")
def push_message_to_one_friend(request, caller):
    if request["to_hvb_id"] not in friends_of(request["from_hvb_id"]):
        return {"result": NOT_A_FRIEND}
    return deliver(request, [request["to_hvb_id"]])


@method("FriendsServer.PushMessageToAllFriends")
def push_message_to_all_friends(request, caller):
    return deliver(request, sorted(friends_of(request["from_hvb_id"])))


@method("FriendsServer.PushMessageToBatchUser")
def push_message_to_batch_user(request, caller):
    if len(request["to_hvb_id_list"]) > 50:
        raise ValueError("more than 50 receivers at once")
    return deliver(request, request["to_hvb_id_list"])
