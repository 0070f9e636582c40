"""The game's main executable as the recompiler sees it: text with patches, and where to begin."""

import hashlib
import json
import os
import re
import tomllib

from .code_space import PHYSICAL, CodeSpace, Segment
from .discovery import Discovery, TranslationError
from .guesses import follow_everything
from .screen_sites import ScreenSites
from .trial import TrialOptions


class OverlayConfig:
    """Code that the game loads from the disc while it runs. A [[recompiler.overlay]] table names one
    file, or `files` that take turns at the same place."""

    def __init__(self, table, file):
        self.file = file
        self.load_address = int(table["load_address"], 16)
        self.entries = [int(text, 16) for text in table.get("entries", [])]
        # Functions that begin inside a function of the image, at addresses that games jump to.
        self.fragments = [int(text, 16) for text in table.get("fragments", [])]


class Patches:
    """Instructions that [[recompiler.patch]] tables replace."""

    def __init__(self, tables):
        self.tables = tables
        self.applied = set()

    def apply(self, text, load_address):
        for patch in self.tables:
            address = int(patch["address"], 16)
            expected, replacement = (
                int(patch[key], 16).to_bytes(4, "little") for key in ("expected", "replacement")
            )
            offset = (address & PHYSICAL) - (load_address & PHYSICAL)
            # The same address may hold other code in another image.
            if 0 <= offset <= len(text) - 4 and text[offset : offset + 4] == expected:
                text[offset : offset + 4] = replacement
                self.applied.add(patch["id"])

    def unused(self):
        return [patch["id"] for patch in self.tables if patch["id"] not in self.applied]


def with_layout(text, layout):
    """The text of a game.toml with these values where its [game] table says how the program lies in
    memory. What it leaves to the program's header stays out."""
    def changed(table):
        lines = table[0]
        for key, value in layout.items():
            lines = re.sub(rf'^{key} = ".*?"', f'{key} = "{value}"', lines, flags=re.MULTILINE)
        return lines

    return re.sub(r"^\[game\].*\n(?:(?!\[).*\n)*", changed, text, count=1, flags=re.MULTILINE)


class GameConfig:
    """What the recompiler needs of game.toml."""

    def __init__(self, path, project_root):
        self.path = path
        with open(path, "rb") as file:
            self.document = document = tomllib.load(file)
        game = document.get("game") or document.get("program") or {}
        recompiler = document.get("recompiler")
        if recompiler is None:
            raise TranslationError(f"{path}: missing [recompiler] block")
        self.project_root = project_root
        self.discs = [os.path.join(project_root, disc)
                      for disc in game.get("discs", [game["disc"]] if "disc" in game else [])]
        self.boot_program = os.path.join(project_root, game.get("exe") or game.get("rom") or "")
        self.boot_name = os.path.basename(self.boot_program)
        self.out_dir = os.path.join(project_root, recompiler.get("out_dir", "generated"))
        self.stem = recompiler.get("out_stem") or self._stem(self.boot_name)
        self.whole_image = recompiler.get("discovery", "whole-image") == "whole-image"
        self.seeds = recompiler.get("seeds")
        self.patches = Patches(recompiler.get("patch", []))
        self.sites = ScreenSites(document)
        self.overlays = [OverlayConfig(table, file) for table in recompiler.get("overlay", [])
                         for file in table.get("files") or [table["file"]]]
        self.bios_config = recompiler.get("bios_config") or "bios/openbios.toml"
        self.trial = TrialOptions(document)
        self.named_functions = [
            address for key in ("mod_function_entry_funcs", "hot_funcs")
            for address in recompiler.get(key, [])
        ] + document.get("data_shards", {}).get("funcs", [])

    def digest(self):
        """Of all that translation takes from here. Where the discs lie, and what only players see, is not in it."""
        game = {key: value for key, value in self.document.get("game", {}).items() if key in ("exe", "rom")}
        text = json.dumps({**self.document, "game": game, "runtime": {}, "controller": {}, "video": {}, "audio": {}},
                          default=str)
        return hashlib.sha256(f"{text} {self.read_seeds()}".encode()).hexdigest()

    @staticmethod
    def _stem(name):
        return name[:-4] if name.lower().endswith((".bin", ".exe")) else name

    def read_seeds(self):
        """Addresses of functions that the configuration knows of, from the seed file and its lists."""
        addresses = [int(text, 16) for text in self.named_functions]
        if self.seeds:
            with open(os.path.join(self.project_root, self.seeds), encoding="utf-8") as file:
                addresses += [int(line.split()[0], 16) for line in file if line.split("#")[0].strip()]
        return addresses


def discover_game(executable, config):
    """Follows all code of the main executable."""
    return _discover(config, executable.text, executable.load_address,
                     [executable.entry, *config.read_seeds()], [])


def discover_overlay(data, overlay, config, called):
    """Follows the code of an overlay image. `called` are addresses that other code calls; whether
    they mean this image is open."""
    return _discover(config, data, overlay.load_address, overlay.entries,
                     [overlay.load_address, *called])


def discover_fragment(data, overlay, config, start):
    """Follows only what one address of an overlay image leads to."""
    discovery = Discovery(_space(config, data, overlay.load_address))
    discovery.follow([start])
    return discovery


def _space(config, data, load_address):
    text = bytearray(data)
    config.patches.apply(text, load_address)
    return CodeSpace([Segment(load_address, bytes(text))], config.sites)


def _discover(config, data, load_address, entries, guesses):
    space = _space(config, data, load_address)
    discovery = Discovery(space)
    discovery.follow(filter(None, map(space.locate, entries)))
    discovery.follow(filter(None, map(space.locate, guesses)), guess=True)
    follow_everything(discovery, config.whole_image)
    return discovery
