/** Puts our root where an Android device believes it: into its own store, where that opens, else into the person's hands. */
import type { ChildProcessByStdio } from 'node:child_process';
import { createHash, X509Certificate } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { spawnGuarded } from '../../core/tasks/guarded.ts';
import type { RunProgram } from './run-program.ts';

const COPY_MS = 30_000;
const ROOT_MS = 60_000;
const AGAIN_MS = 2_000;
const STORE = '/system/etc/security/cacerts';
/** Newer systems read their certificates from a module. */
const MODULE_STORE = '/apex/com.android.conscrypt/cacerts';
const REMOTE_SCRIPT = '/data/local/tmp/tarvik-proxy-trust.sh';

export type AndroidDevice = { adb: string; serial: string };

type Element = { tag: number; whole: Buffer; content: Buffer };

/** The elements that a DER-encoded one holds, one after the other. */
function* elementsIn(bytes: Buffer): Generator<Element> {
  for (let at = 0; at + 2 <= bytes.length;) {
    const first = bytes[at + 1]!;
    const more = first < 0x80 ? 0 : first & 0x7f;
    const length = more === 0 ? first : bytes.readUIntBE(at + 2, more);
    const start = at + 2 + more;
    const end = start + length;
    yield { tag: bytes[at]!, whole: bytes.subarray(at, end), content: bytes.subarray(start, end) };
    at = end;
  }
}

/** The name under which Android's store keeps a certificate. */
export function subjectHashOld(pem: string): string {
  const [certificate] = elementsIn(new X509Certificate(pem).raw);
  const [body] = elementsIn(certificate!.content);
  if (!body) throw new Error('The certificate has no body');
  const parts = [...elementsIn(body.content)].filter(({ tag }, at) => at > 0 || tag !== 0xa0);
  const subject = parts[4];
  if (!subject) throw new Error('The certificate has no subject');
  const digest = createHash('md5').update(subject.whole).digest();
  return digest.readUInt32LE(0).toString(16).padStart(8, '0');
}

/** Runs as root on the device. What it changes lasts until the device starts anew. */
export const systemTrustScript = (hash: string): string => `#!/system/bin/sh
store=${STORE}
module=${MODULE_STORE}
pushed=/data/local/tmp/${hash}.0
saved=/data/local/tmp/tarvik-proxy-cacerts
if cmp -s "$pushed" "$store/${hash}.0"; then echo trusted; exit 0; fi
rm -rf "$saved"
mkdir -m 700 "$saved" || exit 1
if [ -d "$module" ]; then cp "$module"/* "$saved"/; else cp "$store"/* "$saved"/; fi
mount -t tmpfs tmpfs "$store" || exit 1
cp "$saved"/* "$store"/
cp "$pushed" "$store/${hash}.0"
chown root:root "$store"/*
chmod 644 "$store"/*
chcon u:object_r:system_file:s0 "$store"/*
if [ -d "$module" ]; then
  mount --bind "$store" "$module"
  for zygote in $(pidof zygote) $(pidof zygote64); do
    nsenter --mount=/proc/$zygote/ns/mnt -- /bin/mount --bind "$store" "$module"
    for app in $(ps -o PID -P "$zygote" | grep -v PID); do
      nsenter --mount=/proc/$app/ns/mnt -- /bin/mount --bind "$store" "$module" &
    done
  done
  wait
fi
rm -rf "$saved"
echo trusted
`;

/** Answers "manual" where only the person can do it: a phone, or an emulator with a shop. */
export async function trustAndroid(
  run: RunProgram,
  { adb, serial }: AndroidDevice,
  certificate: string,
  pem: string,
  folder: string,
): Promise<'system' | 'manual'> {
  const ask = (limitMs: number, ...args: string[]) => run(adb, ['-s', serial, ...args], limitMs);
  const id = await ask(10_000, 'shell', 'su', '0', 'id', '-u');
  if (id.code !== 0 || id.stdout.trim() !== '0') return 'manual';
  const hash = subjectHashOld(pem);
  const script = join(folder, 'android-trust.sh');
  try {
    await writeFile(script, systemTrustScript(hash));
  } catch {
    // The disk is full, say: the device is led here all the same.
    return 'manual';
  }
  for (const [from, to] of [
    [certificate, `/data/local/tmp/${hash}.0`],
    [script, REMOTE_SCRIPT],
  ] as const) {
    if ((await ask(COPY_MS, 'push', from, to)).code !== 0) return 'manual';
  }
  const done = await ask(ROOT_MS, 'shell', 'su', '0', 'sh', REMOTE_SCRIPT);
  return done.code === 0 && done.stdout.includes('trusted') ? 'system' : 'manual';
}

const caInstalledLine = (line: string): boolean => /CertInstaller.*has ca cert\?\s*true/i.test(line);

/** The device's log is the only sign that somebody has installed it. Answers how to stop looking. */
export function watchInstall(
  run: RunProgram,
  { adb, serial }: AndroidDevice,
  limitMs: number,
  seen: () => void,
  ended: () => void,
): () => void {
  let stop = () => {};
  let isOver = false;
  const end = () => {
    if (isOver) return;
    isOver = true;
    stop();
    ended();
  };
  const timer = setTimeout(end, limitMs);
  void (async () => {
    const clock = await run(adb, ['-s', serial, 'shell', "date '+%m-%d %H:%M:%S.000'"]);
    const now = clock.stdout.trim();
    const since = /^\d\d-\d\d \d\d:\d\d:\d\d\.000$/.test(now) ? now : '1';
    const args = ['-s', serial, 'logcat', '-T', since, '-v', 'brief', 'CertInstaller:D', '*:S'];
    // It ends with the cable; the next one tells what was said meanwhile.
    while (!isOver) {
      const log = spawnGuarded<ChildProcessByStdio<null, Readable, null>>(adb, args, {
        stdio: ['ignore', 'pipe', 'ignore'],
      });
      stop = () => void log.kill();
      createInterface(log.stdout).on('line', (line) => {
        if (isOver || !caInstalledLine(line)) return;
        end();
        seen();
      });
      await new Promise<void>((resolve) => log.once('error', () => resolve()).once('close', () => resolve()));
      if (!isOver) await sleep(AGAIN_MS, undefined, { ref: false });
    }
  })();
  return () => {
    clearTimeout(timer);
    end();
  };
}
