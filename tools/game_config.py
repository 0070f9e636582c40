#!/usr/bin/env python3
"""Finds the configuration for a player's disc, and prints its path: game_config.py DISC

That is game.toml when the disc starts the program described there. Any other game gets a copy of it
in generated/, which describes the disc's own program.
"""

import json
import pathlib
import re
import sys
import tomllib

ROOT = pathlib.Path(__file__).resolve().parent.parent
sys.path.insert(0, str(ROOT / "tessarune"))
from recompiler.c_files import write_if_changed  # noqa: E402
from recompiler.disc import BareProgram, DiscError, open_disc  # noqa: E402
from recompiler.executable import memory_layout  # noqa: E402
from recompiler.game_image import with_layout  # noqa: E402

REGIONS = {"U": "NTSC-U", "E": "PAL", "P": "NTSC-J"}  # third letter of the serial


def config_text(text, program, contents):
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
    if program.upper() == pathlib.Path(usual).name.upper():  # another edition of the same game
        values = {}
    for key, value in values.items():
        text = re.sub(rf'^{key} = ".*?"', lambda _: f"{key} = {json.dumps(value)}", text, flags=re.MULTILINE)
    return with_layout(text, memory_layout(contents)).replace("[recompiler]\n", f'[recompiler]\nout_stem = "{pathlib.Path(usual).name}"\n')


def main(disc):
    config = ROOT / "game.toml"
    text = config.read_text(encoding="utf-8")
    image = open_disc(disc)
    if isinstance(image, BareProgram):
        raise DiscError(f"{disc} is a program, not the image of a disc")
    program, contents = image.boot_file()
    game = tomllib.loads(text)["game"]
    if program.upper() != pathlib.Path(game["exe"]).name.upper() or not game.items() >= memory_layout(contents).items():
        config = ROOT / "generated/game.toml"
        write_if_changed(config, config_text(text, program, contents))
    print(config.relative_to(ROOT))


if __name__ == "__main__":
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    try:
        main(sys.argv[1])
    except (DiscError, OSError) as problem:
        named = sys.argv[1] in str(problem)
        sys.exit(f"play: {problem}" if named else f"play: {sys.argv[1]}: {problem}")
