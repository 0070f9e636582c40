# Steps shared by ./play and ./check: each makes one thing, tells how far it is, and is silent when
# there is nothing to do. Sourced from the project's folder.
#
# A step that was interrupted leaves no mark that it is done, so the next run takes it up again.
set -o pipefail
trap 'exit 130' INT # tools that clean up after Ctrl-C hide it from the shell

packages=(cmake ninja-build ccache g++ mold pkg-config python3
    gcc-mipsel-linux-gnu binutils-mipsel-linux-gnu
    'libsdl3-dev|libsdl2-dev' libgl-dev libgl1-mesa-dri libfmt-dev libtoml11-dev nlohmann-json3-dev
    libstb-dev libxxhash-dev libimgui-dev libwebp-dev libfreetype-dev libharfbuzz-dev libssl-dev
    zlib1g-dev liblzma-dev libzstd-dev libflac-dev libgtest-dev libgmock-dev
    libvulkan-dev glslang-tools fonts-lato)
test_packages=(clang-format fonts-noto-color-emoji xvfb xauth xdotool mesa-vulkan-drivers vulkan-validationlayers)

build=build-release # also for what the tools make
preset=release      # of the program: build-$preset/
log=$build/setup.log

say() { printf '%s\n' "$*" >&2; }
fail() {
    say "$(basename "$0"): $*"
    exit 1
}

# One run at a time works in the project's folder. Everything that it starts holds the lock, too.
begin_setup() {
    { mkdir -p $build/made && exec 9>$build/made/lock; } 2>/dev/null || fail "cannot write to $PWD"
    flock -n 9 || {
        say "Waiting for another run in this folder"
        flock 9
    }
}
end_setup() { exec 9>&-; }

# show_progress TITLE: reads what a tool says. Its lines that begin with a percentage ("[ 45%]", or
# apt's "pmstatus:cmake:45.0:") move a counter: in place on a terminal, in a log every 20 %.
show_progress() {
    local line percent shown=-20
    while IFS= read -r line; do
        [[ $line =~ ^(\[ *|[dp][lm]status:[^:]*:)([0-9]+)[%.] && $line != *Re-checking* ]] || continue
        percent=${BASH_REMATCH[2]}
        if [ -t 2 ]; then
            [ "$percent" != "$shown" ] || continue
            printf '\r%s %3d%%' "$1" "$percent" >&2
            shown=$percent
        elif [ "$percent" -ge $((shown + 20)) ]; then
            say "$1 $percent%"
            shown=$percent
        fi
    done
    ! [ -t 2 ] || [ "$shown" -lt 0 ] || say
}

# step TITLE COMMAND...: all that the command says stands in the log.
step() {
    local title=$1
    shift
    "$@" 2>&1 | tee $log | show_progress "$title" && return
    ! grep -q 'No space left on device' $log || fail "the disk is full"
    return 1
}
# For commands that don't count themselves.
started() {
    echo '[  0%]'
    "$@"
}

# checksum_of FILE_OR_FOLDER...
checksum_of() {
    find "$@" -type f -not -name '*.pyc' -exec sha256sum {} + | sort | sha256sum
}

# make_once FILE INPUTS TITLE COMMAND...: runs the command unless the file is there and was made from
# the same inputs, a text that changes with them.
make_once() {
    local file=$1 inputs=$2 mark=$build/made/${1//\//:}
    shift 2
    if [ -e "$file" ] && [ "$(cat "$mark" 2>/dev/null)" = "$inputs" ]; then
        return
    fi
    rm -f "$mark"
    step "$@" || fail "$(sed -n 's/^error: //p' $log | grep . || tail -n 1 $log)"
    printf '%s' "$inputs" >"$mark"
}

# install_missing PACKAGE...: of "FIRST|SECOND", either will do; FIRST is installed where it exists.
install_missing() {
    local missing tool as_root=
    if command -v dpkg-query >/dev/null; then
        missing=$(missing_of "$@")
    fi
    if [ -n "${missing:-}" ]; then
        if [ "$(id -u)" != 0 ]; then
            as_root=sudo
            command -v sudo >/dev/null || fail "only root can install what is missing: $missing"
        fi
        say "Installing: ${missing//|/ or }"
        $as_root true || fail "only root can install these"
        local apt="$as_root env DEBIAN_FRONTEND=noninteractive apt-get -qq -y
            -o APT::Status-Fd=1 -o DPkg::Lock::Timeout=300 --no-install-recommends"
        {
            step "Reading the lists of packages" $apt update &&
                missing=$(available_of $missing) &&
                step "Fetching packages" $apt install --download-only $missing
        } 9>&- || fail "could not fetch the packages. Is there a network? See $log"
        step "Installing packages" $apt install $missing 9>&- ||
            fail "could not install the packages; see $log"
    fi
    for tool in cmake ninja c++ pkg-config python3 mipsel-linux-gnu-gcc; do
        command -v $tool >/dev/null || fail "needs $tool, which is not installed"
    done
}
missing_of() {
    local installed package missing=()
    installed="|$(dpkg-query -W -f '${db:Status-Status} ${Package}\n' ${@//|/ } 2>/dev/null |
        sed -n 's/^installed //p' | tr '\n' '|')"
    for package in "$@"; do
        [[ $installed = *"|${package%|*}|"* || $installed = *"|${package#*|}|"* ]] ||
            missing+=("$package")
    done
    echo "${missing[*]}"
}
available_of() {
    local package
    for package in "$@"; do
        apt-cache show "${package%|*}" >/dev/null 2>&1 && echo "${package%|*}" ||
            echo "${package#*|}"
    done
}

make_bios() {
    make_once bios/openbios.bin "$(checksum_of bios/build.py bios/openbios.toml bios/source tools/guest)" \
        "Making the built-in BIOS" started python3 bios/build.py
}

demo_disc=$build/demo/demo.cue
demo_config=demo/game.toml

make_demo_disc() {
    make_once $demo_disc "$(checksum_of demo tools/guest)" \
        "Making the demonstration game and its disc" started python3 demo/build.py $build/demo
}

# disc_files DISC: names, sizes and times of an image and of the files that its CUE sheet names.
disc_files() {
    local files=("$1") track
    if [[ ${1,,} = *.cue ]]; then
        while IFS= read -r track; do
            files+=("$(dirname "$1")/$track")
        done < <(sed -nE 's/^\s*FILE\s+"?([^"]*[^" ])"?\s+\S+\s*$/\1/Ip' "$1")
    fi
    stat -L -c '%n %s %Y' "${files[@]}" 2>/dev/null
}

translate() { python3 tessarune/tessarune_cli.py generate --project-root . "$@"; }
# What translated code depends on beside the disc.
recompiler_inputs() { checksum_of tessarune/tessarune_cli.py tessarune/recompiler bios/openbios.*; }

# generate_code CONFIG DISC: the disc's program and the BIOS as C code.
generate_code() {
    # The launcher's first-run set-up writes into the same folders.
    local mark=$build/made/generated:SCUS_977.31_dispatch.c
    [ -z "$(find generated tessarune/generated -maxdepth 1 -name '*.c' -newer "$mark" 2>/dev/null)" ] ||
        rm "$mark"
    make_once generated/SCUS_977.31_dispatch.c \
        "$(recompiler_inputs) $(checksum_of "$1" game.functions) $(disc_files "$2")" \
        "Translating the game's code" translate --config "$1" --disc "$2"
}

selftest=generated/selftest

# The self-test's disc and its code.
make_selftest() {
    make_once $selftest/selftest.cue "$(checksum_of tests/guest/selftest tools/guest)" \
        "Making the self-test" started python3 tests/guest/selftest/make_disc.py $selftest
    make_once $selftest/SCUS_977.31_dispatch.c "$(recompiler_inputs) $(disc_files $selftest/selftest.cue)" \
        "Translating the self-test" translate --config $selftest/game.toml \
        --disc $selftest/selftest.cue
}

# begin_building: what needs no game compiles while the game is being made. Only a first build gains by that.
# build_targets stops it, goes on from there, and tells what is wrong: nobody reads the words of this one.
begin_building() {
    ! [ -e build-$preset/build.ninja ] || return 0
    (
        trap exit TERM # behind cmake, so that it leaves no half of a configuration
        cmake --fresh --preset $preset &&
            exec ninja -C build-$preset ${CMAKE_BUILD_PARALLEL_LEVEL:+-j$CMAKE_BUILD_PARALLEL_LEVEL} runtime
    ) &>$build/made/first_build.log &
    first_build=$!
    trap 'kill $first_build 2>/dev/null || true' EXIT
}
end_first_build() {
    [ -n "${first_build:-}" ] || return 0
    kill $first_build 2>/dev/null || true # it may be done
    wait $first_build || true
    trap - EXIT
    first_build=
}

# build_targets [TARGET...]: without one, everything.
build_targets() {
    end_first_build
    # A folder that was moved or copied knows its old place.
    if ! [ -e build-$preset/build.ninja ] ||
        ! grep -qFx "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" build-$preset/CMakeCache.txt; then
        step "Configuring the build" started cmake --fresh --preset $preset ||
            fail "could not configure the build; see $log"
    fi
    NINJA_STATUS='[%p] ' step "Building" cmake --build --preset $preset ${1:+--target "$@"} || {
        grep -m 20 -A 8 -E 'FAILED|error' $log >&2 || tail -n 20 $log >&2
        fail "the build failed; all of it stands in $log"
    }
}
