"""The data of a packed disc image, read by the program's own reader (tessarune/disc_sectors.cpp)."""

import os
import pathlib
import subprocess
import weakref

from .disc import SECTOR_DATA, DiscError

ROOT = pathlib.Path(__file__).resolve().parents[2]


def _reader():
    built = os.environ.get("DISC_SECTORS") or next(iter(sorted(ROOT.glob("build-*/disc_sectors"))), None)
    if not built:
        raise DiscError("reading a CHD needs the program disc_sectors; ./play builds it, or "
                        "cmake --build build-release --target disc_sectors")
    return built


def _end(process):
    process.stdin.close()
    process.stdout.close()
    process.stderr.close()
    process.wait()


class ChdTrack:
    def __init__(self, path):
        self.process = subprocess.Popen([_reader(), path], stdin=subprocess.PIPE,
                                        stdout=subprocess.PIPE, stderr=subprocess.PIPE)
        weakref.finalize(self, _end, self.process)

    def sector(self, number):
        try:
            self.process.stdin.write(b"%d\n" % number)
            self.process.stdin.flush()
        except BrokenPipeError:
            pass
        data = self.process.stdout.read(SECTOR_DATA)
        if len(data) < SECTOR_DATA:
            raise DiscError(self.process.stderr.read().decode(errors="replace").strip())
        return data
