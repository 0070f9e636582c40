#!/usr/bin/env python3
"""Starts a game that the program wasn't built for, as a player's first disc: any_disc.py PROGRAM

The folder is the one that ./play gives a new player: every bundled mod is there, and those that are on from
the beginning are on. The game has to run and to read from its disc.
"""

import pathlib
import subprocess
import sys
import tempfile
import threading

PROJECT = pathlib.Path(__file__).resolve().parents[2]
LAST_LINE = "tty: second game: 4 reads right"
TIME_LIMIT_SECONDS = 120


def main(program):
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as name:
        folder = pathlib.Path(name)
        subprocess.run([PROJECT / "tests/guest/second_game/make_disc.py", folder / "disc"], check=True)
        (folder / "bios").mkdir()
        (folder / "bios/openbios.bin").symlink_to(PROJECT / "bios/openbios.bin")
        (folder / "mods").mkdir()
        (folder / "mods/bundled").symlink_to(PROJECT / "mods/bundled")
        process = subprocess.Popen(
            [folder / "game", "--headless", "--no-launcher", "--game", folder / "disc/game.toml",
             "--disc", folder / "disc/second.cue", "--memcard-dir", folder],
            executable=program, cwd=folder, stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, text=True,
            errors="replace")
        timer = threading.Timer(TIME_LIMIT_SECONDS, process.kill)
        timer.start()
        lines = []
        try:
            for line in process.stderr:
                lines.append(line)
                if line.startswith(LAST_LINE):
                    return 0
        finally:
            timer.cancel()
            process.kill()
            process.wait()
    return "".join(lines) + "the game did not get as far as it should"


if __name__ == "__main__":
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    sys.exit(main(pathlib.Path(sys.argv[1]).resolve()))
