import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { lstat, mkdir, open, readFile, readlink, rm, symlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { ReplacedFile, WorkingFile } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { inFolder } from '../files/documents.ts';
import { bytesOf } from '../files/encodings.ts';
import { BadArgument, pathArgument } from './arguments.ts';
import { restoreEntries } from './index-entries.ts';
import type { Repository } from './repository.ts';

const LINK = '120000';

const place = (repository: Repository, name: string) => bytesOf(join(repository.root, name));

/** Files as they lie on disk, byte for byte. git keeps their contents for some weeks, like those of a dropped stash. */
export async function keepFiles(repository: Repository, names: string[]): Promise<(WorkingFile | null)[]> {
  const modes = await Promise.all(names.map((name) => modeOf(repository, name)));
  const plain = names.filter((_, at) => modes[at] !== null && modes[at] !== LINK);
  const input = bytesOf(plain.map((name) => `${quoted(name)}\n`).join(''));
  const list = ['hash-object', '-w', '--no-filters', '--stdin-paths'];
  const hashes = plain.length > 0 ? (await repository.read(list, { input })).split('\n') : [];
  const blobs = new Map(plain.map((name, at) => [name, hashes[at]!]));
  return Promise.all(
    names.map(async (name, at) => {
      const mode = modes[at];
      if (mode == null) return null;
      return { mode, blob: blobs.get(name) ?? (await keepLink(repository, name)) };
    }),
  );
}

/** Null for what is no file, or not there. */
async function modeOf(repository: Repository, name: string): Promise<string | null> {
  const found = await lstat(place(repository, name)).catch(() => null);
  if (found?.isSymbolicLink()) return LINK;
  return found?.isFile() ? ((found.mode & 0o100) !== 0 ? '100755' : '100644') : null;
}

async function keepLink(repository: Repository, name: string): Promise<string> {
  const input = await readlink(place(repository, name), { encoding: 'buffer' });
  return (await repository.read(['hash-object', '-w', '--stdin'], { input })).trim();
}

/** One name a line: those that hold a line break are written as git writes them. */
const quoted = (name: string) => `"${name.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"`;

/** Writes back what was replaced, provided that every file still is as it was left then. */
export async function putBackFiles(repository: Repository, replaced: ReplacedFile[]): Promise<Outcome> {
  const files = replaced.map((file) => ({ ...file, name: pathArgument(repository.root, file.path) }));
  for (const { name, after } of files)
    if (!(await isStill(repository, name, after)))
      return { ok: false, error: `${name} was changed since. Nothing was written.` };
  const contents = await blobs(
    repository,
    files.flatMap(({ before }) => before?.blob ?? []),
  );
  const clashed = files.flatMap(({ name, conflict }) => (conflict ? [{ path: name, ...conflict }] : []));
  if (clashed.length > 0) {
    const versions = (of: 'before' | 'after') => clashed.map((file) => ({ path: file.path, versions: file[of] }));
    const again = await restoreEntries(repository, versions('after'), versions('before'));
    if (!again.ok) return again;
  }
  for (const { name, before, after } of files) {
    if (!before && !after) continue;
    const path = join(repository.root, name);
    if (before) await mkdir(bytesOf(dirname(path)), { recursive: true });
    // A folder on the way may become a link at any moment.
    await inFolder(dirname(path), (folder) =>
      putBack(bytesOf(join(folder, basename(path))), before, before && contents.get(before.blob)!),
    );
  }
  return { ok: true };
}

async function putBack(path: Buffer, file: WorkingFile | null, content: Buffer | null): Promise<void> {
  const isPlain = file !== null && file.mode !== LINK;
  if (!isPlain || (await lstat(path).catch(() => null))?.isSymbolicLink()) await rm(path, { force: true });
  if (content === null) return;
  if (!isPlain) return symlink(content, path);
  const { O_WRONLY, O_CREAT, O_TRUNC, O_NOFOLLOW } = constants;
  const written = await open(path, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW);
  try {
    await written.writeFile(content);
    await written.chmod(file.mode === '100755' ? 0o755 : 0o644);
  } finally {
    await written.close();
  }
}

async function isStill(repository: Repository, name: string, file: WorkingFile | null): Promise<boolean> {
  // What lies behind a link is no file of the repository, and whoever put the link there may not write to it.
  for (let folder = dirname(name); folder !== '.'; folder = dirname(folder))
    if ((await modeOf(repository, folder)) === LINK) return false;
  const mode = await modeOf(repository, name);
  if (mode === null || file === null) return mode === null && file === null;
  const path = place(repository, name);
  const bytes = mode === LINK ? await readlink(path, { encoding: 'buffer' }) : await readFile(path);
  const hash = createHash(file.blob.length === 64 ? 'sha256' : 'sha1');
  return hash.update(`blob ${bytes.length}\0`).update(bytes).digest('hex') === file.blob;
}

/** What git holds under these names. */
async function blobs(repository: Repository, hashes: string[]): Promise<Map<string, Buffer>> {
  if (!hashes.every((hash) => /^[0-9a-f]{40,64}$/.test(hash))) throw new BadArgument('git holds no such file.');
  const answer = await repository.readBytes(['cat-file', '--batch'], {
    input: hashes.map((hash) => `${hash}\n`).join(''),
  });
  const found = new Map<string, Buffer>();
  for (let at = 0; at < answer.length;) {
    const end = answer.indexOf('\n', at);
    const [hash, type, size] = answer.toString('latin1', at, end).split(' ');
    if (type !== 'blob') throw new BadArgument('git no longer holds what was there.');
    found.set(hash!, answer.subarray(end + 1, end + 1 + Number(size)));
    at = end + 1 + Number(size) + 1;
  }
  return found;
}
