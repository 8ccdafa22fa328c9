"""Plain pages of the platform's web site, and some that a client must cope with:

  /pictures/NAME.png       a picture, 320 x 240
  /status/CODE             an empty page with this status; 302 leads to a picture,
                           401 wants a password
  /cut  /slow  /hang       half a page; one that takes a second; none
  /web/server/unix_time    the time
  /web/wish_play?hvbid=ID  the games that an account wishes to play
  /quality                 takes quality reports
  /web/leave?to=ADDRESS    leads somewhere else
  /web/outage              leads to the sign-in page, but cuts all connections of its first second
"""
import asyncio
import json
import struct
import time
import zlib

from aiohttp import web

from methods import players


def make_picture(width, height):
    rows = b"".join(b"\0" + bytes(v for x in range(width) for v in (min(x, 255), min(y, 255), 128)) for y in range(height))

    def chunk(kind, data):
        return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))

    return (b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", struct.pack(">IIBBBBB", width, height, 8, 2, 0, 0, 0))
            + chunk(b"IDAT", zlib.compress(rows)) + chunk(b"IEND", b""))


PICTURE = make_picture(320, 240)
outages = []  # when the page was asked for


async def picture(request):
    return web.Response(body=PICTURE, content_type="image/png")


async def status(request):
    code = int(request.match_info["code"])
    headers = {302: {"Location": "/pictures/title.png"},
               401: {"WWW-Authenticate": "Basic", "Content-Type": "text/html"}}
    return web.Response(status=code, headers=headers.get(code))


async def cut_page(request):
    response = web.StreamResponse()
    response.content_length = 1000
    await response.prepare(request)
    await response.write(bytes(500))
    request.transport.close()
    return response


async def slow(request):
    await asyncio.sleep(1)
    return web.Response(text="at last")


async def hang(request):
    await asyncio.sleep(3600)


async def leave(request):
    raise web.HTTPFound(request.query["to"])


async def outage(request):
    outages.append(time.monotonic())
    if time.monotonic() < outages[0] + 1:
        request.transport.close()
    raise web.HTTPFound("/web/index.html")


async def unix_time(request):
    return web.Response(text=str(int(time.time())))


async def wish_play(request):
    return web.json_response({"sub_item_list": players.wishes(int(request.query["hvbid"]))})


def check_report(text):
    """The report in the text of a post."""
    mark, _, data = text.partition("=")
    report = json.loads(data)
    body = report["Body"]["QOSRep"]
    common = body["QosList"][0]["AppendDesc"]["Comm"]
    if (mark, report["Head"]["Cmd"], body["QosNum"]) != ("wqm", 5, 1) or (
            common["IntNum"], common["StrNum"]) != (len(common["IntList"]), len(common["StrList"])):
        raise ValueError("no quality report")
    return {"kind": body["QosList"][0]["QosID"], "integers": common["IntList"], "texts": common["StrList"]}


def routes(reports):
    async def quality(request):
        form = await request.post()
        reports.append(check_report(form["wqm"]))
        return web.Response()

    return [web.get("/pictures/{name}.png", picture), web.get("/status/{code}", status),
            web.get("/cut", cut_page), web.get("/slow", slow), web.get("/hang", hang),
            web.get("/web/leave", leave), web.get("/web/outage", outage),
            web.get("/web/server/unix_time", unix_time), web.get("/web/wish_play", wish_play),
            web.post("/quality", quality)]
