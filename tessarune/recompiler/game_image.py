"""The game's main executable as the recompiler sees it: text with patches, and where to begin."""

import os
import tomllib

from .code_space import PHYSICAL, CodeSpace, Segment
from .discovery import Discovery, TranslationError
from .guesses import follow_gaps, follow_stored_addresses


class GameConfig:
    """What the recompiler needs of game.toml."""

    def __init__(self, path, project_root):
        with open(path, "rb") as file:
            document = tomllib.load(file)
        game = document.get("game") or document.get("program") or {}
        recompiler = document.get("recompiler")
        if recompiler is None:
            raise TranslationError(f"{path}: missing [recompiler] block")
        self.project_root = project_root
        self.boot_name = os.path.basename(game.get("exe") or game.get("rom") or "")
        self.out_dir = os.path.join(project_root, recompiler.get("out_dir", "generated"))
        self.stem = recompiler.get("out_stem") or self._stem(self.boot_name)
        self.whole_image = recompiler.get("discovery", "whole-image") == "whole-image"
        self.seeds = recompiler.get("seeds")
        self.patches = recompiler.get("patch", [])
        self.bios_config = recompiler.get("bios_config") or "bios/openbios.toml"
        self.named_functions = [
            address for key in ("mod_function_entry_funcs", "hot_funcs")
            for address in recompiler.get(key, [])
        ] + document.get("data_shards", {}).get("funcs", [])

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

    def apply_patches(self, text, load_address):
        """Replaces the instructions that [[recompiler.patch]] names."""
        for patch in self.patches:
            address, expected, replacement = (
                int(patch[key], 16) for key in ("address", "expected", "replacement")
            )
            offset = (address & PHYSICAL) - (load_address & PHYSICAL)
            if not 0 <= offset <= len(text) - 4:
                continue  # it concerns an overlay
            found = int.from_bytes(text[offset : offset + 4], "little")
            if found != expected:
                raise TranslationError(f"patch {patch['id']} expects 0x{expected:08X} at "
                                       f"0x{address:08X}, which holds 0x{found:08X}")
            text[offset : offset + 4] = replacement.to_bytes(4, "little")


def discover_game(executable, config):
    """Follows all code of the main executable."""
    config.apply_patches(executable.text, executable.load_address)
    space = CodeSpace([Segment(executable.load_address, bytes(executable.text))])
    discovery = Discovery(space)
    seeds = [space.locate(address) for address in config.read_seeds()]
    discovery.follow([executable.entry] + [seed for seed in seeds if seed is not None])
    while follow_stored_addresses(discovery):
        pass
    if config.whole_image:
        follow_gaps(discovery)
        while follow_stored_addresses(discovery):
            pass
    return discovery
