#!/bin/sh
# Compares what the library exports for one engine with what the headers declare.
#   symbols_test.sh <nm> <library> <engine> <source of the engine>...
set -e
nm=$1 library=$2 engine=$3
shift 3
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
cd "$(dirname "$0")/../src"

labels() { # <header>...
    [ $# -eq 0 ] || grep -ohE 'KAV_SYMBOL\([A-Za-z]\w*\)' "$@" | sed 's/.*(\(.*\))/\1/' | sort -u
}

labels $(find . -name '*.h' ! -name engine.h) > "$work/declared"

# An engine has what its sources define, and whatever stands in a header beside one of its sources.
headers=$(for source; do header=${source%.cpp}.h; [ ! -f "$header" ] || echo "$header"; done)
{
    labels $headers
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
