#!/usr/bin/env python3
"""Compiles the code that the running game brought into RAM; recompiler/overlay_commands.py tells more."""

import sys

from recompiler.overlay_commands import main

if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
