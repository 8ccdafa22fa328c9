#!/usr/bin/python3
"""Lists and unpacks archives (docs/archives.md) without the library.
"""
import argparse
import fcntl
import hashlib
import lzma
import os
import struct
import sys
import zlib
from typing import NamedTuple

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

DEFAULT_KEY = "(PKG_BLNWRQ_ZMT_HOLD)"
HEAD = struct.Struct("<4sIIIQQQIQIB16s16sBB")
RUN_HEAD = struct.Struct("<4sIQ")
ENTRY = struct.Struct("<IIIIQBI")

FOLDER, FILTERED = 0x10, 0x800  # attributes
ZLIB, LZMA, AES = 1, 2, 3  # filters


class NotReadable(Exception):
    pass


class Entry(NamedTuple):
    path: str  # with "\" in front of each name
    size: int
    stored_size: int
    attributes: int
    first_run: int
    filter: int
    piece_size: int

    @property
    def is_folder(self):
        return bool(self.attributes & FOLDER)

    @property
    def place(self):
        """Where to unpack the entry below a target folder."""
        names = self.path.split("\\")[1:]
        if any(name in ("", ".", "..") or "/" in name or "\0" in name for name in names):
            raise NotReadable(f"{self.path!r} leads out of its folder")
        return "/".join(names)


class Aes:
    """AES-256, each block on its own. The last byte counts the zeros that fill the last block."""

    def __init__(self, key):
        self.cipher = Cipher(algorithms.AES(key.ljust(32, b"\0")), modes.ECB())

    def decode(self, data):
        if len(data) < 17 or len(data) % 16 != 1 or data[-1] > 15:
            raise NotReadable("an enciphered part has no possible size")
        decryptor = self.cipher.decryptor()
        plain = decryptor.update(data[:-1]) + decryptor.finalize()
        return plain[:len(plain) - data[-1]]


def undo_x86_converter(data):
    """The LZMA library has this converter in front of a decompressor only, so it gets the data as
    an LZMA2 stream that is not compressed."""
    chunks = [data[at:at + 65536] for at in range(0, len(data), 65536)]
    stream = b"".join(b"\1" + struct.pack(">H", len(chunk) - 1) + chunk for chunk in chunks)
    return lzma.decompress(stream + b"\0", lzma.FORMAT_RAW, filters=[
        {"id": lzma.FILTER_X86}, {"id": lzma.FILTER_LZMA2, "dict_size": 65536}])


def decode_lzma(data):
    plain = lzma.decompress(data[1:], lzma.FORMAT_ALONE)
    return undo_x86_converter(plain) if data[0] == 1 else plain


class Archive:
    def __init__(self, data, key=DEFAULT_KEY):
        key = key.encode()
        self.data = data
        (magic, major, self.block_size, minor, _, _, fdt, fdt_size, names, names_size, _,
         key_digest, _, dirty, names_enciphered) = HEAD.unpack(self.part(0, HEAD.size))
        if magic != b"vfs " or major < 2:
            raise NotReadable("this is no archive of version 2")
        if (major, minor) > (2, 1):
            raise NotReadable(f"version {major}.{minor} is too new")
        if dirty:
            raise NotReadable("its writer was interrupted; the library can restore it")
        if key_digest != hashlib.md5(key).digest():
            raise NotReadable("the key is wrong")

        self.aes = Aes(key)
        names = list(self.records(names, names_size, 0))
        if names_enciphered:
            names = [self.aes.decode(name) for name in names]
        self.entries = []
        for record in self.records(fdt, fdt_size, 4):
            plain = self.aes.decode(record[4:])
            if zlib.crc32(plain) != int.from_bytes(record[:4], "little"):
                raise NotReadable("an entry has a wrong check sum")
            index, *rest = ENTRY.unpack_from(plain)
            if names[index] != b"\\":  # the root
                self.entries.append(Entry(names[index].decode(), *rest))

    def part(self, start, size):
        part = self.data[start:start + size]
        if len(part) != size:
            raise NotReadable("the file is too short")
        return part

    def records(self, at, size, extra):
        """A table: each record begins with its size, which does not count `extra` bytes."""
        end = at + size
        while at < end:
            size = int.from_bytes(self.part(at, 2), "little") + extra
            yield self.part(at + 2, size)
            at += 2 + size

    def stored(self, entry):
        """The stored bytes of an entry, from its chain of runs."""
        data, at = bytearray(), entry.first_run
        while len(data) < entry.stored_size:
            tag, blocks, next_run = RUN_HEAD.unpack(self.part(at, RUN_HEAD.size))
            room = blocks * self.block_size - RUN_HEAD.size
            if tag != b"data" or room <= 0:
                raise NotReadable(f"{entry.path!r} has a broken chain")
            data += self.part(at + RUN_HEAD.size, min(room, entry.stored_size - len(data)))
            at = next_run
        return data

    def content(self, entry):
        data = self.stored(entry)
        if entry.attributes & FILTERED and entry.size > 0:
            decode = {ZLIB: zlib.decompress, LZMA: decode_lzma, AES: self.aes.decode}[entry.filter]
            data = b"".join(decode(piece) for piece in self.pieces(entry, data))
        if len(data) != entry.size:
            raise NotReadable(f"{entry.path!r} has {len(data)} bytes in place of {entry.size}")
        return data

    @staticmethod
    def pieces(entry, data):
        """A file in pieces begins with their stored sizes."""
        if entry.piece_size == 0:
            return [data]
        count = -(-entry.size // entry.piece_size)
        pieces, at = [], 4 * count
        for size in struct.unpack_from(f"<{count}I", data):
            pieces.append(data[at:at + size])
            at += size
        return pieces


def read_archive(path, key=DEFAULT_KEY):
    with open(path, "rb") as file:
        fcntl.flock(file, fcntl.LOCK_SH | fcntl.LOCK_NB)  # fails while a writer has the file open
        return Archive(file.read(), key)


def extract(archive, folder):
    os.makedirs(folder, exist_ok=True)
    for entry in archive.entries:
        place = os.path.join(folder, entry.place)
        if entry.is_folder:
            os.makedirs(place, exist_ok=True)
        else:
            with open(place, "wb") as file:
                file.write(archive.content(entry))


def main():
    parser = argparse.ArgumentParser(
        description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter,
        usage="%(prog)s list FILE [--key KEY]\n       %(prog)s extract FILE FOLDER [--key KEY]")
    parser.add_argument("command", choices=["list", "extract"], help=argparse.SUPPRESS)
    parser.add_argument("file", help=argparse.SUPPRESS)
    parser.add_argument("folder", nargs="?", help=argparse.SUPPRESS)
    parser.add_argument("--key", default=DEFAULT_KEY, help="the text that the archive was made with, if any")
    arguments = parser.parse_args()
    if (arguments.folder is None) != (arguments.command == "list"):
        parser.error("a folder goes with extract, and only there")
    try:
        archive = read_archive(arguments.file, arguments.key)
        if arguments.folder:
            extract(archive, arguments.folder)
        else:
            for entry in archive.entries:
                print(f"{entry.size:>10}  {entry.place}{'/' if entry.is_folder else ''}")
    except BrokenPipeError:
        sys.stderr.close()
    except (OSError, LookupError, ValueError, struct.error, zlib.error, lzma.LZMAError,
            NotReadable) as error:
        sys.exit(f"vfs_reader: {arguments.file}: {error}")


if __name__ == "__main__":
    main()
