"""Tickets, with which programs may call the platform's servers. Each has a key of its own for the bodies.

A ticket's record is what a game keeps of it, byte for byte as it travels between processes.
"""
import dataclasses
import itertools
import pathlib
import secrets
import struct
import time

from service.wire import Schemas

SCHEMAS = Schemas(pathlib.Path(__file__).resolve().parent.parent.parent / "schemas")
AUTHORITY = "orva.orva_game_protocol.OrvaGameAuthorityInfo"

ACCOUNT_USER, PLAYER_USER = 1, 2  # whom a ticket names: an account, or its player in a game

ACCOUNT_RECORD = struct.Struct("<IQ16sxH256s5I24s")
GAME_RECORD = struct.Struct("<QIQ2I2QQ16sxH1024s3I")
PLATFORM_RECORD = struct.Struct("<IQ16sxI256s4I24sI")


@dataclasses.dataclass(frozen=True)
class Ticket:
    user: int
    game: int  # 0 for an account's ticket
    key_id: int
    ends: int  # seconds since 1970
    key: bytes = dataclasses.field(default_factory=lambda: secrets.token_bytes(16))
    data: bytes = dataclasses.field(default_factory=lambda: secrets.token_bytes(96))

    def record(self):
        if self.game:
            return GAME_RECORD.pack(self.game, 1, self.user, 0, 0, self.user, self.game, self.key_id,
                                    self.key, len(self.data), self.data, 0, 0, 0)
        return ACCOUNT_RECORD.pack(0, self.user, self.key, len(self.data), self.data, 0, 0, 1, 0, 0, b"CN")

    def platform_record(self):
        """As the platform's own program has it: an `OrvaTicketInfo`, and for a game the message AUTHORITY."""
        if self.game:
            user = {"game_id": self.game, "orva_id": self.user}
            return SCHEMAS.encode(AUTHORITY, {**user, "game_credential": {
                **user, "key_id": self.key_id, "session_key": self.key, "encrypted_game_ticket": self.data}})
        return PLATFORM_RECORD.pack(0, self.user, self.key, len(self.data), self.data, 0, 0, 0, 1, b"CN", 0)


class TicketOffice:
    def __init__(self):
        self._issued, self._key_ids = {}, itertools.count(1)
        self.lasts = 86400  # seconds, for each new ticket

    def issue(self, user, game=0):
        ticket = Ticket(user, game, next(self._key_ids), int(time.time()) + self.lasts)
        self._issued[ticket.data] = ticket
        return ticket

    def secrets(self):
        """All secret bytes of the tickets: no log may contain them."""
        return [secret for ticket in self._issued.values() for secret in (ticket.key, ticket.data)]

    def check(self, credential):
        """Finds the ticket that a call's credential names."""
        of_player = credential["userid_type"] == PLAYER_USER
        data = credential["encrypted_game_ticket" if of_player else "encrypted_hvb_ticket"]
        ticket = self._issued.get(data)
        if ticket is None:
            raise ValueError("the credential holds no ticket of ours")
        if ticket.ends <= time.time():
            raise ValueError("the credential's ticket has ended")
        claimed = credential["userid"], credential["gameid"], credential["keyid"] if of_player else ticket.key_id
        if claimed != (ticket.user, ticket.game, ticket.key_id):
            raise ValueError("the credential names another user, game or key than its ticket")
        return ticket
