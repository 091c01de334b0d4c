import type { IndexEntry } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { bytesOf, isText } from '../files/encodings.ts';
import { BadArgument, pathArguments } from './arguments.ts';
import { checkoutMarks } from './checkout-marks.ts';
import { withIndexLock } from './index-lock.ts';
import { FEW, lastVersions } from './last-commit.ts';
import type { Repository } from './repository.ts';
import { namesIn } from './texts.ts';

/** What the index holds of some files, and of those that they were renamed from. */
export async function indexEntries(repository: Repository, paths: string[]): Promise<IndexEntry[]> {
  const given = pathArguments(repository.root, paths);
  const known = knownEntries(repository, given);
  if (known) return known;
  const { names } = await lastVersions(repository, given);
  return versionsOf(names, await listEntries(repository, names));
}

/** From the last status, as long as nobody has changed the index since: somebody waits for each git that is started. */
function knownEntries(repository: Repository, names: string[]): IndexEntry[] | null {
  const last = repository.lastStatus;
  if (!last || last.marks !== checkoutMarks(repository, last.status)) return null;
  const old = names.flatMap((name) => last.index.get(name)?.from ?? []);
  const entries = [...names, ...old].map((path) => ({ path, versions: last.index.get(path)?.versions }));
  // The old name of a renamed file is listed only when something else stands there by now.
  const isKnown = ({ path, versions }: { path: string; versions?: string[] }) => versions ?? old.includes(path);
  return entries.every(isKnown) ? entries.map(({ path, versions = [] }) => ({ path, versions })) : null;
}

/**
 * Gives the index these versions back, provided that it still holds those expected. Comparing and writing happen under
 * git's own lock.
 */
export async function restoreEntries(
  repository: Repository,
  expected: IndexEntry[],
  entries: IndexEntry[],
): Promise<Outcome> {
  const names = pathArguments(
    repository.root,
    entries.map((entry) => entry?.path),
  );
  const input = entries.map((entry) => versionLines(entry, repository.noObject)).join('');
  const outcome = await withIndexLock(repository, async (index) => {
    const env = { GIT_INDEX_FILE: index };
    const now = versionsOf(names, await listEntries(repository, names, env));
    const known = new Map(expected.map((entry) => [entry.path, entry.versions.join()]));
    const changed = now.find((entry) => entry.versions.join() !== known.get(entry.path));
    if (changed) return { ok: false, error: `${changed.path} has changed in the index meanwhile.` };
    return repository.change(['update-index', '-z', '--index-info'], { env, input: bytesOf(input) });
  });
  if (outcome.ok) await repository.change(['update-index', '-q', '--refresh']);
  return outcome;
}

export type ListedEntry = { mode: string; blob: string; stage: string; path: string };

export async function listEntries(
  repository: Repository,
  names: string[],
  env: Record<string, string> = {},
): Promise<ListedEntry[]> {
  // Only what is text can stand on a command line.
  const pathspecs = names.length <= FEW && names.every(isText) ? ['--', ...names] : [];
  const args = ['--literal-pathspecs', 'ls-files', '--full-name', '--stage', '-z', ...pathspecs];
  const { stdout } = await repository.run(args, { kind: 'read', env });
  const wanted = new Set(names);
  return namesIn(stdout)
    .filter(Boolean)
    .map((line) => {
      const tab = line.indexOf('\t');
      const [mode, blob, stage] = line.slice(0, tab).split(' ') as [string, string, string];
      return { mode, blob, stage, path: line.slice(tab + 1) };
    })
    .filter((entry) => wanted.has(entry.path));
}

export function versionsOf(names: string[], listed: ListedEntry[]): IndexEntry[] {
  const versions = new Map<string, string[]>(names.map((name) => [name, []]));
  for (const { mode, blob, stage, path } of listed) versions.get(path)!.push(`${mode} ${blob} ${stage}`);
  return [...versions].map(([path, held]) => ({ path, versions: held }));
}

const VERSION = /^[0-7]{6} ([0-9a-f]{40}|[0-9a-f]{64}) [0-3]$/;

function versionLines({ path, versions }: IndexEntry, noObject: string): string {
  if (!versions.every((version) => VERSION.test(version))) throw new BadArgument(`${path} has no such version.`);
  // Whatever is there goes first: a settled file and its clashing versions cannot stand together.
  const nothing = `0 ${noObject}\t${path}\0`;
  return nothing + versions.map((version) => `${version}\t${path}\0`).join('');
}
