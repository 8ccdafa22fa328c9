#!/usr/bin/python3
"""A first web server of the platform: a picture, and an address that never answers."""
import argparse, asyncio, json, struct, zlib
from aiohttp import web

def picture(width, height):
    rows = b"".join(b"\0" + bytes(v for x in range(width) for v in (x % 256, y % 256, 128)) for y in range(height))
    def chunk(kind, data):
        return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))
    return (b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", struct.pack(">IIBBBBB", width, height, 8, 2, 0, 0, 0))
            + chunk(b"IDAT", zlib.compress(rows)) + chunk(b"IEND", b""))

async def hang(request):
    await asyncio.sleep(3600)

async def main():
    parser = argparse.ArgumentParser(); parser.add_argument("--folder"); parser.parse_args()
    app = web.Application()
    app.router.add_get("/pictures/title.png", lambda r: web.Response(body=picture(320, 240), content_type="image/png"))
    app.router.add_get("/hang", hang)
    runner = web.AppRunner(app); await runner.setup()
    site = web.TCPSite(runner, "127.0.0.1", 0); await site.start()
    print(json.dumps({"port": site._server.sockets[0].getsockname()[1]}), flush=True)
    await asyncio.sleep(1e9)
asyncio.run(main())
