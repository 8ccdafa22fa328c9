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

# A game's requests for pages in windows, with the command and the field of the answer.
PAGE_REQUESTS = {"create_browser_request": ("ORVA_TG_CREATE_BROWSER_RESPONSE", "create_browser_response"),
                 "navigate_web_request": ("ORVA_TG_NAVIGATE_RESPONSE", "navigate_web_response"),
                 "close_browser_request": ("ORVA_TG_CLOSE_BROWSER_RESPONSE", "close_browser_response")}


class GamePipe:
    def __init__(self, pipe_id):
        self.socket = connect(f"pipe/orva_pipe_{pipe_id}")  # first: until there is a pipe, callers try again and again
        self.schemas = Schemas(SCHEMAS)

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

    def answer_page_request(self, package, result):
        """The answer to a request for a page; None for other packages."""
        for name, (command, answer) in PAGE_REQUESTS.items():
            if request := package.get(name):
                self.send(cmd=command, **{answer: {"game_id": request["game_id"], "result": result,
                                                   "browser_id": request["browser_id"]}})
