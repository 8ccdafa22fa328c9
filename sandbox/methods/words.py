"""The word filter, and its database."""
import hashlib
import re
import struct

from methods import method

WORDS = "darn", "heck"
RUDE = re.compile(rf"\b({'|'.join(WORDS)})\b", re.I)
KEY = b"314159265358979"  # the setting keys.words


def scramble(word):
    keys = struct.unpack_from("<4H", hashlib.md5(KEY).digest())
    for right, left in struct.iter_unpack("2B", word.encode("utf-16-le")):
        for key in keys:
            mixed = (right ^ key & 0xFF) * 167 + (key >> 8)
            left, right = right, (left ^ mixed ^ mixed >> 8) & 0xFF
        yield from (left, right)


def make_database():
    """As the program orva-words makes it."""
    records = b"".join(struct.pack("<II", len(word) * 2 + 12, 0) + bytes(scramble(word)) + bytes(4) for word in WORDS)
    return struct.pack("<II", len(records) + 16, 2) + records + bytes(8)


@method("DirtyLibraryServer.CheckNameWords")
@method("PublicServiceServer.CheckNameWords")
def check_name_words(request, caller):
    def check(text):
        clean = RUDE.sub(lambda word: "*" * len(word[0]), text.decode())
        flag = "kEnumMsgResultFlagDirty" if clean != text.decode() else "kEnumMsgResultFlagNORMAL"
        return {"state": 0, "input": text, "result_flag": flag, "replace_input": clean}

    return {"result": 0, "check_result_list": [check(text) for text in request["input_list"]]}


@method("DirtyLibraryServer.GetCheckDirtyWordsConfig")
@method("PublicServiceServer.GetCheckDirtyWordsConfig")
def get_check_dirty_words_config(request, caller):
    return {"result": 0, "config": "kEnumCheckDirtyWordsConfigTypeFAIL"}


@method("DirtyLibraryServer.DownloadDirtyWordsLib")
@method("PublicServiceServer.DownloadDirtyWordsLib")
def download_dirty_words_lib(request, caller):
    return {"result": 0, "lib_content": make_database()}
