"""The object store, where players' works and files lie. An object's address is /objects/ and its name:

  GET   the bytes, or a range of them; with ?sign= unless everybody may read them
  POST  a form or JSON whose "op" says what to do: see `Objects.answer`. The header Authorization holds
        a signature, but for slices: they name the session of their upload

Who asks the store for a signature (`STORE.sign`) says for which names it is, and for how long. The
slices of large content are checked as they come, in any order: their digests are the running states
of one SHA-1, so each can be computed from the one before.
"""
import ctypes
import dataclasses
import hashlib
import json
import re
import secrets
import struct
import time

from aiohttp import web

SLICE = 1 << 20
OK, REFUSED, EXPIRED = 0, -1, -96
STORED, UNFINISHED, OTHER_CONTENT = -4018, -4019, -4020

libcrypto = ctypes.CDLL("libcrypto.so.3")


class Sha1(ctypes.Structure):
    """A SHA-1 digest that continues from a given state."""
    _pack_ = 4
    _fields_ = [("state", ctypes.c_uint32 * 5), ("bits", ctypes.c_uint64), ("block", ctypes.c_uint32 * 16),
                ("used", ctypes.c_uint32)]

    def __init__(self, before=None, length=0):
        super().__init__()
        libcrypto.SHA1_Init(ctypes.byref(self))
        if before:
            self.state[:] = struct.unpack("<5I", bytes.fromhex(before))
            self.bits = length * 8

    def add(self, data):
        libcrypto.SHA1_Update(ctypes.byref(self), data, ctypes.c_size_t(len(data)))
        return struct.pack("<5I", *self.state).hex()

    def finish(self):
        digest = ctypes.create_string_buffer(20)
        libcrypto.SHA1_Final(digest, ctypes.byref(self))
        return digest.raw.hex()


class Refusal(Exception):
    def __init__(self, code, reason):
        super().__init__(reason)
        self.code = code


def check(condition, reason, code=REFUSED):
    if not condition:
        raise Refusal(code, reason)


def read_form(request, body):
    """The fields by their names; "filecontent" is the bytes of the file."""
    boundary = re.fullmatch("multipart/form-data; boundary=([-0-9A-Za-z]+)", request.headers["Content-Type"])
    first, *parts, last = (b"\r\n" + body).split(b"\r\n--" + boundary[1].encode())
    if first or last != b"--\r\n":
        raise ValueError("the form does not begin or end as it should")
    form = {}
    for part in parts:
        head, _, value = part.partition(b"\r\n\r\n")
        name = re.match(rb'\r\nContent-Disposition: form-data; name="(\w+)"(; filename="data"\r\n.+)?$', head, re.DOTALL)
        form[name[1].decode()] = value if name[2] else value.decode()
    return form


async def operation(request):
    """The operation that a request asks for; None when it is no request to the store."""
    if request.path.startswith("/streams/"):
        return request.query.get("op", request.method)
    if request.method != "POST" or not request.path.startswith("/objects/"):
        return None
    match = re.search(rb'(?:name="op"\r\n\r\n|"op":")(\w+)', await request.read())
    return match[1].decode() if match else None


@dataclasses.dataclass
class Object:
    data: bytes
    is_public: bool = False


@dataclasses.dataclass
class Upload:
    sha: str
    size: int
    digests: dict  # by offset
    session: str = dataclasses.field(default_factory=lambda: secrets.token_urlsafe(12))
    slices: dict = dataclasses.field(default_factory=dict)  # that have come

    def length(self, offset):
        return min(SLICE, self.size - offset)

    def check(self, offset, data):
        check(offset in self.digests and len(data) == self.length(offset), "no slice has this place and size")
        sha = Sha1(self.digests[offset - SLICE], offset) if offset else Sha1()
        digest = sha.add(data)
        if offset + len(data) == self.size:
            digest = sha.finish()
        check(digest == self.digests[offset], "the slice has other bytes than announced")


class Objects:
    def __init__(self):
        self.objects, self.uploads, self.signs, self.sessions = {}, {}, {}, []

    def sign(self, names, write=False, seconds=3600):
        """Issues a signature for all objects whose names begin with a prefix."""
        sign = secrets.token_urlsafe(24)
        self.signs[sign] = names, write, time.monotonic() + seconds
        return sign

    def secrets(self):
        return [text.encode() for text in (*self.signs, *self.sessions)]

    def check_sign(self, sign, name, write):
        names, may_write, expires = self.signs.get(sign, (None, False, 0))
        check(names is not None and name.startswith(names) and may_write == write, "the signature is for something else")
        check(time.monotonic() < expires, "the signature has expired", EXPIRED)

    # ---- reading ----

    async def read(self, request):
        name = request.match_info["name"]
        found = self.objects.get(name)
        if found is None or not found.is_public:
            try:
                self.check_sign(request.query.get("sign"), name, write=False)
            except Refusal as refusal:
                raise web.HTTPForbidden(text=str(refusal))
        if found is None:
            raise web.HTTPNotFound
        tag = f'"{hashlib.sha1(found.data).hexdigest()}"'
        headers = {"Accept-Ranges": "bytes", "ETag": tag}
        if "Range" not in request.headers or request.headers.get("If-Range", tag) != tag:
            return web.Response(body=found.data, headers=headers)
        size = len(found.data)
        first, end, _ = request.http_range.indices(size)
        if first >= end:
            raise web.HTTPRequestRangeNotSatisfiable(headers={"Content-Range": f"bytes */{size}"})
        headers["Content-Range"] = f"bytes {first}-{end - 1}/{size}"
        return web.Response(status=206, body=found.data[first:end], headers=headers)

    # ---- writing ----

    async def write(self, request):
        if "answer" in request:
            return web.json_response(request["answer"])
        name, body = request.match_info["name"], await request.read()
        is_json = request.headers["Content-Type"] == "application/json"
        form = json.loads(body) if is_json else read_form(request, body)
        try:
            if form["op"] != "upload_slice_data":
                self.check_sign(request.headers.get("Authorization"), name, write=True)
            elif "Authorization" in request.headers:
                raise ValueError("a slice has no signature")
            return web.json_response(self.answer(name, form))
        except Refusal as refusal:
            return web.json_response({"code": refusal.code, "msg": str(refusal)})

    def answer(self, name, form):
        operations = {"upload": self.upload, "upload_slice_init": self.begin, "upload_slice_list": self.list,
                      "upload_slice_data": self.take_slice, "upload_slice_finish": self.finish, "update": self.update}
        data = operations[form.pop("op")](name, **form)
        return {"code": OK, "data": data} if data else {"code": OK}

    def upload(self, name, sha, insertOnly, filecontent):
        check(len(filecontent) < SLICE, "this is too large for one request")
        check(hashlib.sha1(filecontent).hexdigest() == sha, "the content has another digest")
        self.objects[name] = Object(filecontent)

    def begin(self, name, filesize, slice_size, sha, uploadparts, insertOnly="1"):
        parts, size = json.loads(uploadparts), int(filesize)
        if int(slice_size) != SLICE or any(type(part["offset"]) is not float for part in parts):
            raise ValueError("slices have 1 MiB, and their places are real numbers")
        upload = Upload(sha, size, {int(part["offset"]): part["datasha"] for part in parts})
        check([(part["offset"], part["datalen"]) for part in parts]
              == [(offset, upload.length(offset)) for offset in range(0, size, SLICE)], "the slices have gaps")
        check(upload.digests[max(upload.digests)] == sha, "the last slice has another digest than the whole")
        stored, started = self.objects.get(name), self.uploads.get(name)
        if stored and hashlib.sha1(stored.data).hexdigest() == sha:
            raise Refusal(STORED, "this content is here")
        if stored and insertOnly != "0":
            raise Refusal(OTHER_CONTENT, "other content is here")
        if started and started.sha == sha:
            raise Refusal(UNFINISHED, "an upload of this content has begun")
        self.uploads[name] = upload
        self.sessions.append(upload.session)
        return {"session": upload.session}

    def upload_of(self, name, session):
        upload = self.uploads.get(name)
        check(upload and upload.session == session, "there is no such session")
        return upload

    def list(self, name):
        upload = self.uploads.get(name)
        check(upload, "no upload has begun")
        parts = [{"offset": float(offset), "datalen": len(data)} for offset, data in upload.slices.items()]
        return {"session": upload.session, "listparts": parts}

    def take_slice(self, name, session, sha, offset, filecontent):
        upload = self.upload_of(name, session)
        check(upload.sha == sha, "the slice is of other content")
        upload.check(int(offset), filecontent)
        upload.slices[int(offset)] = filecontent

    def finish(self, name, session, sha, filesize):
        upload = self.upload_of(name, session)
        data = b"".join(upload.slices[offset] for offset in sorted(upload.slices))
        check(len(data) == upload.size == int(filesize), "slices are missing")
        check(hashlib.sha1(data).hexdigest() == upload.sha == sha, "the content has another digest")
        del self.uploads[name]
        self.objects[name] = Object(data)

    def update(self, name, authority):
        check(name in self.objects, "there is no such object")
        self.objects[name].is_public = {"eWRPrivate": False, "eWPrivateRPublic": True}[authority]

    # ---- for tests ----

    async def give_sign(self, request):
        query = request.query
        return web.Response(text=self.sign(query["names"], query["for"] == "write", int(query.get("seconds", 3600))))

    def routes(self):
        return [web.get("/objects/{name:.+}", self.read), web.post("/objects/{name:.+}", self.write),
                web.get("/sandbox/sign", self.give_sign)]


STORE = Objects()
