#!/usr/bin/env python3
"""Makes C code of the player's game disc and of a BIOS image, and builds the program with it."""

import os
import sys

from recompiler.endings import end_with_parent

end_with_parent(os.getppid())  # from the first moment on: the other modules take longer to load
try:
    os.kill(int(os.environ.pop("TESSARUNE_STARTER", 0)), 0)  # no signal, a question
except ProcessLookupError:
    sys.exit(1)

from building.commands import main  # noqa: E402

if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
