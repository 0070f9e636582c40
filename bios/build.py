#!/usr/bin/env python3
"""Builds the console's own BIOS from bios/source.

    bios/build.py [--output FOLDER]

Writes into the folder, by default bios/:

    openbios.bin        the image of 512 KiB that ships with the program
    openbios.functions  address and name of every function, from which the recompiler starts
    openbios.elf        for debuggers
    scph1001_twin.bin   the same code as a player's own BIOS: its last four bytes give it the CRC-32
                        of a known model, and its description lets the runtime answer kernel calls.
                        The launcher, which looks for such images, does not know this name
    scph1001.toml       that description
    scph5501.bin        the same as another known model, which nobody described

Files are only touched when their content changes.
"""

import argparse
import hashlib
import pathlib
import re
import struct
import sys
import tempfile
import zlib

HERE = pathlib.Path(__file__).resolve().parent
sys.path.insert(0, str(HERE.parent / "tools"))
from guest.toolchain import (  # noqa: E402
    BuildError, compile_sources, function_list, read_symbols, run)

FONT = HERE.parent / "runtime/support/font_8x8.inc"
IMAGE_SIZE = 0x80000
ROM_BASE = 0xBFC00000
PT_LOAD = 1
SCPH1001_CRC = 0x37157331
SCPH5501_CRC = 0x8D8CB7E4
FLAGS = """
    -Os -fno-builtin -mlong-calls -fno-jump-tables -Wno-override-init -Wno-cast-function-type
""".split()


def wide_characters():
    """C source of the wide characters: those of 8 by 8 pixels in double size, without the last row."""
    art = re.findall(r'"([.# ]+)"', FONT.read_text())
    glyphs = []
    for index in range(95):
        left = index % 8 * 9
        lines = [line[left : left + 8] for line in art[index // 8 * 8 :][:8]]
        rows = [sum((line[x // 2] == "#") << (15 - x) for x in range(16)) for line in lines]
        glyphs.append(b"".join(row.to_bytes(2, "big") * 2 for row in rows)[:30])
    table = ",\n".join(f"{{{', '.join(map(str, glyph))}}}" for glyph in glyphs)
    return f'#include "kernel.h"\nconst uint8_t wide_characters[95][30] = {{\n{table}}};\n'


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


def other_description(text, handler_return, image):
    """openbios.toml for scph1001_twin.bin."""
    digest = hashlib.sha256(image).hexdigest()
    for old, new in (
        ("OpenBIOS|OPENBIOS", "SCPH1001"),
        (r"openbios\.bin", "scph1001_twin.bin"),
        ("redistributable = true.*", f'redistributable = false\nsha256 = "{digest}"'),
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


def build(output):
    sources = sorted((HERE / "source").glob("*.[cS]"))
    with tempfile.TemporaryDirectory() as temporary:
        folder = pathlib.Path(temporary)
        elf = folder / "openbios.elf"
        font = folder / "wide_characters.c"
        font.write_text(wide_characters())
        # image.ld places the objects by their names.
        objects = compile_sources([*sources, font], folder, [*FLAGS, f"-I{HERE / 'source'}"])
        run("ld", "-EL", "-n", "-T", HERE / "source/image.ld", "-o", elf, *objects)
        image = rom_image(elf)
        symbols = read_symbols(elf)
        write(output / "openbios.elf", elf.read_bytes())
    write(output / "openbios.bin", image)
    write(output / "openbios.functions", function_list(symbols).encode())

    other_image = with_crc(image, SCPH1001_CRC)
    write(output / "scph1001_twin.bin", other_image)
    write(output / "scph5501.bin", with_crc(image, SCPH5501_CRC))
    (handler_return,) = [
        symbol.address for symbol in symbols if symbol.name == "deliver_event_return"
    ]
    description = other_description((HERE / "openbios.toml").read_text(), handler_return, other_image)
    write(output / "scph1001.toml", description.encode())


def main():
    parser = argparse.ArgumentParser(description="Builds the built-in BIOS.")
    parser.add_argument("--output", type=pathlib.Path, default=HERE)
    output = parser.parse_args().output.resolve()
    output.mkdir(parents=True, exist_ok=True)
    try:
        build(output)
    except BuildError as problem:
        sys.exit(f"{problem}bios/build.py: failed")


if __name__ == "__main__":
    main()
