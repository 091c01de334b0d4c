import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import type { RunTarget } from '../../shared/workspace.ts';
import { runTool } from './tool.ts';

const ADB_LIMIT = 2_500;
/** A phone on the network may have a blank in its serial: "adb-R5CT (2)._adb-tls-connect._tcp". */
const ROW = /^(\S.*?)[ \t]+(device|offline|unauthorized|authorizing|connecting|recovery|no permissions)\b(.*)$/gm;

interface Row {
  serial: string;
  state: string;
  model: string | undefined;
  /** What adb says of the rights that it lacks, the rules of udev for instance. */
  refusal: string | undefined;
  /** Of one device until it ends: the next emulator has the same serial, and another connection. */
  connection: string;
}

/** Phones and emulators, as adb and the emulators' own files know them. */
export class AndroidDevices {
  /** By connection: an emulator does not tell its name while it is busy. */
  #names = new Map<string, string>();
  /** The connections of those that said that they have started. */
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

  /**
   * One device as it is at this moment, for whoever is about to act on it. An emulator has to say itself which it is:
   * where it was, and what was heard there before, may be another's by now.
   */
  async now(adb: string | undefined, target: RunTarget): Promise<RunTarget> {
    const { serial: _, refusal: __, ...lasting } = target.metadata ?? {};
    const away = (state: RunTarget['state']) => ({ ...target, state, metadata: lasting });
    const rows = adb ? await connections(adb) : [];
    if (!adb || !rows) return away(adb ? 'unknown' : 'offline');
    const named = await Promise.all(
      rows.map(async (row) => ({ row, name: isEmulator(row) ? await nameOf(adb, row.serial) : undefined })),
    );
    const found = named.find(({ row, name }) => (name ? `avd:${name}` : row.serial) === target.id);
    if (found) {
      const { state, metadata } = await this.#target(adb, found.row, found.name);
      return { ...target, state, metadata: { ...lasting, ...metadata } };
    }
    const isSilent = target.kind === 'emulator' && named.some(({ name }) => name === '');
    return away(isSilent ? 'unknown' : 'offline');
  }

  /** Where an emulator is at this moment, once it has started. */
  async serialOf(adb: string | undefined, avdName: string): Promise<string | null> {
    const target = { providerId: 'android', id: `avd:${avdName}`, kind: 'emulator', state: 'offline', name: avdName };
    const { state, metadata } = await this.now(adb, target as RunTarget);
    return (state === 'online' && metadata?.serial) || null;
  }

  async stop(adb: string | undefined, serial: string): Promise<Outcome> {
    if (!adb) return { ok: false, error: 'The Android SDK is not installed.' };
    const { ok, error } = await runTool(adb, ['-s', serial, 'emu', 'kill'], ADB_LIMIT);
    return ok ? { ok } : { ok, error };
  }

  async #connected(adb: string | undefined): Promise<RunTarget[]> {
    if (!adb) return [];
    const rows = await connections(adb);
    // A machine too busy to answer has not lost its devices.
    if (!rows) return this.#last;
    const states = new Map(rows.map(({ connection, state }) => [connection, state]));
    for (const connection of this.#names.keys()) if (!states.has(connection)) this.#names.delete(connection);
    for (const connection of this.#started) if (states.get(connection) !== 'device') this.#started.delete(connection);
    const connected = await Promise.all(
      rows.map(async (row) => {
        if (!isEmulator(row)) return this.#target(adb, row);
        const name = (await nameOf(adb, row.serial)) || this.#names.get(row.connection);
        if (name) this.#names.set(row.connection, name);
        return this.#target(adb, row, name);
      }),
    );
    return (this.#last = connected);
  }

  async #target(adb: string, row: Row, avdName?: string): Promise<RunTarget> {
    const { serial, state, model, refusal } = row;
    const connected = state === 'device';
    const booted = connected && (await this.#hasStarted(adb, row));
    if (isEmulator(row)) {
      return {
        providerId: 'android',
        id: avdName ? `avd:${avdName}` : serial,
        kind: 'emulator',
        // To adb an emulator is offline while it starts.
        state: booted ? 'online' : 'booting',
        name: avdName ? readable(avdName) : serial,
        metadata: { serial, ...(avdName && { avdName }) },
      };
    }
    return {
      providerId: 'android',
      id: serial,
      kind: 'device',
      state: !connected ? 'offline' : booted ? 'online' : 'booting',
      name: model ? readable(model) : serial,
      ...(state === 'unauthorized' && { description: 'Allow debugging on the phone' }),
      ...(refusal && { description: refusal }),
      metadata: { ...(connected && { serial }), ...(refusal && { refusal }) },
    };
  }

  async #hasStarted(adb: string, { serial, connection }: Row): Promise<boolean> {
    const { ok, stdout } = await runTool(adb, ['-s', serial, 'shell', 'getprop', 'sys.boot_completed'], ADB_LIMIT);
    if (stdout.trim() === '1') this.#started.add(connection);
    else if (ok) this.#started.delete(connection);
    return this.#started.has(connection);
  }
}

const isEmulator = ({ serial }: Row) => serial.startsWith('emulator-');
const readable = (name: string) => name.replaceAll('_', ' ');

/** Null when adb does not answer. */
async function connections(adb: string): Promise<Row[] | null> {
  const { ok, stdout } = await runTool(adb, ['devices', '-l'], ADB_LIMIT);
  if (!ok) return null;
  return [...stdout.matchAll(ROW)].map(([, serial, state, facts]) => ({
    serial: serial!,
    state: state!,
    model: /\bmodel:(\S+)/.exec(facts!)?.[1],
    refusal: state === 'no permissions' ? `No permissions${/^ \((.+?)\)/.exec(facts!)?.[0] ?? ''}` : undefined,
    connection: `${serial} ${/\btransport_id:(\d+)/.exec(facts!)?.[1]}`,
  }));
}

/** What an emulator says that it is called; empty while it does not answer. */
async function nameOf(adb: string, serial: string): Promise<string> {
  const { ok, stdout } = await runTool(adb, ['-s', serial, 'emu', 'avd', 'name'], ADB_LIMIT);
  return ok ? (stdout.split('\n')[0]?.trim() ?? '') : '';
}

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
