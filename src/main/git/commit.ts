import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitCheckout, NativeCore } from '../../core/core.ts';
import { privateFolder } from '../../core/files/private-folder.ts';
import { COMMIT_SESSION_ID } from '../../shared/consoles.ts';
import { withoutEscapes } from '../../shared/escapes.ts';
import type { Made } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { TaskOutcome, TaskStream } from '../tasks/task-stream.ts';

type Committed = Outcome<{ output: string } & Made>;
const failure = (error: string): Committed => ({ ok: false, error });

/** The console of a checkout's commits, which is their task as well. */
export const commitSession = (native: NativeCore, root: string): string =>
  native.gitWorktreeTaskPrefix(root) + COMMIT_SESSION_ID;

/** Those that still wait to hear under which settings, and what they would overlook. */
const starting = new Set<string>();

/** What somebody had before them who commits. */
type Meant = {
  amend?: boolean;
  /** What was said before of what the commit would overlook. */
  accepted?: string | null;
  /** The commit that is to be amended. */
  amended?: string | null;
  /** The branch that it is for, and the files that are to go along. */
  branch?: string | null;
  staged?: string[] | null;
};

/** How git notes what it was told to do, and what it does. In front stands how many other gits have led to this one. */
const NOTE = /^(d\d+) *\|[^|\n]*\| (start|region_enter) *\|(?:[^|\n]*\|){4} (.*)$/gm;
const WRITES_INDEX = /label:do_write_index .*\/index\.lock$/;
/** These write the index and bring no file into it but those that are named, each by itself. */
const BRINGS_NAMED =
  /^\S*git (?:-c \S+ |--\S+ )*(?:status|diff|stash create|checkout (?:--\S+ )*-- |add (?:--\S+ )*-- (.*))/;

/**
 * Whether a commit's hooks have staged no file but what was staged already, by what all its gits have noted: whatever came
 * along is somebody else's then. Formatters stage anew what they have changed. False where that is not sure.
 */
async function hooksStagedNothing(notes: string, staged: string[]): Promise<boolean> {
  const text = await readFile(notes, 'utf8').catch(() => '');
  const wasStaged = (path: string) => staged.some((name) => path === name || path.endsWith(`/${name}`));
  const told = new Map<string, string>();
  let isNoted = false;
  for (const [, depth, event, what] of text.matchAll(NOTE)) {
    if (event === 'start') told.set(depth!, what!);
    const writes = WRITES_INDEX.test(what!);
    isNoted ||= writes;
    // Where hooks run side by side, it may be another one than was told last that writes.
    if (text.startsWith(`${depth} `) || !(writes || / add /.test(what!))) continue;
    const [brings, named = ''] = BRINGS_NAMED.exec(told.get(depth!) ?? '') ?? [];
    if (brings === undefined || !named.split(' ').filter(Boolean).every(wasStaged)) return false;
  }
  return isNoted;
}

/** Commits what is staged, in the console of this checkout's commits: its hooks can take long, and say a lot. */
export async function commit(
  native: NativeCore,
  git: GitCheckout,
  tasks: TaskStream,
  message: string,
  { amend = false, accepted = null, amended = null, branch = null, staged = null }: Meant = {},
): Promise<Committed> {
  const root = git.gitRoot();
  if (!root) return failure('This folder is not a git repository.');
  const session = commitSession(native, root);
  if (tasks.isRunning(session) || starting.has(session)) return failure('A commit is already running.');
  starting.add(session);
  const ask = async () => {
    const known = await Promise.all([git.gitCommitVariables(), git.gitOverlooked()]);
    // Last: an agent may have committed or switched since the window looked, and git takes whatever is there.
    const isNewest = amended === null || (await git.gitRevParse('HEAD')) === amended;
    return [...known, isNewest, await git.gitNeedShown(branch, staged)] as const;
  };
  const [variables, overlooked, isNewest, shown] = await ask().finally(() => starting.delete(session));
  if (!variables.ok) return variables;
  if (!shown.ok) return shown;
  if (!isNewest) return failure('Somebody has committed since. Look at the last commit before you amend it.');
  if (overlooked !== null && overlooked !== accepted) return failure(overlooked);

  const options = amend ? ['--amend'] : [];
  tasks.log(session, `${['git commit', ...options].join(' ')}\n`);
  let outcome: TaskOutcome;
  let uncalled = false;
  // A full disk is no reason not to commit.
  const folder = await privateFolder().catch(() => null);
  const notes = folder && join(folder, 'notes');
  try {
    outcome = await tasks.run(session, 'git', ['commit', '-m', message, ...options], {
      cwd: root,
      // Neither a prompt nor an editor can be seen there.
      env: {
        GIT_TERMINAL_PROMPT: '0',
        GIT_EDITOR: 'true',
        GIT_OPTIONAL_LOCKS: '0',
        ...(notes && { GIT_TRACE2_PERF: notes, GIT_TRACE2_PERF_BRIEF: '1' }),
        ...variables.env,
      },
      matchers: [],
      interrupts: true,
      collect: true,
    });
    uncalled = notes !== null && (await hooksStagedNothing(notes, staged ?? []));
  } catch (error) {
    return failure((error as Error).message || 'git could not be started.');
  } finally {
    if (folder) await rm(folder, { recursive: true, force: true }).catch(console.warn);
  }

  const output = withoutEscapes(outcome.output ?? '')
    .replace(/\r(?!\n)/g, '\n')
    .trim();
  if (outcome.cancelled) return failure(['The commit was stopped.', output].filter(Boolean).join('\n\n'));
  if (outcome.code !== 0) return failure(output || `git commit exited with code ${outcome.code ?? 'unknown'}.`);
  const made = await git.gitMadeCommit(output, amend, branch, staged);
  return made
    ? { ok: true, output, ...made, ...(made.along && uncalled && { uncalled }) }
    : failure(`git says that it has committed, but has no commit.\n\n${output}`);
}
