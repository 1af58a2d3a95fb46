#!/usr/bin/env bash
# exports.sh LIBRARY: whether it exports exactly the names listed in exports/.
set -euo pipefail
cd "$(dirname "$0")/.."
case $1 in
    *.dll) exported=$(i686-w64-mingw32-objdump -p "$1" | sed -n '/Name Pointer\] Table/,/^$/s/^\t\[.*\] //p') ;;
    *) exported=$(nm -D --defined-only "$1" | sed -n 's/.* T //p')
        exported+=$'\n'$(sed -n 's/^    //p' frame/forwarders.def) ;;  # the names of the core, which only Windows has twice
esac
if ! diff <(sort exports/*.txt) <(sort <<<"$exported"); then
    echo "Names after '<' are missing from the library, those after '>' from exports/."
    exit 1
fi
