/** Leads the Mac's own web traffic to the proxy, and with it that of all simulators, and puts the old settings back. */
import { isRecord } from '../../shared/is-record.ts';
import { complaint, hasFailed, type RunProgram } from './run-program.ts';
import type { VpnProxy } from './vpn-proxy.ts';

const PASSWORD_MS = 120_000;
const NOT_ALLOWED = 'Changing the Mac’s proxy settings was not allowed';

type ProxySetting = { enabled: boolean; server: string; port: number };
/** One network service as it was. */
export type SavedService = { service: string; web: ProxySetting; secure: ProxySetting };
type Keep = (owed: SavedService[]) => Promise<unknown>;

const isSetting = (value: unknown) => isRecord(value) && typeof value['server'] === 'string';

/** Null: nothing is owed. */
export function savedServices(found: unknown): SavedService[] | null {
  if (!Array.isArray(found)) return null;
  return found.filter(
    (entry) =>
      isRecord(entry) && typeof entry['service'] === 'string' && isSetting(entry['web']) && isSetting(entry['secure']),
  );
}

/** Without the notice in its first line; a star marks those that are switched off. */
const parseServices = (text: string): string[] =>
  text
    .split('\n')
    .slice(1)
    .flatMap((line) => line.trim() || []);

function parseProxy(text: string): ProxySetting {
  const value = (name: string) => new RegExp(`^${name}:[ \\t]*(.*)$`, 'm').exec(text)?.[1]?.trim() ?? '';
  return { enabled: /^yes$/i.test(value('Enabled')), server: value('Server'), port: parseInt(value('Port')) || 0 };
}

const HERE = '127.0.0.1';

const pointCommands = (service: string, port: number): string[][] => [
  ['-setwebproxy', service, HERE, String(port)],
  ['-setsecurewebproxy', service, HERE, String(port)],
];

/** Whether a setting is still the one that led here. What somebody has chosen since then is theirs. */
const isOurs = (now: ProxySetting, { enabled, server, port }: ProxySetting): boolean => {
  const isBack =
    now.enabled === enabled && (server === '' || port === 0 || (now.server === server && now.port === port));
  return now.server === HERE && !isBack;
};

const restoreCommands = ({ service, web, secure }: SavedService): string[][] =>
  (
    [
      ['-setwebproxy', web],
      ['-setsecurewebproxy', secure],
    ] as const
  ).flatMap(([command, { server, port, enabled }]) => [
    ...(server !== '' && port > 0 ? [[command, service, server, String(port)]] : []),
    [`${command}state`, service, enabled ? 'on' : 'off'],
  ]);

const quoted = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;

/** An AppleScript that runs shell text with an administrator's rights: the person is asked for the password. */
export const elevated = (shell: string): string =>
  `do shell script "${shell.replaceAll('\\', '\\\\').replaceAll('"', '\\"')}" with administrator privileges`;

const needsAdmin = (said: string) => /admin|privilege|authoriz/i.test(said);

/** What is left to be put back, and which of these services are there all the same. */
type Owed = { owed: SavedService[]; stuck: string[] };

interface MacPrograms {
  networksetup: string;
  osascript: string;
}

export class MacProxy {
  constructor(
    private run: RunProgram,
    private programs: MacPrograms,
    /** Null: a run that proves something asks nobody for a password. */
    private vpn: VpnProxy | null,
  ) {}

  /** After the Mac has gone over to another network: nobody asked for that, and nobody is asked for a password again. */
  async keepUp(port: number): Promise<string | null> {
    return (await this.vpn?.ensure(port, { unprompted: true })) ?? null;
  }

  async #read(service: string): Promise<SavedService | null> {
    const read = await Promise.all(
      ['-getwebproxy', '-getsecurewebproxy'].map((command) => this.run(this.programs.networksetup, [command, service])),
    );
    const [web, secure] = read.map(({ stdout }) => parseProxy(stdout));
    return read.some(hasFailed) ? null : { service, web: web!, secure: secure! };
  }

  /**
   * @param owed what could not be put back before: those settings are ours, not theirs
   * @param keep writes down what was there, before anything is changed
   */
  async point(
    port: number,
    owed: readonly SavedService[],
    keep: Keep,
  ): Promise<{ error?: string; isPointed: boolean }> {
    const listed = await this.run(this.programs.networksetup, ['-listallnetworkservices']);
    if (hasFailed(listed)) return { error: 'Could not read the Mac’s network services', isPointed: false };
    const saved: SavedService[] = [];
    for (const service of parseServices(listed.stdout)) {
      const now = service.startsWith('*') ? null : await this.#read(service);
      if (now) saved.push(now);
    }
    const known = new Map([...saved, ...owed].map((entry) => [entry.service, entry]));
    await keep([...known.values()]);
    const { error, changed } = await this.#setup(saved.flatMap(({ service }) => pointCommands(service, port)));
    if (error === null) {
      const fault = await this.vpn?.ensure(port);
      return { ...(fault && { error: fault }), isPointed: true };
    }
    // What could not be put back stays written down, for the next stop or start.
    await keep(changed ? (await this.#restore([...known.values()])).owed : [...owed]);
    return { error, isPointed: false };
  }

  async restore(saved: readonly SavedService[]): Promise<Owed> {
    await this.vpn?.release();
    return this.#restore(saved);
  }

  /** Each service by itself: one that has gone since then keeps no other on a proxy that no longer runs. */
  async #restore(saved: readonly SavedService[]): Promise<Owed> {
    const { networksetup, osascript } = this.programs;
    const listed = await this.run(networksetup, ['-listallnetworkservices']);
    const there = new Set(parseServices(listed.stdout).map((service) => service.replace(/^\*/, '')));
    const isThere = ({ service }: SavedService) => hasFailed(listed) || there.has(service);
    const refused: string[][] = [];
    for (const entry of await this.#ours(saved.filter(isThere))) {
      for (const command of restoreCommands(entry)) {
        const result = refused.length > 0 ? null : await this.run(networksetup, command);
        if (!result || (hasFailed(result) && needsAdmin(complaint(result, '')))) refused.push(command);
      }
    }
    if (refused.length > 0) await this.run(osascript, ['-e', elevated(this.#shell(refused, '; '))], PASSWORD_MS);
    const left = await this.#ours(saved.filter(isThere));
    return {
      owed: [...saved.filter((entry) => !isThere(entry)), ...left],
      stuck: left.map(({ service }) => service),
    };
  }

  /** Those that still lead here. */
  async #ours(saved: readonly SavedService[]): Promise<SavedService[]> {
    const now = await Promise.all(saved.map(({ service }) => this.#read(service)));
    return saved.filter(({ web, secure }, at) => {
      const read = now[at];
      return !read || isOurs(read.web, web) || isOurs(read.secure, secure);
    });
  }

  #shell(commands: readonly string[][], joint: string): string {
    return commands.map((command) => [this.programs.networksetup, ...command].map(quoted).join(' ')).join(joint);
  }

  /** One password for all commands that need it. */
  async #setup(commands: string[][]): Promise<{ error: string | null; changed: boolean }> {
    const { networksetup, osascript } = this.programs;
    for (const [at, command] of commands.entries()) {
      const result = await this.run(networksetup, command);
      if (!hasFailed(result)) continue;
      const changed = at > 0;
      const said = complaint(result, 'networksetup failed');
      if (!needsAdmin(said)) return { error: said, changed };
      const shell = elevated(this.#shell(commands.slice(at), ' && '));
      const allowed = await this.run(osascript, ['-e', shell], PASSWORD_MS);
      return hasFailed(allowed) ? { error: NOT_ALLOWED, changed } : { error: null, changed: true };
    }
    return { error: null, changed: commands.length > 0 };
  }
}
