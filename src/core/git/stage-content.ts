import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import { pathArgument, textArgument } from './arguments.ts';
import { listEntries } from './index-entries.ts';
import { withIndexLock } from './index-lock.ts';
import type { Repository } from './repository.ts';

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
    const entries = await listEntries(repository, [name], env);
    const current = entries[0];
    if (entries.some((entry) => entry.stage !== '0')) return changed(`${name} is in conflict.`);
    if ((current?.blob ?? null) !== before) return changed(`${name} has changed in the index meanwhile.`);
    const mode = current?.mode ?? ((await isExecutable(join(repository.root, name))) ? '100755' : '100644');
    return repository.change(['update-index', '-z', '--index-info'], { env, input: `${mode} ${blob}\t${name}\0` });
  });
}

const changed = (error: string): Outcome => ({ ok: false, error: `${error} Nothing was staged.` });

async function isExecutable(path: string): Promise<boolean> {
  const file = await stat(path).catch(() => null);
  return file !== null && (file.mode & 0o100) !== 0;
}
