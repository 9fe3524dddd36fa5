# Sourced by ./play, ./test and .ci/run.

configure() {  # preset
    local log=build/$1.log
    mkdir -p build
    # CMake refuses a build folder that was moved or copied with the project.
    cmake --preset "$1" >"$log" 2>&1 ||
        { grep -q 'is different than the directory' "$log" && cmake --preset "$1" --fresh >"$log" 2>&1; } ||
        { cat "$log"; exit 1; }
}

# Builds targets of a preset: with progress, and without a word when there is nothing to do.
build() {  # preset, targets
    local preset=$1
    shift
    configure "$preset"
    cmake --build --preset "$preset" --target "$@" | {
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
