# Functions of ./run, ./test and bench/run: install missing packages, and build.

set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."
export CCACHE_BASEDIR=$PWD CCACHE_NOHASHDIR=1

say() { printf '\n\033[1m== %s\033[0m\n' "$*"; }
fail() { printf '\nfailed: %s\n' "$*" >&2; exit 1; }

install_packages() {
  local missing=() package
  for package in $(cat tools/packages.txt); do
    [ "$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null || true)" = installed ] ||
      missing+=("$package")
  done
  [ ${#missing[@]} -eq 0 ] && return

  say "Installing ${#missing[@]} packages: ${missing[*]}"
  local as_root=() log=build/packages.log
  mkdir -p build
  if [ "$(id -u)" -ne 0 ]; then
    command -v sudo > /dev/null || fail "not root and no sudo; install these packages first: ${missing[*]}"
    as_root=(sudo)
  fi
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive sh -c \
    'apt-get update -q && apt-get install -q -y --no-install-recommends "$@"' sh "${missing[@]}" \
    > $log 2>&1 ||
    { tail -20 $log; fail "the packages could not be installed ($log)"; }
}

# build FOLDER [CMAKE OPTION...]: all, or the $target
build() {
  local folder=$1 log=$1/cmake.log
  shift
  if [ -f "$folder/build.ninja" ]; then
    say "Building in $folder"
  else
    say "Building in $folder, which takes some minutes the first time"
    mkdir -p "$folder"
    cmake -S . -B "$folder" -G Ninja -DCMAKE_COMPILE_WARNING_AS_ERROR=ON "$@" > "$log" 2>&1 ||
      { tail -20 "$log"; fail "CMake found a problem ($log)"; }
  fi
  # The schemas are kept as they are, with imports that they do not need.
  ninja -C "$folder" --quiet "${target:-all}" | { grep -v 'warning: Import .* is unused' || true; } ||
    fail "the build in $folder"
}
