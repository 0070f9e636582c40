#!/usr/bin/env python3
"""Opens the game's window with each renderer, plays in it, and takes it away as a rude program does.

usage: windows.py PROGRAM GAME.toml DISC.cue
"""

import os
import shutil
import subprocess
import sys

from running_game import RunningGame

# SDL makes the window anew for some renderers, which must not count as its end. The program notices
# within a second that its window has gone.
FRAMES = 150

if not os.environ.get("DISPLAY") or not shutil.which("xdotool"):
    print("there is no X server, or nobody who could close the window")
    sys.exit(77)

for renderer in ("software", "opengl"):
    with RunningGame(*sys.argv[1:], "--renderer", renderer, window=True) as game:
        game.wait_for_frame(FRAMES)
        search = ["xdotool", "search", "--onlyvisible", "--pid", str(game.process.pid)]
        window = subprocess.run(search, check=True, stdout=subprocess.PIPE, text=True).stdout.split()[-1]
        subprocess.run(["xdotool", "windowclose", window], check=True)
        assert game.process.wait(timeout=60) == 0, renderer
