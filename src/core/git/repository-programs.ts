import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type ConfigPair, configPairs, configVariables, SAFE_CONFIG } from '../../shared/git-config.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { absolutePath } from '../tasks/search-path.ts';
import { gitFolderOf, isCheckout, sharedFolderOf } from './checkout-folder.ts';
import { GitError, runGit } from './run-git.ts';
import { namesIn } from './texts.ts';

/**
 * A repository comes with settings of its own, and they can name programs that git runs on its files: whoever unpacks
 * an archive and looks at it has asked for none of them. Those that only a repository's settings name run after somebody
 * has agreed. Its hooks and the program with which it reaches a server are not asked about: they run with what a person
 * does, as in a terminal, and never for reading.
 */
export interface ProgramConsent {
  /** @param repository the folder in which git keeps the settings that name the program */
  isAllowed(repository: string, command: string): Promise<boolean>;
  /** Asks the person, who has just begun something that runs these. */
  ask(wanted: ProgramsOf): Promise<boolean>;
}

export interface ProgramsOf {
  repository: string;
  commands: string[];
}

interface Checkout {
  root: string;
  gitFolder: string;
  sharedFolder: string;
}

/** One that git would run on a file's content: `key` is its setting, as "filter.lfs.clean". */
interface Program {
  repository: string;
  key: string;
  command: string;
  /** What the person's own settings name there; it always may run. */
  own: string;
}

let consent: ProgramConsent = { isAllowed: async () => false, ask: async () => false };

export function askForPrograms(next: ProgramConsent): void {
  consent = next;
}

/** Settings under which git leaves files as they are where a program is not allowed, and variables that go with them. */
export async function withoutPrograms(
  checkout: Checkout,
): Promise<{ pairs: ConfigPair[]; env: Record<string, string> }> {
  const all = [checkout, ...(await checkoutsInside(checkout))];
  const [refused, texts] = await Promise.all([
    Promise.all(all.map(notAllowed)).then((lists) => lists.flat()),
    Promise.all(all.map(settingsText)),
  ]);
  const pairs = refused.flatMap(({ key, own }): ConfigPair[] => [
    [key, own],
    // A filter that must run would fail the whole answer.
    [key.replace(/[^.]*$/, 'required'), 'false'],
  ]);
  return { pairs, env: texts.some(fetchesByProgram) ? { GIT_NO_LAZY_FETCH: '1' } : {} };
}

/** Before git writes or takes up files of a checkout: fails unless all its programs may run. */
export async function needPrograms(checkout: Checkout): Promise<void> {
  for (const wanted of grouped(await notAllowed(checkout))) {
    if (await consent.ask(wanted)) continue;
    const why = "This repository's own settings name a program for its files that was not allowed to run.";
    throw new GitError([`Nothing was changed. ${why}`, ...wanted.commands].join('\n\n'));
  }
}

export async function commitVariables(checkout: Checkout): Promise<Outcome<{ env: Record<string, string> }>> {
  await needPrograms(checkout);
  const { pairs, env } = await withoutPrograms(checkout);
  const variables = configVariables([...configPairs(process.env), ...SAFE_CONFIG, ...pairs]);
  return { ok: true, env: { PATH: absolutePath(process.env.PATH), ...env, ...variables } };
}

/** Whether files that name this filter are read as they are, for nobody has allowed its program. */
export async function filterWaits(checkout: Checkout, filter: string): Promise<boolean> {
  return (await notAllowed(checkout)).some(({ key }) => filterOf(key) === filter);
}

/** What may not run yet though files of the checkout, or of one inside it, should go through it. */
export async function missingPrograms(checkout: Checkout): Promise<ProgramsOf[]> {
  const all = [checkout, ...(await checkoutsInside(checkout))];
  const missing = await Promise.all(
    all.map(async (one) => {
      const programs = await notAllowed(one);
      const needed = new Map<string, Promise<boolean>>();
      for (const { key } of programs) needed.set(filterOf(key), hasFilesFor(one, filterOf(key)));
      const are = await Promise.all(programs.map(({ key }) => needed.get(filterOf(key))));
      return programs.filter((_, at) => are[at]);
    }),
  );
  return grouped(missing.flat());
}

const filterOf = (key: string) => key.slice('filter.'.length, key.lastIndexOf('.'));

async function hasFilesFor({ root }: Checkout, filter: string): Promise<boolean> {
  const files = `:(attr:filter=${filter.replace(/[\\\s,]/g, '\\$&')})`;
  const { code, stdout } = await runGit(['ls-files', '-z', '--', files], { cwd: root, kind: 'read' });
  // A name that cannot be asked for may well be one that files use.
  return code !== 0 || stdout.length > 0;
}

function grouped(programs: Program[]): ProgramsOf[] {
  const repositories = new Map<string, Set<string>>();
  for (const { repository, command } of programs)
    repositories.set(repository, (repositories.get(repository) ?? new Set()).add(command));
  return [...repositories].map(([repository, commands]) => ({ repository, commands: [...commands] }));
}

async function notAllowed(checkout: Checkout): Promise<Program[]> {
  const programs = await programsOf(checkout);
  const allowed = await Promise.all(programs.map(({ repository, command }) => consent.isAllowed(repository, command)));
  return programs.filter((_, at) => !allowed[at]);
}

const known = new Map<string, { text: string; programs: Promise<Program[]> }>();

async function programsOf(checkout: Checkout): Promise<Program[]> {
  const text = await settingsText(checkout);
  if (!/\[\s*(filter|include)/i.test(text)) return [];
  const before = known.get(checkout.gitFolder);
  // An included file can change without a trace here.
  if (before?.text === text && !/\[\s*include/i.test(text)) return before.programs;
  const programs = readPrograms(checkout);
  known.set(checkout.gitFolder, { text, programs });
  programs.catch(() => known.delete(checkout.gitFolder));
  return programs;
}

async function readPrograms({ root, sharedFolder }: Checkout): Promise<Program[]> {
  const { stdout } = await runGit(
    ['config', '--null', '--show-scope', '--get-regexp', '^filter\\..*\\.(clean|smudge|process)$'],
    { cwd: root, kind: 'read' },
  );
  const parts = namesIn(stdout);
  const own = new Map<string, string>();
  const local = new Map<string, string>();
  for (let at = 0; at + 1 < parts.length; at += 2) {
    const [key, ...lines] = parts[at + 1]!.split('\n') as [string, ...string[]];
    (/^(local|worktree)$/.test(parts[at]!) ? local : own).set(key, lines.join('\n'));
  }
  return [...local]
    .filter(([key, command]) => command !== '' && command !== own.get(key))
    .map(([key, command]) => ({ repository: sharedFolder, key, command, own: own.get(key) ?? '' }));
}

/** What the repository itself sets, as it is written. */
async function settingsText({ gitFolder, sharedFolder }: Checkout): Promise<string> {
  const files = [join(sharedFolder, 'config'), join(gitFolder, 'config.worktree')];
  return (await Promise.all(files.map((file) => readFile(file, 'utf8').catch(() => '')))).join('\n');
}

/** Whether git, to read a file that was left on a server, would run a program that the repository names. */
function fetchesByProgram(settings: string): boolean {
  const names = /\[\s*(include|credential|protocol)|sshcommand|gitproxy|askpass|alternaterefs|uploadpack|\bvcs\b/i;
  return /promisor|partialclone/i.test(settings) && names.test(settings);
}

/** How the index marks the commit of a repository inside this one. */
const INSIDE = Buffer.from([0, 0, 0xe0, 0]);
const inside = new Map<string, { marks: string; paths: Promise<string[]> }>();

/** Repositories within the checkout, at any depth: git asks each of them for its own status. */
async function checkoutsInside(checkout: Checkout): Promise<Checkout[]> {
  const index = join(checkout.gitFolder, 'index');
  const found = await stat(index).catch(() => null);
  if (!found) return [];
  const marks = `${found.mtimeMs} ${found.size} ${found.ino}`;
  let listed = inside.get(index);
  if (listed?.marks !== marks) inside.set(index, (listed = { marks, paths: pathsInside(checkout, index) }));
  const here = (await listed.paths).map((path) => join(checkout.root, path)).filter(isCheckout);
  const all = await Promise.all(
    here.map(async (root) => {
      const gitFolder = gitFolderOf(root);
      const one = { root, gitFolder, sharedFolder: await sharedFolderOf(gitFolder) };
      return [one, ...(await checkoutsInside(one))];
    }),
  );
  return all.flat();
}

async function pathsInside({ root, gitFolder }: Checkout, index: string): Promise<string[]> {
  // Most indexes hold none. One in two parts may have them in the other.
  const names = await readdir(gitFolder).catch(() => []);
  const isSplit = names.some((name) => name.startsWith('sharedindex.'));
  if (!isSplit && !(await readFile(index).catch(() => INSIDE)).includes(INSIDE)) return [];
  const { stdout } = await runGit(['ls-files', '--stage', '-z'], { cwd: root, kind: 'read' });
  return namesIn(stdout)
    .filter((entry) => entry.startsWith('160000 '))
    .map((entry) => entry.slice(entry.indexOf('\t') + 1));
}
