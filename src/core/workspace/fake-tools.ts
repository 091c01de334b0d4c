/**
 * The platforms' command-line tools for tests: small programs in folders of their own that speak as the real ones
 * do, take their answers from files, note how they were called, and can fail or hang.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';

/** Every tool begins like this. */
const HEAD = `#!/bin/sh
state='STATE'
printf '%s\\n' "$(basename "$0") $*" >> "$state/calls"
[ -e "$state/$(basename "$0").hangs" ] && exec sleep 600
if [ -e "$state/$(basename "$0").fails" ]; then cat "$state/$(basename "$0").fails" >&2; exit 1; fi
`;

const TOOLS = {
  // One file a device, named by its serial: its state, whether it has booted, its model, and its AVD's name.
  'sdk/platform-tools/adb': `
if [ "$1" = devices ]; then
  printf 'List of devices attached\\n'
  for file in "$state"/devices/*; do
    [ -e "$file" ] || continue
    read -r state booted model avd < "$file"
    printf '%-22s %s product:x model:%s device:x transport_id:1\\n' "$(basename "$file")" "$state" "$model"
  done
  printf '\\n'
  exit 0
fi
[ "$1" = -s ] || { echo "adb: unknown command $1" >&2; exit 1; }
file="$state/devices/$2"
[ -e "$file" ] || { echo "adb: device '$2' not found" >&2; exit 1; }
read -r connected booted model avd < "$file"
shift 2
case "$*" in
  'emu avd name') printf '%s\\r\\nOK\\r\\n' "$avd" ;;
  'emu kill') rm "$file"; echo 'OK: killing emulator, bye bye' ;;
  'shell getprop sys.boot_completed') echo "$booted" ;;
  'shell getprop ro.product.cpu.abilist') echo arm64-v8a,armeabi-v7a ;;
  # The app's process is a number in a file of its own.
  'shell pidof -s '*) cat "$state/process" 2> /dev/null || exit 1 ;;
  'shell cmd package resolve-activity --brief -c android.intent.category.LAUNCHER '*)
    [ -e "$state/no-activity" ] && { echo 'No activity found'; exit 0; }
    [ -e "$state/activities" ] && { echo 'android/com.android.internal.app.ResolverActivity'; exit 0; }
    printf 'priority=0 preferredOrder=0 match=0x108000 specificIndex=-1 isDefault=true\\n%s/.Main\\n' "$8" ;;
  'shell cmd package query-activities --brief -c android.intent.category.LAUNCHER '*)
    cat "$state/activities" 2> /dev/null || echo 'No activities found' ;;
  'shell am start -n '*)
    [ -e "$state/no-start" ] && { echo 'Error: Activity class does not exist.'; exit 0; }
    echo "Starting: Intent { cmp=$5 }"
    echo "$(date '+%m-%d %H:%M:%S.%3N')  1  1 I am_proc_start: [0,100,10217,\${5%%/*},next-top-activity,{$5}]" >> "$state/starts"
    # A file "dies" is what the app says before it ends at once.
    if [ -e "$state/dies" ]; then mv "$state/dies" "$state/log-100"; rm -f "$state/process"; else echo 100 > "$state/process"; fi ;;
  'exec-out screencap -p') cat "$state/screen.png" ;;
  'shell uiautomator dump '*)
    [ -e "$state/views.xml" ] || { echo 'ERROR: could not get idle state.'; exit 1; }
    cp "$state/views.xml" "$state/dump.xml" ;;
  'exec-out cat '*) cat "$state/dump.xml" ;;
  'shell rm -f '*) rm -f "$state/dump.xml" ;;
  'logcat -d -b events -s am_proc_start') cat "$state/starts" 2> /dev/null ;;
  'logcat -d --pid '*) cat "$state/log-$4" 2> /dev/null ;;
  'logcat '*)
    [ -e "$state/old-logcat" ] && [ "$2" = --pid ] && { echo 'logcat: unrecognized option --pid'; exit 1; }
    # Without "-T" it begins with the first line.
    [ "$2 $4" = '--pid ' ] && cat "$state/log-$3" 2> /dev/null
    echo "01-02 03:04:05.678  1  1 I App: said by \${3}"
    echo $$ > "$state/reader"
    exec sleep 600 ;;
  *) echo "adb: unknown command $*" >&2; exit 1 ;;
esac`,
  // Runs until it is killed through adb.
  'sdk/emulator/emulator': `
[ "$1" = -avd ] || { echo "unknown option: $1" >&2; exit 1; }
file="$state/devices/emulator-5554"
[ -e "$file" ] && { echo 'Running multiple emulators with the same AVD' >&2; exit 1; }
if [ -e "$state/slow-boot" ]; then echo "device 0 sdk_gphone64 $2" > "$file"; sleep 0.7; fi
echo "device 1 sdk_gphone64 $2" > "$file"
trap 'rm -f "$file"; exit 0' TERM
while [ -e "$file" ]; do sleep 0.1; done`,
  'bin/xcrun': `
case "$*" in
  'simctl list devices available --json') cat "$state/simulators.json" ;;
  'devicectl list devices --json-output '*) cp "$state/hardware.json" "$5" ;;
  'simctl boot '* | 'simctl bootstatus '* | 'simctl shutdown '*) ;;
  'simctl install '* | 'simctl launch '*) ;;
  'devicectl device install app '* | 'devicectl device process launch '*) ;;
  *) echo "xcrun: error: unable to find utility $1" >&2; exit 72 ;;
esac`,
  'bin/xcodebuild': `
echo 'Resolve Package Graph'
case "$*" in
  '-list '*) cat "$state/schemes.json" ;;
  *'-showBuildSettings -json') cat "$state/settings.json" ;;
  *' build') echo '** BUILD SUCCEEDED **' ;;
  *) exit 65 ;;
esac`,
  'bin/xcode-select': `echo "$state/Xcode.app/Contents/Developer"`,
  'bin/open': '',
  'bin/android': `
[ "$*" = 'emulator create --list-profiles' ] && printf 'Available profiles:\\nmedium_phone\\npixel_tablet\\n'
exit 0`,
};

/**
 * A project's own Gradle: it writes what a build leaves behind. A file "broken" makes it fail, "slow" lets it take for
 * ever.
 */
export const GRADLEW = `#!/bin/sh
task=\${1##*:}
variant=$(echo "$task" | sed 's/^\\(install\\|assemble\\)\\(.\\)/\\2/' | sed 's/^D/d/;s/^R/r/;s/^F/f/;s/^P/p/')
echo "> Task :app:$task $ANDROID_SERIAL"
[ -e slow ] && sleep 600
[ -e broken ] && { echo "e: file://$PWD/Main.kt:1:2 Unresolved reference: x"; exit 1; }
folder="app/build/outputs/apk/$variant"
mkdir -p "$folder"
[ -e lost ] || echo apk > "$folder/app.apk"
cat > "$folder/output-metadata.json" <<END
{"version":3,"applicationId":"dev.harbor.$variant","variantName":"$variant","elements":[{"type":"SINGLE","filters":[],"outputFile":"app.apk"}]}
END
`;

type Tool = 'adb' | 'emulator' | 'xcrun' | 'xcodebuild' | 'xcode-select' | 'open' | 'android';

export class FakeTools {
  readonly folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-tools-')));
  /** What a program must have in its environment to meet these tools. */
  readonly env: Record<string, string> = {
    PATH: [join(this.folder, 'bin'), '/usr/bin', '/bin'].join(delimiter),
    ANDROID_HOME: join(this.folder, 'sdk'),
    ANDROID_AVD_HOME: join(this.folder, 'avd'),
  };

  constructor() {
    for (const [place, script] of Object.entries(TOOLS)) {
      this.write(place, HEAD.replace('STATE', this.folder) + script, 0o755);
    }
    mkdirSync(join(this.folder, 'devices'));
    this.write('simulators.json', '{"devices":{}}');
    this.write('hardware.json', '{"result":{"devices":[]}}');
    this.write('schemes.json', '{"project":{"schemes":[]}}');
    this.write('settings.json', '[]');
  }

  write(place: string, text: string | Uint8Array, mode?: number): void {
    mkdirSync(dirname(join(this.folder, place)), { recursive: true });
    writeFileSync(join(this.folder, place), text, { mode });
  }

  /** Connects a phone, or starts an emulator when it has the name of one. */
  connect(serial: string, { state = 'device', booted = true, model = 'Pixel_9', avd = '' } = {}): void {
    this.write(`devices/${serial}`, `${state} ${booted ? 1 : 0} ${model} ${avd}\n`);
  }

  disconnect(serial: string): void {
    rmSync(join(this.folder, 'devices', serial));
  }

  defineEmulator(name: string, config = ''): void {
    this.write(`avd/${name}.ini`, `path=${join(this.folder, 'avd', `${name}.avd`)}\ntarget=android-35\n`);
    this.write(`avd/${name}.avd/config.ini`, config);
  }

  fail(tool: Tool, message: string): void {
    this.write(`${tool}.fails`, `${message}\n`);
  }

  hang(tool: Tool): void {
    this.write(`${tool}.hangs`, '');
  }

  mend(tool: Tool): void {
    for (const trouble of ['fails', 'hangs']) rmSync(join(this.folder, `${tool}.${trouble}`), { force: true });
  }

  /** The command lines since the last question. */
  calls(): string[] {
    const file = join(this.folder, 'calls');
    const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
    rmSync(file, { force: true });
    return lines;
  }

  remove(): void {
    rmSync(this.folder, { recursive: true, force: true });
  }
}
