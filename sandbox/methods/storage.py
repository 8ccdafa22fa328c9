"""Files of players: for each player and game a tree of folders with objects in them. An object is announced
with its digest, and then sent in blocks. What is stored is known by its digest: an upload that was cut goes
on where it ended, and the same bytes need not be sent again."""
import hashlib
import itertools
import secrets

from methods import method, players

OK, NO_SUCH_FILE, WRONG_TICKET, WRONG_BLOCK, WRONG_DIGEST = 0, 1, 2, 3, 4
EXISTS, NO_SUCH_PATH, NO_SUCH_FOLDER = -45018, -45077, -45078

trees = {}     # by player and game: folders by their paths, in each the digests and sizes of its objects
contents = {}  # by digest, as far as they have come
uploads = {}   # digest and size, by the ticket
versions = itertools.count(1)


def refuse(code, reason):
    return {"retcode": code, "retmsg": reason}


def tree_of(request, caller):
    return trees.setdefault(players.asker(request, caller), {})


def folder_path(name):
    """Finds a folder, which requests name as "/x/" or "x"."""
    return f"/{name.strip('/')}/".replace("//", "/")


def is_whole(digest, size):
    return len(contents[digest]) == size


@method("StorageServer.List")
def list_folder(request, caller):
    path, tree = folder_path(request["dirpath"]), tree_of(request, caller)
    if path not in tree:
        return refuse(NO_SUCH_PATH, "there is no such folder")
    newest = list(reversed(tree[path].items()))[:request["count"]]
    return {"retcode": OK, "files": [
        {"name": name, "file_length": size, "file_size": len(contents[digest]), "sha": digest}
        for name, (digest, size) in newest]}


@method("StorageServer.CreateDir", message="DirCreate")
def create_folder(request, caller):
    path, tree = folder_path(request["path"]), tree_of(request, caller)
    if path in tree:
        return refuse(EXISTS, "the folder exists")
    if path != "/" and "/" not in tree:
        return refuse(NO_SUCH_PATH, "there is no root")
    tree[path] = {}
    return {"retcode": OK}


@method("StorageServer.QueryVersion")
def query_version(request, caller):
    tree_of(request, caller)
    return {"version_number": next(versions)}


@method("StorageServer.CreateFile", message="FileCreate")
def create_file(request, caller):
    folder, _, name = request["path"].rpartition("/")
    objects = tree_of(request, caller).get(folder_path(folder))
    if objects is None:
        return refuse(NO_SUCH_FOLDER, "there is no such folder")
    digest, size = request["sha"], request["file_size"]
    if len(digest) != 20 or not size or not name:
        return refuse(WRONG_DIGEST, "no file is like that")
    if name in objects:
        return refuse(EXISTS, "the file exists")
    ticket = secrets.token_bytes(16)
    contents.setdefault(digest, bytearray())
    objects[name] = uploads[ticket] = digest, size
    return {"retcode": OK, "check_key": ticket, "server_name": "storage-1", "server_port": 80,
            "file_exists": is_whole(digest, size), "sha": digest}


@method("StorageServer.UploadFile")
def upload_file(request, caller):
    if request["check_key"] not in uploads or request["server_name"] != "storage-1":
        return refuse(WRONG_TICKET, "no file was announced with this ticket")
    digest, size = uploads[request["check_key"]]
    data, content = request["data"], contents[digest]
    if (hashlib.md5(data).digest() != request["md5"].encode(errors="surrogateescape")
            or len(data) != request["data_len"] or (request["sha"], request["file_size"]) != (digest, size)):
        return refuse(WRONG_BLOCK, "the block is damaged, or of another file")
    if request["offset"] == len(content) and not is_whole(digest, size):
        content += data
        if is_whole(digest, size) and hashlib.sha1(content).digest() != digest:
            content.clear()
            return refuse(WRONG_DIGEST, "this is another file") | {"next_offset": 0}
    return {"retcode": OK, "flag": int(is_whole(digest, size)), "next_offset": len(content)}


@method("StorageServer.DownLoadFile")
def download_file(request, caller):
    """The range is "bytes=FIRST-LAST", or empty for the whole file."""
    folder, _, name = request["path"].rpartition("/")
    digest, size = tree_of(request, caller).get(folder_path(folder), {}).get(name, (None, 0))
    if digest is None or not is_whole(digest, size):
        return refuse(NO_SUCH_FILE, "no such file")
    first, _, last = request["range"].rpartition("=")[2].partition("-")
    return {"retcode": OK, "data": bytes(contents[digest][int(first or 0):int(last) + 1 if last else None])}
