#!/usr/bin/env python3
"""Finds the configuration for a player's disc, and prints its path: game_config.py DISC

That is game.toml when the disc starts the program named there. Any other game gets a copy of it in
generated/, which names the disc's own program.
"""

import json
import pathlib
import re
import sys
import tomllib

ROOT = pathlib.Path(__file__).resolve().parent.parent
sys.path.insert(0, str(ROOT / "tessarune"))
from recompiler.c_files import write_if_changed  # noqa: E402
from recompiler.disc import DiscError, open_disc  # noqa: E402

REGIONS = {"U": "NTSC-U", "E": "PAL", "P": "NTSC-J"}  # third letter of the serial


def config_text(text, program):
    """game.toml for the disc that starts `program`. The generated files keep their names."""
    serial = re.fullmatch(r"([A-Z]{2}([A-Z])[A-Z])[_-](\d{3})\.?(\d{2})", program.upper())
    usual = tomllib.loads(text)["game"]["exe"]
    values = {
        "name": program,
        "id": f"{serial[1]}-{serial[3]}{serial[4]}" if serial else "",
        "region": REGIONS.get(serial[2], "") if serial else "",
        "exe": f"generated/{program}",
        "window_title": program,
    }
    for key, value in values.items():
        text = re.sub(rf'^{key} = ".*?"', lambda _: f"{key} = {json.dumps(value)}", text, flags=re.MULTILINE)
    return text.replace("[recompiler]\n", f'[recompiler]\nout_stem = "{pathlib.Path(usual).name}"\n')


def main(disc):
    config = ROOT / "game.toml"
    text = config.read_text(encoding="utf-8")
    program, _ = open_disc(disc).boot_file()
    if program.upper() != pathlib.Path(tomllib.loads(text)["game"]["exe"]).name.upper():
        config = ROOT / "generated/game.toml"
        write_if_changed(config, config_text(text, program))
    print(config.relative_to(ROOT))


if __name__ == "__main__":
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    try:
        main(sys.argv[1])
    except (DiscError, OSError) as problem:
        sys.exit(f"play: {problem}")
