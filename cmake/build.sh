# Sourced by ./play and ./test.

# Builds targets of a preset: with progress on a terminal, and without a word when there is nothing to do.
build() {  # preset, targets
    local preset=$1
    shift
    mkdir -p build
    cmake --preset "$preset" >"build/$preset.log" || { cat "build/$preset.log"; exit 1; }
    cmake --build --preset "$preset" --target "$@" | {
        local line isBuilding=
        while IFS= read -r line; do
            case $line in
                '[0/'* | 'ninja: no work to do.') ;;
                '['[0-9]*)
                    [ -n "$isBuilding" ] || echo "Building; the first time this takes a few minutes."
                    isBuilding=yes
                    [ ! -t 1 ] || printf '%s\r' "${line%%]*}]" ;;
                *) echo "$line" ;;
            esac
        done
        [ ! -t 1 ] || printf '\e[K'
    }
}
