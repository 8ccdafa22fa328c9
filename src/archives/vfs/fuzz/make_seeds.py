#!/usr/bin/env python3
"""Writes inputs for vfs_fuzz to start from: make_seeds.py FOLDER

They are sound packages, of the present format in the clear (package_fuzz.cpp) and of the old one,
and a backup.
"""
import hashlib
import pathlib
import struct
import sys
import zlib

BLOCK = 512
HEAD = 156
FOLDER, PLAIN, FILTERED = 0x10, 0x80, 0x800
TEXT = b"hello world " * 700
TEXT_AS_LZMA = bytes.fromhex(
    "005d00000001d02000000000000000341949ee8de917893a335ffd827c64d39cabf237033db007c0fc9abc29cb"
    "ad1008efcfe332b3c4f071dbfbcf884f9843757eb72000")


def run(data):
    blocks = -(-(len(data) + 16) // BLOCK)
    return (b"data" + struct.pack("<IQ", blocks, 0) + data).ljust(blocks * BLOCK, b"\0")


def zlib_pieces():
    parts = [zlib.compress(TEXT[at:at + 4096]) for at in range(0, len(TEXT), 4096)]
    return struct.pack(f"<{len(parts)}I", *map(len, parts)) + b"".join(parts)


def package(files):
    """Each file: name, size, attributes, stored bytes, filter, piece size."""
    records, names, area = b"", b"", b""
    for index, (name, size, attributes, stored, filter_id, piece) in enumerate(files):
        first = HEAD + len(area) if stored else 0
        records += struct.pack("<IIIIQBI", index, size, len(stored), attributes, first, filter_id,
                               piece)
        names += struct.pack("<H", len(name)) + name.encode()
        area += run(stored) if stored else b""
    free = HEAD + len(area)
    head = struct.pack("<BBHI", BLOCK // 32, len(files), len(names), free)
    return head + records + names + area + run(b"x" * 600)


def old_package():
    area = struct.pack("<4sIII", b"daeh", 1, 0, 0) + b"hello" + bytes(BLOCK - 21)
    area += struct.pack("<4sIII", b"eerf", 1, 0, 0) + bytes(BLOCK - 16)
    table, folder_id = struct.pack("<I", 2), HEAD + len(area) + 4
    for name, size, flags, first, parent in (b"dir", 0, 2, 0, 0), (b"file", 5, 0, HEAD, folder_id):
        table += b"daeh" + struct.pack("<I", len(name)) + name
        table += struct.pack("<5I28x4s", size, size, flags, first, parent, b"liat")
    head = struct.pack("<4s6I", b"vfs ", 0, BLOCK, 0, 1, HEAD + BLOCK, HEAD + len(area))
    return head.ljust(66, b"\0") + b"\2" + bytes(HEAD - 67) + area + table


def backup():
    """Tables without entries, one free run, and the mark "complete"."""
    head = struct.pack("<4s3I3QIQIB", b"vfs ", 2, BLOCK, 1, HEAD, HEAD, HEAD + BLOCK, 0, HEAD + BLOCK,
                       0, 0)
    head += hashlib.md5(b"(PKG_BLNWRQ_ZMT_HOLD)").digest()
    return head.ljust(HEAD, b"\0") + struct.pack("<QI", HEAD, 1)


def main():
    folder = pathlib.Path(sys.argv[1])
    folder.mkdir(parents=True, exist_ok=True)
    size = len(TEXT)
    root = ("\\", 0, FOLDER, b"", 0, 0)
    (folder / "plain").write_bytes(package([
        root, ("\\a", 10, PLAIN, b"plain text", 0, 0), ("\\d", 0, FOLDER, b"", 0, 0),
        ("\\d\\e", 0, PLAIN, b"", 0, 0), ("\\k", 29, FILTERED, bytes(32) + b"\3", 3, 0)]))
    (folder / "filtered").write_bytes(package([
        root, ("\\l", size, FILTERED, TEXT_AS_LZMA, 2, 0),
        ("\\s", size, FILTERED, zlib_pieces(), 1, 4096),
        ("\\z", size, FILTERED, zlib.compress(TEXT), 1, 0)]))
    (folder / "old").write_bytes(old_package())
    (folder / "backup").write_bytes(backup())


if __name__ == "__main__":
    main()
