"""The tool's commands. Exit status: 0 done, 1 failed, 2 wrong usage, 3 this is not the game's disc.
The launcher relies on these, on the options and on the progress records."""

import argparse
import os

from .bios_image import BiosImage
from .bios_unit import dispatch_unit as bios_dispatch_unit
from .bios_unit import full_unit_head, function_texts, registry_unit
from .c_files import OutputFolder
from .disc import DiscError, open_disc
from .discovery import Discovery, TranslationError
from .executable import Executable
from .functions import divide
from .game_image import GameConfig, discover_game
from .game_unit import UNIT_HEAD, GameDialect, entry_texts
from .game_unit import dispatch_unit as game_dispatch_unit
from .progress import Progress

EXIT_FAILED = 1
EXIT_WRONG_DISC = 3


def main(arguments):
    parser = argparse.ArgumentParser(prog="tessarune_cli.py", description=__doc__)
    commands = parser.add_subparsers(dest="command", required=True)
    generate = commands.add_parser("generate", help="make C code of a game disc and a BIOS image")
    generate.add_argument("--project-root", required=True)
    generate.add_argument("--config", required=True, help="the game's game.toml")
    generate.add_argument("--disc", help="CUE, CHD or raw image; without it only the BIOS is done")
    generate.add_argument("--bios", help="a retail BIOS image beside the built-in one")
    generate.add_argument("--gen-marker", help="a file that the run must have written")
    generate.add_argument("--json-progress", action="store_true")
    generate.set_defaults(run=run_generate)

    options = parser.parse_args(arguments)
    progress = Progress(options.json_progress)
    try:
        return options.run(options, progress)
    except DiscError as problem:
        progress.error(str(problem))
        return EXIT_WRONG_DISC
    except (TranslationError, OSError) as problem:
        progress.error(f"failed: {problem}")
        return EXIT_FAILED


def run_generate(options, progress):
    root = os.path.abspath(options.project_root)
    config = GameConfig(options.config, root)
    if options.disc:
        progress.phase("disc", "Reading the disc…", 0.02)
        executable = read_boot_file(options.disc, config)
    generate_bios(config, progress)
    if options.disc:
        generate_game(executable, config, options.gen_marker, progress)
    progress.phase("done", f"Sources ready after {progress.seconds():.0f} s", 1.0)
    return 0


def read_boot_file(path, config):
    name, contents = open_disc(path).boot_file()
    if config.boot_name and name.upper() != config.boot_name.upper():
        raise DiscError(f"this disc starts {name}, the game is {config.boot_name}")
    return Executable(contents)


def generate_bios(config, progress):
    progress.phase("bios", "Translating the BIOS…", 0.05)
    image = BiosImage(os.path.join(config.project_root, config.bios_config), config.project_root)
    discovery = Discovery(image.space)
    discovery.follow(image.roots)
    for patch in image.patch_ranges:
        if patch.end in discovery.code:
            discovery.leaders.add(patch.end)  # the interpreter hands back control there
    functions = divide(discovery, image.space)
    folder = OutputFolder(image.out_dir)
    folder.write_parts(f"{image.stem}_full", full_unit_head(image), function_texts(image, functions))
    folder.write(f"{image.stem}_dispatch.c",
                 bios_dispatch_unit(image, functions, discovery.loose_ends))
    folder.write("builtin_registry.c", registry_unit([image.stem]))
    folder.finish()
    progress.log(f"{len(functions)} BIOS functions, {len(discovery.code)} instructions")


def generate_game(executable, config, marker, progress):
    progress.phase("discover", "Following the game's code…", 0.15)
    discovery = discover_game(executable, config)
    functions = divide(discovery, discovery.space)
    progress.log(f"{len(functions)} functions, {len(discovery.code)} instructions")

    entries = {entry for function in functions for entry in function.entries}
    dialect = GameDialect(discovery.space, entries)
    texts = []
    for position, function in enumerate(functions):
        if position % 200 == 0:
            progress.phase("emit", f"Translating functions ({position} of {len(functions)})…",
                           0.3 + 0.6 * position / len(functions))
        texts.append(entry_texts(function, dialect))
    folder = OutputFolder(config.out_dir)
    progress.phase("write", "Writing sources…", 0.92)
    folder.write_parts(f"{config.stem}_code", UNIT_HEAD, texts)
    folder.write(f"{config.stem}_dispatch.c",
                 game_dispatch_unit(functions, executable.load_address, dialect))
    folder.finish()
    if marker and marker not in folder.written:
        raise TranslationError(f"{marker} was expected, but this game's files begin with {config.stem}")
