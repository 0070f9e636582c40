"""Tells a waiting player, or the launcher that started this tool, how far the work is."""

import json
import sys


class Progress:
    def __init__(self, as_json):
        self.as_json = as_json
        self.shown = (None, 0)

    def _record(self, event, **members):
        # The reader searches the text for members: no blanks around colons, nothing escaped to ASCII.
        text = json.dumps({"event": event, **members}, separators=(",", ":"), ensure_ascii=False)
        print(text, flush=True)

    def phase(self, phase, message, fraction):
        """`fraction` of the whole work, 0 to 1."""
        if self.as_json:
            self._record("phase", phase=phase, message=message, pct=round(fraction, 3))
        elif phase != self.shown[0] or fraction >= self.shown[1] + 0.1:
            self.shown = (phase, fraction)
            print(f"[{fraction:4.0%}] {message}", flush=True)

    def log(self, message):
        if self.as_json:
            self._record("log", message=message)
        else:
            print(f"       {message}", flush=True)

    def say(self, message):
        """What players should hear even when all goes well."""
        self.log(message)

    def error(self, message):
        if self.as_json:
            self._record("error", message=message)
        else:
            print(f"error: {message}", file=sys.stderr, flush=True)

    def result(self, **members):
        if self.as_json:
            self._record("result", **members)

    def part(self, start, end):
        """The `phase` of a job whose 0 to 1 is only this part of the whole work."""
        return lambda phase, message, fraction: self.phase(
            phase, message, start + (end - start) * fraction)
