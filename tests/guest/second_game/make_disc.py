#!/usr/bin/env python3
"""Builds a second game, for everything that must not only work with the demonstration game: make_disc.py FOLDER

writes second.cue with its image, and game.toml with what the program and the recompiler want to know.
"""

import pathlib
import sys

HERE = pathlib.Path(__file__).resolve().parent
sys.path.insert(0, str(HERE.parents[2] / "tools"))
from guest.disc import Disc  # noqa: E402
from guest.program import build_program  # noqa: E402

CONFIG = """[game]
name = "Second Game"
id = "SCES-99001"
region = "PAL"
exe = "SCES_990.01"

[recompiler]
seeds = "game.functions"
bios_config = "bios/openbios.toml"
out_dir = "generated"
"""


def main(folder):
    program = build_program([HERE / "second_game.c"], folder / "second_game", address=0x80040000)
    disc = Disc("SECOND_GAME")
    disc.add("SYSTEM.CNF", b"BOOT = cdrom:\\SCES_990.01;1\r\nTCB = 4\r\nEVENT = 10\r\n")
    disc.add("SCES_990.01", program.executable())
    disc.add("DATA/ROADS.BIN", b"".join(bytes([number + 1]) * 2048 for number in range(8)))
    disc.add_audio_track(b"\x00\x10" * 2 * 44100)
    disc.write(folder / "second.cue")
    (folder / "SCES_990.01").write_bytes(program.executable())
    (folder / "game.functions").write_text(program.function_list())
    (folder / "game.toml").write_text(CONFIG)


if __name__ == "__main__":
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    main(pathlib.Path(sys.argv[1]))
