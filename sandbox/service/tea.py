"""The cipher of messages to and from the platform's servers: TEA with 16 cycles, in a chain that
begins with random bytes and ends with seven zeros."""
import secrets
import struct

DELTA, CYCLES, MASK = 0x9E3779B9, 16, 0xFFFFFFFF


def encipher_block(y, z, key):
    a, b, c, d = key
    for total in (DELTA * cycle & MASK for cycle in range(1, CYCLES + 1)):
        y = y + ((z << 4) + a ^ z + total ^ (z >> 5) + b) & MASK
        z = z + ((y << 4) + c ^ y + total ^ (y >> 5) + d) & MASK
    return y << 32 | z


def decipher_block(y, z, key):
    a, b, c, d = key
    for total in (DELTA * cycle & MASK for cycle in range(CYCLES, 0, -1)):
        z = z - ((y << 4) + c ^ y + total ^ (y >> 5) + d) & MASK
        y = y - ((z << 4) + a ^ z + total ^ (z >> 5) + b) & MASK
    return y << 32 | z


def encipher(text, key):
    key = struct.unpack(">4I", key)
    filler = -(len(text) + 10) % 8
    head = bytes([secrets.randbits(8) & 0xF8 | filler]) + secrets.token_bytes(filler + 2)
    plain = head + text + bytes(7)
    out, mixed_before, cipher = [], 0, 0
    for block, in struct.iter_unpack(">Q", plain):
        mixed = block ^ cipher
        cipher = encipher_block(mixed >> 32, mixed & MASK, key) ^ mixed_before
        mixed_before = mixed
        out.append(cipher)
    return struct.pack(f">{len(out)}Q", *out)


def decipher(data, key):
    """Deciphers a text. None when it was enciphered with another key."""
    if len(data) % 8 or len(data) < 16:
        return None
    key = struct.unpack(">4I", key)
    out, mixed, cipher_before = [], 0, 0
    for cipher, in struct.iter_unpack(">Q", data):
        mixed ^= cipher
        mixed = decipher_block(mixed >> 32, mixed & MASK, key)
        out.append(mixed ^ cipher_before)
        cipher_before = cipher
    plain = struct.pack(f">{len(out)}Q", *out)
    start = 3 + (plain[0] & 7)
    return plain[start:-7] if plain.endswith(bytes(7)) and start <= len(plain) - 7 else None
