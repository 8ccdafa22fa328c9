#!/usr/bin/python3
"""The platform client: the program beside which games run.

It takes the announcements of games, opens their pipes, answers their requests, tells each game who
is signed in, and calls the servers for games that cannot reach them. What happens is written to
standard output, one JSON object a line. The player is Ada, or Dora in games that have ORVA_PLAYER=Dora
in their environment. Lines on standard input are orders:

  {"push": {"cmd": 5, "game_id": "7"}}   sends a message on its own
  {"text": "..."}                        sends any text as a message
  {"length": 131073}                     announces a message of that length
  {"user": {"nick_name": "Bo"}}          says something else of its player
  {"close": true}                        closes the link
  {"die": true}                          kills the client

docs/processes.md says how programs find each other.
"""
import argparse
import hashlib
import http.client
import json
import os
import pathlib
import queue
import re
import signal
import socket
import ssl
import struct
import sys
import tempfile
import threading
import urllib.parse
import urllib.request

from content import Content
from game_pipe import GamePipe
from mods import Mods
from service import tea
from service.tickets import AUTHORITY, SCHEMAS
from sockets import address, connect, listen, peer

COPY_DATA, CLIENT_STARTED = 74, 0x401
TEXT_KEY = b"7.06060608080820"
FIRST_GAME_PIPE = 1_500_000_000
ABOUT_MODS = "user_space_message", "show_userspace_tips"
NO_WINDOW = 1010001  # the client shows neither pages nor text in windows

PLAYERS = {name: {"err_code": "0", "pelmo_id": account, "orva_id": player, "nick_name": name,
                  "head_pic": f"/pictures/{name.lower()}.png"}  # of the servers
           for name, account, player in (("Ada", "900001", "700001"), ("Dora", "900004", "700004"))}
STATES = [{"game_id": "2000123", "state": 3}, {"game_id": "2000124", "state": 1}]
GAME_WITHOUT_STORAGE = 2000001


def report(event, **values):
    print(json.dumps({"event": event, **values}), flush=True)


class LoginSite:
    """The client's player is signed in there."""

    def __init__(self, address, ca_file, name):
        parts = urllib.parse.urlsplit(address)
        self.host = parts.hostname, parts.port, ssl.create_default_context(cafile=ca_file)
        answer = self.ask("POST", "/api/sign_in", json.dumps({"name": name, "password": name.lower() + "1"}))
        self.usid = json.load(answer)["usid"]

    def ask(self, method, path, body=None, **headers):
        name, port, tls = self.host
        connection = http.client.HTTPSConnection(name, port, context=tls, timeout=15)
        connection.request(method, path, body, headers)
        return connection.getresponse()

    def follow(self, address):
        parts = urllib.parse.urlsplit(address)
        reply = self.ask("GET", f"{parts.path}?{parts.query}", Cookie=f"usid={self.usid}")
        if "Location" not in reply.headers:
            raise OSError(f"status {reply.status}")
        return reply.headers["Location"]


# ---- one game --------------------------------------------------------------------------------

def player_of(process):
    environment = pathlib.Path(f"/proc/{process}/environ").read_bytes().decode(errors="replace").split("\0")
    names = [entry.partition("=")[2] for entry in environment if entry.startswith("ORVA_PLAYER=")] or ["Ada"]
    if names[0] not in PLAYERS:
        print(f"client.py: nobody plays: ORVA_PLAYER is none of {', '.join(PLAYERS)}", file=sys.stderr, flush=True)
        raise ValueError("ORVA_PLAYER")
    return PLAYERS[names[0]]


class Game(threading.Thread):
    def __init__(self, hello, options):
        super().__init__(daemon=True)
        self.process, self.game_id, self.options = hello["pid"], int(hello["game_id"]), options
        self.player = player_of(self.process)
        self.account = {**self.player, "head_pic": options.servers + self.player["head_pic"]}
        self.pipe = connect(f"pipe/orva_base_pipePlatformSDKPipe{self.process}")
        self.sending = threading.Lock()  # a message is two packets, and orders come on another thread
        self.has_user, self.has_gone = threading.Event(), threading.Event()
        if not options.late_user:
            self.has_user.set()

    def send_text(self, text):
        data = text.encode()
        with self.sending:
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
            while (length := self.pipe.recv(4)) and (data := self.pipe.recv(131072)):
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
        self.has_gone.set()
        report("disconnected", process=self.process)

    def answer(self, request):
        if self.options.no_answers:
            return
        command, number = request["cmd"], request["seq_id"]
        user = dict(self.account)
        if not request.get("need_query_orva_id", True):
            del user["orva_id"]  # the client would have to ask the servers for it
        replies = {10: user, 3: {"err_code": "0"}}
        if command == 10 and not self.has_user.is_set():
            self.send(cmd=10, seq_id=number, err_code="1")
            self.has_user.set()
        elif command == 7:
            self.send(cmd=8, game_info_list=STATES)
        elif command == 1:
            threading.Thread(target=self.log_in, args=(request["login_url"], number), daemon=True).start()
        elif command in replies:
            for _ in range(2 if self.options.twice else 1):
                self.send(cmd=command, seq_id=number, **replies[command])
            if command == 3:
                self.send(cmd=5, game_id=request["game_id"])  # it runs

    def log_in(self, address, number):
        """Follows the address as its own player, and tells where that leads."""
        try:
            site = LoginSite(address, self.options.ca_file, self.player["nick_name"])
            self.send(cmd=1, seq_id=number, login_location_url=site.follow(address))
        except (OSError, KeyError) as error:
            report("no login", reason=str(error))
            self.send(cmd=1, seq_id=number, err_code="1")

    def serve_game_pipe(self):
        """The game opens this pipe once the link is up."""
        self.has_user.wait()
        for _ in range(100):
            try:
                pipe = GamePipe(FIRST_GAME_PIPE + self.process)
                break
            except OSError:
                threading.Event().wait(0.05)
        else:
            return report("no game pipe", process=self.process)
        content = self.options.content and Content(self.options.content, self.game_id, pipe.send)
        user_data = os.path.join(self.options.user_data, self.player["orva_id"], str(self.game_id))
        mods = Mods(self.options.servers, self.player["orva_id"], self.game_id, user_data, report)
        mods.note_reviews()
        try:
            pipe.send(cmd="ORVA_TG_GAME_INITIALIZE_INFO", initialize_info={
                "orva_ip": "127.0.0.1", "orva_port": 80, "game_id": self.game_id, "quota": 1024,
                "orva_id": int(self.player["orva_id"]), "hvb_id": int(self.player["pelmo_id"]),
                "user_data_path": user_data,
                "nick_name": self.player["nick_name"], "face_url": self.account["head_pic"],
                "platform_language": "en_US", "launch_command_line": "--from=client", **self.ticket(),
                **self.storage()})
            report("game pipe", process=self.process)
            threading.Thread(target=self.watch_reviews, args=(mods,), daemon=True).start()
            while package := pipe.receive():
                report("package", cmd=package["cmd"], **{part: package[part] for part in ABOUT_MODS if part in package})
                pipe.answer_page_request(package, NO_WINDOW)
                self.refuse_text_window(pipe, package)
                mods.take(package)
                if "cs_protocol_request" in package:
                    threading.Thread(target=self.relay, args=(pipe, package["cs_protocol_request"]), daemon=True).start()
                elif content:
                    content.take(package)
        except OSError:
            pass

    def refuse_text_window(self, pipe, package):
        if package.get("show_soft_keyboard", {}).get("is_show"):
            pipe.send(cmd="ORVA_TG_CROSS_SOFT_KEYBOARD_INPUT_RESULT",
                      soft_keyboard_input_result={"game_id": self.game_id, "result": NO_WINDOW})

    def watch_reviews(self, mods):
        """The servers do not tell when a review begins or ends."""
        while not self.has_gone.wait(1):
            mods.note_reviews()

    def ticket(self):
        """With it the game can call the servers for the player. They issue it, where they can be reached."""
        address = f"{self.options.servers}/sandbox/ticket?player={self.player['orva_id']}&game={self.game_id}&for=platform"
        try:
            with urllib.request.urlopen(address, timeout=15) as reply:
                return {"game_authority_info": SCHEMAS.decode(AUTHORITY, reply.read())}
        except OSError as error:
            report("no ticket", reason=str(error))
            return {}

    def storage(self):
        """Where the player's saves are in the cloud. One game has them elsewhere."""
        if self.game_id == GAME_WITHOUT_STORAGE:
            return {}
        try:
            with urllib.request.urlopen(f"{self.options.servers}/sandbox/storage?player={self.player['orva_id']}"
                                        f"&game={self.game_id}", timeout=15) as reply:
                return {"storage_id": json.load(reply)}
        except (OSError, ValueError) as error:
            report("no storage", reason=str(error))
            return {}

    def relay(self, pipe, call):
        """Makes a call to the servers for a game that cannot reach them."""
        answer = {"game_id": call["game_id"], "user_data": call["user_data"], "result": 1}
        headers = dict(re.split(": *", line, maxsplit=1) for line in call["heads"])
        method = call["method"]
        path = method if method.startswith("/web/data_filter") else f"/rpc/orva.{method}"
        request = urllib.request.Request(f"{self.options.servers}/api/api_orva{path}", call["data"], headers)
        try:
            with urllib.request.urlopen(request, timeout=15) as reply:
                answer.update(result=0, data=reply.read())
        except (OSError, http.client.HTTPException) as error:
            report("no reply", method=method, reason=str(error))
        pipe.send(cmd="ORVA_TG_CS_PROTOCOL_REPONSE", cs_protocol_reponse=answer)

    def obey(self, order):
        if "push" in order:
            self.send(**order["push"])
        elif "text" in order:
            self.send_text(order["text"])
        elif "length" in order:
            self.pipe.send(struct.pack("<I", order["length"]))
        elif "user" in order:
            self.account.update(order["user"])
            report("user", **self.account)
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
    try:
        while packet := link.recv(212000):
            number, kind, _, _ = struct.unpack("<IIQQ", packet[:24])
            if number == COPY_DATA and sender[1] == os.getuid():
                take_announcement(packet[24:], sender, options, games)
            if kind == 0:
                link.send(struct.pack("<Q", 0))
    except (BrokenPipeError, ConnectionResetError):  # the game did not wait for the answer
        pass


def take_announcement(data, sender, options, games):
    try:
        hello = json.loads(tea.decipher(data, TEXT_KEY) or b"")
        check(hello, sender)
        report("announced", **hello)
        if not options.no_connect:
            games.put(Game(hello, options))
    except (ValueError, OSError) as error:
        report("refused", reason=str(error))


def running_games():
    """The windows of games that are there already."""
    with open("/proc/net/unix", encoding="utf-8", errors="replace") as table:
        return set(re.findall(rf"@{re.escape(address('')[1:])}(window/static/PLATFORM_SDK_SELF_WND_\d+)$", table.read(), re.M))


def tell_running_games():
    """They hear that the client has started."""
    for name in running_games():
        try:
            connect(name).send(struct.pack("<IIQQ", CLIENT_STARTED, 1, 0, 0))
        except OSError:
            pass


def end_with_folder():
    try:
        while os.getcwd():
            threading.Event().wait(0.2)
    except FileNotFoundError:
        os._exit(0)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    for switch, meaning in {
            "--until-input-ends": "end with standard input",
            "--hang": "be there, but take nothing", "--no-connect": "do not open the pipes of games",
            "--no-answers": "do not answer requests", "--twice": "answer each request twice",
            "--until-folder-goes": "end when the current folder is removed",
            "--late-user": "have nobody signed in until a game has asked",
            "--no-game-pipe": "do not open the second pipe, which says who plays"}.items():
        parser.add_argument(switch, action="store_true", help=meaning)
    parser.add_argument("--content", type=pathlib.Path, metavar="FOLDER",
                        help="sell additional content, and install it there")
    parser.add_argument("--ca-file", help="the authority of the login site")
    parser.add_argument("--user-data", metavar="FOLDER", default=os.path.join(tempfile.gettempdir(), "orva-user-data"),
                        help="gets a folder for each player and game, with his saves")
    parser.add_argument("--servers", metavar="URL", default="http://127.0.0.1",
                        help="where the calls go that games cannot make themselves")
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

    threading.Thread(target=obey, daemon=True).start()
    if options.until_folder_goes:
        threading.Thread(target=end_with_folder, daemon=True).start()
    threading.Thread(target=run_games, daemon=True).start()
    window = listen("window/static/PLATFORM_SDK_ORVA_WND")
    tell_running_games()
    report("ready")
    while options.hang:
        threading.Event().wait()
    while True:
        link, _ = window.accept()
        threading.Thread(target=serve_window, args=(link, options, games), daemon=True).start()


if __name__ == "__main__":
    main()
