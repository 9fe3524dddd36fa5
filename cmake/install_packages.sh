# Sourced by ./test, ./play and .ci/run. Installs missing packages from Debian.
boost=libboost-dev
! grep -q '^VERSION_CODENAME=bookworm' /etc/os-release || boost=libboost1.81-dev  # the other is too old there
packages=(g++ cmake ninja-build $boost nlohmann-json3-dev libssl-dev libglm-dev libgtest-dev libgmock-dev
    libbenchmark-dev libbullet-dev liblua5.4-dev pkgconf ccache mold
    libsdl2-dev libepoxy-dev libpng-dev libgl1 libegl1 libegl-mesa0 libglx-mesa0 libgl1-mesa-dri
    libimgui-dev fonts-quicksand libopenal-dev curl libcurl4-openssl-dev ca-certificates
    libsqlite3-dev sqlite3)
packages+=("${extra_packages[@]}")  # set by the sourcing script, if it needs more

missing=()
for package in "${packages[@]}"; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q '^install ok installed$' || missing+=("$package")
done
if [ ${#missing[@]} -gt 0 ]; then
    echo "Installing ${missing[*]} with all that they need. This can take some minutes."
    by_hand="apt-get update && apt-get install -y --no-install-recommends ${missing[*]}"
    as_root=
    [ "$(id -u)" = 0 ] || as_root=sudo
    log=$(mktemp)
    waiting=$'Waiting for another installation, such as Debian\'s daily update.\n'
    until $as_root env DEBIAN_FRONTEND=noninteractive LC_ALL=C sh -c "$by_hand" >"$log" 2>&1; do
        grep -q 'Could not get lock' "$log" || {
            tail -n 5 "$log"
            printf '\nThe packages could not be installed. Check the network, or run this as root and then start again:\n'
            printf '%s\nThe whole output is in %s\n' "$by_hand" "$log"
            exit 1
        }
        printf %s "$waiting"
        waiting=
        sleep 5  # apt itself waits for some of its locks, but not for that of an update
    done
    rm -f "$log"
fi

foreign=$(find build ! -user "$(id -u)" ! -writable -printf '%p belongs to %u' -quit 2>/dev/null || true)
if [ -n "$foreign" ]; then
    printf '%s, perhaps since a start with sudo. Run this, then start again:\nsudo chown -R %s %q\n' \
        "$foreign" "$(id -un)" "$PWD"
    exit 1
fi
