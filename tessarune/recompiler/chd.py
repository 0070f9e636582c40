"""Reads the first track of a CHD disc image (version 5). Only the 2048 data bytes of a sector are of
interest, so what the format leaves out of a sector (sync pattern, parity) is not put back."""

import ctypes
import ctypes.util
import lzma
import zlib

from .disc import DiscError, data_of_sector

SECTOR = 2352
FRAME = SECTOR + 96  # a sector with its subcode
HEADER_SIZE = 124

# Kinds of hunks in the map. 0 to 3 name one of the file's codecs; the last ones are short forms.
STORED, SAME, PARENT, REPEAT_FEW, REPEAT_MANY, SAME_AGAIN, SAME_NEXT = range(4, 11)


def _inflate(data, size):
    return zlib.decompressobj(-15).decompress(data, size)


def _unpack_lzma(data, size):
    filters = [{"id": lzma.FILTER_LZMA1, "lc": 3, "lp": 0, "pb": 2, "dict_size": max(size, 4096)}]
    return lzma.LZMADecompressor(lzma.FORMAT_RAW, filters=filters).decompress(data, size)


def _unpack_zstd(data, size):
    """Python 3.11 has no module for it, but the library is there: the program itself needs it."""
    library = ctypes.CDLL(ctypes.util.find_library("zstd") or "libzstd.so.1")
    library.ZSTD_decompress.restype = ctypes.c_size_t
    out = ctypes.create_string_buffer(size)
    library.ZSTD_decompress(out, ctypes.c_size_t(size), data, ctypes.c_size_t(len(data)))
    return out.raw


_METHODS = {b"cdzl": _inflate, b"cdlz": _unpack_lzma, b"cdzs": _unpack_zstd}


class _Bits:
    """Bits of the map, the most significant one first."""

    def __init__(self, data):
        self.data = data + bytes(8)
        self.position = 0

    def read(self, count):
        start = self.position >> 3
        word = int.from_bytes(self.data[start : start + 8], "big")
        value = word >> (64 - (self.position & 7) - count) & ((1 << count) - 1)
        self.position += count
        return value


def _read_code(bits):
    """The Huffman code of the 16 map symbols: (length, symbol) by the next 8 bits."""
    lengths = []
    while len(lengths) < 16:
        length, run = bits.read(4), 1
        if length == 1:  # announces a run, except when doubled
            length = bits.read(4)
            run = 1 if length == 1 else bits.read(4) + 3
        lengths += [length] * run
    table = []
    for length in range(8, 0, -1):
        for symbol, its_length in enumerate(lengths[:16]):
            if its_length == length:
                table += [(length, symbol)] * (1 << (8 - length))
    return table + [(8, 0)] * (256 - len(table))


class ChdTrack:
    def __init__(self, path):
        self.file = open(path, "rb")
        header = self.file.read(HEADER_SIZE)
        if header[:8] != b"MComprHD" or self._number(header, 12, 4) != 5:
            raise DiscError(f"{path} is no CHD file of version 5")
        self.codecs = [header[at : at + 4] for at in range(16, 32, 4)]
        self.hunk_bytes = self._number(header, 56, 4)
        if self.hunk_bytes == 0 or self.hunk_bytes % FRAME:
            raise DiscError(f"{path} holds no CD")
        count = -(-self._number(header, 32, 8) // self.hunk_bytes)
        self.file.seek(self._number(header, 40, 8))
        compressed = self.codecs[0] != bytes(4)
        self.hunks = self._compressed_map(count) if compressed else self._plain_map(count)
        self.cached = (None, b"")

    @staticmethod
    def _number(data, at, size):
        return int.from_bytes(data[at : at + size], "big")

    def _plain_map(self, count):
        places = self.file.read(4 * count)
        return [(STORED, self._number(places, 4 * i, 4) * self.hunk_bytes, self.hunk_bytes)
                for i in range(count)]

    def _compressed_map(self, count):
        """(kind, place, size) of every hunk: first all kinds, then all sizes; the hunks stand one
        behind the other."""
        header = self.file.read(16)
        place, size_bits, index_bits = self._number(header, 4, 6), header[12], header[13]
        bits = _Bits(self.file.read(self._number(header, 0, 4)))
        table = _read_code(bits)

        def symbol():
            length, value = table[bits.read(8)]
            bits.position -= 8 - length
            return value

        kinds, kind = [], 0
        while len(kinds) < count:
            found = symbol()
            if found == REPEAT_FEW:
                kinds += [kind] * (3 + symbol())
            elif found == REPEAT_MANY:
                many = symbol() << 4
                kinds += [kind] * (19 + many + symbol())
            else:
                kind = found
                kinds.append(kind)

        hunks, same = [], 0
        for kind in kinds[:count]:
            if kind <= STORED:
                size = self.hunk_bytes if kind == STORED else bits.read(size_bits)
                bits.read(16)  # checksum
                hunks.append((kind, place, size))
                place += size
            elif kind in (SAME, SAME_AGAIN, SAME_NEXT):
                same = bits.read(index_bits) if kind == SAME else same + (kind == SAME_NEXT)
                hunks.append(hunks[same] if same < len(hunks) else (PARENT, 0, 0))
            else:
                hunks.append((PARENT, 0, 0))
        return hunks

    def _sectors(self, index):
        """All sectors of a hunk, one behind the other."""
        kind, place, size = self.hunks[index]
        self.file.seek(place)
        data = self.file.read(size)
        frames = self.hunk_bytes // FRAME
        if kind == STORED:
            return b"".join(data[i * FRAME : i * FRAME + SECTOR] for i in range(frames))
        method = _METHODS.get(self.codecs[kind]) if kind < STORED else None
        if method is None:
            raise DiscError("the CHD image is compressed by a method that this tool lacks; "
                            "give it the disc as CUE and BIN")
        # Flags of the sectors whose parity was left out, the size of what follows, the sectors.
        flags = (frames + 7) // 8
        start = flags + (2 if self.hunk_bytes < 65536 else 3)
        end = start + self._number(data, flags, start - flags)
        return method(data[start:end], frames * SECTOR)

    def sector(self, number):
        per_hunk = self.hunk_bytes // FRAME
        index, position = divmod(number, per_hunk)
        if index >= len(self.hunks):
            return bytes(2048)
        if self.cached[0] != index:
            self.cached = (index, self._sectors(index))
        return data_of_sector(self.cached[1][position * SECTOR : (position + 1) * SECTOR])
