#!/usr/bin/python3
"""The platform's servers on this machine.

Each port, on each address, speaks http and https. Once it listens, one line of JSON on standard
output says where:

  {"port": 40001, "ports": [40001], "addresses": ["127.0.0.1", ...], "ca_file": "FOLDER/ca.pem"}

The first address is the platform's own, the others are those of the carriers. Whoever trusts the
authority in "ca_file" trusts the platform. What does not check out is refused, and standard error
says why. Tests steer the host through service/control.py; methods/ holds what the servers answer.
"""
import argparse
import asyncio
import json
import pathlib
import sys

from aiohttp import web

from service import files, listen, pages
from service.calls import Calls
from service.control import Control
from service.login import LoginSite
from service.object_store import STORE
from service.stream_store import STREAMS
from service.tickets import TicketOffice
from service.wire import Schemas

SCHEMAS = pathlib.Path(__file__).resolve().parent.parent / "schemas"
LARGEST_REQUEST = 64 << 20


def make_site():
    schemas, tickets = Schemas(SCHEMAS), TicketOffice()
    login = LoginSite(tickets)
    control = Control(schemas, tickets, login)
    site = web.Application(middlewares=[control.watch], client_max_size=LARGEST_REQUEST)
    site.add_routes(control.routes() + Calls(schemas, tickets).routes() + pages.routes(control.reports)
                    + login.routes() + files.routes() + STORE.routes() + STREAMS.routes())
    return site


async def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--folder", type=pathlib.Path, required=True, help="for certificates; made if missing")
    parser.add_argument("--port", type=int, action="append", help="may be repeated; 0, the default, is any free one")
    parser.add_argument("--address", action="append", help="may be repeated; 127.0.0.1 to 127.0.0.14 unless given")
    parser.add_argument("--until-input-ends", action="store_true", help="end with standard input")
    arguments = parser.parse_args()
    ports = arguments.port or [0]
    addresses = arguments.address or [f"127.0.0.{last}" for last in range(1, 15)]

    arguments.folder.mkdir(parents=True, exist_ok=True)
    tls, ca_file = listen.make_tls(arguments.folder)
    runner = web.AppRunner(make_site(), access_log=None)
    await runner.setup()
    sockets = [socket for port in ports for socket in listen.open_port(addresses, port)]
    servers = [asyncio.create_task(listen.serve(socket, runner.server, tls)) for socket in sockets]
    ports = list(dict.fromkeys(socket.getsockname()[1] for socket in sockets))
    print(json.dumps({"port": ports[0], "ports": ports, "addresses": addresses, "ca_file": str(ca_file)}), flush=True)

    if arguments.until_input_ends:
        await asyncio.to_thread(sys.stdin.read)
    else:
        await asyncio.gather(*servers)


if __name__ == "__main__":
    asyncio.run(main())
