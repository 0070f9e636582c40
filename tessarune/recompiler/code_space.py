"""Guest code as it stands in memory while it runs.

The BIOS keeps code in ROM that only runs after it was copied into RAM. A `Segment` is one such
stretch: where its code runs, under which address the runtime's tables know it (its key), and by
which address a function of it is told to resume (its label). For a game all three are the same.
"""

import array
import sys

PHYSICAL = 0x1FFFFFFF


class Segment:
    """`start` is the run address of `data`; `key` and `label` are those of the same first byte."""

    def __init__(self, start, data, key=None, label=None):
        self.start = start
        self.end = start + (len(data) & ~3)
        self.words = array.array("I", data[: len(data) & ~3])
        if sys.byteorder == "big":
            self.words.byteswap()
        self.key_offset = (start if key is None else key) - start
        self.label_offset = (start if label is None else label) - start
        self.aliases = {
            (start + offset) & PHYSICAL for offset in (0, self.key_offset, self.label_offset)
        }


class CodeSpace:
    """All segments that are translated together. Addresses are run addresses unless named. `sites` are
    the places where the runtime takes part (ScreenSites)."""

    def __init__(self, segments, sites=None):
        self.segments = sorted(segments, key=lambda segment: segment.start)
        self.sites = sites

    def is_site(self, address):
        """Whether the runtime may change what this instruction results in."""
        return self.sites is not None and self.sites.has(self, address)

    def draws_sprite(self, address):
        """Whether a function begins here that tells the runtime about a sprite."""
        return self.sites is not None and address & PHYSICAL in self.sites.sprite_functions

    def segment(self, address):
        for segment in self.segments:
            if segment.start <= address < segment.end:
                return segment
        return None

    def word(self, address):
        """The word at a run address, or None outside of all segments."""
        for segment in self.segments:
            if segment.start <= address < segment.end:
                return segment.words[(address - segment.start) >> 2]
        return None

    def words_before(self, address, count):
        """Up to `count` words in front of a run address."""
        segment = self.segment(address)
        position = (address - segment.start) >> 2
        return segment.words[max(0, position - count) : position]

    def is_padding(self, address):
        """Whether nothing but zeros begins here, where compilers would put at most two."""
        return not any(self.word(address + offset) for offset in range(0, 16, 4))

    def locate(self, address):
        """The run address of code that the guest names by any of its addresses, or None."""
        physical = address & PHYSICAL
        for segment in self.segments:
            for alias in segment.aliases:
                if 0 <= physical - alias < segment.end - segment.start:
                    return segment.start + physical - alias
        return None

    def key(self, address):
        return address + self.segment(address).key_offset

    def label(self, address):
        return address + self.segment(address).label_offset
