"""Finds loads and stores of a block that lie side by side: in a stack frame, or in a record to which
a register points. Generated code looks once where that is, and then goes to host memory directly."""

from .mips import Kind

FEWEST = 3  # accesses that are worth the look
LARGEST = 1024  # bytes

_SIZES = {"lw": 4, "sw": 4, "lh": 2, "lhu": 2, "sh": 2, "lb": 1, "lbu": 1, "sb": 1}


class Record:
    """What a block reads and writes by one value of a register."""

    def __init__(self, base):
        self.base = base
        self.accesses = []  # (address of the instruction, offset, bytes)
        self.early_cycles = 0  # charged for loads, though the scratchpad takes none

    @property
    def name(self):
        return f"record_{self.accesses[0][0]:08X}"

    @property
    def start(self):
        """Offset of its first word from the register."""
        return min(offset for _, offset, _ in self.accesses) & ~3

    @property
    def size(self):
        return max(offset + size for _, offset, size in self.accesses) - self.start

    def is_worth_it(self):
        return len(self.accesses) >= FEWEST and self.size <= LARGEST


def find_records(items, times):
    """Maps the addresses of loads and stores to their record. `items` are the (address, instruction)
    of a block in the order of execution, `times` the InstructionTime of each by address. A record
    ends where its register changes, stores may go elsewhere, or an instruction looks at the clock."""
    records = []
    by_register = {}
    for address, instruction in items:
        size = _SIZES.get(instruction.name)
        if size and instruction.rs and instruction.offset % size == 0:
            if instruction.rs not in by_register:
                by_register[instruction.rs] = Record(instruction.rs)
                records.append(by_register[instruction.rs])
            record = by_register[instruction.rs]
            record.accesses.append((address, instruction.offset, size))
            if instruction.kind == Kind.LOAD:
                record.early_cycles += times[address].only_in_ram
        if instruction.name == "mtc0" or times[address].reads_clock:
            by_register.clear()
        for register in [r for r in by_register if instruction.writes >> r & 1]:
            del by_register[register]
    return {address: record for record in records if record.is_worth_it()
            for address, _, _ in record.accesses}
