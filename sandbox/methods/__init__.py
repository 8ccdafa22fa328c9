"""The platform's servers. Each function in this folder answers one method:

  @method("OrvaIDServer.GetHvbid")
  def get_hvbid(request, caller):
      return {"result": 0, "hvb_id": players.account_of(request["openid"])}

It gets the message GetHvbidRequest and answers a GetHvbidResponse, both as dicts by the names of
their fields, and who is calling (`Caller` in service/calls.py). Where messages are not called as
their method is, `message` says how. Queries of the web site have JSON objects instead. A new file in
this folder is found by itself.
"""
import importlib
import pkgutil

METHODS, WEB_QUERIES = {}, {}
MESSAGES = {}  # how the messages of a method begin


def method(name, message=None):
    MESSAGES[name] = "orva." + (message or name.partition(".")[2])
    return lambda function: METHODS.setdefault(name, function)


def web_query(path):
    return lambda function: WEB_QUERIES.setdefault(path, function)


for module in pkgutil.iter_modules(__path__):
    importlib.import_module(f"{__name__}.{module.name}")
