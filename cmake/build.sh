# Sourced by ./play, ./test and .ci/run.

# Uses Debian's tools, which install_packages.sh has installed, whatever the user's environment prefers.
configure() {  # preset
    local log=build/$1.log cmake=(env -i HOME="${HOME-}" PATH=/usr/bin:/bin cmake --preset "$1")
    mkdir -p build
    # Forget a configuration that failed, or whose compiler came from the environment. One chosen with -D is kept.
    if [ ! -e "build/$1/build.ninja" ] ||
        grep '^CMAKE_CXX_COMPILER:FILEPATH=' "build/$1/CMakeCache.txt" | grep -qv '=/usr/bin/[cg]++$'; then
        cmake+=(--fresh)
    fi
    # CMake refuses a build folder that was moved or copied with the project.
    "${cmake[@]}" >"$log" 2>&1 ||
        { grep -q 'is different than the directory' "$log" && "${cmake[@]}" --fresh >"$log" 2>&1; } ||
        { cat "$log"; exit 1; }
}

# Builds targets of a preset: with progress, and without a word when there is nothing to do.
build() {  # preset, targets
    local preset=$1
    shift
    configure "$preset"
    /usr/bin/cmake --build --preset "$preset" --target "$@" | {
        local line percent shown=
        while IFS= read -r line; do
            if [[ ! $line =~ ^\[([0-9]+)/([0-9]+)\]\  ]]; then
                [ "$line" = 'ninja: no work to do.' ] || echo "$line"
            elif [ "${BASH_REMATCH[1]}" != 0 ]; then
                percent=$((100 * BASH_REMATCH[1] / BASH_REMATCH[2]))
                [ -n "$shown" ] || echo "Building; the first time this takes a few minutes."
                if [ -t 1 ]; then
                    printf '%s %%\r' "$percent"
                elif [ "${shown:-0}" -lt $((percent / 10)) ]; then
                    echo "$percent %"
                fi
                shown=$((percent / 10))
            fi
        done
        [ ! -t 1 ] || printf '\e[K'
    }
}
