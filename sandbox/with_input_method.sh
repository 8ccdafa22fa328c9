#!/bin/bash
# Runs a program on a screen of its own, as a player who has just set up an input method.
#
#   with_input_method.sh PROGRAM [ARGUMENT...]
[ "$1" != --help ] || exec sed -n '2,/^[^#]/s/^# \?//p' "$0"
HOME=$(mktemp -d)
export HOME XDG_RUNTIME_DIR=$HOME NO_AT_BRIDGE=1
unset XDG_CONFIG_HOME XDG_CACHE_HOME XDG_DATA_HOME IBUS_ADDRESS
trap 'rm -rf "$HOME"' EXIT
"$(dirname "$0")/on_screen.sh" dbus-run-session -- bash -c '
  ibus-daemon --panel disable > "$HOME/ibus.log" 2>&1 8>&- 9>&- &
  "$@" >&8 2>&9 8>&- 9>&-
  code=$?
  kill $!
  wait
  exit $code' bash "$@" 8>&1 9>&2 > "$HOME/desktop.log" 2>&1
code=$?
[ -e "$HOME/ibus.log" ] || cat "$HOME/desktop.log" >&2  # there was no desktop
exit $code
