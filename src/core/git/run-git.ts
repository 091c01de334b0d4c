import {
  type ChildProcess,
  type ChildProcessWithoutNullStreams,
  execFile,
  spawn,
  type StdioOptions,
} from 'node:child_process';
import { closeSync, existsSync, fstatSync, readSync } from 'node:fs';
import type { Socket } from 'node:net';
import { stripVTControlCharacters } from 'node:util';
import { STOPPED } from '../../shared/git.ts';
import {
  type ConfigPair,
  configPairs,
  configVariables,
  forgetRepository,
  SAFE_CONFIG,
} from '../../shared/git-config.ts';
import { fileWithoutName } from '../files/private-folder.ts';
import { GRACE_MS, RESTORE_MS } from '../tasks/guard.ts';
import { groupEnd, signalGroup } from '../tasks/process-group.ts';
import { absolutePath } from '../tasks/search-path.ts';
import { gitFolderOf } from './checkout-folder.ts';

/** git said no, or could not be asked. The message is git's own text where there is one. */
export class GitError extends Error {}

export interface GitRun {
  cwd: string;
  input?: string | Uint8Array;
  env?: Record<string, string>;
  /**
   * A read that takes too long is ended. A change is left to finish, even when Tarvik quits meanwhile: a checkout
   * cut off half way leaves a tree nobody made. What waits on a network has no limit, but ends with Tarvik.
   */
  kind: 'read' | 'change' | 'network';
  /** When it is aborted, what waits on a network ends; a change loses only the programs it waits for, as hooks. */
  stop?: AbortSignal;
}

export interface GitResult {
  code: number;
  stdout: Buffer;
  stderr: Buffer;
}

export const READ_LIMIT = 30_000;
/** How long git's end waits for a pipe that a hook's background process still holds. */
const LEFTOVER_MS = 500;

/**
 * A folder of a cloned project can look like a repository without files, with settings that name programs to run. A
 * change always happens where a read has found the project's own repository; its hooks may go where they like.
 */
const NO_POSING: ConfigPair = ['safe.bareRepository', 'explicit'];
/** To read, git may fetch what was left on a server, and tidy up afterwards: its hooks are for what a person does. */
const NO_HOOKS: ConfigPair = ['core.hooksPath', '/dev/null'];

function environment({ kind, env: own = {} }: GitRun): NodeJS.ProcessEnv {
  const { LANGUAGE: _, ...inherited } = process.env;
  return {
    ...forgetRepository(inherited),
    PATH: absolutePath(inherited.PATH),
    LC_ALL: 'C.UTF-8',
    GIT_TERMINAL_PROMPT: '0',
    GIT_EDITOR: 'true',
    GIT_SEQUENCE_EDITOR: 'true',
    GIT_OPTIONAL_LOCKS: '0',
    // Set but empty: no window may ask for a password. Key agents and stored credentials still work.
    GIT_ASKPASS: '',
    SSH_ASKPASS_REQUIRE: 'never',
    ...own,
    ...configVariables([
      ...configPairs(process.env),
      ...SAFE_CONFIG,
      ...(kind === 'read' ? [NO_POSING, NO_HOOKS] : []),
      ...configPairs(own),
    ]),
  };
}

const endsWithUs = new Set<ChildProcess>();
process.on('exit', () => endsWithUs.forEach((child) => end(child)));

/** git starts helpers (ssh, a transport, a hook); its process group takes them along. */
function end(child: ChildProcess, signal: NodeJS.Signals = 'SIGTERM') {
  if (child.pid) kill(-child.pid, signal);
}

function kill(target: number, signal: NodeJS.Signals) {
  try {
    process.kill(target, signal);
  } catch {
    // It has ended by itself.
  }
}

/**
 * Ends what git has started and waits for, and leaves git to bring its own work to an end. A hook may have moved changes
 * aside, and puts them back when it is interrupted as in a terminal.
 */
async function endHelpers(git: ChildProcess): Promise<void> {
  for (const [signal, patience] of [
    ['SIGINT', RESTORE_MS],
    ['SIGTERM', GRACE_MS],
    ['SIGKILL', 0],
  ] as const) {
    await signalHelpers(git, signal);
    await groupEnd(git.pid!, patience);
    if (!signalGroup(git.pid!, 0)) return;
  }
}

async function signalHelpers(git: ChildProcess, signal: NodeJS.Signals): Promise<void> {
  for (const { pid } of await helpersOf([git])) kill(pid, signal);
}

async function helpersOf(gits: ChildProcess[]): Promise<{ pid: number; program: string }[]> {
  const list = await new Promise<string>((resolve) =>
    execFile('ps', ['-axo', 'pid=,pgid=,comm='], (_, text) => resolve(text)),
  );
  return [...list.matchAll(/^\s*(\d+)\s+(\d+)\s+(.*?)\s*$/gm)]
    .map(([, pid, group, program]) => ({ pid: Number(pid), group: Number(group), program: program! }))
    .filter(({ pid, group }) => gits.some((git) => git.pid === group && git.pid !== pid));
}

/** Changes that somebody could stop. */
const stoppable = new Map<AbortSignal, ChildProcess>();

/** Whether those that are stopped by `signals` wait for a hook or another program that is none of git's own. */
export async function haveHooks(signals: AbortSignal[]): Promise<boolean> {
  const gits = signals.flatMap((signal) => stoppable.get(signal) ?? []);
  return gits.length > 0 && (await helpersOf(gits)).some(({ program }) => !/^(.*\/)?git( <defunct>)?$/.test(program));
}

/** The one place that starts git. */
function start(args: string[], run: GitRun, stdio: StdioOptions = 'pipe'): ChildProcess {
  // A session of its own has no terminal, on which ssh would otherwise wait for a passphrase.
  return spawn('git', args, { cwd: run.cwd, env: environment(run), detached: true, stdio });
}

/**
 * What a change reads and prints. Once Tarvik has ended nobody is at the other end of a pipe: a rebase would die of its
 * next word, and leave out the commit that it was about to make.
 */
class ChangeFiles {
  readonly input: number;
  readonly #printed: [number, number];

  constructor({ cwd, input = '' }: GitRun) {
    // Where the repository's own disk is full as well, git could not change anything.
    const spare = gitFolderOf(cwd);
    try {
      this.input = fileWithoutName(input, spare);
      this.#printed = [fileWithoutName('', spare), fileWithoutName('', spare)];
    } catch (error) {
      throw new GitError(`git could not be started: ${(error as Error).message}`);
    }
  }

  get stdio(): StdioOptions {
    return [this.input, ...this.#printed];
  }

  /** All that was printed until now; what git has left behind may go on writing. */
  read(): Buffer[] {
    return this.#printed.map((file) => {
      const bytes = Buffer.alloc(fstatSync(file).size);
      return bytes.subarray(0, readSync(file, bytes, 0, bytes.length, 0));
    });
  }

  close(): void {
    for (const file of [this.input, ...this.#printed]) closeSync(file);
  }
}

/** A git that answers one question after another until its input ends. One that could not start just closes. */
export function talkToGit(args: string[], cwd: string): ChildProcessWithoutNullStreams {
  const child = start(args, { cwd, kind: 'read', env: { GIT_FLUSH: '1' } }) as ChildProcessWithoutNullStreams;
  endsWithUs.add(child);
  child.stderr.resume();
  child.stdin.on('error', () => {});
  child.on('error', () => {});
  child.on('close', () => endsWithUs.delete(child));
  return child;
}

/** Answers whatever the exit code; fails only when git could not do its run at all. */
export function runGit(args: string[], run: GitRun): Promise<GitResult> {
  return new Promise((resolve, reject) => {
    const files = run.kind === 'change' ? new ChangeFiles(run) : null;
    const child = start(args, run, files?.stdio);
    const printed: [Buffer[], Buffer[]] = [[], []];
    let late = false;
    let isOver = false;
    const limit =
      run.kind === 'read'
        ? setTimeout(() => {
            late = true;
            end(child);
          }, READ_LIMIT)
        : undefined;
    if (run.kind !== 'change') endsWithUs.add(child);
    let helpersEnd: Promise<void> | undefined;
    const stop = () => {
      if (run.kind === 'change') {
        helpersEnd = endHelpers(child);
        return;
      }
      end(child);
      setTimeout(() => isOver || end(child, 'SIGKILL'), GRACE_MS).unref();
    };
    run.stop?.addEventListener('abort', stop);
    if (run.stop && run.kind === 'change') stoppable.set(run.stop, child);

    const pipes = [child.stdout, child.stderr] as (Socket | null)[];
    pipes.forEach((pipe, at) => pipe?.on('data', (chunk) => printed[at]!.push(chunk)));
    // git may end without reading all of its input; its exit code tells.
    child.stdin?.on('error', () => {}).end(run.input);

    const finish = () => {
      isOver = true;
      clearTimeout(limit);
      endsWithUs.delete(child);
      run.stop?.removeEventListener('abort', stop);
      if (run.stop) stoppable.delete(run.stop);
      files?.close();
    };
    child.on('error', (error: NodeJS.ErrnoException) => {
      finish();
      if (error.code !== 'ENOENT') reject(new GitError(`git could not be started: ${error.message}`));
      else if (!existsSync(run.cwd)) reject(new GitError(`The folder ${run.cwd} is gone.`));
      else reject(new GitError('git could not be started: it is not installed, or not on the PATH.'));
    });
    const ended = async () => {
      // Git does not wait for a hook that still puts changes back.
      await helpersEnd;
      if (isOver) return;
      const [stdout, stderr] = files?.read() ?? printed.map((chunks) => Buffer.concat(chunks));
      finish();
      const { exitCode: code, signalCode } = child;
      const result = { code: code ?? -1, stdout: stdout!, stderr: stderr! };
      if (late) reject(new GitError(`git ${args.find((arg) => !arg.startsWith('-'))} took longer than 30 seconds.`));
      else if (run.stop?.aborted && code !== 0) reject(new GitError(`${STOPPED}\n\n${saidByGit(result)}`.trim()));
      else if (code === null) reject(new GitError(`git was ended by ${signalCode}.`));
      else resolve(result);
    };
    child.on('close', () => void ended());
    child.on('exit', () => {
      const leftover = setTimeout(() => {
        // What has arrived in a busy moment is read before this runs; what is left behind may go on writing.
        setImmediate(() => void ended());
        for (const pipe of pipes) pipe?.unref();
      }, LEFTOVER_MS);
      child.on('close', () => clearTimeout(leftover));
    });
  });
}

/** All that git printed, as a person would have read it in a terminal: without colours and overwritten progress. */
export function saidByGit(result: GitResult): string {
  return stripVTControlCharacters(`${result.stderr}\n${result.stdout}`)
    .replace(/[^\n]*\r(?!\n)/g, '')
    .trim();
}
