# Sourced by ./test, ./play and .ci/run. Installs missing packages from Debian and npm.
boost=libboost-dev
! grep -q '^VERSION_CODENAME=bookworm' /etc/os-release || boost=libboost1.81-dev  # the other is too old there
packages=(g++ cmake ninja-build $boost nlohmann-json3-dev libssl-dev libglm-dev libgtest-dev libgmock-dev
    libbenchmark-dev libbullet-dev liblua5.4-dev pkgconf ccache mold
    libsdl2-dev libepoxy-dev libpng-dev libgl1 libegl1 libegl-mesa0 libglx-mesa0 libgl1-mesa-dri
    libimgui-dev fonts-quicksand libopenal-dev curl libcurl4-openssl-dev)
packages+=("${extra_packages[@]}")  # set by the sourcing script, if it needs more
# Debian's Node cannot be installed beside another one.
command -v node >/dev/null || packages+=(nodejs)
command -v npm >/dev/null || packages+=(npm ca-certificates)
missing=()
for package in "${packages[@]}"; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q '^install ok installed$' || missing+=("$package")
done
if [ ${#missing[@]} -gt 0 ]; then
    echo "installing ${missing[*]}"
    as_root=
    [ "$(id -u)" = 0 ] || as_root=sudo
    log=$(mktemp)
    { $as_root apt-get update -qq &&
        DEBIAN_FRONTEND=noninteractive $as_root apt-get install -y -qq --no-install-recommends "${missing[@]}"; } \
        >"$log" 2>&1 || { cat "$log"; echo "could not install ${missing[*]}"; exit 1; }
    rm -f "$log"
fi

# The emulators behind the player service. The copy of the lock file shows what was installed last.
services=local/player_services
if ! cmp -s $services/package-lock.json $services/node_modules/.installed; then
    echo "installing the packages of $services"
    log=$(mktemp)
    (cd $services && npm ci) >"$log" 2>&1 || { cat "$log"; echo "could not install the packages of $services"; exit 1; }
    cp $services/package-lock.json $services/node_modules/.installed
    rm -f "$log"
fi
