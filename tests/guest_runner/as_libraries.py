"""Runs a guest program interpreted, then as the libraries that its captured code was compiled to:
as_libraries.py GUEST_RUNNER TOOLCHAIN PROGRAM [GAME.toml]

Both must print the same, also when every native call is compared with the interpreter. That takes
guest time of its own, so programs that print times are the exception. With a game.toml pictures are wide.
"""

import os
import pathlib
import re
import subprocess
import sys
import tempfile


def run(*command, **switches):
    result = subprocess.run(command, capture_output=True, text=True, env=os.environ | switches)
    if result.returncode != 0:
        sys.exit(f"{command}: {result.returncode}\n{result.stdout}{result.stderr}")
    return result


def main(runner, toolchain, program, config=None):
    wide, config = (["--wide", config], ["--game-toml", config]) if config else ([], [])
    toolchain = pathlib.Path(toolchain)
    with tempfile.TemporaryDirectory() as folder:
        captures, cache = f"{folder}/captures.json", f"{folder}/cache"
        interpreted = run(runner, *wide, "--dispatch", "--captures", captures, program).stderr
        compiled = run(sys.executable, toolchain / "compile_overlays.py", "--captures", captures,
                       "--recompiler", toolchain / "tessarune-game", "--runtime-include", toolchain / "include",
                       "--out-dir", cache, "--game-key", "GUEST", "--cps", *config).stdout
        for switch in "0", "1":
            native = run(runner, *wide, "--dispatch", "--libraries", cache, program, PSX_OVERLAY_DIFF=switch)
            counts = native.stdout.splitlines()[-1]
            print(counts)
            calls, compared, different = map(int, re.findall(r"\d+", counts))
            prints_times = switch == "1" and program.endswith("times.exe")
            if native.stderr != interpreted and not prints_times:
                sys.exit(f"interpreted:\n{interpreted}\nnative:\n{native.stderr}")
            if calls + compared == 0 or different:
                sys.exit(f"{compiled}{native.stdout}")


if __name__ == "__main__":
    main(*sys.argv[1:])
