#!/bin/bash
# Runs a program on a screen of its own, which nobody sees. That does not begin anew when its last
# window closes.
#
#   on_screen.sh PROGRAM [ARGUMENT...]
exec xvfb-run -a -s "-screen 0 1280x800x24 -noreset" "$@"
