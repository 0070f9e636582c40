"""The guest cycles of a block, known before it runs.

Generated code charges a block's cost at once. The cost follows the same model of overlapping loads
that the runtime steps for each interpreted instruction (core/load_timing.h), with every load taken
to come from RAM and nothing in flight where the block begins. The waits for products, quotients and
GTE results depend on the time between two instructions and are charged while the code runs.
"""

from .mips import Kind

LOAD_CYCLES = 5  # latency of a word from RAM that the following instructions can absorb
LOAD_START_CYCLES = 2  # more, when the instruction before was no load


def block_cycles(instructions, timed_elsewhere=()):
    """Cycles of the instructions in order. Names in `timed_elsewhere` charge their own time."""
    cycles = 0
    absorbs = [0] * 34  # by register: cycles that its load still covers
    covering = 0  # the register whose load covers the next instruction
    in_flight = None
    previous_load = None
    for instruction in instructions:
        if instruction.name in timed_elsewhere:
            continue
        if absorbs[covering]:
            absorbs[covering] -= 1
        else:
            cycles += 1
        reads = instruction.reads
        register = 1
        while reads >> register:
            if reads >> register & 1:
                absorbs[register] = 0
            register += 1
        previous_load = in_flight
        if in_flight is not None:
            absorbs[in_flight] = LOAD_CYCLES
            covering |= in_flight
            in_flight = None
        if instruction.kind == Kind.LOAD:
            absorbs[covering] = 0
            covering = 0
            cycles += LOAD_CYCLES + (LOAD_START_CYCLES if previous_load is None else 0)
            if instruction.name != "lwc2":
                in_flight = instruction.rt
    return cycles
