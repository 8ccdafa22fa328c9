"""Additional content that the platform's client sells, installs and removes: two small maps.

Each lies in a folder of its own, with the program that removes it.
"""
import subprocess

MAPS = {1001: {"name": "Castle", "description": "Seven towers", "original_price": 9.99, "discount_price": 4.5},
        1002: {"name": "Forest", "description": "Many trees", "original_price": 1.0, "discount_price": 1.0}}
VERSION = {"version": "1.0.0.1", "version_num": 1 << 48 | 1}
REMOVE = '#!/bin/sh\nrm "${0%/*}/map"\n'


class Content:
    """The additional content of one game. `send` sends packages to the game."""

    def __init__(self, folder, game_id, send):
        self.folder, self.game_id, self.send = folder / str(game_id), game_id, send

    def take(self, package):
        """Answers a request of the game."""
        if "get_dlc_list" in package:
            self.send_list()
        elif "install_dlc" in package:
            self.install(package["install_dlc"]["dlc_id"])
        elif "uninstall_dlc" in package:
            self.remove(package["uninstall_dlc"]["dlc_id"])

    def is_installed(self, dlc_id):
        return (self.folder / str(dlc_id) / "map").exists()

    def send_list(self):
        self.send(cmd="ORVA_TG_DLC_INFO_LIST", dlc_info_list={"game_id": self.game_id, "dlc_info": [
            {"dlc_id": dlc_id, "install_path": str(self.folder / str(dlc_id)), "product_id": dlc_id,
             "is_installed": int(self.is_installed(dlc_id)), **VERSION, **facts} for dlc_id, facts in MAPS.items()]})

    def install(self, dlc_id):
        which = {"game_id": self.game_id, "dlc_id": dlc_id}
        self.send(cmd="ORVA_TG_START_INSTALL_DLC_RESULT",
                  start_install_dlc_result={**which, "result": int(dlc_id not in MAPS)})
        if dlc_id not in MAPS:
            return
        folder = self.folder / str(dlc_id)
        folder.mkdir(parents=True, exist_ok=True)
        (folder / "map").write_text(MAPS[dlc_id]["name"])
        (folder / "remove.sh").write_text(REMOVE)
        (folder / "remove.sh").chmod(0o700)
        self.send_list()
        self.send(cmd="ORVA_TG_INSTALL_DLC_RESULT", install_dlc_result={**which, **VERSION, "result": 0})

    def remove(self, dlc_id):
        removed = self.is_installed(dlc_id) and subprocess.call([self.folder / str(dlc_id) / "remove.sh"]) == 0
        self.send_list()
        self.send(cmd="ORVA_TG_UNINSTALL_DLC_RESULT",
                  uninstall_dlc_result={"game_id": self.game_id, "dlc_id": dlc_id, "result": int(not removed)})
