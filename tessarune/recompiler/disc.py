"""Reads files from the player's disc image: a CUE sheet with BIN tracks, a CHD, or a raw image."""

import os
import re

SECTOR_DATA = 2048
RAW_SECTOR = 2352


class DiscError(Exception):
    """The disc image is not the right one; the message tells the player why."""


class RawTrack:
    """The first track of a disc in a plain file."""

    def __init__(self, path, offset=0):
        self.file = open(path, "rb")
        self.offset = offset
        head = self._at(16 * RAW_SECTOR, RAW_SECTOR)
        self.sector_size = RAW_SECTOR if head[:12] == b"\0" + b"\xff" * 10 + b"\0" else SECTOR_DATA

    def _at(self, position, length):
        self.file.seek(self.offset + position)
        return self.file.read(length)

    def sector(self, number):
        sector = self._at(number * self.sector_size, self.sector_size)
        if len(sector) < self.sector_size:
            raise DiscError(f"{self.file.name} was cut short: sector {number} is missing")
        return data_of_sector(sector)


def data_of_sector(sector):
    """The 2048 data bytes of a sector, whatever else it carries."""
    if len(sector) == SECTOR_DATA:
        return sector
    start = 24 if sector[15:16] == b"\x02" else 16
    return sector[start : start + SECTOR_DATA]


def open_disc(path):
    if not os.path.isfile(path):
        raise DiscError(f"there is no disc image {path}")
    with open(path, "rb") as file:
        if file.read(8) == b"PS-X EXE":
            return BareProgram(path)
    kind = os.path.splitext(path)[1].lower()
    if kind == ".cue":
        return Disc(_first_track_of_cue(path))
    if kind == ".chd":
        from .chd import ChdTrack

        return Disc(ChdTrack(path))
    return Disc(RawTrack(path))


def _first_track_of_cue(path):
    with open(path, encoding="utf-8", errors="surrogateescape") as file:
        match = re.search(r'^\s*FILE\s+(?:"([^"]*)"|(\S+))', file.read(), re.MULTILINE | re.IGNORECASE)
    if not match:
        raise DiscError(f"{path} names no track file")
    track = os.path.join(os.path.dirname(path), match.group(1) or match.group(2))
    if not os.path.isfile(track):
        raise DiscError(f"the track file {track} of {path} is missing")
    return RawTrack(track)


class BareProgram:
    """A program for the console without a disc around it, such as the guest test programs. The files
    beside it are those that it may load."""

    def __init__(self, path):
        self.path = path

    def file(self, path):
        path = os.path.join(os.path.dirname(self.path), path)
        if not os.path.isfile(path):
            return None
        with open(path, "rb") as file:
            return file.read()

    def boot_file(self):
        with open(self.path, "rb") as file:
            return os.path.basename(self.path), file.read()


class Disc:
    """The ISO 9660 file system on the first track."""

    def __init__(self, track):
        self.track = track
        volume = track.sector(16)
        if volume[1:6] != b"CD001":
            raise DiscError("the image holds no file system of a game disc")
        self.root = self._record(volume, 156)

    def _record(self, data, position):
        """(first sector, length in bytes) of a directory record."""
        return (int.from_bytes(data[position + 2 : position + 6], "little"),
                int.from_bytes(data[position + 10 : position + 14], "little"))

    def _read(self, sector, length):
        count = (length + SECTOR_DATA - 1) // SECTOR_DATA
        return b"".join(self.track.sector(sector + i) for i in range(count))[:length]

    def _find(self, directory, name):
        data = self._read(*directory)
        position = 0
        while position < len(data):
            size = data[position]
            if size == 0:  # records don't cross sectors
                position = (position // SECTOR_DATA + 1) * SECTOR_DATA
                continue
            label = data[position + 33 : position + 33 + data[position + 32]].decode("latin-1")
            if label.split(";")[0].upper() == name.upper():
                return self._record(data, position)
            position += size
        return None

    def file(self, path):
        """The contents of a file, or None. Folders are separated by either kind of slash."""
        record = self.root
        for name in re.split(r"[/\\]+", path.strip("/\\")):
            record = self._find(record, name.split(";")[0])
            if record is None:
                return None
        return self._read(*record)

    def boot_file(self):
        """(name, contents) of the program that the console starts."""
        settings = self.file("SYSTEM.CNF") or b""
        match = re.search(rb"^\s*BOOT\s*=\s*cdrom:\\?([^\s;]+)", settings, re.MULTILINE | re.IGNORECASE)
        name = match.group(1).decode("latin-1") if match else "PSX.EXE"  # as early games leave it
        contents = self.file(name)
        if contents is None:
            raise DiscError(f"the program {name} that the disc starts is missing" if match else
                            "the disc starts no game: it has neither PSX.EXE nor a SYSTEM.CNF that "
                            "names another program")
        return re.split(r"[/\\]", name)[-1], contents
