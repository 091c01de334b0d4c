import { isAscii } from 'node:buffer';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import { decode, encode, type Encoding, encodingOf, Unwritable } from '../files/encodings.ts';
import { pathArgument, textArgument } from './arguments.ts';
import { storedFile, SUBMODULE } from './file-versions.ts';
import { asOnDisk, filterOf } from './filters.ts';
import { type ListedEntry, listEntries } from './index-entries.ts';
import { withIndexLock } from './index-lock.ts';
import { needPrograms } from './repository-programs.ts';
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
  const file = join(repository.root, name);
  const text = textArgument(content);
  const filter = await filterOf(repository, name);
  const isFiltered = filter !== 'none';
  if (isFiltered && filter !== 'ident') await needPrograms(repository);

  return withIndexLock(repository, async (index) => {
    const env = { GIT_INDEX_FILE: index };
    const entries = await listEntries(repository, [name], env);
    const current = entries[0];
    if (entries.some((entry) => entry.stage !== '0')) return changed(`${name} is in conflict.`);
    const read = ({ blob }: ListedEntry) =>
      isFiltered ? asOnDisk(repository, name, blob) : repository.readBytes(['cat-file', 'blob', blob]);
    const held = current && current.mode !== SUBMODULE ? await read(current) : null;
    const encoding = held && encodingOf(held);
    if (current && (!encoding || current.mode === LINK))
      return changed(`${name} is no text and can only be staged whole.`);
    if ((encoding ? decode(held, encoding) : null) !== expected)
      return changed(`${name} has changed in the index meanwhile.`);

    const bytes = await encoded(repository, file, text, held);
    if (typeof bytes === 'string') return changed(`${name}: ${bytes}.`);
    const path = isFiltered ? [`--path=${name}`] : [];
    const blob = (await repository.read(['hash-object', '--stdin', '-w', ...path], { input: bytes })).trim();
    const mode = current?.mode ?? ((await isExecutable(file)) ? '100755' : '100644');
    return repository.change(['update-index', '-z', '--index-info'], { env, input: `${mode} ${blob}\t${name}\0` });
  });
}

/** The text as the version in its place is written, or why it cannot be. */
async function encoded(
  repository: Repository,
  file: string,
  text: string,
  held: Buffer | null,
): Promise<Buffer | string> {
  try {
    return encode(text, await encodingFor(repository, file, text, held));
  } catch (error) {
    if (error instanceof Unwritable) return error.message;
    throw error;
  }
}

/** A version of plain letters alone does not tell: the file's other versions do. */
async function encodingFor(repository: Repository, file: string, text: string, held: Buffer | null): Promise<Encoding> {
  const others = [
    async () => held,
    () => readFile(file).catch(() => null),
    () => storedFile(repository, file, 'HEAD').then((bytes) => bytes && Buffer.from(bytes)),
  ];
  if (!isAscii(Buffer.from(text)))
    for (const read of others) {
      const bytes = await read();
      if (bytes && !isAscii(bytes)) return encodingOf(bytes) ?? 'UTF-8';
    }
  return 'UTF-8';
}

const LINK = '120000';

const changed = (error: string): Outcome => ({ ok: false, error: `${error} Nothing was staged.` });

async function isExecutable(path: string): Promise<boolean> {
  const file = await stat(path).catch(() => null);
  return file !== null && (file.mode & 0o100) !== 0;
}
