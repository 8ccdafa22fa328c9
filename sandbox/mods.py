"""Players' works, as far as the platform's client has to do with them: it installs mods, has them
made public, and notes which works are under review. docs/processes.md says where games look for these.
"""
import contextlib
import fcntl
import hashlib
import json
import os
import pathlib
import shutil
import threading
import urllib.parse
import urllib.request

DOWNLOAD_ITEM = 4


def fetch(address):
    with urllib.request.urlopen(address, timeout=15) as reply:
        return reply.read()


@contextlib.contextmanager
def locked(folder):
    """Nobody else changes the work meanwhile."""
    folder.mkdir(parents=True, exist_ok=True)
    descriptor = os.open(folder, os.O_RDONLY)
    try:
        fcntl.flock(descriptor, fcntl.LOCK_EX)
        yield
    finally:
        os.close(descriptor)


def write(path, data):
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(data)


def fetch_version(work, folder):
    """The files that its description lists, the preview, and the description itself."""
    def fetch_object(name):
        return fetch(f"{work['url']}/{urllib.parse.quote(name)}?sign={work['sign']}")

    def place(entry):
        path = pathlib.PurePosixPath(entry["file_path"])
        if path.is_absolute() or ".." in path.parts:
            raise ValueError(f"{path} lies outside the mod")
        return folder / "content" / path

    text = fetch_object(f"description_{work['version_id']}.json")
    content = json.loads(text)["content"]
    empty_files = content.get("empty_files", [])
    for entry in content["files"]:
        data = fetch_object(content["root_dir"] + entry["file_path"])
        if hashlib.sha1(data).hexdigest() != entry["sha"]:
            raise ValueError(f"{entry['file_path']} has other bytes than its description says")
        write(place(entry), data)
    for entry in empty_files:
        write(place(entry), b"")
    if work["preview_url"]:
        write(folder / "preview" / work["preview_url"].rpartition("/")[2], fetch(work["preview_url"]))

    description = folder / "description.json"
    write(description, text)
    for entry in content["files"] + empty_files:  # with another time it would count as changed by the player
        os.utime(place(entry), ns=(description.stat().st_mtime_ns,) * 2)


class Mods:
    """Of one player in one game. `folder` is the one that command 100 names, `report` tells what happens."""

    def __init__(self, servers, player, game_id, folder, report):
        self.servers, self.player, self.game_id, self.report = servers, player, game_id, report
        self.folder = pathlib.Path(folder)
        self.reviews = self.folder / "app_settings" / str(game_id) / str(player) / "spacework_incheck_query_list"
        self.installing = threading.Lock()

    def ask(self, what, **values):
        query = urllib.parse.urlencode({"player": self.player, "game": self.game_id, **values})
        return json.loads(fetch(f"{self.servers}/sandbox/{what}?{query}"))

    def take(self, package):
        """Installs what the game asks for. The game is not told: it looks into the folder. The player confirms at
        once that a mod is to be public."""
        message = package.get("user_space_message", {})
        if message.get("cmd") == DOWNLOAD_ITEM:
            threading.Thread(target=self.install_all, args=(message["download_item"]["sw_ids"],), daemon=True).start()
        elif "show_userspace_tips" in package:
            threading.Thread(target=self.share, args=(package["show_userspace_tips"]["sw_id"],), daemon=True).start()

    def share(self, number):
        try:
            self.ask("share", number=number)
            self.report("shared", mod=number)
        except OSError as error:
            self.report("not shared", mod=number, reason=str(error))

    def install_all(self, numbers):
        for number in numbers:
            try:
                with self.installing:
                    self.install(number)
                self.report("installed", mod=number)
            except (OSError, ValueError, KeyError) as error:
                self.report("not installed", mod=number, reason=str(error))

    def install(self, number):
        """The new version takes the place of the old one when it is whole."""
        work, folder = self.ask("work", number=number), self.folder / "user_space" / str(number)
        with locked(folder):
            formal, new, old = folder / "formal", folder / "new", folder / "old"
            for leftover in new, old:
                shutil.rmtree(leftover, ignore_errors=True)
            fetch_version(work, new)
            if formal.exists():
                formal.rename(old)
            new.rename(formal)
            shutil.rmtree(old, ignore_errors=True)

    def note_reviews(self):
        """Games show a creator what he has changed, also while it is under review."""
        try:
            numbers = [str(number) for number in self.ask("reviews")]
        except (OSError, ValueError):
            return  # what was noted last still counts
        text = json.dumps({"query_incheck_ids": numbers}).encode()
        known = self.reviews.read_bytes() if self.reviews.exists() else None
        if text != known and (numbers or known):
            new = self.reviews.with_name(f"{self.reviews.name}_new{id(self)}")  # the player may have several games open
            write(new, text)
            new.replace(self.reviews)
