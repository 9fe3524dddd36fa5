# Sourced by ./play, ./test and .ci/run.

# Runs a function or a builtin while no other start of these scripts installs or builds here. Two compilers that write
# the same precompiled header damage it, also in ccache.
in_turn() (  # function, arguments
    exec 9<.
    flock --nonblock 9 || { echo "Waiting for another ./play or ./test, which is installing or building."; flock 9; }
    "$@" 9>&-  # the shell keeps the lock, and no program inherits it
)

# Uses Debian's tools, which install_packages.sh has installed, whatever the user's environment prefers.
configure() {  # preset
    local log=build/$1.log cache=build/$1/CMakeCache.txt
    local cmake=(env -i HOME="${HOME-}" PATH=/usr/bin:/bin cmake --preset "$1")
    mkdir -p build
    # Forget a configuration that failed, whose compiler came from the environment, or that names a file which is gone,
    # such as the ninja of another package manager. One with a compiler chosen with -D is kept.
    if [ ! -e "build/$1/build.ninja" ] || { grep -q '^CMAKE_CXX_COMPILER:FILEPATH=' "$cache" &&
        ! { grep -q '^CMAKE_CXX_COMPILER:.*=/usr/bin/[cg]++$' "$cache" &&
            sed -n 's|^[^:]*:FILEPATH=/|/|p' "$cache" | xargs -d '\n' ls >/dev/null 2>&1; }; }; then
        cmake+=(--fresh)
    elif [ "$1" != lint ] && [ -z "$(find CMakeLists.txt CMakePresets.json cmake -newer "build/$1/build.ninja")" ] &&
        grep -qFx "CMAKE_HOME_DIRECTORY:INTERNAL=$(pwd -P)" "$cache"; then
        # Ninja configures again for a new source (the preset lint is never built), but in the user's environment, where
        # a changed CMakeLists.txt could find foreign libraries. While CMake configures, no ctest can read the list of
        # tests, and another ./test may just be starting them.
        return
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
