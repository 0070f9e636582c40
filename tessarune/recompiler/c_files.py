"""Writes generated C files. A file whose text has not changed is left alone, so that a build after a
second run compiles only what is new."""

import os

GENERATED_NOTE = "// Written by the recompiler from guest code; changes are lost with the next run.\n"

# Text of one file: large enough that the headers don't count, small enough that all cores work.
PART_BYTES = 400_000


def write_if_changed(path, content):
    data = content.encode() if isinstance(content, str) else content
    try:
        with open(path, "rb") as file:
            if file.read() == data:
                return
    except FileNotFoundError:
        pass
    os.makedirs(os.path.dirname(path), exist_ok=True)
    temporary = f"{path}.new"
    with open(temporary, "wb") as file:
        file.write(data)
    os.replace(temporary, path)


class OutputFolder:
    """One folder of generated files. `finish` removes those of earlier runs that are not written any
    more."""

    def __init__(self, path):
        self.path = path
        self.written = set()

    def write(self, name, content):
        write_if_changed(os.path.join(self.path, name), content)
        self.written.add(name)

    def write_parts(self, stem, head, texts):
        """Spreads the texts over files of even size: STEM.c, STEM_02.c and so on."""
        texts = list(texts)
        total = sum(map(len, texts))
        count = max(1, round(total / PART_BYTES))
        part, size, done = [], 0, 0
        for position, text in enumerate(texts):
            part.append(text)
            size += len(text)
            if position == len(texts) - 1 or size >= total * (done + 1) / count:
                done += 1
                self.write(f"{stem}.c" if done == 1 else f"{stem}_{done:02}.c", head + "".join(part))
                part = []
        if not texts:
            self.write(f"{stem}.c", head)

    def finish(self, prefix=""):
        for name in os.listdir(self.path):
            if name.startswith(prefix) and name.endswith(".c") and name not in self.written:
                os.remove(os.path.join(self.path, name))
