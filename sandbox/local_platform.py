#!/usr/bin/python3
"""Starts a local platform, runs a program against it, and stops it again.

The library is put into a folder of its own, with an "orva.cfg" that leads it to this platform.
In the program's arguments, {library} is the library's path there, {folder} that folder, {web} the
address of the platform's web server, {ca_file} the authority that vouches for it over https. The
file "client.log" in that folder tells what the platform's client hears and does. Several platforms may
run side by side.

The client's player is Ada. A game that is started with "env ORVA_SCOPE=alone" in front finds no client:
players then sign in on a page, as "Ada" with the password "ada1". This platform sells additional content, but
its client shows no pages, notices or text windows above games. For these, examples/play.sh starts a game
through examples/launcher.cpp, which in turn sells no content. What players share is public after a review
of five seconds; GET {web}/sandbox/review?last=SECONDS changes that.

A game that is started with "env ORVA_PLAYER=Dora" in front is played by Dora. She finds what Ada has shared in
the same run, such as -- sh -c "game {library}; sleep 6; env ORVA_PLAYER=Dora game {library}".
GET {web}/sandbox/subscribe?player=700004&number=ID subscribes her to a work, as its page would.

It fails when the program does, and when a ticket or a key is in the library's log.
"""
import argparse
import base64
import http.client
import json
import os
import pathlib
import shutil
import signal
import subprocess
import sys
import tempfile
import threading

import log_reader

HERE = pathlib.Path(__file__).resolve().parent


def renderings(secret):
    """How a text may show these bytes, or most of them."""
    yield secret.hex()
    yield secret.hex().upper()
    yield "".join(chr(byte) if 32 <= byte < 127 else f"\\{byte:03o}" for byte in secret)
    for start in range(3):  # base64 of something around them
        yield base64.b64encode(secret[start:start + (len(secret) - start) // 3 * 3]).decode()


def link_or_copy(source, target):
    try:
        os.link(source, target)
    except OSError:  # another file system
        shutil.copy(source, target)


class Platform:
    """The servers and the client of a platform, and the folder in which a game finds the library."""

    def __init__(self, library, settings, client_options):
        self.place = tempfile.TemporaryDirectory(prefix="orva-sandbox-", ignore_cleanup_errors=True)
        self.folder = pathlib.Path(self.place.name)
        self.library = self.folder / "liborva.so"
        link_or_copy(library, self.library)
        for engine in ("Vandu", "VanduDL"):
            if (pathlib.Path(library).parent / engine).is_dir():
                shutil.copytree(pathlib.Path(library).parent / engine, self.folder / engine,
                                copy_function=link_or_copy)
        for engine in ("orva_web_render.dll", "hvb_browser.exe"):
            if (pathlib.Path(library).parent / engine).exists():
                link_or_copy((pathlib.Path(library).parent / engine).resolve(), self.folder / engine)
        (self.folder / "PelmoLauncher").mkdir()
        (self.folder / "PelmoLauncher/launcher.exe").symlink_to(HERE / "launcher.py")
        self.environment = dict(os.environ, ORVA_SCOPE=f"orva-{os.getpid()}", SystemRoot=self.place.name)
        self.host = self.start("service_host.py", "--folder", self.folder / "host", stdout=subprocess.PIPE)
        line = self.host.stdout.readline()
        if not line:
            raise SystemExit("local_platform.py: the service host does not start")
        self.ports = json.loads(line)
        self.web = f"http://127.0.0.1:{self.ports['port']}"
        self.environment["ORVA_CA_FILE"] = self.ports["ca_file"]  # for the overlay's pages
        self.environment["ORVA_SCREEN"] = str(self.folder / "Vandu/orva-screen")  # for the overlay
        self.ask("/sandbox/review?last=5")
        self.write_settings(settings)
        self.client = self.start("client.py", "--servers", self.web, "--ca-file", self.ports["ca_file"],
                                 "--user-data", self.folder / "user",
                                 "--content", self.folder / "content", *client_options, stdout=subprocess.PIPE)
        self.client.stdout.readline()  # it is ready
        threading.Thread(target=self.note_client, daemon=True).start()

    def note_client(self):
        with open(self.folder / "client.log", "wb", buffering=0) as log:
            for line in self.client.stdout:
                log.write(line)

    def start(self, program, *arguments, stdout):
        """It ends with this process, however that ends, but not by an interrupt from the keyboard."""
        return subprocess.Popen(["/usr/bin/python3", HERE / program, "--until-input-ends", *arguments],
                                env=self.environment, stdin=subprocess.PIPE, stdout=stdout, process_group=0)

    def write_settings(self, settings):
        values = {"log.level": "1", "service.host": "127.0.0.1", "service.port": self.ports["port"],
                  "service.ca_file": self.ports["ca_file"], "login.host": f"127.0.0.1:{self.ports['port']}", "quality.endpoint": self.web + "/quality",
                  "urls.shop": f"https://127.0.0.1:{self.ports['port']}/orva/mall_demo.html"}
        values.update({f"web.domain_{number}": "127.0.0.1" for number in (1, 2, 3)})
        carriers = self.ports["addresses"][1:]
        for number, carrier in enumerate(("dx", "lt", "yd", "cap")):
            values["addresses." + carrier] = ",".join(carriers[number::4])
        values.update(settings)
        sections = {}
        for name, value in values.items():
            section, key = name.split(".", 1)
            sections.setdefault(section, []).append(f"{key} = {value}")
        text = "".join(f"[{name}]\n" + "\n".join(lines) + "\n" for name, lines in sections.items())
        (self.folder / "orva.cfg").write_text(text)

    def run(self, command):
        places = {"{library}": self.library, "{folder}": self.folder, "{web}": self.web,
                  "{ca_file}": self.ports["ca_file"]}
        for name, value in places.items():
            command = [part.replace(name, str(value)) for part in command]
        # A game that is linked with a library of its own must use the one in this platform's folder, too.
        libraries = os.pathsep.join(filter(None, (str(self.folder), os.environ.get("LD_LIBRARY_PATH"))))
        try:
            code = subprocess.run(command, env=self.environment | {"LD_LIBRARY_PATH": libraries}).returncode
        except OSError as error:
            sys.exit(f"local_platform.py: {command[0]}: {error.strerror}")
        if code < 0:
            print(f"local_platform.py: {command[0]}: {signal.strsignal(-code)}", file=sys.stderr)
            code = 128 - code
        return code

    def log(self):
        """What the games wrote to their log files."""
        return "".join(log_reader.read_log(file) for file in sorted((self.folder / "log").glob("orva.*.log")))

    def ask(self, page):
        connection = http.client.HTTPConnection("127.0.0.1", self.ports["port"])
        connection.request("GET", page)
        return connection.getresponse()

    def secrets(self):
        return [bytes.fromhex(secret) for secret in json.load(self.ask("/sandbox/secrets"))]

    def stop(self):
        for process in (self.client, self.host):
            process.terminate()
            process.wait()
        self.place.cleanup()


def library_file(path):
    if not os.path.isfile(path):
        raise argparse.ArgumentTypeError(f"{path} does not exist; ./run builds the library")
    return path


def setting(text):
    name, equals, value = text.partition("=")
    if not equals or "." not in name:
        raise argparse.ArgumentTypeError(f"{text} is not SECTION.KEY=VALUE")
    return name, value


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter,
                                     usage="%(prog)s [OPTION...] -- PROGRAM [ARGUMENT...]")
    parser.add_argument("--library", type=library_file, default=str(HERE.parent / "build/orva/liborva.so"),
                        metavar="FILE", help="instead of build/orva/liborva.so")
    parser.add_argument("--set", type=setting, action="append", default=[], metavar="SECTION.KEY=VALUE",
                        help='for "orva.cfg"; may be repeated')
    parser.add_argument("--log", type=argparse.FileType("w", encoding="utf-8"), metavar="FILE",
                        help="gets the library's log as text")
    parser.add_argument("--no-game-pipe", action="append_const", dest="client_options", const="--no-game-pipe", default=[],
                        help="the program itself tells games who plays, as the platform's own one")
    parser.add_argument("command", nargs=argparse.REMAINDER, help=argparse.SUPPRESS)
    arguments = parser.parse_args()
    command = arguments.command[1:] if arguments.command[:1] == ["--"] else arguments.command
    if not command:
        parser.error("no program to run")

    platform = Platform(arguments.library, arguments.set, arguments.client_options)
    try:
        code = platform.run(command)
        log = platform.log()
        if arguments.log:
            arguments.log.write(log)
        if any(text in log for secret in platform.secrets() for text in renderings(secret)):
            print("local_platform.py: the library's log tells a secret", file=sys.stderr)
            code = code or 1
    except log_reader.NotReadable as error:
        code = f"local_platform.py: {error}"
    except KeyboardInterrupt:
        code = 130
    finally:
        platform.stop()
    sys.exit(code)


if __name__ == "__main__":
    main()
