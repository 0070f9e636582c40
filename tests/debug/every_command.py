#!/usr/bin/env python3
"""Sends every command of the debug server, with good, missing and absurd arguments. Each must answer
with JSON in good time, and the game must go on.

usage: every_command.py PROGRAM GAME.toml DISC.cue
"""

import json
import subprocess
import sys

from running_game import RunningGame

SILENT = ["synth_recurse"]
FILES = ("path", "out", "dir")
VALUES = [1, -5, 2**64, 1.5, "80010000", "\\\"\x01" + "x" * 3000]

commands = [line.split() for line in
            subprocess.run([sys.argv[1], "--commands"], check=True, text=True, capture_output=True).stdout.splitlines()]
names = [name for name, *_ in commands]
assert len(names) == len(set(names))

with RunningGame(*sys.argv[1:]) as game:
    game.wait_until(lambda: game.printed("demo: ready"))

    def send(name, /, **keys):
        answer = game.send(json.dumps({"cmd": name, "id": 7, **keys}), timeout=300)
        if name in SILENT:
            assert answer == ""
            return
        try:
            assert json.loads(answer)["id"] == 7
        except (ValueError, KeyError, AssertionError):
            sys.exit(f"{name} {keys}: {answer[:300]}")

    for name, *keys in commands:
        if name in ("quit", "ping"):  # ends the game; answered without it
            continue
        send(name)
        for value in VALUES:
            send(name, **{key: f"file_{name}" if key in FILES else value for key in keys})
        for key in keys:
            send(name, **{key: 1})

    # Commands that show a device show all that it keeps when asked.
    drive = game.ask("cdrom_state", fields=1)
    assert drive["fields"]["params.count"] == drive["param_count"], drive["fields"]
    assert "fields" not in game.ask("cdrom_state")

    # Whatever that has switched on or paused.
    game.wait_until(lambda: game.ask("host_pause", on=0)["depth"] == 0)
    frame = game.ask("frame")["frame"]
    game.wait_for_frame(frame + 100)
