"""The part of the object store that holds players' stream files. An object's address is /streams/, the
number of a work, and the object's path:

  HEAD    its size
  GET     a range of its bytes; with ?op=list the objects in a folder, a few at a time
  POST    adds bytes: ?append&position=N, where N is its end so far
  PUT     makes it as a copy of another one, which the header X-nim-copy-source names
  DELETE

Paths are kept as they come, without decoding. The header Authorization holds a signature for one method
and path, or for all lists of a work.
"""
import secrets

from aiohttp import web

PAGE = 3  # objects in a list, however many are asked for


def error(status, code, message):
    return web.Response(status=status, content_type="application/xml",
                        text=f'<?xml version="1.0"?>\n<Error><Code>{code}</Code><Message>{message}</Message></Error>')


class Streams:
    def __init__(self):
        self.objects, self.signs, self.expired = {}, {}, set()

    def sign(self, what, path):
        sign = secrets.token_urlsafe(24)
        self.signs[sign] = what, path
        return sign

    def secrets(self):
        return [sign.encode() for sign in self.signs]

    def check_sign(self, request, path):
        """Checks a request's signature. Answers what is wrong with it, or nothing."""
        sign = request.headers.get("Authorization")
        if sign in self.expired:
            return error(403, "ExpiredToken", "the signature has expired")
        what, signed_path = self.signs.get(sign, (None, None))
        is_valid = path.startswith(signed_path + "/") if what == "list" and request.query.get("op") == "list" \
            else (what, signed_path) == (request.method.lower(), path)
        return None if is_valid else error(401, "AccessDenied", "the signature is for something else")

    async def answer(self, request):
        path = request.raw_path.partition("?")[0]
        if "Expect" in request.headers or "Transfer-Encoding" in request.headers:
            raise ValueError("the store wants plain requests")
        refusal = self.check_sign(request, path)
        if refusal is not None:
            return refusal
        if request.query.get("op") == "list":
            return self.list(request, path)
        if request.method in ("HEAD", "GET", "DELETE") and path not in self.objects:
            return error(404, "NoSuchKey", "there is no such object")
        return await getattr(self, request.method.lower())(request, path)

    async def head(self, request, path):
        return web.Response(body=self.objects[path])

    async def get(self, request, path):
        data = self.objects[path]
        first, end, _ = request.http_range.indices(len(data))
        if first >= end:
            return error(416, "InvalidRange", "the object ends before")
        headers = {"Content-Range": f"bytes {first}-{end - 1}/{len(data)}"}
        return web.Response(status=206, body=data[first:end], headers=headers)

    async def post(self, request, path):
        if request.query.get("append") != "":
            return error(400, "InvalidArgument", "objects are written by appends")
        added = await request.read()
        data, position = self.objects.get(path, b""), int(request.query["position"])
        if position != len(data):
            return error(409, "PositionNotEqualToLength", f"the object ends at {len(data)}")
        self.objects[path] = data + added
        return web.Response(headers={"x-nim-next-append-position": str(len(self.objects[path]))})

    async def put(self, request, path):
        source = "/" + request.headers["X-nim-copy-source"].partition("/")[2]
        if source not in self.objects:
            return error(404, "NoSuchKey", "there is nothing to copy")
        if path in self.objects:
            return error(409, "ObjectExists", "the name is taken")
        self.objects[path] = self.objects[source]
        return web.Response()

    async def delete(self, request, path):
        del self.objects[path]
        return web.Response(status=204)

    def list(self, request, folder):
        names = {}
        for path, data in self.objects.items():
            name, slash, _ = path.removeprefix(folder).partition("/")
            if path.startswith(folder):
                names[name] = {"name": name} if slash else {"name": name, "filesize": len(data)}
        # The library sends the context back as it is, so it must mean the same in an address.
        found = [names[name] for name in sorted(names) if name.encode().hex() > request.query.get("context", "")]
        page = found[:min(PAGE, int(request.query["num"]))]
        data = {"infos": page, "listover": len(page) == len(found)}
        if page:
            data["context"] = page[-1]["name"].encode().hex()
        return web.json_response({"code": 0, "data": data})

    # ---- for tests ----

    async def tell_objects(self, request):
        return web.json_response({path: len(data) for path, data in self.objects.items()})

    async def expire(self, request):
        self.expired.update(self.signs)
        return web.Response()

    def routes(self):
        return [web.route("*", "/streams/{path:.+}", self.answer), web.get("/sandbox/streams", self.tell_objects),
                web.get("/sandbox/expire", self.expire)]


STREAMS = Streams()
