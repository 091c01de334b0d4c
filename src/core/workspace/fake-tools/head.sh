# Every tool begins like this. "$state" is the folder of its files.
printf '%s\n' "$(basename "$0") $*" >> "$state/calls"
[ -e "$state/$(basename "$0").hangs" ] && exec sleep 600
if [ -e "$state/$(basename "$0").fails" ]; then cat "$state/$(basename "$0").fails" >&2; exit 1; fi

# Whether a device is still the one that had this connection: another emulator may have its port by now.
holds() { read -r _ _ _ _ now < "$state/devices/$1" && [ "$now" = "$2" ]; } 2> /dev/null
