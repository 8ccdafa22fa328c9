#!/bin/bash
# Runs a game, for a minute at most, and says yes when it asks whether the player signs in. PICTURE gets
# what was on the screen.
#
#   player.sh PICTURE GAME [ARGUMENT...]
picture=$1
shift
fail() { echo "player.sh: $*" >&2; exit 1; }
sign_in() {
  for _ in $(seq 300); do
    if xdotool search --onlyvisible --name '^Welcome back$' > /dev/null 2>&1; then
      sleep 0.3  # until it is drawn
      import -window root "$picture"
      exec xdotool key Return
    fi
    sleep 0.1
  done
}
rm -f "$picture"
sign_in &
timeout -k 5 60 "$@"
code=$?
kill $! 2> /dev/null
[ $code -ne 124 ] || fail "the game has not ended within a minute"
[ $code -eq 0 ] || exit $code
[ -s "$picture" ] || fail "there is no picture of the login window"
