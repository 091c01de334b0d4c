/** Real repositories for tests, each in a folder of its own. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect } from 'vitest';

// Whoever runs the tests has settings of their own; none may decide how a test ends.
Object.assign(process.env, {
  GIT_CONFIG_GLOBAL: '/dev/null',
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_AUTHOR_NAME: 'Ada',
  GIT_AUTHOR_EMAIL: 'ada@example.test',
  GIT_COMMITTER_NAME: 'Ada',
  GIT_COMMITTER_EMAIL: 'ada@example.test',
});

export class Scratch {
  constructor(readonly root: string) {}

  git(...args: string[]): string {
    return execFileSync('git', args, { cwd: this.root, encoding: 'utf8', stdio: 'pipe' }).replace(/\n$/, '');
  }

  write(path: string, content: string | Uint8Array): void {
    mkdirSync(dirname(join(this.root, path)), { recursive: true });
    writeFileSync(join(this.root, path), content);
  }

  read(path: string): string {
    return readFileSync(join(this.root, path), 'utf8');
  }

  /** Writes the files and commits them all; answers the new commit. */
  commit(message: string, files: Record<string, string | Uint8Array> = {}): string {
    for (const [path, content] of Object.entries(files)) this.write(path, content);
    this.git('add', '--all');
    this.git('commit', '--quiet', '--allow-empty', '--message', message);
    return this.git('rev-parse', 'HEAD');
  }

  /** All that a rewriting operation could lose: where every branch stands, and every file's bytes. */
  everything(): { files: Record<string, string>; branches: Record<string, string> } {
    const files: Record<string, string> = {};
    for (const name of readdirSync(this.root)) if (name !== '.git') files[name] = this.read(name);
    const branches = this.git('for-each-ref', '--format=%(refname:short) %(objectname)', 'refs/heads');
    return { files, branches: Object.fromEntries(branches.split('\n').map((line) => line.split(' '))) };
  }
}

const all = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-git-')));

export function scratchFolder(): string {
  return mkdtempSync(join(all, 'test-'));
}

/** A repository without commits, on the branch "main". */
export function scratchRepository(folder = join(scratchFolder(), 'project')): Scratch {
  mkdirSync(folder, { recursive: true });
  const scratch = new Scratch(folder);
  scratch.git('init', '--quiet', '--initial-branch=main');
  return scratch;
}

/** The answer of an operation that did not happen, with a text that says why. */
export const refused = (why: RegExp) => ({ ok: false, error: expect.stringMatching(why) });
