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

# Runs a command silently. If it fails, prints the end of its output and the advice, and ends the script.
install_or_advise() {  # advice, command
    local advice=$1 log
    shift
    log=$(mktemp)
    "$@" >"$log" 2>&1 || { tail -n 5 "$log"; printf '\n%s\nThe whole output is in %s\n' "$advice" "$log"; exit 1; }
    rm -f "$log"
}

missing=()
for package in "${packages[@]}"; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q '^install ok installed$' || missing+=("$package")
done
if [ ${#missing[@]} -gt 0 ]; then
    echo "Installing ${missing[*]} with all that they need. This can take some minutes."
    by_hand="apt-get update && apt-get install -y --no-install-recommends ${missing[*]}"
    as_root=
    [ "$(id -u)" = 0 ] || as_root=sudo
    install_or_advise "The packages could not be installed. Check the network, or run this as root and then start again:
$by_hand" $as_root env DEBIAN_FRONTEND=noninteractive sh -c "$by_hand"
fi

node=$(node --version || true)
if [[ ! $node =~ ^v([0-9]+) || ${BASH_REMATCH[1]} -lt 16 ]]; then
    echo "$(command -v node) is version ${node:-unknown}, but the player services need Node 16 or later."
    exit 1
fi

services=local/player_services
foreign=$(find build $services/node_modules ! -user "$(id -u)" ! -writable -printf '%p belongs to %u' -quit \
    2>/dev/null || true)
if [ -n "$foreign" ]; then
    printf '%s, perhaps since a start with sudo. Run this, then start again:\nsudo chown -R %s %q\n' \
        "$foreign" "$(id -un)" "$PWD"
    exit 1
fi

# The emulators behind the player service. The copy of the lock file shows what was installed last.
if ! cmp -s $services/package-lock.json $services/node_modules/.installed; then
    echo "Installing the packages of $services"
    install_or_advise "The packages of $services could not be installed from npm. Check the network, then start again." \
        npm ci --prefix $services --fetch-retry-mintimeout 1000 --fetch-retry-maxtimeout 5000
    cp $services/package-lock.json $services/node_modules/.installed
fi
