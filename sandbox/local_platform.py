#!/usr/bin/python3
"""Starts a local platform, runs a program against it, and stops it again.

  local_platform.py [--library FILE] [--set SECTION.KEY=VALUE]... -- PROGRAM [ARGUMENT...]

It fails when the program does, and when a ticket or a key is in the library's log.

The library is put into a folder of its own, with an "orva.cfg" that leads it to this platform.
In the arguments, {library} is the library's path there, {folder} that folder, {web} the address of
the platform's web server. Several platforms may run side by side.
"""
import argparse
import base64
import http.client
import json
import os
import pathlib
import shutil
import subprocess
import sys
import tempfile

import log_reader

HERE = pathlib.Path(__file__).resolve().parent


def renderings(secret):
    """How a text may show these bytes, or most of them."""
    yield secret.hex()
    yield secret.hex().upper()
    yield "".join(chr(byte) if 32 <= byte < 127 else f"\\{byte:03o}" for byte in secret)
    for start in range(3):  # base64 of something around them
        yield base64.b64encode(secret[start:start + (len(secret) - start) // 3 * 3]).decode()


class Platform:
    """The servers and the client of a platform, and the folder in which a game finds the library."""

    def __init__(self, library, settings=()):
        self.folder = pathlib.Path(tempfile.mkdtemp(prefix="orva-sandbox-"))
        self.library = self.folder / "liborva.so"
        try:
            os.link(library, self.library)
        except OSError:  # another file system
            shutil.copy(library, self.library)
        self.host = subprocess.Popen(
            ["/usr/bin/python3", HERE / "service_host.py", "--folder", self.folder / "host"],
            stdout=subprocess.PIPE, text=True)
        line = self.host.stdout.readline()
        if not line:
            raise SystemExit("local_platform.py: the service host does not start")
        self.ports = json.loads(line)
        self.web = f"http://127.0.0.1:{self.ports['port']}"
        self.write_settings(settings)
        self.environment = dict(os.environ, ORVA_SCOPE=f"orva-{os.getpid()}")
        self.client = subprocess.Popen(["/usr/bin/python3", HERE / "client.py", "--wait-for-game",
                                        "--servers", self.web], env=self.environment,
                                       stdin=subprocess.PIPE, stdout=subprocess.DEVNULL)

    def write_settings(self, settings):
        values = {"log.level": "1", "service.host": "127.0.0.1", "service.port": self.ports["port"],
                  "service.ca_file": self.ports["ca_file"], "quality.endpoint": self.web + "/quality"}
        values.update(item.split("=", 1) for item in settings)
        sections = {}
        for name, value in values.items():
            section, key = name.split(".", 1)
            sections.setdefault(section, []).append(f"{key} = {value}")
        text = "".join(f"[{name}]\n" + "\n".join(lines) + "\n" for name, lines in sections.items())
        (self.folder / "orva.cfg").write_text(text)

    def run(self, command):
        values = {"library": str(self.library), "folder": str(self.folder), "web": self.web}
        command = [part.format(**values) for part in command]
        return subprocess.run(command, env=self.environment).returncode

    def log(self):
        """What the games wrote to their log files."""
        return "".join(log_reader.read_log(file) for file in sorted((self.folder / "log").glob("*.log")))

    def secrets(self):
        connection = http.client.HTTPConnection("127.0.0.1", self.ports["port"])
        connection.request("GET", "/sandbox/secrets")
        return [bytes.fromhex(secret) for secret in json.load(connection.getresponse())]

    def stop(self):
        for process in (self.client, self.host):
            process.terminate()
            process.wait()
        shutil.rmtree(self.folder, ignore_errors=True)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawTextHelpFormatter)
    parser.add_argument("--library", default=HERE.parent / "build" / "liborva.so")
    parser.add_argument("--set", action="append", default=[], metavar="SECTION.KEY=VALUE")
    parser.add_argument("command", nargs=argparse.REMAINDER)
    arguments = parser.parse_args()
    command = arguments.command[1:] if arguments.command[:1] == ["--"] else arguments.command
    if not command:
        parser.error("no program to run")

    platform = Platform(arguments.library, arguments.set)
    try:
        code = platform.run(command)
        log = platform.log()
        if any(text in log for secret in platform.secrets() for text in renderings(secret)):
            print("\nlocal_platform.py: the library's log tells a secret", file=sys.stderr)
            code = code or 1
        lines = log.strip().splitlines()
        if lines:
            print(f"\nThe library's log, deciphered, has {len(lines)} lines. The last ones:")
            print("\n".join("  " + line for line in lines[-3:]))
    finally:
        platform.stop()
    sys.exit(code)


if __name__ == "__main__":
    main()
