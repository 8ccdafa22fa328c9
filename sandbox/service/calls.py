"""Calls to the platform's servers. The caller's ticket and the request are checked; then a function
from methods/ answers. A call that fails a check raises a ValueError that says why."""
import base64
import dataclasses
import json
import secrets
import zlib

from aiohttp import web

from methods import MESSAGES, METHODS, WEB_QUERIES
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


def one_header(request, name):
    values = request.headers.getall(name, [])
    check(len(values) == 1, f"{len(values)} headers {name} instead of one")
    return values[0]


def check_headers(request, content_type):
    host = one_header(request, "Host").partition(":")[0]
    own_address = request.transport.get_extra_info("sockname")[0]
    check(host == "127.0.0.1" or host != own_address, f"the header Host is {host}, the address of a carrier")
    check("Expect" not in request.headers, "there is a header Expect")
    check(one_header(request, "Content-Type") == content_type, f"the content type is not {content_type}")


def encode_json(value):
    return base64.b64encode(json.dumps(value).encode()).decode()


class Calls:
    def __init__(self, schemas, tickets):
        self.schemas, self.tickets = schemas, tickets

    def routes(self):
        return [web.post("/api/api_orva/rpc/orva.{method}", self.answer_method),
                web.post("/rpc/orva.{method}", self.answer_method),
                web.post("/api/api_orva{path:/web/data_filter/.+}", self.answer_web_query)]

    # ---- the caller ----

    def read_credential(self, request):
        data = base64.b64decode(one_header(request, "X-Orva-Credential"), validate=True)
        credential = self.schemas.decode("orva.Credential", data)
        ticket = self.tickets.check(credential)
        is_account = credential["userid_type"] == ACCOUNT_USER
        # A client that uses a carrier's address sends no port.
        name, port = request.host.partition(":")[0], request.transport.get_extra_info("sockname")[1]
        return credential, ticket, Caller(ticket.user, is_account, ticket.game, f"{name}:{port}")

    @staticmethod
    def validator(random, ticket, body):
        """The credential of a reply whose body is not enciphered."""
        return {"random": random, "userid": ticket.user, "gameid": ticket.game,
                "content_len_crc": zlib.crc32(str(len(body)).encode())}

    def check_validator(self, credential, ticket, body):
        plain = tea.decipher(credential["encrypted_validator"], ticket.key)
        check(plain, "the validator is not under the ticket's key")
        validator = self.schemas.decode("orva.TicketValidator", plain)
        check(validator == self.validator(credential["random"], ticket, body), "the validator is for another call")

    def reply_credential(self, ticket, reply):
        random = secrets.randbelow(32768)
        validator = self.schemas.encode("orva.TicketValidator", self.validator(random, ticket, reply))
        credential = self.schemas.encode("orva.Credential", {
            "userid": ticket.user, "random": random, "encrypted_validator": tea.encipher(validator, ticket.key)})
        return base64.b64encode(credential).decode()

    # ---- request and reply ----

    async def answer_method(self, request):
        method, body = request.match_info["method"], await request.read()
        check_headers(request, "text/x-proto-pbstring")
        credential, ticket, caller = self.read_credential(request)
        headers = {"X-Orva-Error": encode_json({"error_code": 0})}
        if method in PLAIN_METHODS:
            self.check_validator(credential, ticket, body)
            reply = self.call(method, body, caller, request.get("answer"))
            headers["X-Orva-Credential"] = self.reply_credential(ticket, reply)
        else:
            plain = tea.decipher(body, ticket.key)
            check(plain, "the body is not under the ticket's key")
            reply = tea.encipher(self.call(method, plain, caller, request.get("answer")), ticket.key)
        return web.Response(body=reply, headers=headers, content_type="text/x-proto-pbstring")

    def call(self, method, body, caller, answer):
        """Answers a serialised request with a serialised reply, or with the `answer` that a test has set."""
        check(method in METHODS, f"no server answers {method}")
        message = MESSAGES[method]
        request = self.schemas.decode(message + "Request", body)
        return self.schemas.encode(message + "Response", answer or METHODS[method](request, caller))

    async def answer_web_query(self, request):
        path, body = request.match_info["path"], await request.read()
        check_headers(request, "application/json")
        credential, ticket, caller = self.read_credential(request)
        self.check_validator(credential, ticket, body)
        query = json.loads(body)
        check(query.get("stamp", {}).get("agent_client_language") == "zh_CN", "the query has no stamp")
        check(query.get("response_format") == 0, "the query wants another format")
        check(path in WEB_QUERIES, f"no server answers {path}")
        return web.json_response(request.get("answer") or WEB_QUERIES[path](query, caller))
