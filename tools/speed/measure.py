#!/usr/bin/env python3
"""Runs the measuring programs and prints what they found: measure.py BUILD_FOLDER GAME DISC"""

import collections
import json
import os
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile
import time

ROOT = pathlib.Path(__file__).resolve().parents[2]
COMPILED_FRAMES, INTERPRETED_FRAMES = 3600, 180

# Which part of the console, or of the program around it, the code in a folder or file is.
PARTS = {
    "generated": "cpu", "core": "cpu", "guest": "cpu", "codegen": "cpu",
    "gpu": "gpu", "spu": "sound", "cdrom": "disc", "input": "pads",
    "frontend": "presentation", "render": "presentation", "scanout": "presentation",
}


def run(command, folder, **variables):
    """Returns the program's "speed: NAME VALUE" lines, each with the seconds after which it came, and
    prints its table."""
    found = {}
    start = time.monotonic()
    environment = {**os.environ, "SDL_AUDIODRIVER": "dummy", "SDL_AUDIO_DRIVER": "dummy", **variables}
    with subprocess.Popen(command, cwd=folder, env=environment, text=True, errors="replace",
                          stdout=subprocess.PIPE, stderr=subprocess.DEVNULL) as program:
        for line in program.stdout:
            seconds = time.monotonic() - start
            if match := re.fullmatch(r"speed: (\w+) ([\d.]+)\n", line):
                found[match[1]] = float(match[2]), seconds
            elif "executing from PC" in line:
                found["first_instruction"] = 0, seconds
            elif line.startswith("| "):
                print(line[2:], end="")
    if program.returncode:
        sys.exit(f"{command[0]} failed with status {program.returncode}")
    return found


def parts_of_time(program, samples):
    """Shares of the samples by part of the console."""
    addresses = collections.Counter(int(address, 16) for address in samples.read_text().split())
    text = subprocess.run(["addr2line", "-a", "-i", "-e", program], input="\n".join(map(hex, addresses)), text=True,
                          capture_output=True, check=True).stdout
    shares = collections.Counter()
    for address, *places in map(str.splitlines, re.split(r"^(?=0x)", text, flags=re.M)[1:]):
        # Inlined functions of the C++ library count for whom they serve.
        own = next((place for place in places if "/runtime/" in place or "/generated/" in place), "")
        parts = [PARTS[name] for name in re.findall(r"\w+", own) if name in PARTS]
        shares[parts[-1] if parts else "other"] += addresses[int(address, 16)]
    return {part: count / addresses.total() for part, count in shares.most_common()}


def main(build, config, disc):
    with tempfile.TemporaryDirectory() as scratch:
        scratch = pathlib.Path(scratch)
        (scratch / "bios").mkdir()
        (scratch / "bios/openbios.bin").symlink_to(ROOT / "bios/openbios.bin")
        program = scratch / "yard"  # keeps everything beside itself
        shutil.copy(build / "speed_yard", program)
        samples = scratch / "samples"
        game = [program, "--headless", "--game", config, "--disc", disc, "--memcard-dir", scratch]

        routines = run([build / "speed_routines", build / "guest/bench_job.exe", build / "overlay_toolchain"],
                       scratch)
        compiled = run(game, scratch, SPEED_FRAMES=str(COMPILED_FRAMES), SPEED_SAMPLES=str(samples))
        interpreted = run(game, scratch, SPEED_FRAMES=str(INTERPRETED_FRAMES), PSX_FORCE_INTERP="1")
        shares = parts_of_time(build / "speed_yard", samples)

    result = {
        "yard_speed": compiled["yard"][0],
        "yard_speed_interpreted": interpreted["yard"][0],
        "compiled_vs_interpreted": routines["over_interpreter"][0],
        "compiled_vs_native": routines["of_native"][0],
        "libraries_vs_compiled": routines["of_libraries"][0],
        "first_instruction_s": compiled["first_instruction"][1],
        "first_picture_s": compiled["first_picture"][1],
        "peak_mb": compiled["peak_mb"][0],
    }
    frame_ms = 1000 / 60 / result["yard_speed"]
    print(f"""
The yard with two players, on one core
  compiled       {result["yard_speed"]:6.1f} times the console's speed
  interpreted    {result["yard_speed_interpreted"]:6.1f}
  a frame takes  {frame_ms:6.2f} ms""")
    for part, share in shares.items():
        print(f"    {part:12s} {share * frame_ms:6.2f}")
        result[f"frame_{part}_ms"] = share * frame_ms
    print(f"""  peak memory    {result["peak_mb"]:6.0f} MB

After the program's start, without waiting for the console's clock
  first guest instruction  {result["first_instruction_s"]:5.2f} s
  first picture            {result["first_picture_s"]:5.2f} s
""")
    print(json.dumps({name: round(value, 3) for name, value in result.items()}))


if __name__ == "__main__":
    if len(sys.argv) != 4:
        sys.exit(__doc__)
    main(*(pathlib.Path(argument).resolve() for argument in sys.argv[1:]))
