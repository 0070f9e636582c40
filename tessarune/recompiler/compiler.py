"""Compiles generated C to libraries that the running program loads."""

import os
import shutil
import subprocess
import sys

# As the program's own units (cmake/GuestUnits.cmake). What the program exports is reached through its
# tables; nothing else of the host is needed.
GCC_FLAGS = ["-std=gnu11", "-O1", "-fno-tree-pta", "-foptimize-sibling-calls", "-fwrapv",
             "-fno-strict-aliasing", "-fPIC", "-fvisibility=hidden", "-fno-semantic-interposition",
             "-fno-plt", "-w", "-shared"]
TCC_FLAGS = ["-std=c11", "-shared", "-w"]
SYSTEM_COMPILERS = ("gcc", "cc", "clang")


class CompileError(Exception):
    pass


class Compiler:
    """`kind` is "gcc", for every compiler that takes its options, or "tcc". `program` may be None: the
    system's."""

    def __init__(self, kind, program, include):
        self.kind = kind
        self.include = include
        names = SYSTEM_COMPILERS if kind == "gcc" else ("tcc",)
        self.program = program or next(filter(None, map(shutil.which, names)), None)
        if self.program is None:
            raise CompileError(f"there is no compiler: none of {', '.join(names)} is installed")

    def build_library(self, sources, library, seconds):
        """Compiles C files into one library. A compiler that hangs is ended after `seconds`."""
        flags = GCC_FLAGS if self.kind == "gcc" else TCC_FLAGS
        if self.kind == "gcc" and sys.platform == "darwin":
            flags = [*flags, "-Wl,-undefined,dynamic_lookup"]
        elif self.kind == "gcc":
            flags = [*flags, "-nostdlib", "-Wl,-s"]
        command = [self.program, *flags, f"-I{self.include}", "-o", library, *sources]
        try:
            run = subprocess.run(command, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE,
                                 stderr=subprocess.STDOUT, timeout=seconds, check=False)
        except subprocess.TimeoutExpired:
            raise CompileError(f"{self.program} did not end within {seconds} s") from None
        except OSError as problem:
            raise CompileError(f"{self.program} cannot be started: {problem.strerror}") from None
        if run.returncode != 0 or not os.path.isfile(library):
            lines = run.stdout.decode(errors="replace").strip().splitlines()
            raise CompileError("\n".join(lines[:5]) or f"{self.program} ended with {run.returncode}")
