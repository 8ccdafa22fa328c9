#!/bin/bash
# Runs a program on a virtual screen of its own. The screen is not reset when its last window closes.
#
#   on_screen.sh PROGRAM [ARGUMENT...]
[ "$1" != --help ] || exec sed -n '2,/^[^#]/s/^# \?//p' "$0"
folder=$(mktemp -d)
export XAUTHORITY=$folder/keys
key=$(mcookie)
xauth -q add :0 . "$key" 2> "$folder/log"  # the server takes it whatever its own number is
mkfifo "$folder/number"
Xvfb -displayfd 3 -screen 0 1280x800x24 -noreset -nolisten tcp -auth "$XAUTHORITY" \
  3> "$folder/number" < /dev/null >> "$folder/log" 2>&1 &
trap "kill $!; wait $!; rm -rf '$folder'" EXIT
read -r number < "$folder/number" || { cat "$folder/log" >&2; exit 1; }
xauth -q add ":$number" . "$key"
DISPLAY=:$number "$@"
