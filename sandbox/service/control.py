"""The pages below /sandbox, with which tests control the platform:

  GET  /sandbox/ticket?account=ID          the record of a new ticket: 331 bytes
  GET  /sandbox/ticket?player=ID&game=ID   the same for a game: 1,107 bytes; with &for=platform both as the
                                           platform's own program has them, see tickets.py
  GET  /sandbox/tickets?last=SECONDS       how long new tickets last from now on; a day at first
  GET  /sandbox/storage?player=ID&game=ID  the number of the work that holds his saves, which is made if missing
  GET  /sandbox/work?number=ID&player=ID   where the files of a work are, and the signature for them; 404 when the
                                           player may not see it
  GET  /sandbox/share?number=ID&player=ID  the player confirms that his mod is to be public: its review begins
  GET  /sandbox/subscribe?number=ID&player=ID  he subscribes to a work, as on its page; 404 when he may not see it
  GET  /sandbox/reviews?player=ID&game=ID  the numbers of his works that are under review
  GET  /sandbox/review?last=SECONDS        how long each review lasts, also one that has begun; for ever at first, and
                                           5 seconds in local_platform.py
  GET  /sandbox/sign?names=BEGIN&for=write the signature for objects, see object_store.py; seconds=
  GET  /sandbox/streams                    the sizes of the stream files, by their addresses
  GET  /sandbox/expire                     lets all signatures for stream files expire
  GET  /sandbox/secrets                    the tickets, keys, logins and signatures so far, in hex: no log may tell them
  GET  /sandbox/requests                   what came in, oldest first, but for /sandbox itself
  GET  /sandbox/reports                    the quality reports
  GET  /sandbox/messages                   what players have sent each other
  GET  /sandbox/versions?work=NUMBER       all files of all versions of a work, or of all works, one behind the other;
                                           409 when one is missing
  POST /sandbox/faults                     how to misbehave from now on: a list of faults

A fault is an object. "do" names one of the functions below. "path" is a part of the paths that it is
for, "address" and "scheme" where the request must arrive, "op" what is asked of the object store,
"after" how many such requests pass before, "times" how often it happens; each may be left out. The
first fault that fits a request happens.

  [{"do": "delay", "seconds": 3, "path": "GetHvbid"}, {"do": "refuse", "address": "127.0.0.2", "times": 1}]
"""
import asyncio
import secrets
import sys
import traceback

from aiohttp import web

from methods import friends, user_space
from service import object_store, stream_store, tea
from service.calls import encode_json
from service.wire import Message


# ---- faults ------------------------------------------------------------------------------------

async def refuse(request, handler, fault):
    """Closes the connection without a reply."""
    request.transport.abort()
    return web.Response()


async def lose(request, handler, fault):
    """Carries out the request, and closes the connection without a reply."""
    await handler(request)
    request.transport.abort()
    return web.Response()


async def delay(request, handler, fault):
    await asyncio.sleep(fault["seconds"])
    return await handler(request)


async def cut(request, handler, fault):
    """Sends half of the reply, or its first "bytes"."""
    whole = await handler(request)
    response = web.StreamResponse(status=whole.status, headers=whole.headers)
    response.content_length = len(whole.body)
    await response.prepare(request)
    await response.write(whole.body[:fault.get("bytes", len(whole.body) // 2)])
    request.transport.close()
    return response


async def slow(request, handler, fault):
    """Sends the reply at "speed" bytes a second."""
    whole = await handler(request)
    response = web.StreamResponse(status=whole.status, headers=whole.headers)
    await response.prepare(request)
    piece = max(fault["speed"] // 20, 1)
    for start in range(0, len(whole.body), piece):
        await response.write(whole.body[start:start + piece])
        await asyncio.sleep(0.05)
    return response


async def change(request, handler, fault):
    """Sends another file than the one that was asked for."""
    request["version"] = 2
    return await handler(request)


async def status(request, handler, fault):
    return web.Response(status=fault.get("status", 500), headers={"x-orva-trace-id": "trace-1"},
                        text=fault.get("text", "fault"))


async def show_header(request, handler, fault):
    """Sends an error page that repeats the request's header, as some proxies do."""
    rows = "".join(f"<tr><td>{value}</td></tr>" for value in request.headers.values())
    return web.Response(status=502, text=f"<table>{rows}</table>")


async def endless(request, handler, fault):
    """Sends a reply that never ends."""
    response = web.StreamResponse()
    await response.prepare(request)
    while request.transport is not None:
        await response.write(bytes(64 << 10))
        await asyncio.sleep(0)  # so that the end of the connection is noticed
    return response


async def redirect(request, handler, fault):
    """307 keeps the method and the body, 302 makes a GET of it."""
    return web.Response(status=fault.get("status", 307), headers={"Location": fault["to"]})


async def no_error_header(request, handler, fault):
    response = await handler(request)
    del response.headers["X-Orva-Error"]
    return response


async def error(request, handler, fault):
    """Sends a valid reply with an error number of the server."""
    response = await handler(request)
    response.headers["X-Orva-Error"] = encode_json({"error_code": fault["code"]})
    return response


async def other_key(request, handler, fault):
    response = await handler(request)
    response.body = tea.encipher(b"for somebody else", secrets.token_bytes(16))
    return response


async def answer(request, handler, fault):
    """Sends a message that the test gives as a JSON object."""
    request["answer"] = fault["answer"]
    return await handler(request)


FAULTS = {function.__name__: function for function in (
    refuse, lose, delay, cut, slow, change, status, show_header, endless, redirect, no_error_header, error, other_key,
    answer)}


# ---- the control interface -----------------------------------------------------------------------

class Control:
    def __init__(self, schemas, tickets, login):
        self.schemas, self.tickets, self.login = schemas, tickets, login
        self.faults, self.requests, self.reports = [], [], []

    def routes(self):
        return [web.get("/sandbox/ticket", self.give_ticket),
                web.get("/sandbox/tickets", self.limit_tickets),
                web.get("/sandbox/storage", self.give_storage),
                web.get("/sandbox/work", self.give_work),
                web.get("/sandbox/share", lambda request: self.act(user_space.share, request)),
                web.get("/sandbox/subscribe", lambda request: self.act(user_space.add_subscriber, request)),
                web.get("/sandbox/reviews", self.list_reviews),
                web.get("/sandbox/review", self.limit_reviews),
                web.get("/sandbox/secrets", self.tell_secrets),
                web.get("/sandbox/requests", lambda _: web.json_response(self.requests)),
                web.get("/sandbox/reports", lambda _: web.json_response(self.reports)),
                web.get("/sandbox/messages", lambda _: web.json_response(friends.messages)),
                web.get("/sandbox/versions", self.give_versions),
                web.post("/sandbox/faults", self.set_faults)]

    async def give_ticket(self, request):
        query = request.query
        user = int(query.get("account") or query["player"])
        ticket = self.tickets.issue(user, int(query.get("game", 0)))
        return web.Response(body=ticket.platform_record() if "for" in query else ticket.record())

    async def limit_tickets(self, request):
        self.tickets.lasts = int(request.query["last"])
        return web.Response()

    async def give_storage(self, request):
        player, game = (int(request.query[name]) for name in ("player", "game"))
        item = Message(self.schemas, "orva.SpaceWorkItem")
        return web.json_response(user_space.storage_of(player, game, item))

    async def give_work(self, request):
        number, player = (int(request.query[name]) for name in ("number", "player"))
        place = user_space.place_of(number, player, request.host)
        return web.json_response(place) if place else web.Response(status=404)

    async def act(self, function, request):
        """What a player does with a work in the platform's client or on its pages."""
        has_done = function(*(int(request.query[name]) for name in ("number", "player")))
        return web.json_response(has_done, status=200 if has_done else 404)

    async def list_reviews(self, request):
        return web.json_response(user_space.reviews_of(*(int(request.query[name]) for name in ("player", "game"))))

    async def limit_reviews(self, request):
        user_space.review_lasts = float(request.query["last"])
        return web.Response()

    async def give_versions(self, request):
        try:
            numbers = [int(request.query["work"])] if "work" in request.query else user_space.versions
            return web.Response(body=b"\n".join(file for work in numbers for file in user_space.stored_files(work)))
        except (KeyError, ValueError) as missing:
            return web.Response(status=409, text=f"{missing} is missing")

    async def tell_secrets(self, request):
        known = (self.tickets.secrets() + self.login.secrets() + object_store.STORE.secrets()
                 + stream_store.STREAMS.secrets())
        return web.json_response([secret.hex() for secret in known])

    async def set_faults(self, request):
        faults = await request.json()
        for fault in faults:
            if fault["do"] not in FAULTS:
                raise ValueError(f"no fault is called {fault['do']}")
        self.faults = faults
        return web.Response()

    def take_fault(self, entry):
        for fault in self.faults:
            fits = (fault.get("path", "") in entry["path"] and fault.get("times", 1) > 0
                    and all(fault.get(key, entry[key]) == entry[key] for key in ("address", "scheme", "op")))
            if fits and fault.get("after", 0) > 0:
                fault["after"] -= 1
            elif fits:
                if "times" in fault:
                    fault["times"] -= 1
                return fault
        return None

    @web.middleware
    async def watch(self, request, handler):
        """Handles every request: records it, and applies a fault if a test has set one."""
        try:
            operation = await object_store.operation(request)
        except ConnectionError:  # the client went away
            return web.Response()
        entry = {"address": request.transport.get_extra_info("sockname")[0], "scheme": request.scheme,
                 "host": request.host, "method": request.method, "path": request.path_qs, "status": 0,
                 "op": operation}
        fault = None
        user_space.end_reviews()
        if not request.path.startswith("/sandbox/"):
            self.requests.append(entry)
            fault = self.take_fault(entry)
        try:
            response = await (FAULTS[fault["do"]](request, handler, fault) if fault else handler(request))
        except web.HTTPException as exception:
            entry["status"] = exception.status
            raise
        except ConnectionError:  # the client went away
            return web.Response()
        except ValueError as reason:
            entry["refused"] = str(reason)
            print(f"service host: refused {request.path}: {reason}", file=sys.stderr, flush=True)
            response = web.Response(status=400, text=str(reason))
        except Exception:
            traceback.print_exc()
            response = web.Response(status=500, text="a fault of the sandbox")
        entry["status"] = response.status
        return response
