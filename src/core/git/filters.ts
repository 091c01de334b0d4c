import { isText } from '../files/encodings.ts';
import { filterWaits } from './repository-programs.ts';
import type { Repository } from './repository.ts';

/**
 * What a file goes through between the disk and git: a filter may mask a secret on the way in, or keep a large file
 * elsewhere and leave a pointer. "waits": it may not run until somebody has agreed.
 */
export async function filterOf(repository: Repository, name: string): Promise<'none' | 'runs' | 'waits'> {
  if (!isText(name)) return 'none';
  const [, , filter = 'unspecified'] = await repository.readList(['check-attr', '-z', 'filter', '--', name]);
  if (['unspecified', 'unset', 'set'].includes(filter)) return 'none';
  return (await filterWaits(repository, filter)) ? 'waits' : 'runs';
}

/** A stored version as it would lie on disk; null where its filter fails. */
export async function asOnDisk(repository: Repository, name: string, blob: string): Promise<Buffer | null> {
  const { code, stdout } = await repository.run(['cat-file', '--filters', `--path=${name}`, blob], { kind: 'read' });
  return code === 0 ? stdout : null;
}
