"""Sockets and folders that other programs of this user find by name, as docs/processes.md describes them."""
import contextlib
import itertools
import os
import pathlib
import socket
import struct

SCOPE = os.environ.get("ORVA_SCOPE") or "orva"


def address(name):
    return f"\0{SCOPE}/{os.getuid()}/{name}"


def own_folder(parent):
    """Where only this user may write, although everybody may write into `parent`."""
    first = pathlib.Path(parent, f"{SCOPE}.{os.getuid()}")
    for folder in (first, *sorted(first.parent.glob(first.name + ".*"))):
        if folder.is_dir() and folder.lstat().st_uid == os.getuid():
            return folder
    names = itertools.chain([first.name], (f"{first.name}.{number}" for number in itertools.count(1)))
    for folder in map(first.with_name, names):  # another user may have taken some
        with contextlib.suppress(FileExistsError):
            folder.mkdir(0o700)
            return folder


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
