import { delimiter, isAbsolute } from 'node:path';
import { spawnGuarded } from '../../core/tasks/guarded.ts';
import { signalGroup } from '../../core/tasks/process-group.ts';

const START = '__TARVIK_ENV_START__';
const END = '__TARVIK_ENV_END__';
const LIMIT = 5_000;

/** Where Tarvik was started from: whoever goes by these in one of its shells would act on that terminal. */
const OUTER_TERMINALS = ['TMUX', 'TMUX_PANE', 'STY', 'ZELLIJ', 'ZELLIJ_SESSION_NAME', 'ZELLIJ_PANE_ID'];

/** What belongs to the one shell that was asked, not to the person. */
const SHELLS_OWN = new Set([
  ...['_', 'PWD', 'OLDPWD', 'SHLVL', 'SHELL_SESSION_ID', 'TERM_SESSION_ID'],
  // Ours, for the question: anywhere else it would keep a shell framework from ever updating itself.
  'DISABLE_AUTO_UPDATE',
  ...['TERM_PROGRAM', 'TERM_PROGRAM_VERSION', 'COLUMNS', 'LINES', 'PS1', 'PROMPT'],
  ...OUTER_TERMINALS,
]);

type Environment = Record<string, string | undefined>;

/**
 * A program started from a desktop knows little of what a person's shell sets up: neither SDKs nor agents are on its
 * PATH. So the login shell is asked once, and what it knows is added. A shell that fails or hangs changes nothing.
 */
export async function applyLoginEnvironment(environment: Environment = process.env): Promise<void> {
  if (process.platform === 'win32') return;
  mergeLoginEnvironment(environment, parseLoginEnvironment(await askShell(loginShell(environment), environment)));
  // Not before: the profiles of many start one where they see none.
  for (const name of OUTER_TERMINALS) delete environment[name];
}

/** Many profiles take seconds, and nobody has installed a program sooner. */
const PATH_HOLDS = 10_000;
let renewed: Promise<void> | null = null;

/** What was installed since may lie in folders that only new shells know. */
export function renewSearchPath(environment: Environment = process.env): Promise<void> {
  const forget = () => (renewed = null);
  return (renewed ??= askForPath(environment).finally(() => setTimeout(forget, PATH_HOLDS).unref()));
}

async function askForPath(environment: Environment): Promise<void> {
  if (process.platform === 'win32') return;
  const path = parseLoginEnvironment(await askShell(loginShell(environment), environment)).get('PATH');
  if (path) mergeLoginEnvironment(environment, new Map([['PATH', path]]));
}

const loginShell = (environment: Environment) =>
  environment['SHELL'] || (process.platform === 'darwin' ? '/bin/zsh' : '/bin/sh');

/** All that the shell printed until it ended, or until its time was over. */
export function askShell(shell: string, environment: Environment, limit = LIMIT): Promise<string> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = [];
    // An interactive shell takes the terminal it finds, and would stop whoever was started from there: it gets a
    // session of its own, with none.
    const child = spawnGuarded(shell, ['-ilc', `printf %s ${START}; env -0; printf %s ${END}`], {
      env: { ...environment, DISABLE_AUTO_UPDATE: 'true' },
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const kill = () => {
      // With everything that its profile started.
      if (child.pid) signalGroup(child.pid, 'SIGKILL');
    };
    const finish = () => {
      clearTimeout(timer);
      child.stdout!.destroy();
      resolve(Buffer.concat(chunks).toString());
    };
    const timer = setTimeout(() => {
      kill();
      finish();
    }, limit);
    child.stdout!.on('data', (chunk: Buffer) => {
      chunks.push(chunk);
      // A profile may leave programs behind that keep the pipe open: what was asked for is here.
      if (Buffer.concat(chunks.slice(-2)).includes(`\0${END}`)) finish();
    });
    child.on('error', finish);
    child.on('close', finish);
  });
}

export function parseLoginEnvironment(printed: string): Map<string, string> {
  const start = printed.indexOf(START);
  const end = printed.lastIndexOf(END);
  if (start < 0 || end < start) return new Map();
  const entries = printed.slice(start + START.length, end).split('\0');
  return new Map(
    entries
      .map((entry): [string, string] => [entry.slice(0, entry.indexOf('=')), entry.slice(entry.indexOf('=') + 1)])
      .filter(([name], index) => name !== '' && entries[index]!.includes('=')),
  );
}

/** The shell's PATH leads and nothing of ours is lost; any other value that is set already stays. */
function mergeLoginEnvironment(target: Environment, login: Map<string, string>): void {
  for (const [name, value] of login) {
    if (SHELLS_OWN.has(name) || name.startsWith('BASH_FUNC_')) continue;
    if (name === 'PATH') {
      const entries = [...value.split(delimiter), ...(target['PATH'] ?? '').split(delimiter)];
      const folders = [...new Set(entries.filter(Boolean))];
      // Many have "./node_modules/.bin" in it: in the folder that Tarvik was started from, a `ps` of the project's own
      // would be run for ours.
      target['PATH'] = [...folders.filter(isAbsolute), ...folders.filter((entry) => !isAbsolute(entry))].join(
        delimiter,
      );
    } else if (!target[name]) {
      target[name] = value;
    }
  }
}
