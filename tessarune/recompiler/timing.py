"""The guest cycles of a block, known before it runs.

The cost of instructions follows the same model of overlapping loads that the runtime steps for each
interpreted instruction (core/time/load_timing.h), with nothing in flight where the block begins,
unless it follows itself, and every load taken to come from RAM. A load from elsewhere corrects the time while it runs.

Products, quotients and GTE commands are ready some time after they began. Instructions that begin
them or wait for them look at the clock, which has to be right there; everywhere else a block's time
can be charged early. Where a product begins and is awaited in one block, the cycles between are
known, and the clock need not be right.
"""

from .mips import Kind

LOAD_START_CYCLES = 2  # more, when the instruction before was no load

_UNKNOWN = 64
_MULTIPLY = frozenset(["mult", "multu", "div", "divu"])
_GTE_MOVES = frozenset(["mtc2", "ctc2", "mfc2", "cfc2", "lwc2", "swc2"])
_LOOKS_AT_UNITS = _MULTIPLY | _GTE_MOVES | {"mfhi", "mflo", "cop2"}


class InstructionTime:
    """What one instruction costs in its place."""

    __slots__ = ("begun", "done", "reads_clock", "waits", "awaited_after", "register", "latency",
                 "alone", "covers")

    def __init__(self):
        self.begun = 0  # cycles from the block's begin until it looks at the clock, if it does
        self.done = 0  # ... until it has run
        self.reads_clock = False
        self.waits = False  # for a unit beside the CPU
        self.awaited_after = 0  # cycles from a product's begin until it is awaited, if known
        # For loads and moves from coprocessors:
        self.register = None
        self.latency = 0  # cycles of it that the instructions behind can absorb
        self.alone = False  # no such instruction stands before it
        self.covers = 0  # instructions behind it that a latency without end would absorb

    @property
    def only_in_ram(self):
        """Cycles of a load that the scratchpad does not take."""
        return max(self.latency - self.covers, 0) + (LOAD_START_CYCLES if self.alone else 0)


def time_instructions(instructions, timed_elsewhere=(), repeats=False):
    """An InstructionTime for each of them. Names in `timed_elsewhere` charge their own time. A block
    that `repeats` itself, waiting for something, begins with what its last turn has in flight."""
    instructions = list(instructions)
    if repeats and not any(i.name in _LOOKS_AT_UNITS for i in instructions):
        first = _time_once(instructions + instructions, timed_elsewhere)
        times = first[len(instructions):]
        for time, earlier in zip(times, first):
            time.begun -= first[len(instructions) - 1].done
            time.done -= first[len(instructions) - 1].done
            time.covers = earlier.covers  # also behind the end of the block
        return times
    return _time_once(instructions, timed_elsewhere)


def _time_once(instructions, timed_elsewhere):
    times = []
    cycles = 0
    loads = {}  # by register: the load that still covers instructions
    # The register whose load covers the next instruction. A move from a coprocessor adds its own to
    # it, which nearly always makes a number without any; so does what an earlier block left.
    covering = _UNKNOWN
    in_flight = None
    product_awaited = gte_awaited = True  # by an earlier block, perhaps
    product = None  # begun in this one
    for instruction in instructions:
        name = instruction.name
        time = InstructionTime()
        times.append(time)
        if name in timed_elsewhere:
            time.done = cycles
            continue

        cover = loads.get(covering)
        if cover:
            cover.covers += 1
        if not cover or cover.covers > cover.latency:
            cycles += 1
        time.begun = cycles
        is_load = instruction.kind == Kind.LOAD and name != "lwc2"
        used = instruction.reads if is_load else instruction.reads | instruction.writes
        if used >> covering & 1:
            loads.pop(covering, None)
        time.alone = in_flight is None
        if in_flight:
            covering |= in_flight.register
            loads[in_flight.register] = in_flight
            in_flight = None
        if instruction.kind == Kind.LOAD:
            loads.pop(covering, None)
            covering = 0
            time.latency = 5
            time.covers = 0 if is_load else 1  # LWC2 takes a cycle less, wherever it loads from
            cycles += time.only_in_ram
        if is_load or name in ("mfc0", "mfc2", "cfc2"):
            time.register = instruction.rt
            in_flight = time

        time.done = cycles
        if name in _MULTIPLY:
            time.reads_clock = product_awaited = True
            product = time
        elif name in ("mfhi", "mflo"):
            time.waits = product_awaited
            time.reads_clock = product_awaited and product is None
            product_awaited = False
            if product:
                product.awaited_after = cycles - product.done
                product.reads_clock = False
                product = None
                loads.pop(covering, None)  # the wait takes the time that the load would cover
        elif name == "cop2":
            time.reads_clock = gte_awaited = True
        elif name in _GTE_MOVES:
            time.reads_clock = time.waits = gte_awaited
            gte_awaited = False
        if time.reads_clock and name not in _MULTIPLY:
            product = None  # time is charged between its begin and its end
    return times
