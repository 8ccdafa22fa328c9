#!/usr/bin/python3
"""Stands for a platform that shows a game's windows with pages: it only says that it does.

  window_platform.py SANDBOX PROCESS_OF_THE_GAME

An address with "slow" in it gets no answer, and the page "call" calls the game. It ends with its
input.
"""
import os
import sys
import threading
import time

sys.path.insert(0, sys.argv[1])
from game_pipe import GamePipe  # noqa: E402


def open_pipe():
    while True:
        try:
            return GamePipe(1_500_000_000 + int(sys.argv[2]))
        except OSError:
            time.sleep(0.05)  # the game opens it once it knows its client


def end_with_input():
    sys.stdin.read()
    os._exit(0)


def main():
    threading.Thread(target=end_with_input, daemon=True).start()
    pipe = open_pipe()
    while package := pipe.receive():
        request = package.get("create_browser_request") or package.get("navigate_web_request") or {}
        address = request.get("url", "")
        if "slow" in address:
            continue
        pipe.answer_page_request(package, 0)
        if address.endswith("/call"):
            for event, value in ("unknown", "{}"), ("buy", '{"data": {"item": 7, "名": "剑"}}'), ("buy", "[]"):
                pipe.send(cmd="ORVA_TG_SEND_WEB_EVENT",
                          browser_web_event={"game_id": request["game_id"], "browser_id": request["browser_id"],
                                             "event_name": event, "event_param": value})


main()
