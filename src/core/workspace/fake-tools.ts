/**
 * The platforms' command-line tools for tests: small programs in folders of their own that speak as the real ones
 * do, take their answers from files, note how they were called, and can fail or hang.
 */
import { spawn } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { machineWithoutTools } from './scratch-programs.ts';

/** Beside this file: what is too long for a line here, and what the self-test brings along too. */
const FILES = join(import.meta.dirname, 'fake-tools');

/** What a phone's screen does; "still" answers input only. The others are told in fake-tools/screen.js. */
type ScreenWord = 'still' | 'moving' | 'torn' | 'frozen' | 'smaller' | 'refuses';

const TOOLS = {
  'sdk/platform-tools/adb': '. "$tools/adb.sh"',
  // Runs until it is killed through adb, at the first port that is free. With a file "control" it has its control service.
  'sdk/emulator/emulator': `
[ "$1" = -avd ] || { echo "unknown option: $1" >&2; exit 1; }
grep -qs " $2 " "$state"/devices/* && { echo 'Running multiple emulators with the same AVD' >&2; exit 1; }
port=5554
until (set -C; : > "$state/devices/emulator-$port") 2> /dev/null; do port=$((port + 2)); done
serial=emulator-$port
say() { echo "device $1 sdk_gphone64 $avd $$" > "$state/$$" && mv "$state/$$" "$state/devices/$serial"; }
avd=$2
say 0
if [ -e "$state/slow-boot" ]; then sleep 0.7; fi
if [ -e "$state/control" ]; then
  "$node" "$tools/emulator.js" "$state" "$serial" &
  until [ -e "$state/run/avd/running/pid_$!.ini" ]; do sleep 0.05; done
fi
say 1
trap 'rm -f "$state/devices/$serial"; exit 0' TERM
while holds "$serial" $$; do sleep 0.1; done`,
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
case "$*" in
  'emulator create --list-profiles') printf 'Available profiles:\\nmedium_phone\\npixel_tablet\\n' ;;
  'emulator create --profile='*)
    name=\${3#--profile=}
    mkdir -p "$state/avd/$name.avd"
    : > "$state/avd/$name.avd/config.ini"
    printf 'path=%s\\ntarget=android-35\\n' "$state/avd/$name.avd" > "$state/avd/$name.ini" ;;
esac
exit 0`,
};

/**
 * A project's own Gradle: it writes what a build leaves behind. A file "broken" makes it fail, "slow" lets it take for
 * ever. A file "flavours" names those that a plugin adds, and what leaves them open is refused in the real one's words.
 */
export const GRADLEW = `#!/bin/sh
task=\${1##*:}
variant=$(echo "$task" | sed 's/^\\(install\\|assemble\\)\\(.\\)/\\2/' | sed 's/^D/d/;s/^R/r/;s/^F/f/;s/^P/p/')
echo "> Task :app:$task $ANDROID_SERIAL"
[ -e slow ] && sleep 600
verb=\${task%%[A-Z]*}
if [ -e flavours ] && [ "$verb" != assemble ]; then
  for flavour in $(cat flavours); do
    case "$task" in "$verb$flavour"*) names=; break ;; esac
    names="$names, '$verb$flavour\${task#"$verb"}'"
    [ "$verb" = install ] && names="$names, '$verb$flavour\${task#"$verb"}AndroidTest'"
  done
  if [ -n "$names" ]; then
    case "\${task#"$verb"}" in
      Debug* | Release*) echo "Task '$task' is ambiguous in project ':app'. Candidates are: \${names#, }." ;;
      *) echo "Task '$task' not found in project ':app'." ;;
    esac >&2
    exit 1
  fi
fi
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
  #connections = 0;
  readonly folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-tools-')));
  /** What a program must have in its environment to meet these tools. */
  readonly env: Record<string, string> = {
    PATH: [join(this.folder, 'bin'), machineWithoutTools()].join(delimiter),
    ANDROID_HOME: join(this.folder, 'sdk'),
    ANDROID_AVD_HOME: join(this.folder, 'avd'),
    // Emulators register themselves there.
    XDG_RUNTIME_DIR: join(this.folder, 'run'),
  };

  constructor() {
    const places = `state='${this.folder}' tools='${FILES}' node='${process.execPath}'`;
    for (const [place, script] of Object.entries(TOOLS)) {
      this.write(place, `#!/bin/sh\n${places}\n. "$tools/head.sh"\n${script}`, 0o755);
    }
    for (const place of ['devices', 'run']) mkdirSync(join(this.folder, place), { mode: 0o700 });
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
    const file = join(this.folder, 'devices', serial);
    const [, , , before, connection] = existsSync(file) ? readFileSync(file, 'utf8').trim().split(' ') : [];
    const number = before === (avd || '-') ? connection : (this.#connections += 1);
    this.write('connecting', `${state} ${booted ? 1 : 0} ${model} ${avd || '-'} ${number}\n`);
    renameSync(join(this.folder, 'connecting'), file);
  }

  disconnect(serial: string): void {
    rmSync(join(this.folder, 'devices', serial));
    rmSync(join(this.folder, `ports-${serial}`), { force: true });
  }

  /** Gives a running emulator its control service, which ends with it. Told of in fake-tools/emulator.js. */
  async controlEmulator(serial: string): Promise<void> {
    const service = spawn(process.execPath, [join(FILES, 'emulator.js'), this.folder, serial], { stdio: 'inherit' });
    const registration = join(this.folder, `run/avd/running/pid_${service.pid}.ini`);
    while (!existsSync(registration) && service.exitCode === null) await sleep(20);
  }

  /** What the control service was told, in order. */
  controlled(): Record<string, unknown>[] {
    return this.#lines('controlled').map((line) => JSON.parse(line));
  }

  /** From now on, also while it is watched. */
  screen(word: ScreenWord, serial?: string): void {
    this.write(serial === undefined ? 'screen' : `screen-${serial}`, word);
  }

  /** What arrived on the screens, as "R5 <tap> <10> <20>", each word as the device's shell understood it; of an emulator with its name. */
  typed(): string[] {
    return this.#lines('typed');
  }

  #lines(name: string): string[] {
    const file = join(this.folder, name);
    return existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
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
    const lines = this.#lines('calls');
    rmSync(join(this.folder, 'calls'), { force: true });
    return lines;
  }

  remove(): void {
    // Its programs may still be writing what they were told: each new look finds what has come since.
    for (let looks = 0; existsSync(this.folder); looks++) {
      try {
        rmSync(this.folder, { recursive: true, force: true });
      } catch (error) {
        if (looks === 20) throw error;
      }
    }
  }
}
