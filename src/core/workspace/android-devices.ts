import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import type { RunTarget } from '../../shared/workspace.ts';
import { runTool } from './tool.ts';

const ADB_LIMIT = 2_500;
/** A phone on the network may have a blank in its serial: "adb-R5CT (2)._adb-tls-connect._tcp". */
const ROW = /^(\S.*?)[ \t]+(device|offline|unauthorized|authorizing|connecting|recovery|no permissions)\b(.*)$/gm;

/** Phones and emulators, as adb and the emulators' own files know them. */
export class AndroidDevices {
  /** An emulator does not tell its name while it is busy: then the one holds that its serial had before. */
  #names = new Map<string, string>();
  /** By serial: those that said that they have started. */
  #started = new Set<string>();
  /** What adb answered last. */
  #last: RunTarget[] = [];

  /** What is connected or runs now. */
  async running(adb: string | undefined): Promise<RunTarget[]> {
    const [connected, defined] = await Promise.all([this.#connected(adb), definedEmulators()]);
    return connected.map((target) => {
      const emulator = defined.find(({ id }) => id === target.id);
      return emulator ? { ...emulator, state: target.state, metadata: target.metadata } : target;
    });
  }

  /** The same and, after the phones, every emulator that is defined: one that runs is listed once. */
  async all(adb: string | undefined): Promise<RunTarget[]> {
    const [running, defined] = await Promise.all([this.running(adb), definedEmulators()]);
    const targets = new Map([...defined, ...running].map((target) => [target.id, target]));
    return [...targets.values()].sort((a, b) => Number(b.kind === 'device') - Number(a.kind === 'device'));
  }

  async stop(adb: string | undefined, serial: string): Promise<Outcome> {
    if (!adb) return { ok: false, error: 'The Android SDK is not installed.' };
    const { ok, error } = await runTool(adb, ['-s', serial, 'emu', 'kill'], ADB_LIMIT);
    return ok ? { ok } : { ok, error };
  }

  async #connected(adb: string | undefined): Promise<RunTarget[]> {
    if (!adb) return [];
    const { ok, stdout } = await runTool(adb, ['devices', '-l'], ADB_LIMIT);
    // A machine too busy to answer has not lost its devices.
    if (!ok) return this.#last;
    const rows = [...stdout.matchAll(ROW)];
    const states = new Map(rows.map(([, serial, state]) => [serial, state]));
    for (const serial of this.#names.keys()) if (!states.has(serial)) this.#names.delete(serial);
    for (const serial of this.#started) if (states.get(serial) !== 'device') this.#started.delete(serial);
    const connected = await Promise.all(
      rows.map(([, serial, state, facts]) =>
        serial!.startsWith('emulator-')
          ? this.#emulator(adb, serial!, state!)
          : this.#phone(adb, serial!, state!, facts!),
      ),
    );
    return (this.#last = connected);
  }

  async #emulator(adb: string, serial: string, state: string): Promise<RunTarget> {
    const [told, booted] = await Promise.all([
      runTool(adb, ['-s', serial, 'emu', 'avd', 'name'], ADB_LIMIT).then(firstLine),
      state === 'device' && this.#hasStarted(adb, serial),
    ]);
    const name = told || this.#names.get(serial);
    if (name) this.#names.set(serial, name);
    return {
      providerId: 'android',
      id: name ? `avd:${name}` : serial,
      kind: 'emulator',
      // To adb an emulator is offline while it starts.
      state: booted ? 'online' : 'booting',
      name: name ? readable(name) : serial,
      metadata: { serial, ...(name && { avdName: name }) },
    };
  }

  async #phone(adb: string, serial: string, state: string, facts: string): Promise<RunTarget> {
    const model = /\bmodel:(\S+)/.exec(facts)?.[1];
    const connected = state === 'device';
    return {
      providerId: 'android',
      id: serial,
      kind: 'device',
      state: !connected ? 'offline' : (await this.#hasStarted(adb, serial)) ? 'online' : 'booting',
      name: model ? readable(model) : serial,
      ...(state === 'unauthorized' && { description: 'Allow debugging on the phone' }),
      metadata: connected ? { serial } : {},
    };
  }

  async #hasStarted(adb: string, serial: string): Promise<boolean> {
    const { ok, stdout } = await runTool(adb, ['-s', serial, 'shell', 'getprop', 'sys.boot_completed'], ADB_LIMIT);
    if (stdout.trim() === '1') this.#started.add(serial);
    else if (ok) this.#started.delete(serial);
    return this.#started.has(serial);
  }
}

const firstLine = ({ ok, stdout }: { ok: boolean; stdout: string }) =>
  ok ? (stdout.split('\n')[0]?.trim() ?? '') : '';
const readable = (name: string) => name.replaceAll('_', ' ');

async function definedEmulators(): Promise<RunTarget[]> {
  const folder =
    process.env['ANDROID_AVD_HOME'] || join(process.env['ANDROID_USER_HOME'] || join(homedir(), '.android'), 'avd');
  const files = (await readdir(folder).catch(() => [])).filter((file) => file.endsWith('.ini')).sort();
  return Promise.all(
    files.map(async (file): Promise<RunTarget> => {
      const avdName = file.slice(0, -'.ini'.length);
      const registration = await readFile(join(folder, file), 'utf8').catch(() => '');
      const home = /^path\s*=\s*(.+)$/m.exec(registration)?.[1]?.trim() ?? join(folder, `${avdName}.avd`);
      const config = await readFile(join(home, 'config.ini'), 'utf8').catch(() => '');
      const level = /android-(\d+)/.exec(`${registration}\n${config}`)?.[1];
      return {
        providerId: 'android',
        id: `avd:${avdName}`,
        kind: 'emulator',
        state: 'offline',
        name: /^avd\.ini\.displayname\s*=\s*(.+)$/m.exec(config)?.[1]?.trim() || readable(avdName),
        ...(level && { description: `API ${level}` }),
        metadata: { avdName },
      };
    }),
  );
}
