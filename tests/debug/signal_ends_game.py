#!/usr/bin/env python3
"""Ends the running game by SIGTERM: in order, with status 0 and a report.

usage: signal_ends_game.py PROGRAM GAME.toml DISC.cue
"""

import json
import pathlib
import subprocess
import sys
import tempfile

program, game, disc = sys.argv[1:]

with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as name:
    folder = pathlib.Path(name)
    # Beside the program may lie what a player chose; it looks beside the name that it is started by.
    (folder / "bios").symlink_to(pathlib.Path(__file__).resolve().parents[2] / "bios")
    arguments = [folder / "game", "--headless", "--game", game, "--disc", disc, "--memcard-dir", name]
    with subprocess.Popen(arguments, executable=program, cwd=folder, stderr=subprocess.PIPE, text=True) as run:
        for line in run.stderr:
            if line.startswith("tty: demo: ready"):
                run.terminate()
        status = run.wait()
    report = json.loads((folder / "psx_last_run_report.json").read_text())
    # Only the way through all services writes this file; the emergency exit does not.
    json.loads((folder / "psx_cps_exit_trace.json").read_text())
    assert status == 0, status
    assert report["exit_origin"] == "signal_sigterm", report["exit_origin"]
    assert report["frame"] > 0 and report["cpu"], report
