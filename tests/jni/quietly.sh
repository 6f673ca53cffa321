#!/bin/sh
# Runs a test, and shows what it writes to the error stream without the library's own log: the times of thousands
# of steps would bury the report of a failure. The file keeps all of it. A second run in one folder waits.
#   quietly.sh <file> <command>...
log=$1
shift
exec 9>>"$log"
flock 9
"$@" 2>"$log" 9>&-
status=$?
grep -aEv '^([a-z0-9_]+/kav_zlv3|KavoriZelvan3 JNI:)' "$log" >&2
exit $status
