"""Follows guest code from where it is known to begin, and finds every place at which it can go on.

A branch that is always taken, or a table whose end nobody marked, leads from code into data. A game
runs all the same: what is no instruction is left to the interpreter, should it ever be reached, and
told in `gaps`. The built-in BIOS lists its functions, so there it is an error with its address. Guesses
(words that look like function pointers, stretches that nothing was seen to jump to) are followed on
trial and dropped whole when they turn out to be data.
"""

from .jump_tables import find_jump_table
from .mips import Kind, decode


PADDING = "only padding follows"


class TranslationError(Exception):
    """Guest code that cannot be translated; the message names its address."""


class _Trace:
    """What following the code from one address brings, until it is accepted."""

    def __init__(self):
        self.code = {}  # address -> Instruction, without delay slots
        self.leaders = set()  # block starts
        self.calls = set()  # functions called, and jumps whose target may be a function
        self.edges = []  # (address of the transfer, target) inside functions
        self.tables = {}  # address of a JR -> its jump table's targets
        self.loose_ends = []  # (address, why): reached only when a call returns
        self.gaps = []  # (address, why): reached otherwise
        self.outside = set()  # called, but not part of this code


    def runs_into_data(self):
        return any(why != PADDING for _, why in self.loose_ends)

    def is_mostly_padding(self):
        """Zeros are instructions too, but whole pages of them are no function."""
        nops = sum(instruction.word == 0 for instruction in self.code.values())
        return 2 * nops > len(self.code)


class Discovery:
    def __init__(self, space, is_interpreted=True, only_calls=None):
        self.space = space
        self.is_interpreted = is_interpreted  # what is left out here runs in the interpreter
        # Given for captured code, of which pages are missing: called functions that were seen running.
        self.only_calls = only_calls
        self.entries = set()  # function starts
        self.code = {}
        self.leaders = set()
        self.edges = []
        self.tables = {}
        self.loose_ends = {}  # address -> why nothing can run there
        self.gaps = {}  # the same, where code seems to go on there
        self.outside = set()  # called functions of other images

    def slot(self, address):
        """The delay slot of the jump or branch at `address`."""
        return decode(self.space.word(address + 4))

    def follow(self, roots, guess=False):
        """Adds the functions at `roots` and everything that they reach. Returns how many guesses
        turned out to be code."""
        accepted = 0
        pending = sorted(set(roots), reverse=True)
        while pending:
            root = pending.pop()
            if root in self.entries:
                continue
            if root in self.code:  # a second way into code that is known already
                self.entries.add(root)
                self.leaders.add(root)
                continue
            trace = _Trace()
            self._trace(trace, root, guess)
            if guess and (trace.gaps or trace.runs_into_data() or trace.is_mostly_padding()):
                continue
            for address, why in trace.gaps:
                self.gaps[address] = f"{why} (reached from 0x{root:08X})"
                if not self.is_interpreted:
                    raise TranslationError(f"0x{address:08X}: {self.gaps[address]}")
            if root not in trace.code:
                continue
            accepted += 1
            self.entries.add(root)
            self.code.update(trace.code)
            self.leaders |= trace.leaders
            self.edges += trace.edges
            self.tables.update(trace.tables)
            self.loose_ends.update(trace.loose_ends)
            self.outside |= trace.outside
            calls = trace.calls if self.only_calls is None else trace.calls & self.only_calls
            pending.extend(sorted(calls - self.entries, reverse=True))
        return accepted

    def _trace(self, trace, root, guess):
        """Follows the code from `root` to all its ends; a guess only as far as it may be one."""
        pending = [(root, False)]
        trace.leaders.add(root)
        while pending and not (guess and trace.gaps):
            address, after_call = pending.pop()
            while address not in trace.code and address not in self.code:
                if after_call and self.space.is_padding(address):
                    problem = PADDING
                else:
                    problem = self._step(trace, pending, address)
                if isinstance(problem, str):
                    # Behind a call: the function called never returns, so nothing goes on here.
                    ends = trace.loose_ends if after_call else trace.gaps
                    ends.append((address, problem))
                    break
                if problem is None:
                    break
                address = problem

    def _step(self, trace, pending, address):
        """Takes one instruction: the address of the next one, None at a transfer of control, or a
        text that says why this is no code."""
        word = self.space.word(address)
        if word is None:
            return "the code runs out of its image"
        instruction = decode(word)
        if instruction is None:
            return f"the word 0x{word:08X} is no instruction"
        kind = instruction.kind
        if kind < Kind.BRANCH:
            trace.code[address] = instruction
            return address + 4

        if kind in (Kind.SYSCALL, Kind.BREAK):
            trace.code[address] = instruction
            trace.leaders.add(address + 4)
            pending.append((address + 4, kind == Kind.BREAK))
            return None

        slot_word = self.space.word(address + 4)
        slot = None if slot_word is None else decode(slot_word)
        if slot is None or slot.kind >= Kind.BRANCH:
            return "its delay slot holds no plain instruction"
        after = address + 8
        if kind in (Kind.BRANCH, Kind.JUMP, Kind.CALL):
            target = self.space.locate(instruction.target(address))
        if kind == Kind.BRANCH:
            if target is not None:
                trace.leaders.add(target)
                trace.edges.append((address, target))
                pending.append((target, False))
            elif self.only_calls is None:
                return "its branch leaves the image"
            if not instruction.always or instruction.writes:
                trace.leaders.add(after)
                pending.append((after, instruction.always))
        elif kind == Kind.JUMP:
            if target is not None:
                trace.leaders.add(target)
                trace.edges.append((address, target))
                pending.append((target, False))
        elif kind == Kind.CALL:
            if target is None:
                trace.outside.add(instruction.target(address))
            else:
                trace.calls.add(target)
        elif kind == Kind.JUMP_REGISTER:
            targets = find_jump_table(self.space, address, instruction.rs)
            if targets:
                trace.tables[address] = targets
                trace.leaders.update(targets)
                trace.edges += [(address, target) for target in targets]
                pending += [(target, False) for target in targets]
        if kind in (Kind.CALL, Kind.CALL_REGISTER):
            trace.leaders.add(after)
            pending.append((after, True))
        trace.code[address] = instruction
        return None
