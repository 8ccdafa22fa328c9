"""Files of players. A file is sent in blocks, under the key that its creation gave out."""
from methods import method

OK, NO_SUCH_FILE, WRONG_PLACE = 0, 1, 2

files = {}  # by key


@method("StorageServer.UploadFile")
def upload_file(request, caller):
    file = files.setdefault(request["check_key"], bytearray())
    if request["offset"] > len(file):
        return {"retcode": WRONG_PLACE, "retmsg": "the block leaves a gap", "next_offset": len(file)}
    file[request["offset"]:] = request["data"]
    return {"retcode": OK, "next_offset": len(file)}


@method("StorageServer.DownLoadFile")
def download_file(request, caller):
    """The range is "FIRST-LAST", or empty for the whole file."""
    file = files.get(request["path"].encode())
    if file is None:
        return {"retcode": NO_SUCH_FILE, "retmsg": "no such file"}
    first, _, last = request["range"].rpartition("=")[2].partition("-")
    return {"retcode": OK, "data": bytes(file[int(first or 0):int(last) + 1 if last else None])}
