#!/usr/bin/env python3
"""Plays the demonstration game at random, with everything switched on that there is:

    play_at_random.py PROGRAM GAME.toml DISC.cue [MINUTES [SEED]]

PROGRAM is the one that tools/inspect starts, MINUTES are those of the console. Every few of them the program
starts anew with other settings and mods, draws with another renderer and is ended in another way; meanwhile
keys and buttons are pressed, states saved and loaded, settings changed. A crash, a report of a sanitizer or a
game that stands still ends the run; its folder then stays. Best with the program of a build with sanitizers,
and under xvfb-run.
"""

import os
import pathlib
import random
import re
import signal
import subprocess
import sys
import tomllib

ROOT = pathlib.Path(__file__).resolve().parents[2]
sys.path.insert(0, str(ROOT / "tests/debug"))
from running_game import RunningGame  # noqa: E402

FRAMES_A_LIFE = 60 * 60
STANDS_STILL = 300  # seconds; saving a state, compiling and a busy machine take their time
RENDERERS = ["software", "opengl", "vulkan"]
WRONG = re.compile(r"ERROR: \w+Sanitizer|WARNING: ThreadSanitizer|runtime error:|Assertion|assertion")

DIRECTIONS = ["Up", "Down", "Left", "Right"]
KEYS = [*DIRECTIONS, "Return", "Escape", "X", "Z", "S", "A", "F6", "F7", "F8", "F9", "F10", "F", "Keypad +"]
BUTTONS = [0x0008, 0x0010, 0x0020, 0x0040, 0x0080, 0x1000, 0x2000, 0x4000, 0x8000]
RESOLUTIONS = [1, 1, 1, 240, 480, -2]


def yes_or_no(chance=0.5):
    return random.random() < chance


def settings():
    """A settings.toml, and what the environment says beside it."""
    flags = {name: str(yes_or_no()).lower() for name in
             ["render_thread", "present_thread", "frame_generation", "scanlines", "low_latency_input", "adaptive_view"]}
    text = "[video]\n" + "".join(f"{name} = {value}\n" for name, value in flags.items())
    text += f'vsync = "{random.choice(["on", "off", "adaptive"])}"\n'
    text += f'internal_resolution = "{random.choice(["1x", "1x", "1x", "2x", "auto"])}"\n'
    switches = ["PSX_PGXP_DEPTH", "PSX_PGXP_COLOR", "PSX_DYNRES", "PSX_GL_TEXWIN_BATCH", "PSX_FMV_CHROMA"]
    environment = {name: "1" for name in switches if yes_or_no(0.3)}
    if yes_or_no(0.3):
        environment.update(PSX_RB_SELFCHECK="1", PSX_RB_SELFCHECK_INTERVAL="500")
    return text, environment


def manifests():
    """The game's own texture pack stands for the mod that takes any."""
    for path in [*ROOT.glob("mods/bundled/*/*/manifest.toml"), ROOT / "demo/mod.toml"]:
        if "hd-textures" not in str(path):
            yield tomllib.loads(path.read_text())


def option_value(option):
    if option["type"] == "boolean":
        return random.choice(["true", "false"])
    if option["type"] == "choice":
        # Huge pictures only take time.
        return random.choice([choice["value"] for choice in option["choice"]
                              if not re.fullmatch(r"[4-8][xk]|1\d+p", choice["value"])])
    return str(random.randrange(option["min"], option["max"] + 1, option.get("step", 1)))


def options():
    """Of all mods: (package, feature, option, value)."""
    return [(mod["id"], option["feature"], option["id"], option_value(option))
            for mod in manifests() for option in mod.get("option", [])]


def mods():
    """A selection, as the launcher keeps it."""
    text = "format_version = 2\n"
    for mod in manifests():
        text += f'\n[[package]]\nid = "{mod["id"]}"\nversion = "{mod["version"]}"\nenabled = true\n'
        for feature in mod["feature"]:
            text += f'\n[[feature]]\npackage_id = "{mod["id"]}"\nid = "{feature["id"]}"\n'
            slow = feature["id"] in ("image-filtering", "internal-resolution")
            text += f"enabled = {str(yes_or_no(0.1 if slow else 0.7)).lower()}\n[feature.values]\n"
            text += "".join(f'{option} = "{value}"\n' for package, owner, option, value in options()
                            if (package, owner) == (mod["id"], feature["id"]))
    return text


class Life(RunningGame):
    """One run of the program, from its start to its end."""

    def __init__(self, program, config, disc, folder, renderer):
        super().__init__(program, config, disc)
        self.folder = folder
        if renderer != "headless":
            self.options[:1] = ["--renderer", renderer]
        text, self.environment = settings()
        (folder / "settings.toml").write_text(text)
        (folder / "mods").mkdir(exist_ok=True)
        (folder / "mods/state.toml").write_text(mods())

    def __enter__(self):
        before = dict(os.environ)
        os.environ.update(self.environment, SDL_AUDIODRIVER="dummy", SDL_AUDIO_DRIVER="dummy")
        try:
            self.start()
        finally:
            os.environ.clear()
            os.environ.update(before)
        return self

    def __exit__(self, *_):
        if self.process.poll() is None:
            self.process.kill()
            self.process.wait()

    def wait_until(self, condition, seconds=STANDS_STILL):
        return super().wait_until(condition, seconds)

    def frame(self):
        """A game that is busy for long does not answer."""
        return self.wait_until(lambda: (self.ask("frame") or {}).get("frame"))

    def log(self):
        return (self.folder / "log").read_text(errors="replace")

    # ---- What a player does ----

    def press(self):
        buttons = 0xFFFF & ~sum(random.sample(BUTTONS, random.randint(1, 3)))
        self.ask("press", buttons=buttons, frames=random.randint(1, 90), port=random.choice([1, 1, 1, 2]))

    def drive(self):
        self.ask("press", buttons=0xFFFF & ~(0x4000 | random.choice([0, 0x20, 0x80])), frames=random.randint(30, 300))

    def key(self):
        self.ask("host_key", name=random.choice(KEYS))

    def walk_through_a_menu(self):
        for name in [random.choice(["F7", "F8", "F10"]), *random.choices(DIRECTIONS, k=4), "Return", "Escape"]:
            self.ask("host_key", name=name)

    def state(self):
        self.ask("savestate", slot=random.randrange(12), op=random.choice(["save", "load"]))

    def resolution(self):
        self.ask("video_set", internal_resolution=random.choice(RESOLUTIONS), supersample=random.choice([1000, 1500, 2000]))

    def option(self):
        package, feature, option, value = random.choice(options())
        self.ask("mod_option", package=package, feature=feature, option=option, value=value)

    def picture(self):
        command, keys = random.choice([
            ("texture_filter", {"mode": random.choice([0, 0, 0, 0, 1, 2])}), ("texture_lod", {"mode": random.randrange(2), "aniso": 8}),
            ("accurate_blending", {"on": random.randrange(2)}), ("dithering", {"mode": random.randrange(3)}),
            ("post_aa", {"mode": random.randrange(3)}), ("bloom", {"strength": "0.7"}),
            ("fmv_chroma", {"on": random.randrange(2)}), ("scanline", {"on": random.randrange(2), "pct": 40}),
            ("pgxp", {"geometry": random.randrange(2), "texture": 1, "cpu_mode": random.randrange(2)}),
            ("hd_textures", {"replacements": random.randrange(2), "dump": random.randrange(2), "reload": 1}),
            ("dynres_force", {"scale": random.randrange(4)}), ("display_aspect", {"num": 16, "den": 9})])
        self.ask(command, **keys)

    def window(self):
        self.ask("window_size", w=random.randint(64, 1280), h=random.randint(64, 960))

    def disc(self):
        self.ask("cd_reinsert")

    def speed(self):
        self.ask("turbo", enabled=random.choice([0, 1, 1]))
        self.ask("turbo_loads", n=random.randrange(3))

    def photograph(self):
        self.ask(random.choice(["screenshot_file", "screenshot_hires", "present_shot"]), path="picture.png")

    def something(self):
        action = random.choices(
            [self.press, self.drive, self.key, self.walk_through_a_menu, self.state, self.resolution, self.option,
             self.picture, self.window, self.disc, self.speed, self.photograph],
            [20, 20, 4, 3, 5, 2, 4, 6, 2, 1, 2, 2])[0]
        action()

    # ---- From beginning to end ----

    def go_on(self, frames):
        """Waits for the frames. Menus may hold the game, which is let go on."""
        until = self.frame() + frames

        def arrived():
            assert not WRONG.search(self.log())
            if yes_or_no(0.02):
                self.ask("host_key", name="Escape")
                self.ask("host_pause", on=0)
            return self.frame() >= until

        self.wait_until(arrived)

    def live(self, frames):
        self.ask("turbo", enabled=1)
        while frames > 0:
            self.something()
            step = random.choice([1, 5, 30, 120, 400])
            self.go_on(step)
            frames -= step

    def end(self):
        way = random.choice(["quit", "terminate", "kill"])
        if way == "quit":
            self.ask("quit")
        else:
            self.process.send_signal(signal.SIGTERM if way == "terminate" else signal.SIGKILL)
        status = self.process.wait(timeout=STANDS_STILL)
        assert way != "quit" or status == 0, f"ended with status {status}"
        assert not WRONG.search(self.log())


def main(program, config, disc, minutes="60", seed=None):
    seed = int(seed) if seed else random.randrange(1 << 30)
    random.seed(seed)
    folder = pathlib.Path(f"played-{seed}").resolve()
    folder.mkdir()
    (folder / "bios").symlink_to(ROOT / "bios")
    (folder / "mods/installed/tinplate-derby.fine-print").mkdir(parents=True)
    (folder / "mods/bundled").symlink_to(ROOT / "mods/bundled")
    (folder / "mods/installed/tinplate-derby.fine-print/1.0.0").symlink_to(pathlib.Path(disc).resolve().parent / "mod")
    frames = int(float(minutes) * 3600)
    while frames > 0:
        renderer = random.choice(["headless", *RENDERERS] if os.environ.get("DISPLAY") else ["headless"])
        (folder / "log").unlink(missing_ok=True)
        print(f"{frames // 3600} minutes to go, {renderer}", flush=True)
        try:
            with Life(program, config, disc, folder, renderer) as life:
                life.live(min(frames, FRAMES_A_LIFE))
                life.end()
        except Exception as fault:
            print((folder / "log").read_text(errors="replace")[-5000:])
            sys.exit(f"seed {seed}, {renderer}: {type(fault).__name__} {str(fault)[:100]}; see {folder}")
        frames -= FRAMES_A_LIFE
    subprocess.run(["rm", "-r", folder], check=True)


if __name__ == "__main__":
    if len(sys.argv) < 4:
        sys.exit(__doc__)
    main(*sys.argv[1:])
