#!/usr/bin/env python3
"""Makes C code of a program for the console and of a BIOS image; recompiler/commands.py tells more."""

import sys

from recompiler.commands import main

if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
