"""Files to download:  /files/SIZE/NAME

A file of SIZE bytes: little-endian 32-bit numbers that count up from 1, so that every place is
another one. It has a strong tag, and comes from any byte on. The faults "cut", "slow" and "change" of
the control interface are for it; what is changed counts from 2. With ?careless it sends a rest whatever
If-Range says, and with ?most=BYTES no more than that of a rest at a time.
"""
import array
import functools
import re

from aiohttp import web


@functools.lru_cache(maxsize=4)
def content(size, version):
    return array.array("I", range(version, version + size // 4 + 1)).tobytes()[:size]


async def give(request):
    size, version = int(request.match_info["size"]), request.get("version", 1)
    body, tag = content(size, version), f'"{size}-{version}"'
    headers = {"ETag": tag, "Accept-Ranges": "bytes"}
    wanted = re.fullmatch(r"bytes=(\d+)-", request.headers.get("Range", ""))
    is_same = "careless" in request.query or request.headers.get("If-Range", tag) == tag
    if not wanted or not is_same:
        return web.Response(body=body, headers=headers)
    start = int(wanted[1])
    if start >= size:
        return web.Response(status=416, headers={"Content-Range": f"bytes */{size}"})
    end = min(size, start + int(request.query.get("most", size)))
    headers["Content-Range"] = f"bytes {start}-{end - 1}/{size}"
    return web.Response(status=206, body=body[start:end], headers=headers)


def routes():
    return [web.get(r"/files/{size:\d+}/{name}", give)]
