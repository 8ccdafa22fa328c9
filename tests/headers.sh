#!/bin/bash
# headers.sh FOLDER: games have compilers and settings of their own. Each header below the folder must
# do alone, and all of them together, without a warning.
set -euo pipefail
cd "$1"

check() {  # COMPILER STANDARD HEADER...
  printf '#include "%s"\n' "${@:3}" |
    "$1" -std="$2" -fsyntax-only -I . -Wall -Wextra -Wpedantic -Wconversion -Wshadow -Werror \
      -fno-rtti -fno-exceptions -x c++ - || { echo "$*" >&2; exit 1; }
}

for header in orva/*.h; do check g++ c++17 "$header"; done
for compiler in g++ $(command -v clang++ || true); do
  for standard in c++17 c++20 c++2b; do check "$compiler" "$standard" orva/*.h; done
done
