"""Calls to the platform's servers: who calls is proven and what is said is checked, then a function
from methods/ answers. What does not check out is a ValueError, which says why."""
import base64
import dataclasses
import json
import secrets
import zlib

from aiohttp import web

from methods import METHODS, WEB_QUERIES
from service import tea
from service.tickets import ACCOUNT_USER

PLAIN_METHODS = ("StorageServer.UploadFile", "StorageServer.DownLoadFile")


@dataclasses.dataclass(frozen=True)
class Caller:
    user: int
    is_account: bool  # the user is an account, else a player
    game: int
    site: str  # "HOST:PORT", as the caller knows this platform


def check(condition, reason):
    if not condition:
        raise ValueError(reason)


def length_proof(body):
    return zlib.crc32(str(len(body)).encode())


def header(request, name):
    values = request.headers.getall(name, [])
    check(len(values) == 1, f"{len(values)} headers {name} instead of one")
    return values[0]


def check_http(request, content_type):
    host = header(request, "Host").partition(":")[0]
    own_address = request.transport.get_extra_info("sockname")[0]
    check(host != own_address or host == "127.0.0.1", f"the header Host names the address {host}, not the domain")
    check("Expect" not in request.headers, "a header Expect")
    check(header(request, "Content-Type") == content_type, "another content type")


class Calls:
    def __init__(self, schemas, tickets):
        self.schemas, self.tickets = schemas, tickets

    def routes(self):
        return [web.post("/api/api_orva/rpc/orva.{method}", self.answer_method),
                web.post("/rpc/orva.{method}", self.answer_method),
                web.post("/api/api_orva{path:/web/data_filter/.+}", self.answer_web_query)]

    def read_credential(self, request):
        data = base64.b64decode(header(request, "X-Orva-Credential"), validate=True)
        credential = self.schemas.decode("orva.Credential", data)
        ticket = self.tickets.check(credential)
        caller = Caller(ticket.user, credential["userid_type"] == ACCOUNT_USER, ticket.game, header(request, "Host"))
        return credential, ticket, caller

    def check_validator(self, credential, ticket, body):
        """Vouches for a body that travels in the clear."""
        plain = tea.decipher(credential["encrypted_validator"], ticket.key)
        check(plain, "the validator is not under the ticket's key")
        expected = self.validator(credential["random"], ticket, body)
        check(self.schemas.decode("orva.TicketValidator", plain) == expected, "the validator is for another call")

    @staticmethod
    def validator(random, ticket, body):
        return {"random": random, "userid": ticket.user, "gameid": ticket.game, "content_len_crc": length_proof(body)}

    def reply_credential(self, ticket, body):
        random = secrets.randbelow(32768)
        validator = self.schemas.encode("orva.TicketValidator", self.validator(random, ticket, body))
        return self.schemas.encode("orva.Credential", {
            "userid": ticket.user, "random": random, "encrypted_validator": tea.encipher(validator, ticket.key)})

    async def answer_method(self, request):
        method, body = request.match_info["method"], await request.read()
        check_http(request, "text/x-proto-pbstring")
        credential, ticket, caller = self.read_credential(request)
        is_plain = method in PLAIN_METHODS
        if is_plain:
            self.check_validator(credential, ticket, body)
        else:
            body = tea.decipher(body, ticket.key)
            check(body, "the body is not under the ticket's key")

        check(method in METHODS, f"no server answers {method}")
        message = "orva." + method.partition(".")[2]
        message_in = self.schemas.decode(message + "Request", body)
        answer = request.get("answer") or METHODS[method](message_in, caller)
        reply = self.schemas.encode(message + "Response", answer)

        headers = {"X-Orva-Error": encode_json({"error_code": 0})}
        if is_plain:
            headers["X-Orva-Credential"] = base64.b64encode(self.reply_credential(ticket, reply)).decode()
        else:
            reply = tea.encipher(reply, ticket.key)
        return web.Response(body=reply, headers=headers, content_type="text/x-proto-pbstring")

    async def answer_web_query(self, request):
        path, body = request.match_info["path"], await request.read()
        check_http(request, "application/json")
        credential, ticket, caller = self.read_credential(request)
        self.check_validator(credential, ticket, body)
        query = json.loads(body)
        check(query["stamp"]["agent_client_language"] == "zh_CN" and query["response_format"] == 0, "no stamp")
        check(path in WEB_QUERIES, f"no server answers {path}")
        return web.json_response(request.get("answer") or WEB_QUERIES[path](query, caller))


def encode_json(value):
    return base64.b64encode(json.dumps(value).encode()).decode()
