/** Looks at a device: a picture of its screen, and the views on it. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inPrivateFolder } from '../../core/files/private-folder.ts';
import { runToEnd } from '../../core/tasks/guarded.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { Turns } from '../../shared/turns.ts';
import type { InspectTarget } from './device-targets.ts';

const REMOTE_DUMP = '/data/local/tmp/tarvik-ui.xml';
const LIMIT_MS = 30_000;
const MOMENT_MS = 1_000;
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

type ViewDump = { format: 'uiautomator' | 'layout'; text: string };
type AndroidTarget = Extract<InspectTarget, { kind: 'android' }>;
type Resolve = (deviceId: string) => Promise<Outcome<{ value: InspectTarget }>>;

export class DeviceInspector {
  /** By serial: the reads of one device share a file there. */
  #reads = new Map<string, Turns>();

  constructor(
    private resolve: Resolve,
    private xcrun = '/usr/bin/xcrun',
  ) {}

  async screen(deviceId: string): Promise<Outcome<{ value: Buffer }>> {
    const found = await this.resolve(deviceId);
    if (!found.ok) return { ok: false, error: found.error };
    const { value: device } = found;
    const sent = device.kind === 'android' ? await androidScreen(device) : await this.#simulatorScreen(device.udid);
    const png = pictureIn(sent);
    return png ? { ok: true, value: png } : { ok: false, error: `Could not capture ${device.name}.` };
  }

  /** Its tool writes to a file only. */
  async #simulatorScreen(udid: string): Promise<Buffer> {
    return inPrivateFolder(async (folder) => {
      const file = join(folder, 'screen.png');
      await run(this.xcrun, ['simctl', 'io', udid, 'screenshot', '--type=png', file]);
      return readFile(file).catch(() => Buffer.alloc(0));
    });
  }

  async views(deviceId: string): Promise<Outcome<{ value: ViewDump }>> {
    const found = await this.resolve(deviceId);
    if (!found.ok) return { ok: false, error: found.error };
    const { value: device } = found;
    if (device.kind === 'simulator') {
      return { ok: false, error: 'The UI tree is for Android only for now. Call screenshot to see the screen.' };
    }
    const reads = this.#reads.get(device.serial) ?? new Turns();
    this.#reads.set(device.serial, reads);
    return reads.next(() => readViews(device));
  }
}

/** Empty when adb failed: what it sent until then may be half a picture. */
async function androidScreen({ adb, serial }: AndroidTarget): Promise<Buffer> {
  const { ok, stdout } = await run(adb, ['-s', serial, 'exec-out', 'screencap', '-p']);
  return ok ? stdout : Buffer.alloc(0);
}

async function readViews(device: AndroidTarget): Promise<Outcome<{ value: ViewDump }>> {
  const { name, serial, cli } = device;
  const deadline = performance.now() + LIMIT_MS;
  const adb = (...args: string[]) => run(device.adb, ['-s', serial, ...args], { deadline });
  const dumped = await adb('shell', 'uiautomator', 'dump', REMOTE_DUMP);
  const dump = dumped.ok ? (await adb('exec-out', 'cat', REMOTE_DUMP)).stdout.toString() : '';
  await adb('shell', 'rm', '-f', REMOTE_DUMP);
  if (dump.includes('<hierarchy')) return { ok: true, value: { format: 'uiautomator', text: dump } };

  // It waits for no still screen, but its list is flat.
  const layout = cli
    ? (await run(cli, ['layout', `--device=${serial}`], { env: toolEnvironment(device), deadline })).stdout
    : '';
  const list = layout.toString().trim();
  if (list.startsWith('[')) return { ok: true, value: { format: 'layout', text: list } };

  const said = `${dumped.stdout}\n${dumped.stderr}`.split('\n').map((line) => line.trim());
  const reason = said.find(Boolean);
  const failure = `Could not read the views on ${name}${reason ? `: ${reason}` : '.'}`;
  return {
    ok: false,
    error: `${failure} An animation that never ends stops uiautomator; try again once the screen is still.`,
  };
}

/** For the Android tool, which has no option that names a device. */
export function toolEnvironment({ serial, sdk }: AndroidTarget): NodeJS.ProcessEnv {
  const home = process.env['ANDROID_HOME'] ?? sdk;
  return { ...process.env, ANDROID_SERIAL: serial, ...(home && { ANDROID_HOME: home }) };
}

/** @param deadline for several programs together; each still gets a moment after it, to tidy up */
async function run(
  program: string,
  args: string[],
  { env = process.env, deadline = performance.now() + LIMIT_MS } = {},
): Promise<{ ok: boolean; stdout: Buffer; stderr: string }> {
  const limit = Math.ceil(Math.max(MOMENT_MS, deadline - performance.now()));
  const { code, stdout, stderr } = await runToEnd(program, args, { env, limit });
  return { ok: code === 0, stdout, stderr };
}

/** The PNG in what a device sent: one with two displays writes a warning before it. Null when there is none. */
export function pictureIn(sent: Buffer): Buffer | null {
  const png = sent.subarray(Math.max(0, sent.indexOf(PNG_SIGNATURE)));
  return pngSize(png) ? png : null;
}

/** Null when these bytes are no PNG. */
export function pngSize(bytes: Uint8Array): { width: number; height: number } | null {
  const png = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (png.length < 24 || !png.subarray(0, 8).equals(PNG_SIGNATURE) || png.toString('latin1', 12, 16) !== 'IHDR')
    return null;
  return { width: png.readUInt32BE(16), height: png.readUInt32BE(20) };
}
