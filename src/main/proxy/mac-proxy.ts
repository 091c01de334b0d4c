/** Leads the Mac's own web traffic to the proxy, and with it that of all simulators, and puts the old settings back. */
import { isRecord } from '../../shared/is-record.ts';
import { complaint, hasFailed, type RunProgram } from './run-program.ts';
import type { VpnProxy } from './vpn-proxy.ts';

const PASSWORD_MS = 120_000;
const NOT_ALLOWED = 'Changing the Mac’s proxy settings was not allowed';

type ProxySetting = { enabled: boolean; server: string; port: number };
/** One network service as it was. */
export type SavedService = { service: string; web: ProxySetting; secure: ProxySetting };
type Keep = (saved: SavedService[] | null) => Promise<unknown>;

const isSetting = (value: unknown) => isRecord(value) && typeof value['server'] === 'string';

/** Null: nothing is owed. */
export function savedServices(found: unknown): SavedService[] | null {
  if (!Array.isArray(found)) return null;
  return found.filter(
    (entry) =>
      isRecord(entry) && typeof entry['service'] === 'string' && isSetting(entry['web']) && isSetting(entry['secure']),
  );
}

/** Without the notice in its first line, and the services that are switched off. */
const parseServices = (text: string): string[] =>
  text
    .split('\n')
    .slice(1)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !line.startsWith('*'));

function parseProxy(text: string): ProxySetting {
  const value = (name: string) => new RegExp(`^${name}:[ \\t]*(.*)$`, 'm').exec(text)?.[1]?.trim() ?? '';
  return { enabled: /^yes$/i.test(value('Enabled')), server: value('Server'), port: parseInt(value('Port')) || 0 };
}

const pointCommands = (service: string, port: number): string[][] => [
  ['-setwebproxy', service, '127.0.0.1', String(port)],
  ['-setsecurewebproxy', service, '127.0.0.1', String(port)],
];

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

  /** Answers what went wrong. @param keep writes down what was there, before anything is changed */
  async point(port: number, keep: Keep): Promise<string | null> {
    const { networksetup } = this.programs;
    const listed = await this.run(networksetup, ['-listallnetworkservices']);
    if (hasFailed(listed)) return 'Could not read the Mac’s network services';
    const saved: SavedService[] = [];
    for (const service of parseServices(listed.stdout)) {
      const read = await Promise.all(
        ['-getwebproxy', '-getsecurewebproxy'].map((command) => this.run(networksetup, [command, service])),
      );
      const [web, secure] = read.map(({ stdout }) => parseProxy(stdout));
      if (!read.some(hasFailed)) saved.push({ service, web: web!, secure: secure! });
    }
    await keep(saved);
    const { error, changed } = await this.#setup(saved.flatMap(({ service }) => pointCommands(service, port)));
    if (error === null) return (await this.vpn?.ensure(port)) ?? null;
    // What could not be put back stays written down, for the next stop or start.
    if (!changed || (await this.#restore(saved))) await keep(null);
    return error;
  }

  async restore(saved: readonly SavedService[]): Promise<boolean> {
    await this.vpn?.release();
    return this.#restore(saved);
  }

  async #restore(saved: readonly SavedService[]): Promise<boolean> {
    return (await this.#setup(saved.flatMap(restoreCommands))).error === null;
  }

  /** One password for all commands that need it. */
  async #setup(commands: string[][]): Promise<{ error: string | null; changed: boolean }> {
    const { networksetup, osascript } = this.programs;
    for (const [at, command] of commands.entries()) {
      const result = await this.run(networksetup, command);
      if (!hasFailed(result)) continue;
      const changed = at > 0;
      const said = complaint(result, 'networksetup failed');
      if (!/admin|privilege|authoriz/i.test(said)) return { error: said, changed };
      const shell = commands
        .slice(at)
        .map((rest) => [networksetup, ...rest].map(quoted).join(' '))
        .join(' && ');
      const allowed = await this.run(osascript, ['-e', elevated(shell)], PASSWORD_MS);
      return hasFailed(allowed) ? { error: NOT_ALLOWED, changed } : { error: null, changed: true };
    }
    return { error: null, changed: commands.length > 0 };
  }
}
