# Steps shared by ./play and ./check: each makes one thing, says so, and does nothing when it is
# there already. Sourced from the project's folder.

packages=(cmake ninja-build ccache g++ mold pkg-config python3
    gcc-mipsel-linux-gnu binutils-mipsel-linux-gnu
    libsdl2-dev libgl-dev libgl1-mesa-dri libfmt-dev libtoml11-dev nlohmann-json3-dev libstb-dev
    libxxhash-dev libimgui-dev libwebp-dev libfreetype-dev libharfbuzz-dev libssl-dev zlib1g-dev
    liblzma-dev libzstd-dev libflac-dev)
test_packages=(libgtest-dev libgmock-dev xvfb xauth xdotool)

build=build-release

say() { printf '%s\n' "$*" >&2; }
fail() {
    printf '%s: %s\n' "$(basename "$0")" "$*" >&2
    exit 1
}

# install_missing PACKAGE...
install_missing() {
    command -v dpkg-query >/dev/null || return 0 # not Debian: the build names what is missing
    local missing
    missing=$(comm -23 <(printf '%s\n' "$@" | sort) <(dpkg-query -W \
        -f '${db:Status-Status} ${Package}\n' "$@" 2>/dev/null | sed -n 's/^installed //p' | sort -u))
    [ -n "$missing" ] || return 0
    say "Installing: $(echo $missing)"
    local as_root=
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || fail "needs root to install: $(echo $missing)"
        as_root=sudo
    fi
    {
        $as_root apt-get update -qq &&
            DEBIAN_FRONTEND=noninteractive $as_root apt-get install -y -qq \
                --no-install-recommends $missing
    } >/dev/null || fail "could not install: $(echo $missing). Is there a network?"
}

# is_older FILE SOURCE...: whether the file is missing or any source has changed since.
is_older() {
    local file=$1
    shift
    [ ! -e "$file" ] || [ -n "$(find "$@" -type f -newer "$file" -not -name '*.pyc' -print -quit)" ]
}

make_bios() {
    local stamp=$build/bios.made
    is_older $stamp bios/build.py bios/source tools/guest || return 0
    say "Making the built-in BIOS"
    mkdir -p $build
    python3 bios/build.py || fail "the BIOS could not be made"
    touch $stamp
}

demo_disc=$build/demo/demo.cue

make_demo_disc() {
    is_older $demo_disc demo tools/guest || return 0
    say "Making the demonstration game and its disc"
    python3 demo/build.py $build/demo || fail "the demonstration disc could not be made"
}

game_code=generated/SCUS_977.31_dispatch.c

# generate_code DISC: the disc's program and the BIOS as C code.
generate_code() {
    local stamp=$build/generated.from disc
    disc=$(realpath "$1") || fail "no such disc: $1"
    [ -r "$disc" ] || fail "cannot read the disc $disc"
    local identity="$disc $(stat -L -c '%s %Y' "$disc")"
    if [ -e $game_code ] && [ "$(cat $stamp 2>/dev/null)" = "$identity" ] &&
        ! is_older $stamp tessarune game.toml game.functions $build/bios.made; then
        return 0
    fi
    say "Translating the game's code"
    python3 tessarune/tessarune_cli.py generate --project-root . --config game.toml \
        --disc "$disc" || fail "this disc's code could not be translated"
    printf '%s' "$identity" >$stamp
}

# The self-test's disc and its code.
selftest=generated/selftest

make_selftest() {
    is_older $selftest/made tests/guest/selftest tools/guest tessarune $build/bios.made || return 0
    say "Making the self-test"
    python3 tests/guest/selftest/make_disc.py $selftest &&
        python3 tessarune/tessarune_cli.py generate --project-root . \
            --config $selftest/game.toml --disc $selftest/selftest.cue >/dev/null ||
        fail "the self-test could not be made"
    touch $selftest/made
}

# build_targets TARGET...: without one, everything. On a terminal ninja keeps one line of progress.
build_targets() {
    command -v cmake >/dev/null && command -v c++ >/dev/null || fail "needs cmake and a C++ compiler"
    local log=$build/build.log
    if ! [ -e $build/build.ninja ]; then
        cmake --preset release >$log 2>&1 || fail "could not configure the build; see $log"
    fi
    if [ -t 1 ]; then
        NINJA_STATUS="Building %p " cmake --build --preset release ${1:+--target "$@"} ||
            fail "the build failed"
    elif ! cmake --build --preset release ${1:+--target "$@"} >$log 2>&1; then
        grep -m 20 -A 8 -E 'FAILED|error' $log >&2 || tail -n 20 $log >&2
        fail "the build failed; all of it stands in $log"
    fi
}
