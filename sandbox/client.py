#!/usr/bin/python3
"""The platform client: the program beside which games run.

  client.py [--wait-for-game] [--hang] [--no-connect] [--no-answers] [--twice] [--no-game-pipe]

It takes the announcements of games, opens their pipes, answers their requests, and tells each game
who is signed in. What happens is written to standard output, one JSON object a line. Lines on
standard input are orders:

  {"push": {"cmd": 5, "game_id": "7"}}   sends a message on its own
  {"text": "..."}                        sends any text as a message
  {"length": 131073}                     announces a message of that length
  {"close": true}                        closes the link
  {"die": true}                          kills the client

With --until-input-ends the client dies with its input; with --hang it is there, but takes nothing.

docs/processes.md says how programs find each other.
"""
import argparse
import hashlib
import json
import os
import queue
import re
import signal
import socket
import struct
import sys
import threading

from service import tea

SCOPE = f"{os.environ.get('ORVA_SCOPE') or 'orva'}/{os.getuid()}"
COPY_DATA, CLIENT_STARTED = 74, 0x401
TEXT_KEY = b"7.06060608080820"
FIRST_GAME_PIPE = 1_500_000_000

ACCOUNT = {"err_code": "0", "pelmo_id": "900001", "orva_id": "700001", "nick_name": "Ada",
           "head_pic": "http://127.0.0.1/ada.png"}
STATES = [{"game_id": "2000123", "state": 3}, {"game_id": "2000124", "state": 1}]


def address(name):
    return f"\0{SCOPE}/{name}"


def connect(name):
    link = socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET)
    link.connect(address(name))
    if peer(link)[1] != os.getuid():
        raise PermissionError("another user's")
    return link


def listen(name):
    listener = socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET)
    listener.bind(address(name))
    listener.listen()
    return listener


def peer(link):
    """Process and user of the other end."""
    return struct.unpack("3i", link.getsockopt(socket.SOL_SOCKET, socket.SO_PEERCRED, 12))[:2]


def report(event, **values):
    print(json.dumps({"event": event, **values}), flush=True)


# ---- protocol buffers, as far as a game needs to be told -----------------------------------

def varint(number):
    out = b""
    while number > 127:
        out += bytes([number & 127 | 128])
        number >>= 7
    return out + bytes([number])


def message(**fields):
    """Fields are named f1, f2 and so on; numbers, texts and messages."""
    out = b""
    for name, value in fields.items():
        number = int(name[1:])
        if isinstance(value, int):
            out += varint(number << 3) + varint(value)
        else:
            data = value.encode() if isinstance(value, str) else value
            out += varint(number << 3 | 2) + varint(len(data)) + data
    return out


def initialize_info(game_id):
    """Command 100: where the servers are, and who plays."""
    info = message(f1="127.0.0.1", f2=80, f3=game_id, f4=int(ACCOUNT["orva_id"]),
                   f6=int(ACCOUNT["pelmo_id"]), f15=ACCOUNT["nick_name"], f18=1024, f23="en_US",
                   f33="", f38="--from=client")
    return message(f1=100, f2=info)


# ---- one game --------------------------------------------------------------------------------

class Game(threading.Thread):
    def __init__(self, hello, options):
        super().__init__(daemon=True)
        self.process, self.game_id, self.options = hello["pid"], int(hello["game_id"]), options
        self.pipe = connect(f"pipe/orva_base_pipePlatformSDKPipe{self.process}")

    def send_text(self, text):
        data = text.encode()
        self.pipe.send(struct.pack("<I", len(data)))
        self.pipe.send(data)

    def send(self, **members):
        self.send_text(json.dumps(members))

    def run(self):
        report("connected", process=self.process)
        if not self.options.no_game_pipe:
            threading.Thread(target=self.serve_game_pipe, daemon=True).start()
        last = 0
        try:
            while length := self.pipe.recv(4):
                data = self.pipe.recv(131072)
                if struct.unpack("<I", length)[0] != len(data):
                    raise ValueError("a message is not as long as announced")
                request = json.loads(data)
                number = int(request["seq_id"])
                report("request", **request)
                if number <= last and request["cmd"] != 7:
                    report("disorder", seq_id=number, last=last)
                last = max(last, number)
                self.answer(request)
        except OSError:
            pass
        report("disconnected", process=self.process)

    def answer(self, request):
        if self.options.no_answers:
            return
        command, number = request["cmd"], request["seq_id"]
        replies = {10: ACCOUNT, 1: {"login_location_url": request.get("login_url", "") + "?code=c&state=s"},
                   3: {"err_code": "0"}}
        if command == 7:
            self.send(cmd=8, game_info_list=STATES)
        elif command in replies:
            for _ in range(2 if self.options.twice else 1):
                self.send(cmd=command, seq_id=number, **replies[command])

    def serve_game_pipe(self):
        """The game opens this pipe once the link is up."""
        for _ in range(100):
            try:
                pipe = connect(f"pipe/orva_pipe_{FIRST_GAME_PIPE + self.process}")
                break
            except OSError:
                threading.Event().wait(0.05)
        else:
            return report("no game pipe", process=self.process)
        body = initialize_info(self.game_id)
        pipe.send(struct.pack("<2I", len(body), 0) + body)
        report("game pipe", process=self.process)
        try:
            while data := pipe.recv(102400):
                report("package", size=len(data))
        except OSError:
            pass

    def obey(self, order):
        if "push" in order:
            self.send(**order["push"])
        elif "text" in order:
            self.send_text(order["text"])
        elif "length" in order:
            self.pipe.send(struct.pack("<I", order["length"]))
        elif "close" in order:
            self.pipe.shutdown(socket.SHUT_RDWR)
        elif "die" in order:
            os.kill(os.getpid(), signal.SIGKILL)


# ---- the client's window ---------------------------------------------------------------------

def check(hello, sender):
    """A game says who it is: four members, its own process, a sign of its program's signer."""
    if sorted(hello) != ["dev_mode", "game_id", "pid", "sign"]:
        raise ValueError("members")
    if hello["pid"] != sender[0] or not hello["game_id"].isdigit():
        raise ValueError("sender")
    unsigned = hashlib.md5(b"").hexdigest().upper()
    if not re.fullmatch("[0-9A-F]{32}", hello["sign"]) or hello["sign"] == unsigned and not hello["dev_mode"]:
        raise ValueError("sign")


def serve_window(link, options, games):
    sender = peer(link)
    while packet := link.recv(212000):
        number, kind, _, _ = struct.unpack("<IIQQ", packet[:24])
        if number == COPY_DATA and sender[1] == os.getuid():
            try:
                hello = json.loads(tea.decipher(packet[24:], TEXT_KEY) or b"")
                check(hello, sender)
                report("announced", **hello)
                if not options.no_connect:
                    games.put(Game(hello, options))
            except (ValueError, OSError) as error:
                report("refused", reason=str(error))
        if kind == 0:
            try:
                link.send(struct.pack("<Q", 0))
            except BrokenPipeError:  # the game did not wait
                return


def running_games():
    """The windows of games that are there already."""
    with open("/proc/net/unix", encoding="utf-8", errors="replace") as table:
        return set(re.findall(rf"@{re.escape(SCOPE)}/(window/static/PLATFORM_SDK_SELF_WND_\d+)$", table.read(), re.M))


def tell_running_games():
    """They hear that the client has started."""
    for name in running_games():
        try:
            connect(name).send(struct.pack("<IIQQ", CLIENT_STARTED, 1, 0, 0))
        except OSError:
            pass


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawTextHelpFormatter)
    for switch in ("--until-input-ends", "--wait-for-game", "--hang", "--no-connect", "--no-answers", "--twice",
                   "--no-game-pipe"):
        parser.add_argument(switch, action="store_true")
    options = parser.parse_args()

    games, current = queue.Queue(), []

    def run_games():
        while True:
            game = games.get()
            current[:] = [game]
            game.start()

    def obey():
        for line in sys.stdin:
            if current:
                try:
                    current[0].obey(json.loads(line))
                except OSError:
                    pass
        if options.until_input_ends:
            os._exit(0)

    while options.wait_for_game and not running_games():
        threading.Event().wait(0.05)
    threading.Thread(target=run_games, daemon=True).start()
    threading.Thread(target=obey, daemon=True).start()
    window = listen("window/static/PLATFORM_SDK_ORVA_WND")
    report("ready")
    tell_running_games()
    while options.hang:
        threading.Event().wait()
    while True:
        link, _ = window.accept()
        threading.Thread(target=serve_window, args=(link, options, games), daemon=True).start()


if __name__ == "__main__":
    main()
