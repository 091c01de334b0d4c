# Phones and emulators: one file a device, named by its serial: its state, whether it has booted, its model, its AVD
# ("-" for a phone) and the number of its connection.
if [ "$1" = devices ]; then
  printf 'List of devices attached\n'
  for file in "$state"/devices/*; do
    [ -e "$file" ] || continue
    read -r connected booted model avd connection < "$file"
    [ "$connected" = no-permissions ] &&
      connected='no permissions (user in plugdev group; are your udev rules wrong?); see [http://developer.android.com/tools/device.html]'
    printf '%-22s %s product:x model:%s device:x transport_id:%s\n' "$(basename "$file")" "$connected" "$model" "$connection"
  done
  printf '\n'
  exit 0
fi
[ "$1" = -s ] || { echo "adb: unknown command $1" >&2; exit 1; }
file="$state/devices/$2"
[ -e "$file" ] || { echo "adb: device '$2' not found" >&2; exit 1; }
read -r connected booted model avd connection < "$file"
[ "$avd" = - ] && avd=
serial=$2
shift 2
[ -e "$state/silent-$serial" ] && exec sleep 600
# The lines of a log from a time on, with all of that millisecond.
from() { awk -v time="$1" '$1 " " $2 >= time' "$2" 2> /dev/null; }
case "$*" in
  # Busy, it does not say it.
  'emu avd name') [ -e "$state/busy-$serial" ] && exit 1; printf '%s\r\nOK\r\n' "$avd" ;;
  'emu kill') rm "$file"; echo 'OK: killing emulator, bye bye' ;;
  'shell getprop sys.boot_completed') [ -e "$state/getprop.fails" ] && exit 1; echo "$booted" ;;
  'shell getprop ro.product.cpu.abilist') echo arm64-v8a,armeabi-v7a ;;
  # The app's process is a number in a file of its own.
  'shell pidof -s '*) cat "$state/process" 2> /dev/null || exit 1 ;;
  'shell cmd package resolve-activity --brief -c android.intent.category.LAUNCHER '*)
    [ -e "$state/no-activity" ] && { echo 'No activity found'; exit 0; }
    [ -e "$state/activities" ] && { echo 'android/com.android.internal.app.ResolverActivity'; exit 0; }
    printf 'priority=0 preferredOrder=0 match=0x108000 specificIndex=-1 isDefault=true\n%s/.Main\n' "$8" ;;
  'shell cmd package query-activities --brief -c android.intent.category.LAUNCHER '*)
    cat "$state/activities" 2> /dev/null || echo 'No activities found' ;;
  'shell am start -n '*)
    [ -e "$state/no-start" ] && { echo 'Error: Activity class does not exist.'; exit 0; }
    echo "Starting: Intent { cmp=$5 }"
    echo "$(date '+%m-%d %H:%M:%S.%3N')  1  1 I am_proc_start: [0,100,10217,${5%%/*},next-top-activity,{$5}]" >> "$state/starts"
    # A file "dies" is what the app says before it ends at once.
    if [ -e "$state/dies" ]; then mv "$state/dies" "$state/log-100"; rm -f "$state/process"; else echo 100 > "$state/process"; fi ;;
  'exec-out screencap -p') cat "$state/screen.png" 2> /dev/null || cat "$tools/screen.png" ;;
  'shell uiautomator dump '*)
    [ -e "$state/views.xml" ] || { echo 'ERROR: could not get idle state.'; exit 1; }
    cp "$state/views.xml" "$state/dump.xml" ;;
  'exec-out cat '*) cat "$state/dump.xml" ;;
  'shell rm -f /data/local/tmp/tarvik-ui.xml') rm -f "$state/dump.xml" ;;
  'logcat -d -b events -s am_proc_start') cat "$state/starts" 2> /dev/null ;;
  'logcat -d --pid '*) from "$6" "$state/log-$4" ;;
  'shell log -t CertInstaller '*) touch "$state/ca-installed" ;;
  'logcat -T '*CertInstaller*)
    until [ -e "$state/ca-installed" ]; do sleep 0.1; done
    echo 'D/CertInstaller( 1): has ca cert? true'
    exec sleep 600 ;;
  'logcat '*)
    [ -e "$state/old-logcat" ] && [ "$2" = --pid ] && { echo 'logcat: unrecognized option --pid'; exit 1; }
    # Whoever hears it can end it.
    echo $$ > "$state/reader"
    echo '--------- beginning of main'
    # Without "-T" it begins with the first line.
    [ "$2 $4" = '--pid ' ] && cat "$state/log-$3" 2> /dev/null
    # An app says something whenever somebody begins to read, and what it said before is told again from a time on.
    said="$state/said-$3"
    before=$(cat "$said" 2> /dev/null | wc -l)
    [ "$5" != 1 ] && [ "$5" ] && from "$5" "$said"
    echo "01-02 03:04:05.$((678 + before))  1  1 I App: said by $3" | tee -a "$said"
    exec sleep 600 ;;
  get-state) echo "$connected" ;;
  # How it is held, a file may say.
  'shell dumpsys window displays') echo "    init=1080x2400 420dpi cur=$(cat "$state/held" 2> /dev/null || echo 1080x2400) app=1x1" ;;
  'shell screenrecord --help')
    echo 'Options:'
    echo '--time-limit TIME'
    echo '    Set the maximum recording time, in seconds. Default is 180.'
    if [ -e "$state/endless" ]; then echo '    Set to 0 to remove the time limit.'; fi ;;
  'exec-out screenrecord '*) exec "$node" "$tools/screen.js" stream "$state" "$serial" "$5" ;;
  # What is written to it runs as on the device: a shell takes the quotes off, and the screen answers. It ends with the
  # connection.
  shell)
    (while holds "$serial" "$connection" && kill -0 $$; do sleep 0.1; done; kill $$) < /dev/null > /dev/null 2>&1 &
    # A file "slow" makes it an old phone.
    input() {
      [ -e "$state/slow" ] && sleep 0.3
      line="${avd:-$serial}"
      for word; do line="$line <$word>"; done
      printf '%s\n' "$line" >> "$state/typed"
    }
    while read -r line; do eval "$line"; done ;;
  # Only an emulator without a shop lets anybody be root.
  'shell su 0 id -u') [ -e "$state/rooted" ] && echo 0 || { echo 'su: not found' >&2; exit 127; } ;;
  'shell su 0 sh '*) echo trusted ;;
  # Its own disk is a folder. "exec" keeps the process id that the line has written down.
  'shell '*/sdcard/* | 'shell '*/data/local/tmp/*)
    # A refusal comes at once, however long the recorder takes to begin here.
    case "$2 $(cat "$state/screen-$serial" 2> /dev/null || cat "$state/screen" 2> /dev/null)" in
      *screenrecord*' refuses') echo 'Unable to get output buffers (err=-38)'; exit 1 ;;
    esac
    disk="$state/disk-$serial"
    mkdir -p "$disk/sdcard" "$disk/data/local/tmp"
    eval "$(echo "$2" | sed "s#/sdcard/#$disk/sdcard/#g; s#/data/local/#$disk/data/local/#g
      s#screenrecord#'$node' '$tools/screen.js' record '$state' '$serial'#")" ;;
  'pull /sdcard/'*)
    [ -e "$state/disk-$serial$2" ] || { echo "adb: error: failed to stat remote object '$2'" >&2; exit 1; }
    # It comes to a halt on the way, until it is ended.
    [ -e "$state/stuck-pull" ] && { head -c 99 "$state/disk-$serial$2" > "$3"; echo $$ > "$state/stuck-pull"; exec sleep 600; }
    cp "$state/disk-$serial$2" "$3" && echo "$2: 1 file pulled" ;;
  # What leads its traffic elsewhere: a setting, and ports that it forgets with its cable.
  'shell settings get global http_proxy') cat "$state/proxy-$serial" 2> /dev/null || echo null ;;
  'shell settings put global http_proxy '*)
    [ -e "$state/locked-$serial" ] && {
      printf '\nException occurred while executing '"'put'"':\njava.lang.SecurityException: Permission denial\n' >&2
      exit 255
    }
    echo "$6" > "$state/proxy-$serial" ;;
  'reverse --list') cat "$state/ports-$serial" 2> /dev/null || true ;;
  'reverse --remove '* | 'reverse tcp:'*)
    ports="$state/ports-$serial"
    port=$2
    [ "$port" = --remove ] && port=$3
    left=$(grep -v " $port " "$ports" 2> /dev/null)
    [ "$2" = --remove ] || left="${left:+$left
}UsbFfs $2 $3"
    if [ "$left" ]; then echo "$left" > "$ports"; else rm -f "$ports"; fi ;;
  'push '*) mkdir -p "$state/disk-$serial$(dirname "$3")" && cp "$2" "$state/disk-$serial$3" && echo '1 file pushed' ;;
  'shell am start -a '*) ;;
  "shell date '+%m-%d %H:%M:%S.000'") date '+%m-%d %H:%M:%S.000' ;;
  *) echo "adb: unknown command $*" >&2; exit 1 ;;
esac
