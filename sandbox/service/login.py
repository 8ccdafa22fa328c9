"""The web site where players sign in. People do it with name and password on a page; the platform's
client, whose player is signed in already, brings a code that a game redeems:

  /web/index.html                       name and password
  /web/quick-login.html?name=&avatar=   a yes of the player whom the client knows
  /api/sign_in                          takes name and password, and gives a usid
  /api/login?code_challenge=            an address for the client, bound to a secret of the game
  /authorize                            there the client, with its usid, gets a code
  /api/login_callback                   gives a usid for a code and the secret
  /api/get_game_orva_ticket             the player of a usid, and his ticket
  /api/get_upticket                     cookies for the platform's pages, for an hour
  /api/query_uri?type=store             where a page is
  /orva/mall_demo.html                  the shop

The password is the name in small letters and "1". A usid is a cookie: whoever has it is the player.
"""
import base64
import hashlib
import pathlib
import secrets
import time

from aiohttp import web

from methods import players

PAGES = pathlib.Path(__file__).resolve().parent.parent / "site"
CODE_LASTS = 60  # seconds


def quote_bytes(data):
    return "".join(f"%{byte:02X}" for byte in data)


class LoginSite:
    def __init__(self, tickets):
        self.tickets = tickets
        self.logins = {}      # usid: player
        self.challenges = {}  # state: (session, challenge)
        self.codes = {}       # code: (state, player, time)

    def sign_in(self, player):
        usid = secrets.token_urlsafe(24)
        self.logins[usid] = player
        return usid

    def player_of(self, request):
        """The player whose login the cookie holds; None for an unknown cookie."""
        return self.logins.get(request.cookies.get("usid"))

    def secrets(self):
        return [usid.encode() for usid in self.logins]

    async def sign_in_with_password(self, request):
        form = await request.json()
        for player, name in players.NAMES.items():
            if form["name"] == name and form["password"] == name.lower() + "1":
                return web.json_response({"result": 0, "usid": self.sign_in(player)})
        return web.json_response({"result": 1})

    async def login(self, request):
        challenge = request.query["code_challenge"]
        if len(challenge) != 44:
            raise web.HTTPBadRequest
        state, session = secrets.token_urlsafe(12), secrets.token_urlsafe(12)
        self.challenges[state] = session, challenge
        reply = web.HTTPFound(f"https://{request.host}/login/authorize?state={state}")
        reply.set_cookie("session", session)
        raise reply

    async def authorize(self, request):
        player, state = self.player_of(request), request.query["state"]
        if player is None or state not in self.challenges:
            raise web.HTTPFound(f"https://{request.host}/web/done?error=access_denied")
        code = secrets.token_urlsafe(12)
        self.codes[code] = state, player, time.monotonic()
        raise web.HTTPFound(f"https://{request.host}/web/done?code={code}&state={state}")

    def redeem(self, query, session):
        """Redeems a code once: answers its player if the state, the secret and the time are right."""
        state, player, issued = self.codes.pop(query["code"], (None, None, 0))
        expected, challenge = self.challenges.pop(query["state"], (None, None))
        digest = hashlib.sha256(query["code_verifier"].encode()).digest()
        fits = (state == query["state"] and session == expected and time.monotonic() - issued < CODE_LASTS
                and base64.urlsafe_b64encode(digest).decode() == challenge)
        return player if fits else None

    async def login_callback(self, request):
        player = self.redeem(request.query, request.cookies.get("session"))
        if player is None:
            raise web.HTTPFound("/web/done?result=3")
        reply = web.HTTPFound("/web/done?result=0")
        reply.set_cookie("usid", self.sign_in(player))
        raise reply

    async def get_game_orva_ticket(self, request):
        player = self.player_of(request)
        if player is None:
            return web.json_response({"result": 2})
        ticket = self.tickets.issue(player, int(request.query.get("game_id", 2000123)))
        return web.json_response({
            "result": 0, "hvb_id": str(players.account_of(player)),
            "game_credential": {"orvaid": str(player), "game_id": str(ticket.game), "key_id": str(ticket.key_id),
                                "session_key": quote_bytes(ticket.key), "encrypted_game_ticket": quote_bytes(ticket.data),
                                "ticket_expire_time": ticket.ends}})

    async def get_upticket(self, request):
        player, now = self.player_of(request), int(time.time())
        if player is None:
            return web.json_response({"result": 2})
        cookie = {"url": f"https://{request.host}/", "name": "upticket", "value": secrets.token_hex(8) + str(player),
                  "domain": request.host, "secure": True, "http_only": True, "max_age": 3600}
        return web.json_response({"result": 0, "iat": now, "exp": now + 3600, "cookies": [cookie]})

    async def query_uri(self, request):
        if self.player_of(request) is None:
            return web.json_response({"result": 2})
        page = request.query.get("type", "")
        return web.json_response({"result": 0, "type": page, "uri": f"https://{request.host}/orva/mall_demo.html"})

    async def shop(self, request):
        return web.FileResponse(PAGES / "shop.html")

    def routes(self):
        return [web.static("/web", PAGES), web.get("/orva/mall_demo.html", self.shop),
                web.post("/api/sign_in", self.sign_in_with_password), web.get("/api/login", self.login),
                web.get("/authorize", self.authorize), web.get("/api/login_callback", self.login_callback),
                web.get("/api/get_game_orva_ticket", self.get_game_orva_ticket),
                web.get("/api/get_upticket", self.get_upticket), web.get("/api/query_uri", self.query_uri)]
