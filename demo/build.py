#!/usr/bin/env python3
"""Builds the demonstration game: demo/build.py FOLDER

writes FOLDER/demo.cue with its BIN file. Nothing is done when they are up to date.
"""

import hashlib
import pathlib
import pickle
import sys

HERE = pathlib.Path(__file__).resolve().parent
sys.path[:0] = [str(HERE), str(HERE.parent / "tools")]
from art import car, film, lettering, music, pictures, sounds  # noqa: E402
from art.atlas import Atlas  # noqa: E402
from art.c_tables import Tables  # noqa: E402
from art.yard import Ground, Solid, fence, solids  # noqa: E402
from guest.disc import Disc  # noqa: E402
from guest.program import build_overlay, build_program  # noqa: E402


# Name, angle and distance of barrel n, for overlays/arrangement.c. A full turn is 4096.
ARRANGEMENTS = [
    ("THE RING", "n * TURN / BARRELS", "3000"),
    ("TWO RINGS", "n * TURN / 6 + n / 6 * 340", "n < 6 ? 2400 : 3700"),
    ("THE SNAIL", "n * 500", "900 + n * 240"),
    ("FOUR CORNERS", "n / 3 * TURN / 4 + 512 + (n % 3 - 1) * 50", "4300 - n % 3 * 330"),
    ("THE CROSS", "n * TURN / 4", "2000 + n / 4 * 900"),
    ("THE STAR", "n * TURN / BARRELS", "n % 2 ? 2100 : 3900"),
    ("LONG ROWS", "(n < 6 ? 0 : TURN / 2) + 700 + n % 6 * 130", "3400"),
    ("THE FAN", "n % 4 * 180 + 750", "1900 + n / 4 * 800"),
    ("THREE HEAPS", "n / 4 * TURN / 3 + 200 + n % 2 * 50", "2900 + n % 4 / 2 * 170"),
    ("THE CLOVER", "n * TURN / BARRELS + 170", "2600 + (sine(n * 1365) >> 2)"),
    ("THE WHIRL", "n % 3 * TURN / 3 + n / 3 * 260", "1800 + n / 3 * 720"),
]
SOUND_MEMORY = 0x1010  # behind what the sound processor records


def write_tables(atlas, sound_data, folder):
    tables = Tables(atlas)
    ground = Ground()
    tables.add("uint8_t", "ground_tiles",
               [tables.numbers[name] << 3 | turns for name, turns in ground.tiles])
    glyphs = "".join(lettering.GLYPHS)
    tables.add("char", "font_letters", [f"'{letter}'" if letter != "'" else "'\\''" for letter in glyphs])
    tables.add("uint8_t", "font_widths", [lettering.glyph_width(letter) for letter in glyphs])
    tables.add_faces("fence", fence())
    rows, faces, shadows = [], [], []
    for solid in solids():
        own = solid.faces()
        rows.append(f"{{{solid.x}, {solid.z}, {solid.half_x}, {solid.half_z}, {solid.height}, "
                    f"{Solid.SLOPES.index(solid.slope)}, {len(own)}, solid_faces + {len(faces)}}}")
        faces += own
        shadows += solid.shadow()
    tables.add_faces("solid_faces", faces)
    tables.add_faces("solid_shadows", shadows)
    tables.add("Solid", "solids", rows)
    for name, model in (("body", car.body()), ("wheel", car.wheel()), ("key", car.key()),
                        ("barrel", car.barrel())):
        tables.add_model(name, model)
    names = "".join(f"    SOUND_{name.upper()},\n" for name, _ in sound_data)
    tables.declarations.append(f"enum {{\n{names}}};")
    rows, address = [], SOUND_MEMORY
    for _, data in sound_data:
        rows.append(f"{{{address // 8}}}")
        address += len(data)
    tables.add("Sound", "sounds", rows)
    (folder / "art.h").write_text(tables.header())
    (folder / "art.c").write_text(tables.source())


def add_overlays(disc, program, folder):
    """The parts that the game loads while it runs, see source/overlays.h."""
    include = [f"-I{folder}", f"-I{HERE / 'source'}"]
    sources = sorted((HERE / "overlays").glob("title*.[cS]"), reverse=True)
    disc.add("PARTS/TITLE.OVL", build_overlay(sources, folder / "title", 0x80010000, program,
                                              flags=include).data)
    disc.add("PARTS/FILM.OVL", build_overlay([HERE / "overlays/film.c"], folder / "film", 0x801C0000,
                                             program, flags=include).data)
    for number, (name, angle, away) in enumerate(ARRANGEMENTS):
        flags = [*include, f'-DNAME="{name}"', f"-DANGLE=({angle})", f"-DAWAY=({away})"]
        overlay = build_overlay([HERE / "overlays/arrangement.c"], folder / f"barrels{number}", 0x801F2000,
                                program, flags=flags)
        disc.add(f"PARTS/BARRELS{number:X}.OVL", overlay.data)


def made_once(folder, name, make):
    """The result of `make`, kept in the folder until one of the art modules changes."""
    recipe = hashlib.sha256(b"".join(path.read_bytes() for path in sorted((HERE / "art").glob("*.py"))))
    kept = folder / f"{name}.{recipe.hexdigest()[:16]}"
    if not kept.exists():
        for old in folder.glob(f"{name}.*"):
            old.unlink()
        kept.write_bytes(pickle.dumps(make()))
    return pickle.loads(kept.read_bytes())


def main(folder):
    work = folder / "parts"
    work.mkdir(parents=True, exist_ok=True)
    atlas = Atlas()
    pictures.add_pictures(atlas)
    car.add_pictures(atlas)
    lettering.add_pictures(atlas)
    sound_data = sounds.all_sounds()
    write_tables(atlas, sound_data, work)

    sources = [*sorted((HERE / "source").glob("*.[cS]")), work / "art.c"]
    program = build_program(sources, work, layout=HERE / "layout.ld",
                            flags=[f"-I{work}", f"-I{HERE / 'source'}"])
    disc = Disc("TINPLATE_DERBY")
    disc.add("SYSTEM.CNF", b"BOOT = cdrom:\\SCUS_977.31;1\r\nTCB = 4\r\nEVENT = 10\r\n")
    disc.add("SCUS_977.31", program.executable())
    add_overlays(disc, program, work)
    disc.add("DATA/PICTURES.BIN", atlas.file())
    disc.add("DATA/SOUNDS.BIN", b"".join(data for _, data in sound_data))
    disc.add_stream("FILM.STR", made_once(work, "film", film.stream))
    disc.add_audio_track(made_once(work, "music", music.march))
    disc.write(folder / "demo.cue")


if __name__ == "__main__":
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    main(pathlib.Path(sys.argv[1]))
