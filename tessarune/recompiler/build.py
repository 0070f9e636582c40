"""Builds the program with the generated code, and optionally trains it first: an instrumented build
plays the game's disc for a while, and the final build is optimised for what it did."""

import os
import re
import shutil
import signal
import subprocess

from .c_files import write_if_changed

TRAINING_SECONDS = 60


class BuildError(Exception):
    pass


# How CMake says that something is not installed.
MISSING = re.compile(r"""Package '([^']+)'.*not found|file provided by "(\w+)"|Could not find (\w+)""",
                     re.IGNORECASE)


def first_problem(output):
    """The first thing that a tool complained about, in one line; empty when it said nothing."""
    for line in output:
        missing = MISSING.search(line)
        if missing:
            return f"the build needs {next(filter(None, missing.groups()))}, which is not installed"
    return next((line.strip() for line in output
                 if re.search(r"\berror\b|undefined reference", line, re.IGNORECASE)), "")


class _Builder:
    def __init__(self, options, progress):
        self.options = options
        self.root = os.path.abspath(options.project_root)
        self.folder = os.path.abspath(options.build_dir)
        self.progress = progress
        self.environment = {"CMAKE_BUILD_PARALLEL_LEVEL": str(os.cpu_count()), **os.environ}

    def use_portable_toolchain(self):
        """A compiler that the launcher has unpacked comes before the system's."""
        folder = os.path.join(os.environ.get("TESSARUNE_TOOLCHAIN_DIR", ""), "bin")
        if os.path.isabs(folder) and os.path.isdir(folder):
            self.environment["PATH"] = folder + os.pathsep + self.environment.get("PATH", "")
            self.progress.result(toolchain_bin=folder)

    def _run(self, command, on_line=lambda line: None):
        """Runs a tool and returns when it has succeeded. Its errors become ours."""
        output = []
        # Left early, it waits for the tool, which ends with us.
        with subprocess.Popen(command, env=self.environment, text=True, errors="replace",
                              stdout=subprocess.PIPE, stderr=subprocess.STDOUT) as process:
            for line in process.stdout:
                on_line(line)
                output.append(line.rstrip())
        if process.returncode != 0:
            raise BuildError(first_problem(output) or f"{command[0]} ended with {process.returncode}")

    def configure(self, **variables):
        # Ninja tells how many steps there are; an existing folder keeps its generator.
        fresh = not os.path.exists(os.path.join(self.folder, "CMakeCache.txt"))
        generator = ["-G", "Ninja"] if fresh and shutil.which("ninja") else []
        settings = [f"-D{name}={value}" for name, value in variables.items()]
        self._run(["cmake", "-S", self.root, "-B", self.folder, *generator, *settings])

    def build(self, message, start, end):
        def show(line):
            step = re.match(r"\[\s*(\d+)/(\d+)\]|\[\s*(\d+)%\]", line)
            if step:
                done = int(step[3]) / 100 if step[3] else int(step[1]) / int(step[2])
                self.progress.phase("build", message, start + (end - start) * done)

        self.progress.phase("build", message, start)
        self._run(["cmake", "--build", self.folder, "--target", self.options.target], show)

    def forget_training(self):
        """Whoever builds here next gets the usual program, however far the training came."""
        path = os.path.join(self.folder, "CMakeCache.txt")
        with open(path, encoding="utf-8") as file:
            text = file.read()
        write_if_changed(path, re.sub(r"^(AZUZIRA_PROFILE:\w+=).*", r"\1", text, flags=re.MULTILINE))

    def program(self, ending=""):
        """The built program. The launcher looks for it under its usual name, or under the name in a
        small file beside it. The one for training has another ending, so that the player keeps his."""
        usual = os.path.join(self.folder, self.options.exe_basename + ending)
        if os.path.isfile(usual):
            return usual
        note = os.path.join(self.folder, f"tessarune_exe_name-{self.options.target}.txt")
        if os.path.isfile(note):
            with open(note, encoding="utf-8") as file:
                named = os.path.join(self.folder, file.readline().strip())
            if os.path.isfile(named):
                return named
        raise BuildError(f"the build made no {self.options.exe_basename}")

    def train(self, start, end):
        """Lets the instrumented program play. It writes what it learned when it ends."""
        program = self.program("_training")
        command = [program, "--headless", "--no-launcher", "--game", self.options.config,
                   "--disc", self.options.disc]
        process = subprocess.Popen(command, env=self.environment, cwd=self.root,
                                   stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        try:
            for second in range(TRAINING_SECONDS):
                self.progress.phase("train", "Training on the game…",
                                    start + (end - start) * second / TRAINING_SECONDS)
                if self._ended(process, 1):
                    return
            process.send_signal(signal.SIGUSR2)
            if not self._ended(process, 30):
                raise BuildError("the game in training did not end when asked to")
        finally:
            process.kill()
            process.wait()
            os.remove(program)

    @staticmethod
    def _ended(process, seconds):
        try:
            status = process.wait(seconds)
        except subprocess.TimeoutExpired:
            return False
        if status != 0:
            raise BuildError(f"the game in training ended with {status}")
        return True

    def prune(self):
        """Removes the object files of generated code, by far the largest part of the folder."""
        for name in (f"{self.options.target}_units.dir",):
            shutil.rmtree(os.path.join(self.folder, "CMakeFiles", name), ignore_errors=True)


def run_rebuild(options, progress):
    builder = _Builder(options, progress)
    builder.use_portable_toolchain()
    progress.phase("configure", "Preparing the build…", 0.02)
    if options.force_pgo:
        if not options.disc:
            raise BuildError("training needs the game's disc")
        try:
            builder.configure(AZUZIRA_PROFILE="generate")
            builder.build("Building for training…", 0.05, 0.4)
            builder.train(0.4, 0.6)
            builder.configure(AZUZIRA_PROFILE="use")
            builder.build("Building the trained program…", 0.6, 0.98)
        except BaseException:
            builder.forget_training()
            raise
    else:
        builder.configure(AZUZIRA_PROFILE="")
        builder.build("Building…", 0.05, 0.98)
    program = builder.program()
    if options.prune_after == "build-intermediates":
        builder.prune()
    progress.phase("done", f"Built {program}", 1.0)
    return 0
