"""Sockets that other programs of this user find by name, as docs/processes.md describes them."""
import os
import socket
import struct

SCOPE = os.environ.get("ORVA_SCOPE") or "orva"


def address(name):
    return f"\0{SCOPE}/{os.getuid()}/{name}"


def peer(link):
    """The process and the user at the other end of a socket."""
    return struct.unpack("3i", link.getsockopt(socket.SOL_SOCKET, socket.SO_PEERCRED, 12))[:2]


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
