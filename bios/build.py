#!/usr/bin/env python3
"""Builds the console's own BIOS from bios/source.

    bios/build.py [--output FOLDER]

Writes into the folder, by default bios/:

    openbios.bin        the image of 512 KiB that ships with the program
    openbios.functions  address and name of every function, from which the recompiler starts
    openbios.elf        for debuggers
    scph1001.bin        the same code as a player's own BIOS: its last four bytes give it the CRC-32
                        of a known model, and its description lets the runtime answer kernel calls
    scph1001.toml       that description

Needs the packages gcc-mipsel-linux-gnu and binutils-mipsel-linux-gnu. Files are only touched when
their content changes.
"""

import argparse
import concurrent.futures
import os
import pathlib
import re
import struct
import subprocess
import sys
import tempfile
import zlib

IMAGE_SIZE = 0x80000
ROM_BASE = 0xBFC00000
PT_LOAD = 1
SCPH1001_CRC = 0x37157331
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


def symbols(elf):
    """(run address, type, name), ascending."""
    found = set()
    for line in run(TOOLS + "readelf", "--syms", "--wide", str(elf)).splitlines():
        fields = line.split()
        if len(fields) == 8 and fields[0][:-1].isdigit():
            found.add((int(fields[1], 16) & 0xFFFFFFFF, fields[3], fields[7]))
    return sorted(found)


def with_crc(image, wanted):
    """The image with its last four bytes chosen so that its CRC-32 is `wanted`."""
    table = []
    for value in range(256):
        for _ in range(8):
            value = value >> 1 ^ (0xEDB88320 if value & 1 else 0)
        table.append(value)
    by_top_byte = {value >> 24: index for index, value in enumerate(table)}
    register = wanted ^ 0xFFFFFFFF
    for _ in range(4):  # backwards through four zero bytes
        index = by_top_byte[register >> 24]
        register = ((register ^ table[index]) << 8 & 0xFFFFFFFF) | index
    before = zlib.crc32(image[:-4]) ^ 0xFFFFFFFF
    return image[:-4] + (register ^ before).to_bytes(4, "little")


def other_description(text, handler_return):
    """openbios.toml for scph1001.bin."""
    for old, new in (
        ("OpenBIOS|OPENBIOS", "SCPH1001"),
        (r"openbios\.bin", "scph1001.bin"),
        ("redistributable = true.*", "redistributable = false"),
        (r"replaced_functions = .*", "replaced_functions = []"),  # those are OpenBIOS's alone
        (r"(\[recompiler\.runtime_exports\])", rf'\1\ndeliver_event_ret = "0x{handler_return:08X}"'),
    ):
        text, count = re.subn(old, new, text)
        if not count:
            sys.exit(f"bios/build.py: openbios.toml lacks {old}")
    return text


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
        image = rom_image(elf)
        names = symbols(elf)
        functions = [f"0x{address:08X} {name}\n" for address, kind, name in names if kind == "FUNC"]
        write(output / "openbios.bin", image)
        write(output / "openbios.functions", "".join(functions).encode())
        write(output / "openbios.elf", elf.read_bytes())
        write(output / "scph1001.bin", with_crc(image, SCPH1001_CRC))
        (handler_return,) = [address for address, _, name in names if name == "deliver_event_return"]
        description = other_description((here / "openbios.toml").read_text(), handler_return)
        write(output / "scph1001.toml", description.encode())


if __name__ == "__main__":
    main()
