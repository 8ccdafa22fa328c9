#!/usr/bin/python3
"""Writes simplified.inc: which ideographs count as which, so that a word is found in all its forms.

usage: make_simplified.py > simplified.inc       (needs the package unicode-data)

A traditional form stands for its simplified one, and another variant for the one in common use: the
one that the character set GB 2312 has.
"""
import bz2
import collections
import re
import sys

FOLDER = sys.argv[1] if len(sys.argv) > 1 else "/usr/share/unicode"
FIRST, LAST = 0x4E00, 0x9FA5


def read(name):
    for line in bz2.open(f"{FOLDER}/{name}.txt.bz2", "rt", encoding="utf-8"):
        if line.startswith("U+"):
            code, field, value = line.rstrip("\n").split("\t")
            yield int(code[2:], 16), field, value


common = set()
variants = collections.defaultdict(lambda: collections.defaultdict(list))
for code, field, value in read("Unihan_OtherMappings"):
    if field == "kGB0":
        common.add(code)
    elif field == "kJinmeiyoKanji" and ":" in value:  # an old form, and the one in use in Japan
        variants[int(value.split("U+")[1], 16)]["old form"].append(code)
for code, field, value in read("Unihan_Variants"):
    variants[code][field] += [int(other, 16) for other in re.findall(r"U\+([0-9A-F]+)", value)]


def simplified(code):
    if code in common:
        return code
    for field in ("kSimplifiedVariant", "kSemanticVariant", "kZVariant", "old form"):
        for other in variants[code][field]:
            for form in [other, *variants[other]["kSimplifiedVariant"]]:
                if FIRST <= form <= LAST and form in common:
                    return form
    return code


print("// {an ideograph, the one that it counts as}, by make_simplified.py")
pairs = [(code, simplified(code)) for code in range(FIRST, LAST + 1)]
row = ""
for pair in (f"{{0x{code:X}, 0x{other:X}}}," for code, other in pairs if code != other):
    if len(row) + len(pair) >= 100:
        print(row)
        row = ""
    row += (" " if row else "") + pair
print(row)
