#!/usr/bin/python3
"""The platform's launcher, "PelmoLauncher/launcher.exe" beside the library: a game starts it where no
client runs, with one argument, and it starts the client. That one ends when the folder is removed.

The file "notes" in the folder gets the argument, and then what the client says.
"""
import os
import pathlib
import sys

if "--help" in sys.argv:
    print(__doc__)
    sys.exit()
notes = open("notes", "a", encoding="utf-8")
print(*sys.argv[1:], file=notes, flush=True)
os.dup2(notes.fileno(), sys.stdout.fileno())
client = pathlib.Path(__file__).resolve().with_name("client.py")
os.execv(sys.executable, [sys.executable, client, "--until-folder-goes"])
