# Shared by ./play and ./check: the Debian packages that the project needs.

packages=(cmake ninja-build ccache g++ mold pkg-config python3
    gcc-mipsel-linux-gnu binutils-mipsel-linux-gnu
    libsdl2-dev libgl-dev libgl1-mesa-dri libfmt-dev libtoml11-dev nlohmann-json3-dev libstb-dev
    libxxhash-dev libimgui-dev libwebp-dev libfreetype-dev libharfbuzz-dev libssl-dev zlib1g-dev
    liblzma-dev libzstd-dev libflac-dev libgtest-dev libgmock-dev
    xvfb xauth xdotool x11-apps)

install_missing_packages() {
    local missing=()
    local package
    for package in "${packages[@]}"; do
        [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] ||
            missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0
    echo "Installing: ${missing[*]}"
    local as_root=
    [ "$(id -u)" = 0 ] || as_root=sudo
    $as_root apt-get update -qq
    DEBIAN_FRONTEND=noninteractive $as_root apt-get install -y -qq --no-install-recommends \
        "${missing[@]}"
}
