#!/bin/bash
# Plays the examples, one after the other, each against a local platform of its own.
#
#   play.sh BUILD_FOLDER
set -euo pipefail
cd "$(dirname "$0")/.."
build=$(realpath "$1")
export PATH=$build/examples:$PATH

show() { printf '\n\033[1m%s\033[0m (examples/%s.cpp)\n' "$2" "$1"; }
failed=0
platform() {  # LOG PLATFORM_ARGUMENT...
  sandbox/local_platform.py --library "$build/orva/liborva.so" --log "$build/$1.log" "${@:2}" || failed=$?
  [ $failed -ne 130 ] || exit 130  # interrupted by the keyboard
}
launcher="launcher '{library}' {web} sandbox/overlay.py"

show first "The smallest game"
platform first -- first {library} {web}/pictures/title.png
show sign_in "The player signs in"
platform sign_in -- sign_in {library}
show shop "The player buys lanterns and a map"
platform shop -- shop {library} {web}/files/20000000/music
show works "The player shares a picture"
platform works -- works {library}
show saves "The player continues on another machine"
platform saves --no-game-pipe -- bash -euo pipefail -c "
  $launcher '{folder}/desktop' 3600 saves '{library}'
  echo '  And on the other machine:'
  $launcher '{folder}/laptop' 3600 saves '{library}' | tee '{folder}/said'
  grep -q 'goes on with' '{folder}/said'"
show page "A page in the game, and a notice above it"
platform page --no-game-pipe -- sh -c "$launcher '{folder}' 8 page '{library}' {web}/web/lanterns.html"
show text_input "Text with an input method"
platform text_input --no-game-pipe -- sh -c "$launcher '{folder}' 3600 text_input '{library}'"
exit $failed
