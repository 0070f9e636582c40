#!/usr/bin/env python3
"""Asks the running game, once tools/inspect has started it.

    tools/ask.py                               all commands, with the keys that they read
    tools/ask.py read_ram addr=80010000 len=64
    tools/ask.py cdrom_state fields=1          with all that the drive keeps in saved states
    tools/ask.py --port 4371 screenshot_file path=/tmp/now.png

Numbers are sent as numbers, everything else as text; addresses are hexadecimal. Scripts in Python
import this file as a module: game = ask.Game(4370); game.ask("frame")["frame"].
"""

import json
import pathlib
import socket
import subprocess
import sys
import time


class Game:
    def __init__(self, port=4370):
        self.port = port

    def send(self, line, timeout=300):
        """Returns everything that the server answers to the line."""
        with socket.create_connection(("127.0.0.1", self.port), timeout) as connection:
            connection.sendall(line.encode() + b"\n")
            return b"".join(iter(lambda: connection.recv(1 << 16), b"")).decode()

    def ask(self, command, /, **keys):
        answer = self.send(json.dumps({"cmd": command, "id": 1, **keys}))
        return json.loads(answer) if answer else None

    def wait_until(self, condition, seconds=300):
        """Calls the condition until it returns something, and returns that."""
        end = time.monotonic() + seconds
        while time.monotonic() < end:
            if found := condition():
                return found
            time.sleep(0.01)
        raise TimeoutError(f"not within {seconds} seconds")

    def wait_for_frame(self, frame, seconds=300):
        self.wait_until(lambda: self.ask("frame")["frame"] >= frame, seconds)


def value(name, text):
    if name in ("addr", "address", "lo", "hi", "pc", "val") or not text.lstrip("-").isdecimal():
        return text
    return int(text)


def main(arguments):
    port = 4370
    if arguments[:1] == ["--port"]:
        port = int(arguments[1])
        arguments = arguments[2:]
    if not arguments:
        print(__doc__)
        program = pathlib.Path(__file__).resolve().parent.parent / "build-release/inspect"
        if not program.exists():
            return "tools/inspect, once started, makes the program that lists them"
        return subprocess.run([program, "--commands"]).returncode
    keys = dict(argument.split("=", 1) for argument in arguments[1:])
    try:
        answer = Game(port).ask(arguments[0], **{k: value(k, v) for k, v in keys.items()})
    except ConnectionRefusedError:
        return f"nobody listens on port {port}; tools/inspect starts the game with its debug server"
    print(json.dumps(answer, indent=1))
    return not (answer and answer["ok"])


if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
