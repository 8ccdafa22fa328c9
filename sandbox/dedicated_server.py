#!/usr/bin/python3
"""A game's dedicated server, which the game starts with the switches that the library gives it.

  dedicated_server.py --orva_platform_type=1 --orva_app_type=2 --orva_channel_id=N [--game_id=N]

It finds the platform's library, takes its first package, confirms that it has started, and asks for
a download. What happens is written to standard output, one JSON object a line. Each line on standard
input is sent to the game: a package as JSON, or any bytes as a text of hexadecimal digits. The
server ends with its input.
"""
import argparse
import fcntl
import json
import os
import sys
import threading

from game_pipe import GamePipe
from sockets import own_folder


def report(event, **values):
    print(json.dumps({"event": event, **values}, default=bytes.hex), flush=True)


def read_start_block(game_id):
    """Reads the path of the platform's library from the start block."""
    with open(own_folder("/dev/shm") / f"Orva.SharedMemory.{game_id}", "rb") as memory:
        fcntl.flock(memory, fcntl.LOCK_SH)  # held as long as the memory is used
        block = memory.read(524)
    if int.from_bytes(block[:4], "little") != 2:
        raise SystemExit("dedicated_server.py: the start block is of another version")
    return block[4:].decode("utf-16-le").split("\0")[0]


def listen(pipe):
    try:
        while package := pipe.receive():
            report("package", **package)
    except OSError:
        pass
    report("closed")


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawTextHelpFormatter)
    for switch in ("--orva_platform_type", "--orva_app_type", "--orva_channel_id"):
        parser.add_argument(switch, type=int, required=True)
    parser.add_argument("--game_id", type=int, default=2000123)
    options = parser.parse_args()

    report("library", path=read_start_block(options.game_id))
    pipe = GamePipe(options.orva_channel_id)
    info = pipe.receive()["game_server_initialize_info"]
    report("info", **info)
    pipe.send(cmd="ORVA_GT_GAME_SERVER_INITIALIZE_RESULT", game_server_initialize_result={
        "channel_id": options.orva_channel_id, "game_id": info["game_id"], "result": 0})
    pipe.send(cmd="ORVA_GT_DOWNLOAD_START_REQUEST", download_start_request={
        "game_id": info["game_id"], "uuid": "map-1", "remote_url": "http://127.0.0.1/map", "local_path": "map"})

    threading.Thread(target=listen, args=(pipe,), daemon=True).start()
    for line in sys.stdin:
        order = json.loads(line)
        try:
            if isinstance(order, str):
                pipe.socket.send(bytes.fromhex(order))
            else:
                pipe.send(**order)
        except OSError as error:
            report("refused", reason=str(error))


if __name__ == "__main__":
    main()
