#!/bin/bash
# Plays the examples as a person would, on a virtual screen, and saves pictures of it.
#
#   player.sh PICTURES PROGRAM [ARGUMENT...]
[ "$1" != --help ] || exec sed -n '2,/^[^#]/s/^# \?//p' "$0"
pictures=$1
shift

is_seen() { W=$(xdotool search --onlyvisible --name "^$1$" 2> /dev/null | tail -1) && [ "$W" ]; }  # a window
see() { until is_seen "$1"; do sleep 0.1; done; }
see_light() {  # at a place of the window
  until [ "$(import -window "$W" png:- | convert - -crop "1x1+$1+$2" -format '%[fx:round(mean)]' info:)" = 1 ]; do
    sleep 0.1
  done
}
keep() {  # saves a picture once all is drawn, without the black border
  sleep 0.5
  import -window root png:- | convert - -trim +repage "$pictures/$1.png"
}
click() { xdotool mousemove --window "$W" "$1" "$2" sleep 0.3 click 1; }

sign_in() {
  see 'Welcome back'
  until [ "$(xdotool getwindowfocus)" = "$W" ]; do sleep 0.1; done
  keep login
  xdotool key Return
}
click_in_page() {
  see Lanterns
  see_light 614 130
  click 774 290
  keep page
  see 温馨提示
  keep notice
  click 120 160
  see Lanterns
  click 774 460
}
write_chinese() {
  see Wishes
  ibus engine libpinyin
  until is_seen Candidates; do  # the input method needs a while at first, and the game gets the letters
    xdotool type n
    sleep 0.5
  done
  while is_seen Candidates; do
    xdotool key Escape
    sleep 0.5
  done
  xdotool key --repeat 20 BackSpace
  xdotool type --delay 200 nihao
  keep candidates
  xdotool key space type --delay 200 ,shijie
  xdotool key space
  keep text
  xdotool key Return
}

mkdir -p "$pictures"
rm -f "$pictures"/{login,page,notice,candidates,text}.png
(sign_in; click_in_page; write_chinese) &
player=$!
timeout -k 5 300 "$@"
code=$?
if kill $player 2> /dev/null && [ $code -eq 0 ]; then
  echo "player.sh: he still waits for something to see" >&2
  exit 1
fi
[ $code -eq 0 ] && printf '\nWhat the player saw:\n' && ls "$pictures"/{login,page,notice,candidates,text}.png
exit $code
