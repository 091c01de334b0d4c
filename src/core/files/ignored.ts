import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { READ_LIMIT, runGit, talkToGit } from '../git/run-git.ts';

/** Which of these paths below `folder` git ignores; null when the folder belongs to no repository. */
export async function ignoredIn(folder: string, paths: string[]): Promise<Set<string> | null> {
  const rules = new IgnoreRules(folder);
  try {
    return await rules.ignored(paths);
  } finally {
    rules.end();
  }
}

/**
 * What git ignores below one folder, for whoever goes down a tree and asks at each level: to start git again takes
 * longer than all of its answers. End it.
 */
export class IgnoreRules {
  #git: ChildProcessWithoutNullStreams | null = null;
  #isRepository = true;

  constructor(private folder: string) {}

  async ignored(paths: string[]): Promise<Set<string> | null> {
    if (paths.length === 0) return new Set();
    // By the rules alone first: git compares every path that it looks up in its index with the whole of it.
    const matched = this.#isRepository ? await this.#matching(paths) : null;
    if (!matched) return null;
    // What is tracked all the same is not ignored.
    return matched.length === 0 ? new Set() : stillIgnored(this.folder, matched);
  }

  end(): void {
    this.#git?.stdin.end();
    this.#git = null;
  }

  async #matching(paths: string[]): Promise<string[] | null> {
    const isFirst = this.#git === null;
    const git = (this.#git ??= this.#start());
    const answers = await answersOf(git, inputOf(paths), paths.length * ANSWER.length);
    if (answers) return paths.filter((_, at) => isIgnoring(answers[at * ANSWER.length + ANSWER.indexOf('pattern')]!));
    // One that has answered before may have been ended by somebody.
    if (!isFirst) return this.#matching(paths);
    this.#isRepository = false;
    return null;
  }

  #start(): ChildProcessWithoutNullStreams {
    const options = ['--no-index', '--verbose', '--non-matching', '-z', '--stdin'];
    const git = talkToGit(['check-ignore', ...options], this.folder);
    const forget = () => {
      if (this.#git === git) this.#git = null;
    };
    for (const end of ENDS) git.on(end, forget);
    return git;
  }
}

/** One that could not be started may have nothing to close. */
const ENDS = ['close', 'error'] as const;
const ANSWER = ['file', 'line', 'pattern', 'path'];
const isIgnoring = (pattern: string) => pattern !== '' && !pattern.startsWith('!');

// "./" keeps a name such as ":x" from being read as a pattern.
const inputOf = (paths: string[]) => paths.map((path) => `./${path}\0`).join('');

/** The next `count` parts that git says; null when it ends before. */
function answersOf(git: ChildProcessWithoutNullStreams, input: string, count: number): Promise<string[] | null> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = [];
    let left = count;
    const hear = (chunk: Buffer) => {
      chunks.push(chunk);
      for (const byte of chunk) if (byte === 0) left -= 1;
      if (left <= 0) finish(Buffer.concat(chunks).toString().split('\0'));
    };
    const ended = () => finish(null);
    const limit = setTimeout(() => git.kill(), READ_LIMIT);
    const finish = (answer: string[] | null) => {
      clearTimeout(limit);
      git.stdout.off('data', hear);
      for (const end of ENDS) git.off(end, ended);
      resolve(answer);
    };
    git.stdout.on('data', hear);
    for (const end of ENDS) git.on(end, ended);
    git.stdin.write(input);
  });
}

async function stillIgnored(folder: string, paths: string[]): Promise<Set<string> | null> {
  const asked = runGit(['check-ignore', '-z', '--stdin'], { cwd: folder, input: inputOf(paths), kind: 'read' });
  const result = await asked.catch(() => null);
  // 1: none of them. Anything else: no repository, or one that git refuses to read.
  if (!result || result.code > 1) return null;
  const found = result.stdout.toString().split('\0').filter(Boolean);
  return new Set(found.map((path) => path.slice('./'.length)));
}
