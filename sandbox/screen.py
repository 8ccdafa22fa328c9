"""The program that shows windows and web pages, as engines/screen/README.md describes it."""
import json
import os
import pathlib
import socket
import subprocess

PROGRAM = pathlib.Path(__file__).resolve().parent.parent / "build/orva/Vandu/orva-screen"
LONGEST_PACKET = 128 * 1024


class Screen:
    """Runs the program, which ends when this process does."""

    def __init__(self, program=PROGRAM):
        self.socket, other = socket.socketpair(socket.AF_UNIX, socket.SOCK_SEQPACKET)
        self.process = subprocess.Popen([program], stdin=other, stdout=subprocess.DEVNULL,
                                        env={**os.environ, "GDK_BACKEND": "x11",
                                             "WEBKIT_DISABLE_COMPOSITING_MODE": "1"})
        other.close()

    def fileno(self):
        return self.socket.fileno()

    def tell(self, command, **values):
        try:
            self.socket.send(json.dumps({"command": command, **values}).encode())
        except OSError:
            pass  # `hear` notices its end

    def hear(self):
        """The next event; None when the program has ended."""
        try:
            packet = self.socket.recv(LONGEST_PACKET)
        except OSError:
            packet = b""
        return json.loads(packet) if packet else None
