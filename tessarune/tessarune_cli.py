#!/usr/bin/env python3
"""Makes C code of the player's game disc and of a BIOS image, and builds the program with it."""

import sys

from building.commands import main

if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
