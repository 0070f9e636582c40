"""Our tools end together with whoever started them, and so does all that they have started."""

import os
import pathlib
import signal
import sys


def prctl(option, value):
    if sys.platform == "linux":
        import ctypes

        ctypes.CDLL(None).prctl(option, value)


def end_with_parent(parent):
    """The calling process, and the program that it becomes, is asked to end when its parent, whose number this is, is
    gone; at once when it is gone already."""
    PR_SET_PDEATHSIG = 1
    prctl(PR_SET_PDEATHSIG, signal.SIGTERM)
    if os.getppid() != parent:
        os._exit(1)


def adopt_orphans():
    """What a tool leaves running when it is killed becomes a child of the calling process."""
    PR_SET_CHILD_SUBREAPER = 36
    prctl(PR_SET_CHILD_SUBREAPER, 1)


def end_children():
    """Those that become ours when their parents end, too."""
    def children():
        return [int(number) for path in pathlib.Path("/proc/self/task").glob("*/children")
                for number in path.read_text().split()]

    while numbers := children():
        for number in numbers:
            os.kill(number, signal.SIGKILL)
            os.waitpid(number, 0)


def lead_group():
    """For a tool's first line: its compilers are in its group, and get the signal that ends it, too."""
    end_with_parent(os.getppid())
    if os.getpgrp() != os.getpid():
        os.setpgid(0, 0)

    def end(number, _):
        signal.signal(number, signal.SIG_IGN)
        os.killpg(0, signal.SIGTERM)
        sys.exit(1)  # and leave all in order

    for number in (signal.SIGTERM, signal.SIGINT, signal.SIGHUP):
        signal.signal(number, end)
