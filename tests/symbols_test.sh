#!/bin/sh
# Compares what the library exports for one engine with what the headers declare.
#   symbols_test.sh <compiler> <nm> <library> <engine> <source of the engine>...
set -e
compiler=$1 nm=$2 library=$3 engine=$4
shift 4
root=$(cd "$(dirname "$0")/.." && pwd)
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
export LC_ALL=C

# Every label of the headers that stand beside the sources: "<name> <source with the header's name>".
for source; do dirname "$source"; done | sort -u | while read -r folder; do
    for header in "$folder"/*.h; do
        [ ! -f "$header" ] || echo "#include \"$header\""
    done
done > "$work/headers.cpp"
"$compiler" -std=gnu++20 -DKAV_ENGINE="$engine" -I"$root/src" -I"$root/include" -E "$work/headers.cpp" | awk '
    /^# [0-9]/ { split($0, part, "\""); source = part[2]; sub(/\.h$/, ".cpp", source); next }
    {
        while (match($0, /"kav_[a-z0-9]*" "_" "[A-Za-z0-9_]*"/)) {
            split(substr($0, RSTART, RLENGTH), part, "\"")
            print part[6], source
            $0 = substr($0, RSTART + RLENGTH)
        }
    }' | sort -u > "$work/labels"
cut -d' ' -f1 "$work/labels" | sort -u > "$work/declared"

# The engine has to export what its sources define, and what the headers beside them declare.
{
    for source; do echo "$source"; done | awk '
        NR == FNR { has[$0] = 1; next }
        substr($0, length($1) + 2) in has { print $1 }' - "$work/labels"
    grep -hE '^[A-Za-z]' "$@" | grep -oE '\w+\(' | tr -d '(' | sort -u | comm -12 - "$work/declared"
} | sort -u > "$work/expected"

"$nm" -D --defined-only "$library" | sed 's/.* //' | sort -u > "$work/exported"
sed -n "s/^${engine}_//p" "$work/exported" > "$work/found"

result=0
report() { # <title> <names>
    [ -z "$2" ] || { echo "$1:" $2; result=1; }
}
[ -s "$work/expected" ] || report "No labels found in" "$work/headers.cpp"
report "Declared, but not exported" "$(comm -23 "$work/expected" "$work/found")"
report "Exported, but not declared" "$(comm -13 "$work/declared" "$work/found")"
# The window sums, the pole blurs and the test for culled nodes have plain names.
plain='is_cull$|poleblur2?$|sum_(hori|vert|diag|anti|sqre)(_u[0-9]+_to_u[0-9]+)?$|box_blur_u[0-9]+$'
report "Exported without an engine's name" "$(grep -vE "^(kav_[a-z0-9]+_|_?kavori_|Java_|jpegRovel_|__|_init$|_fini$|$plain)" "$work/exported")"
exit $result
