#!/bin/sh
# Compares the natives that the Java class declares with what the library exports, by name and by type.
#   natives_test.sh <compiler> <nm> <library> <the header that javac has made of the class> <JDK>
set -eu
compiler=$1 nm=$2 library=$3 header=$4 jdk=$5
root=$(cd "$(dirname "$0")/../.." && pwd)
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
export LC_ALL=C

"$nm" -D --defined-only "$library" | sed 's/.* //' | sort > "$work/exported"
grep -o 'Java_\w*' "$header" | sort > "$work/declared"
grep '^Java_' "$work/exported" | diff "$work/declared" -

if grep -E '^(AndroidBitmap|__android)_' "$work/exported"; then
    echo "These stand-ins would take the place of Android's own functions."
    exit 1
fi

# A virtual machine finds a native by its name alone. The compiler refuses a second type for it.
grep -lZ '^KAV_NATIVE' "$root"/src/jni/*.cpp | xargs -0 "$compiler" -std=gnu++20 -fsyntax-only \
    -include "$header" -I"$root/src" -I"$root/include" -isystem "$jdk/include" -isystem "$jdk/include/linux"
