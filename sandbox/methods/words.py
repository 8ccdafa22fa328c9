"""Words that nobody may call himself."""
import re

from methods import method

RUDE = re.compile(r"\b(darn|heck)\b", re.I)


@method("DirtyLibraryServer.CheckNameWords")
@method("PublicServiceServer.CheckNameWords")
def check_name_words(request, caller):
    def check(text):
        clean = RUDE.sub(lambda word: "*" * len(word[0]), text.decode())
        flag = "kEnumMsgResultFlagDirty" if clean != text.decode() else "kEnumMsgResultFlagNORMAL"
        return {"state": 0, "input": text, "result_flag": flag, "replace_input": clean}

    return {"result": 0, "check_result_list": [check(text) for text in request["input_list"]]}
