"""The game's boot file: a PS-X EXE, a 2048-byte header and the text that it loads into RAM."""

import struct

from .disc import DiscError

HEADER_SIZE = 2048


class Executable:
    def __init__(self, data):
        if data[:8] != b"PS-X EXE" or len(data) < HEADER_SIZE:
            raise DiscError("the disc's boot file is no PS-X EXE")
        self.entry, = struct.unpack_from("<I", data, 0x10)
        self.load_address, size = struct.unpack_from("<II", data, 0x18)
        self.text = bytearray(data[HEADER_SIZE : HEADER_SIZE + size])
        if len(self.text) < size:
            raise DiscError("the disc's boot file is cut short")
