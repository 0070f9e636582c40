#!/usr/bin/env python3
"""Builds the console's own BIOS from bios/source.

    bios/build.py [--output FOLDER]

Writes openbios.bin (512 KiB), openbios.functions (the address and name of every function, from
which the recompiler starts) and openbios.elf (for debuggers) into the folder, by default bios/.
Needs the packages gcc-mipsel-linux-gnu and binutils-mipsel-linux-gnu. Files are only touched when
their content changes.
"""

import argparse
import concurrent.futures
import os
import pathlib
import struct
import subprocess
import sys
import tempfile

IMAGE_SIZE = 0x80000
ROM_BASE = 0xBFC00000
PT_LOAD = 1
TOOLS = "mipsel-linux-gnu-"
FLAGS = """
    -Os -std=gnu11 -march=r3000 -mabi=32 -mfp32 -msoft-float -mno-abicalls -fno-pic -G0
    -ffreestanding -fno-builtin -nostdlib -mno-check-zero-division -mlong-calls -fno-jump-tables
    -ffunction-sections -Wall -Wextra -Werror -Wno-override-init -Wno-cast-function-type
""".split()


def run(*command):
    result = subprocess.run(command, capture_output=True, text=True)
    if result.returncode != 0:
        sys.exit(f"{result.stderr}bios/build.py: {command[0]} failed")
    return result.stdout


def compile_all(source, objects):
    """One object per file; image.ld places them by their names."""
    ports = source.parents[1] / "tools/guest/library"

    def compile_one(file):
        target = objects / (file.stem + ".o")
        run(TOOLS + "gcc", *FLAGS, "-I", str(ports), "-c", file.name, "-o", str(target))
        return str(target)

    os.chdir(source)  # so that no path of this machine gets into the image
    files = sorted([*source.glob("*.c"), *source.glob("*.S")])
    with concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as pool:
        return list(pool.map(compile_one, files))


def rom_image(elf):
    """The loadable segments at their places in the ROM."""
    data = elf.read_bytes()
    image = bytearray(IMAGE_SIZE)
    (headers,) = struct.unpack_from("<I", data, 28)
    size, count = struct.unpack_from("<HH", data, 42)
    for index in range(count):
        kind, offset, _, address, length = struct.unpack_from("<5I", data, headers + index * size)
        if kind == PT_LOAD and length:
            place = address - ROM_BASE
            if not 0 <= place <= IMAGE_SIZE - length:
                sys.exit(f"bios/build.py: something lies outside the ROM, at 0x{address:08X}")
            image[place : place + length] = data[offset : offset + length]
    return bytes(image)


def function_list(elf):
    """Lines "ADDRESS NAME", ascending. Addresses are where the functions run."""
    functions = []
    for line in run(TOOLS + "readelf", "--syms", "--wide", str(elf)).splitlines():
        fields = line.split()
        if len(fields) == 8 and fields[3] == "FUNC":
            functions.append((int(fields[1], 16) & 0xFFFFFFFF, fields[7]))
    return "".join(f"0x{address:08X} {name}\n" for address, name in sorted(set(functions)))


def write(path, content):
    if not path.exists() or path.read_bytes() != content:
        path.write_bytes(content)


def main():
    here = pathlib.Path(__file__).resolve().parent
    parser = argparse.ArgumentParser(description="Builds the built-in BIOS.")
    parser.add_argument("--output", type=pathlib.Path, default=here)
    output = parser.parse_args().output.resolve()
    output.mkdir(parents=True, exist_ok=True)
    with tempfile.TemporaryDirectory() as temporary:
        folder = pathlib.Path(temporary)
        elf = folder / "openbios.elf"
        objects = compile_all(here / "source", folder)
        run(TOOLS + "ld", "-EL", "-n", "-T", "image.ld", "-o", str(elf), *objects)
        write(output / "openbios.bin", rom_image(elf))
        write(output / "openbios.functions", function_list(elf).encode())
        write(output / "openbios.elf", elf.read_bytes())


if __name__ == "__main__":
    main()
