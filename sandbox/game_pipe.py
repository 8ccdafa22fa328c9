"""The platform's end of a game pipe, or a dedicated server's: packages as dicts.

  pipe = GamePipe(1_600_014_242)
  pipe.send(cmd="ORVA_GT_GAME_INITIALIZE_RESULT", game_initialize_result={"game_id": 1, "result": 0})
  package = pipe.receive()    # None when the game has gone

docs/processes.md describes the frames.
"""
import pathlib
import struct

from service.wire import Schemas
from sockets import connect

PACKAGE = "orva.orva_game_protocol.OrvaGameMessage"
LARGEST_FRAME = 102_400
SCHEMAS = pathlib.Path(__file__).resolve().parent.parent / "schemas"


class GamePipe:
    def __init__(self, pipe_id):
        self.schemas = Schemas(SCHEMAS)
        self.socket = connect(f"pipe/orva_pipe_{pipe_id}")

    def send(self, **package):
        body = self.schemas.encode(PACKAGE, package)
        self.socket.send(struct.pack("<2I", len(body), 0) + body)

    def receive(self):
        frame = self.socket.recv(LARGEST_FRAME)
        if not frame:
            return None
        size, zero = struct.unpack("<2I", frame[:8])
        if zero or size != len(frame) - 8:
            raise ValueError("a frame is not as long as it says")
        return self.schemas.decode(PACKAGE, frame[8:])
