import { copyFile, open, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import { pathArgument, textArgument } from './arguments.ts';
import type { Repository } from './repository.ts';

type Entry = { mode: string; blob: string; stage: string };

/**
 * Makes `content` the file's whole version in the index, provided that the index still holds `expected` (null: no
 * version). Comparing and writing happen under git's own lock, so no other git can come between them.
 */
export async function stageContent(
  repository: Repository,
  path: string,
  content: string,
  expected: string | null,
): Promise<Outcome> {
  const name = pathArgument(repository.root, path);
  const hash = async (text: string, ...store: string[]) =>
    (await repository.read(['hash-object', '--stdin', ...store], { input: text })).trim();
  const blob = await hash(textArgument(content), '-w');
  // Equal hashes mean equal bytes: a version that is no UTF-8 never matches the text that was shown of it.
  const before = expected === null ? null : await hash(textArgument(expected));

  return withIndexLock(repository, async (index) => {
    const env = { GIT_INDEX_FILE: index };
    const listed = await repository.run(['--literal-pathspecs', 'ls-files', '--stage', '-z', '--', name], {
      kind: 'read',
      env,
    });
    const entries = parseEntries(listed.stdout.toString());
    const current = entries[0];
    if (entries.some((entry) => entry.stage !== '0')) return changed(`${name} is in conflict.`);
    if ((current?.blob ?? null) !== before) return changed(`${name} has changed in the index meanwhile.`);
    const mode = current?.mode ?? ((await isExecutable(join(repository.root, name))) ? '100755' : '100644');
    return repository.change(['update-index', '-z', '--index-info'], { env, input: `${mode} ${blob}\t${name}\0` });
  });
}

const changed = (error: string): Outcome => ({ ok: false, error: `${error} Nothing was staged.` });

function parseEntries(text: string): Entry[] {
  return text
    .split('\0')
    .filter(Boolean)
    .map((line) => {
      const [mode, blob, stage] = line.slice(0, line.indexOf('\t')).split(' ') as [string, string, string];
      return { mode, blob, stage };
    });
}

async function isExecutable(path: string): Promise<boolean> {
  const file = await stat(path).catch(() => null);
  return file !== null && (file.mode & 0o100) !== 0;
}

/** Gives `job` a copy of the index that takes the index's place when the job succeeds. */
async function withIndexLock(repository: Repository, job: (copy: string) => Promise<Outcome>): Promise<Outcome> {
  const index = join(repository.gitFolder, 'index');
  const lock = `${index}.lock`;
  // Named as a lock too: whoever watches the folder leaves those out.
  const copy = `${index}.tarvik.lock`;
  try {
    await (await open(lock, 'wx')).close();
  } catch (error) {
    return { ok: false, error: lockText(lock, error as NodeJS.ErrnoException) };
  }
  try {
    await copyFile(index, copy).catch((error: NodeJS.ErrnoException) => {
      // Before the first file is staged there is none.
      if (error.code !== 'ENOENT') throw error;
    });
    const outcome = await job(copy);
    if (outcome.ok) await rename(copy, index);
    return outcome;
  } finally {
    await rm(copy, { force: true });
    await rm(lock, { force: true });
  }
}

/** In git's words, as for every other change that meets a lock. */
function lockText(lock: string, error: NodeJS.ErrnoException): string {
  if (error.code !== 'EEXIST') return `fatal: Unable to create '${lock}': ${error.message}`;
  return [
    `fatal: Unable to create '${lock}': File exists.`,
    '',
    'Another git process seems to be running in this repository, or one has crashed and left that file behind.',
  ].join('\n');
}
