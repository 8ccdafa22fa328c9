#!/usr/bin/python3
"""The platform's overlay: shows web pages, notices and what is typed above the windows of games.

The platform's program starts it, and tells its process number to the library. The overlay prints this number
in its first line, as {"process": 4711}. From then on it finds a channel for each process of a game. Each
request is printed as one JSON object a line. It ends with its standard input.
"""
import argparse
import collections
import contextlib
import json
import os
import pathlib
import re
import select
import sys
import time

from bus import BusEnd, Damaged, Full
from overlay_packages import decode
from overlay_windows import CLOSED, FAILURE, TIMED_OUT, Candidates, Notice, Page, TextWindow, Window
from screen import PROGRAM, Screen
from service.wire import Schemas

SCHEMAS = Schemas(pathlib.Path(__file__).resolve().parent.parent / "schemas")
FIRST_CHANNEL = 1_700_000_000
LOOK_EVERY = 0.01  # seconds; nothing tells that the bus has something
MOST_WAITING = 100  # packages; a channel has room for 22
LONGEST_ANSWER = 250_000  # bytes; a longer one would wait for ever


@contextlib.contextmanager
def foreign_faults():
    """Games and web pages may send anything. An error with one of them must not end the overlay of all others."""
    try:
        yield
    except (ValueError, KeyError, TypeError, RecursionError) as error:
        print(f"overlay.py: {error!r}", file=sys.stderr)


class Channel:
    """The channel to the platform for one process of a game."""

    def __init__(self, process, addresses):
        self.process = os.pidfd_open(process)
        self.waiting = []  # until the platform has read
        try:
            if self.has_ended():
                raise ProcessLookupError
            self.end = BusEnd(*addresses, process + FIRST_CHANNEL)
        except (OSError, ValueError):
            os.close(self.process)
            raise

    def send(self, message):
        if len(message) > LONGEST_ANSWER:
            raise ValueError(f"an answer of {len(message)} bytes")
        self.waiting.append(message)
        self.flush()

    def flush(self):
        try:
            while self.waiting:
                self.end.send(self.waiting[0])
                del self.waiting[0]
        except Full:
            pass

    def has_ended(self):
        return bool(select.select([self.process], [], [], 0)[0])

    def close(self):
        os.close(self.process)
        self.end.close()


class Overlay:
    def __init__(self, addresses, program):
        self.addresses, self.program = addresses, program
        self.screen = None  # until there is something to show
        self.channels = {}   # by process
        self.processes = {}  # by game
        self.taken = collections.deque(maxlen=MOST_WAITING)  # packages, and whose channels had them
        self.windows = {}

    # Channels

    def find_channels(self):
        for file in BusEnd.folder().glob("mlane_*"):
            number = re.fullmatch(r"mlane_(\d+)", file.name)
            process = int(number[1]) - FIRST_CHANNEL if number else 0
            if process > 0 and process not in self.channels:
                try:
                    self.channels[process] = Channel(process, self.addresses)
                except (OSError, ValueError):
                    pass  # it has just gone

    def read_channels(self):
        ended = [process for process, channel in self.channels.items() if channel.has_ended()]
        for process, channel in self.channels.items():
            channel.flush()
            try:
                while package := channel.end.receive():
                    with foreign_faults():
                        self.take(process, package)
            except Damaged as error:
                print(f"overlay.py: {error!r}", file=sys.stderr)
        for process in ended:
            self.end_game_process(process)

    def end_game_process(self, process):
        self.channels.pop(process).close()
        for game in [game for game, processes in self.processes.items() if process in processes]:
            self.processes[game].remove(process)
            if not self.processes[game]:
                for window in self.windows_of(game):
                    window.close()
                del self.processes[game]

    def answer(self, game, schema, **message):
        channels = [self.channels[process] for process in self.processes.get(game, [])]
        channel = next((channel for channel in channels if not channel.has_ended()), None)
        if channel:
            channel.send(SCHEMAS.encode(schema, message))

    # Requests

    def take(self, process, package):
        name, fields = decode(package)
        game = fields["game_id"]
        processes = self.processes.setdefault(game, [])
        if process not in processes:
            processes.append(process)
        if not self.is_copy(process, package):
            print(json.dumps({"request": name, **fields}, ensure_ascii=False), flush=True)
            getattr(self, name, lambda *_: None)(game, fields)

    def is_copy(self, process, package):
        """Whether the request has come through another channel already. The platform sends each one to all
        processes of a game, since any of them may end before it is read."""
        for taken, processes in self.taken:
            if taken == package and process not in processes:
                processes.add(process)
                return True
        self.taken.append((package, {process}))
        return False

    def windows_of(self, game, kind=Window):
        return [window for window in self.windows.values() if window.game == game and isinstance(window, kind)]

    def page(self, game, fields):
        return next((page for page in self.windows_of(game, Page) if page.id == fields["browser_id"]), None)

    def refuse(self, game, command, field, fields):
        self.answer(game, "orva.orva_cross_protocol.OrvaCrossMessage", cmd=command,
                    **{field: {"game_id": game, "browser_id": fields["browser_id"], "result": FAILURE}})

    def create_browser(self, game, fields):
        if not re.match("https?://", fields["url"]):
            self.refuse(game, "ORVA_CT_CREATE_BROWSER_RESPONSE", "create_browser_response", fields)
        elif not self.page(game, fields):
            Page(self, game, **{key: value for key, value in fields.items() if key != "game_id"})

    def navigate(self, game, fields):
        page = self.page(game, fields)
        if page and re.match("https?://", fields["url"]):
            page.navigations += 1
            page.navigate(fields["url"])
        else:
            self.refuse(game, "ORVA_CT_NAVIGATE_RESPONSE", "navigate_web_response", fields)

    def close_browser(self, game, fields):
        page = self.page(game, fields)
        if page:
            page.close_as_asked()
        else:
            self.refuse(game, "ORVA_CT_CLOSE_BROWSER_RESPONSE", "close_browser_response", fields)

    def show_notice(self, game, fields):
        self.close_notice(game, fields)
        Notice(self, game, fields)

    def close_notice(self, game, fields):
        for notice in self.windows_of(game, Notice):
            if notice.key == (fields["window_id"], fields["event_tag"]):
                notice.finish(CLOSED)

    def text_window(self, game, fields):
        for window in self.windows_of(game, TextWindow):
            window.close()
        if fields["is_show"]:
            TextWindow(self, game, fields)

    def enable_input(self, game, fields):
        if not fields["is_enabled"]:
            for window in self.windows_of(game, Candidates):
                window.close()

    def candidates_of(self, game):
        return next(iter(self.windows_of(game, Candidates)), None) or Candidates(self, game)

    def candidates(self, game, fields):
        self.candidates_of(game).update(document=json.loads(fields["json"]))

    def candidates_position(self, game, fields):
        self.candidates_of(game).update(place=(fields["left"], fields["top"]))

    def chosen_text(self, game, fields):
        for window in self.windows_of(game, Candidates):
            window.tell("show", visible=False)
        for window in self.windows_of(game, TextWindow):
            window.run(f"insert({json.dumps(fields['text'])})")

    # The screen

    def show(self, command, **values):
        if not self.screen:
            try:
                self.screen = Screen(self.program)
            except OSError as error:
                sys.exit(f"overlay.py: {self.program}: {error.strerror}")
        self.screen.tell(command, **values)

    def forget(self, window):
        self.windows.pop(window.number, None)

    def take_event(self):
        event = self.screen.hear()
        if event is None:
            return self.lose_screen()
        number = event.get("window", event.get("control", 0))
        window = self.windows.get(number - (number - 1) % 4)
        if window:
            getattr(window, "on_" + event["event"])(event)

    def lose_screen(self):
        """Called when the program that shows windows has ended, and all windows with it."""
        self.screen = None
        for window in list(self.windows.values()):
            window.on_closed(None)

    def end_notices(self):
        now = time.monotonic()
        for notice in [window for window in self.windows.values() if isinstance(window, Notice)]:
            if notice.end and notice.end < now:
                notice.finish(TIMED_OUT)

    def run(self):
        print(json.dumps({"process": os.getpid()}), flush=True)
        while True:
            sources = [sys.stdin, self.screen] if self.screen else [sys.stdin]
            ready = select.select(sources, [], [], LOOK_EVERY)[0]
            if sys.stdin in ready and not os.read(sys.stdin.fileno(), 4096):
                break
            if self.screen and self.screen in ready:
                with foreign_faults():
                    self.take_event()
            self.find_channels()
            self.read_channels()
            self.end_notices()
        for channel in self.channels.values():
            channel.close()


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--addresses", nargs=2, default=("10.0.0.2", "10.0.0.1"), help="its own, and the platform's")
    parser.add_argument("--screen", default=PROGRAM, help="the program that shows windows")
    arguments = parser.parse_args()
    Overlay(arguments.addresses, arguments.screen).run()


if __name__ == "__main__":
    main()
