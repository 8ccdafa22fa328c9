#!/usr/bin/python3
"""Turns a log of the library back into text: a log file or a memory log, also one of a process
that was killed or is still running. docs/logs.md describes both.
"""
import argparse
import re
import struct
import sys
import zlib

from cryptography.hazmat.primitives import serialization
from cryptography.hazmat.primitives.asymmetric import ec

SANDBOX_KEYS = [
    "2674ece1d213a4730ea3225dfb6e2e436e711bbde8c49b9352ab01772c58160d",
    "a2baae3095358b9150471c0bd6cf50d1efca4eec02da16696aa11181a622a4ea",
    "22dcdafec91572b74ff6c39f0c8ec78440375b93f25147b2052212f8a9e0fcd3",
]

HEADER_SIZE, END_SIZE, RING_SIZE = 150, 12, 3_145_728
BLOCK = 8
PIECE = 1 << 16  # larger numbers leave the processor's cache, and take sixteen times as long
LINE = re.compile(rb"\n\[\d{4}-\d\d-\d\d_\d\d-\d\d-\d\d\.\d{6}\]\[\d+\]\[[A-Z]+\]\[")
TIME = slice(2, 28)
TEXT = re.compile(  # a character may begin before the block or end behind it
    rb"[\x80-\xbf]{0,3}(?:[\t\n\r -~]|[\xc2-\xf4][\x80-\xbf]{1,3})*[\xc2-\xf4]?")


class NotReadable(Exception):
    pass


def private_key(text):
    if "BEGIN" in text:
        return serialization.load_pem_private_key(text.encode(), None)
    return ec.derive_private_key(int(text, 16), ec.SECP256K1())


class Header:
    """The header block, which says how the rest is enciphered and compressed."""

    def __init__(self, block, key):
        magic, self.enciphered, self.compressed, time, version, index = struct.unpack_from(
            "<HBBI4xII", block.ljust(HEADER_SIZE))
        if magic != 0x9686 or block[148:150] != b"\xa6\xb6" or version != 101:
            raise NotReadable("this is no log")
        self.end_block = struct.pack("<HIIH", 0x9888, time, 0, 0xB8A8)
        if self.enciphered:
            x, y = (int.from_bytes(block[at:at + 32], "big") for at in (20, 52))
            peer = ec.EllipticCurvePublicNumbers(x, y, ec.SECP256K1()).public_key()
            own = private_key(key or SANDBOX_KEYS[index])
            self.tea_key = struct.unpack("<4I", own.exchange(ec.ECDH(), peer)[:16])

    def decipher(self, data):
        if not self.enciphered:
            return data
        data = data[:len(data) // BLOCK * BLOCK]
        return b"".join(self.decipher_piece(data[at:at + PIECE]) for at in range(0, len(data), PIECE))

    def decipher_piece(self, data):
        """TEA with 16 cycles. A long number holds all blocks, so that each step is done for all of
        them at a time: 64 bits for each word, of which the lower half counts."""
        ones = int.from_bytes(b"\1\0\0\0\0\0\0\0" * (len(data) // BLOCK), "little")
        low = ones * 0xFFFFFFFF

        def mix(word, a, b, total):
            return ((word << 4) + ones * a ^ word + ones * total ^ (word >> 5) + ones * b) & low

        blocks = int.from_bytes(data, "little")
        left, right = blocks & low, blocks >> 32 & low
        k0, k1, k2, k3 = self.tea_key
        for cycle in range(16, 0, -1):
            total = 0x9E3779B9 * cycle & 0xFFFFFFFF
            right = right + (ones << 32) - mix(left, k2, k3, total) & low
            left = left + (ones << 32) - mix(right, k0, k1, total) & low
        return (left | right << 32).to_bytes(len(data), "little")


def inflate(data):
    """As much as can be had: the stream never ends, and may be cut off or damaged anywhere. What
    fills the last block is no part of it either."""
    stream, text, at, step = zlib.decompressobj(), [], 0, 1 << 20
    while at < len(data) and step > 0:
        before = stream.copy()
        try:
            text.append(stream.decompress(data[at:at + step]))
            at += step
        except zlib.error:  # come closer to the place in smaller steps
            stream, step = before, step // 2
    return b"".join(text)


def read_file(header, data):
    """A log file: stretches between a header block and an end block. The last end block may be missing."""
    text = b""
    while data:
        stretch, _, data = data[HEADER_SIZE:].partition(header.end_block)
        stretch = header.decipher(stretch)
        piece = inflate(stretch) if header.compressed else stretch
        if stretch and not piece:
            raise NotReadable("the log was written for another key")
        text += piece
    return text.decode("utf-8-sig", "replace")


def without_rest(line, start):
    """The newest line without the zero bytes that fill its last block, and without the noise that an
    earlier process left behind it. A message may hold bytes that are no text either, but hardly
    four blocks of them."""
    noise = 0
    for at in range(-start % BLOCK, len(line), BLOCK):
        block = line[at:at + BLOCK]
        if block.endswith(b"\0"):
            return line[:at] + block.rstrip(b"\0")
        noise = 0 if TEXT.fullmatch(block) else noise + 1
        if noise == 4:
            return line[:at - 3 * BLOCK]
    return line


def read_ring(header, ring):
    """A memory log: its lines, the oldest first."""
    used = len(ring.rstrip(b"\0 "))
    if header.enciphered:
        used += -used % BLOCK
    ring = header.decipher(ring[:used])
    starts = [match.start() for match in LINE.finditer(ring)]
    if not starts:
        if used:
            raise NotReadable("the log was written for another key")
        return ""

    lines = [ring[start:end] for start, end in zip(starts, starts[1:] + [used])]
    lines[-1] += ring[:starts[0]]  # its last bytes were written when the ring began anew
    times = [int(re.sub(rb"\D", b"", line[TIME])) for line in lines]
    # Behind the newest line time goes back furthest. Threads differ by microseconds.
    newest = max(range(len(lines)), key=lambda i: times[i] - times[(i + 1) % len(lines)])
    lines[newest] = without_rest(lines[newest], starts[newest])
    # Sorting alone would mix up lines of the same microsecond.
    lines = sorted(lines[newest + 1:] + lines[:newest + 1], key=lambda line: line[TIME])
    return b"".join(lines).decode("utf-8", "replace")


def read_log(path, key=None):
    """The text of a log. `key` is the text of a private key."""
    with open(path, "rb") as file:
        data = file.read()
    if not data:
        return ""  # its program was killed before the log began
    header = Header(data[:HEADER_SIZE], key)
    ring_end = HEADER_SIZE + RING_SIZE
    if len(data) == ring_end + END_SIZE and data[ring_end:] == header.end_block:
        return read_ring(header, data[HEADER_SIZE:ring_end])
    return read_file(header, data)


def main():
    parser = argparse.ArgumentParser(
        description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("log", metavar="LOG")
    parser.add_argument("--key", metavar="FILE",
                        help='the private key that belongs to the setting "public_key_1", in PEM or as '
                             "64 hex digits; without it the sandbox's")
    arguments = parser.parse_args()
    try:
        key = open(arguments.key).read().strip() if arguments.key else None
        print(read_log(arguments.log, key).strip("\n"))
    except BrokenPipeError:
        sys.stderr.close()
    except (OSError, ValueError, NotReadable) as error:
        sys.exit(f"log_reader: {arguments.log}: {error}")


if __name__ == "__main__":
    main()
