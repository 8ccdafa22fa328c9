"""The program that shows windows and web pages, as engines/screen/README.md describes it."""
import json
import os
import pathlib
import socket
import subprocess

BUILT = pathlib.Path(__file__).resolve().parent.parent / "build/orva/Vandu/orva-screen"
PROGRAM = os.environ.get("ORVA_SCREEN", BUILT)  # local_platform.py sets it
LONGEST_PACKET = 128 * 1024
PIECE, LAST_PIECE = b"+", b"="  # of a message that is longer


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
        message = json.dumps({"command": command, **values}).encode()
        size = LONGEST_PACKET - 1
        packets = [PIECE + message[start:start + size] for start in range(0, len(message), size)]
        packets[-1] = LAST_PIECE + packets[-1][1:]
        try:
            for packet in packets if len(message) > LONGEST_PACKET else [message]:
                self.socket.send(packet)
        except OSError:
            pass  # `hear` notices its end

    def hear(self):
        """The next event; None when the program has ended."""
        message, sign = b"", PIECE
        while sign == PIECE:
            try:
                packet = self.socket.recv(LONGEST_PACKET)
            except OSError:
                packet = b""
            if not packet:
                return None
            sign = packet[:1]
            message += packet[1:] if sign in (PIECE, LAST_PIECE) else packet
        return json.loads(message)
