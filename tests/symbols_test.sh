#!/bin/sh
# Compares what the library exports for one engine with what the headers declare.
#   symbols_test.sh <compiler> <nm> <library> <engine> <source of the engine>...
set -e
cxx=$1 nm=$2 library=$3 engine=$4
shift 4
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
cd "$(dirname "$0")/../src"

# "<header> <name>" for every label, those that macros make included.
find . -name '*.h' | sed 's/.*/#include "&"/' |
    "$cxx" -E -std=c++20 "-DKAV_ENGINE=$engine" -I. -I../include -x c++ - | awk -v "label=__asm__\\\\(\"$engine\" *\"_\" *\"" '
        /^# [0-9]+ "/ { split($0, part, "\""); header = part[2]; next }
        { while (match($0, label "[A-Za-z0-9_]+")) {
              name = substr($0, RSTART, RLENGTH); sub(/.*"/, "", name); print header, name
              $0 = substr($0, RSTART + RLENGTH) } }' > "$work/labels"
sed 's/.* //' "$work/labels" | sort -u > "$work/declared"

# An engine has what its sources define, and whatever stands in a header beside one of its sources.
{
    for source; do
        header=${source%.cpp}.h
        echo "./${header#"$PWD/"} "
    done | grep -F -f - "$work/labels" | sed 's/.* //'
    grep -hE '^[A-Za-z]' "$@" | grep -oE '\w+\(' | tr -d '(' | sort -u | comm -12 - "$work/declared"
} | sort -u > "$work/expected"

"$nm" -D --defined-only "$library" | sed 's/.* //' | sort -u > "$work/exported"
sed -n "s/^${engine}_//p" "$work/exported" > "$work/found"

result=0
report() { # <title> <names>
    [ -z "$2" ] || { echo "$1:" $2; result=1; }
}
report "Declared, but not exported" "$(comm -23 "$work/expected" "$work/found")"
report "Exported, but not declared" "$(comm -13 "$work/declared" "$work/found")"
report "Exported without an engine's name" "$(grep -vE '^(kav_[a-z0-9]+_|kavori_|Java_|JNI_On|__|_init$|_fini$)' "$work/exported")"
exit $result
