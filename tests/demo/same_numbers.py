#!/usr/bin/env python3
"""Runs the demonstration game twice, translated and interpreted: same_numbers.py PROGRAM CONFIG DISC

What it prints must be the same up to the given frame: the results of its checks, and a number for
everything that it has drawn. It also runs in another language.
"""

import os
import pathlib
import subprocess
import sys
import tempfile
import threading

PROJECT = pathlib.Path(__file__).resolve().parents[2]
LAST_LINE = "tty: demo: frame 600"
TIME_LIMIT_SECONDS = 120
SKIPPED = 77


def numbers(program, config, disc, **variables):
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as name:
        folder = pathlib.Path(name)
        # Beside the program may lie what a player chose; it looks beside the name that it is started by.
        (folder / "bios").symlink_to(PROJECT / "bios")
        process = subprocess.Popen(
            [folder / "game", "--headless", "--no-launcher", "--game", config, "--disc", disc,
             "--memcard-dir", folder],
            executable=program, cwd=folder, env={**os.environ, **variables},
            stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, text=True, errors="replace")
        timer = threading.Timer(TIME_LIMIT_SECONDS, process.kill)
        timer.start()
        lines = []
        try:
            for line in process.stderr:
                if line.startswith("tty: demo: "):
                    lines.append(line.rstrip())
                if lines and lines[-1] == LAST_LINE:
                    return lines
        finally:
            timer.cancel()
            process.kill()
            process.wait()
    sys.exit("\n".join(lines) + "\nthe game did not get as far as it should")


def main(*paths):
    program, config, disc = (pathlib.Path(path).resolve() for path in paths)
    if not disc.exists():
        print("there is no demonstration disc")
        return SKIPPED
    translated = numbers(program, config, disc)
    interpreted = numbers(program, config, disc, PSX_FORCE_INTERP="1")
    numbers(program, config, disc, PSX_LANG="de")  # its pictures are others, but it gets as far
    for one, other in zip(translated, interpreted):
        if one != other:
            return f"translated:  {one}\ninterpreted: {other}"
    return len(translated) != len(interpreted)


if __name__ == "__main__":
    if len(sys.argv) != 4:
        sys.exit(__doc__)
    sys.exit(main(*sys.argv[1:]))
