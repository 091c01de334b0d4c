import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { bytesOf, isText } from '../files/encodings.ts';
import { filterWaits } from './repository-programs.ts';
import type { Repository } from './repository.ts';

/**
 * What a file goes through between the disk and git: a filter may mask a secret on the way in, or keep a large file
 * elsewhere and leave a pointer. "waits": it may not run until somebody has agreed. "ident": git itself writes a name for
 * the version into the file, and takes it out again.
 */
export async function filterOf(repository: Repository, name: string): Promise<'none' | 'ident' | 'runs' | 'waits'> {
  if (!isText(name)) return 'none';
  const { filter, ident } = await attributesOf(repository, name);
  if (['unspecified', 'unset', 'set'].includes(filter)) return ident === 'set' ? 'ident' : 'none';
  return (await filterWaits(repository, filter)) ? 'waits' : 'runs';
}

async function attributesOf(repository: Repository, name: string): Promise<{ filter: string; ident: string }> {
  const told = await repository.readList(['check-attr', '-z', 'filter', 'ident', '--', name]);
  const [, , filter = 'unspecified', , , ident = 'unspecified'] = told;
  return { filter, ident };
}

const IDENT = /\$Id(?::[^$\n]*)?\$/g;

/** A stored version as it would lie on disk; null where its filter fails. */
export async function asOnDisk(repository: Repository, name: string, blob: string): Promise<Buffer | null> {
  const { code, stdout } = await repository.run(['cat-file', '--filters', `--path=${name}`, blob], { kind: 'read' });
  if (code !== 0) return null;
  if (!stdout.includes('$Id: ') || (await attributesOf(repository, name)).ident !== 'set') return stdout;
  // On disk stands the name of the version that was checked out last: beside it, any other one would pass for a change.
  const file = await readFile(bytesOf(join(repository.root, name)), 'latin1').catch(() => '');
  const [standing] = file.match(IDENT) ?? [];
  return standing
    ? Buffer.from(
        stdout.toString('latin1').replace(IDENT, () => standing),
        'latin1',
      )
    : stdout;
}
