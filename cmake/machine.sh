# What run and test share: packages, the preset that fits this machine, builds. They stand in the project's folder.

native=portable
! grep -q avx512dq /proc/cpuinfo || native=linux

install_packages() {
    local wanted=(g++ g++-multilib cmake ninja-build googletest libbenchmark-dev:i386 g++-mingw-w64-i686-posix wine wine32:i386)
    dpkg -s "${wanted[@]}" >/dev/null 2>&1 && return
    echo "Installing packages ..."
    local root=()
    [ "$(id -u)" = 0 ] || root=(sudo)
    "${root[@]}" dpkg --add-architecture i386
    "${root[@]}" apt-get update -qq
    DEBIAN_FRONTEND=noninteractive "${root[@]}" apt-get install -y -qq --no-install-recommends "${wanted[@]}" >/dev/null
}

build() {
    local preset=$1
    shift
    cmake --preset "$preset" >/dev/null
    cmake --build --preset "$preset" "$@"
}

# Wine's first start fills its folder and takes long: before the tests, so that none of them waits for it.
prepare_wine() {
    export WINEPREFIX=$PWD/build/wine WINEDEBUG=-all
    mkdir -p "$WINEPREFIX"
    wineboot -i >/dev/null 2>&1
}
