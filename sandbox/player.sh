#!/bin/bash
# Runs a game, and says yes when it asks whether the player signs in. PICTURE gets what was on the screen.
#
#   player.sh PICTURE GAME [ARGUMENT...]
picture=$1
shift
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
sign_in &
"$@"
code=$?
kill $! 2> /dev/null
exit $code
