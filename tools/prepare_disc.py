#!/usr/bin/env python3
"""Makes a disc image of a dump that holds 2448 bytes a sector.

Such dumps carry 96 bytes of subchannel data behind each sector, which no CUE sheet can describe.
Writes disc.bin, without them, and disc.cue into the folder.
"""

import argparse
import pathlib
import sys

DUMPED, SECTOR = 2448, 2352
SYNC = b"\0" + b"\xff" * 10 + b"\0"
CUE = 'FILE "disc.bin" BINARY\n  TRACK 01 MODE2/2352\n    INDEX 01 00:00:00\n'


def convert(source, folder):
    size = source.stat().st_size
    if size == 0 or size % DUMPED:
        sys.exit(f"{source}: {size} bytes are no whole number of {DUMPED}-byte sectors")
    folder.mkdir(parents=True, exist_ok=True)
    unfinished = folder / "disc.bin.part"
    with open(source, "rb") as dump, open(unfinished, "wb") as image:
        while sector := dump.read(DUMPED):
            if image.tell() == 0 and not sector.startswith(SYNC):
                sys.exit(f"{source}: does not begin with a data sector")
            image.write(sector[:SECTOR])
    unfinished.replace(folder / "disc.bin")
    (folder / "disc.cue").write_text(CUE)


if __name__ == "__main__":
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("dump", type=pathlib.Path)
    parser.add_argument("--out-dir", type=pathlib.Path, required=True)
    arguments = parser.parse_args()
    convert(arguments.dump, arguments.out_dir)
