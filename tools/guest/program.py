"""Builds programs for the console with Debian's MIPS compiler.

    program = build_program([...sources], folder, address=0x80010000)
    disc.add("SCUS_977.31", program.executable())
    overlay = build_overlay([...sources], folder, 0x801F2000, program)
    disc.add("OVERLAY.BIN", overlay.data)

Every program gets the library beside this file: start-up code and the kernel's calls.
"""

import concurrent.futures
import os
import pathlib
import struct
import subprocess

TOOLS = "mipsel-linux-gnu-"
FLAGS = """
    -O2 -std=gnu11 -march=r3000 -mabi=32 -mfp32 -msoft-float -mno-abicalls -fno-pic -G0
    -ffreestanding -nostdlib -mno-check-zero-division -ffunction-sections -fdata-sections
    -Wall -Wextra -Werror
""".split()
LIBRARY = pathlib.Path(__file__).resolve().parent / "library"
STACK_TOP = 0x801FFFF0
SECTOR = 2048


class BuildError(Exception):
    """The message is the compiler's."""


def run(*command):
    result = subprocess.run([str(part) for part in command], capture_output=True, text=True)
    if result.returncode != 0:
        raise BuildError(result.stderr)
    return result.stdout


class Program:
    def __init__(self, elf, address):
        self.elf, self.address = elf, address
        self.symbols = {}
        for line in run(TOOLS + "nm", elf).splitlines():
            value, _, name = line.split()
            self.symbols[name] = int(value, 16) & 0xFFFFFFFF
        raw = elf.with_suffix(".raw")
        run(TOOLS + "objcopy", "-O", "binary", "-j", ".text", "-j", ".data", elf, raw)
        self.data = raw.read_bytes()

    def executable(self):
        """The PS-X EXE image. Its header tells how many bytes at the end only fill the last sector,
        so that nobody looks for code there."""
        text = self.data + bytes(4)
        text += bytes(-len(text) % SECTOR)
        header = bytearray(SECTOR)
        bss, end = self.symbols["bss_start"], self.symbols["bss_end"]
        header[:8] = b"PS-X EXE"
        struct.pack_into("<10I", header, 0x10, self.symbols["start"], 0, self.address, len(text),
                         0, 0, bss, end - bss, STACK_TOP, 0)
        header[0x7E0:0x7E8] = b"TSRNGRD1"
        struct.pack_into("<I", header, 0x7E8, (len(text) - len(self.data)) & ~3)
        return bytes(header) + text


def compile_sources(sources, folder, flags=()):
    def compile_one(source):
        target = folder / (pathlib.Path(source).stem + ".o")
        run(TOOLS + "gcc", *FLAGS, *flags, f"-I{LIBRARY}", "-c", source, "-o", target)
        return target

    folder.mkdir(parents=True, exist_ok=True)
    with concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as pool:
        return list(pool.map(compile_one, sources))


def link(objects, elf, address, *options):
    run(TOOLS + "ld", "-EL", "-n", "--gc-sections", f"--defsym=load_address=0x{address:X}",
        "-T", LIBRARY / "program.ld", *options, "-o", elf, *objects)
    return Program(elf, address)


def build_program(sources, folder, address=0x80010000, flags=()):
    """Sources are linked in their order, the library last. `folder` keeps the objects."""
    folder = pathlib.Path(folder)
    objects = compile_sources([*sources, *sorted(LIBRARY.glob("*.[cS]"))], folder, flags)
    return link(objects, folder / "program.elf", address, "--entry=start")


def build_overlay(sources, folder, address, program, entry="overlay", flags=()):
    """Code that the program loads later and that may use all of its functions and variables. It
    begins with the function named `entry`."""
    folder = pathlib.Path(folder)
    objects = compile_sources(sources, folder, flags)
    return link(objects, folder / "overlay.elf", address, f"--entry={entry}",
                f"--just-symbols={program.elf}")
