/** The open projects, as a plain list: every function answers a new list and leaves the old one alone. */
import { inside } from '../../shared/paths.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { isRecord } from '../state/storage.ts';

export const PROJECTS_KEY = 'tarvik.workspaces';
/** So many are kept open; more only while something runs in all of them. */
export const MOST_OPEN_PROJECTS = 16;

export type ProjectEntry = {
  /** The folder as it was opened. */
  path: string;
  /** The main checkout of its git repository, once known. */
  repository: string | null;
  collapsed: boolean;
  /** Whether repositories found inside this folder may be offered. */
  offerRepositories: boolean;
};
export type Checkout = {
  root: string;
  repository: string | null;
  checkouts: string[];
  /** The checkouts last seen of each entry, by its path. */
  cached: ReadonlyMap<string, string[]>;
};

const trimmed = (path: string) => path.replace(/[\\/]+$/, '');

/** The last part of a path. */
export function folderName(path: string): string {
  return trimmed(path).split(/[\\/]/).at(-1) || path;
}

export function worktreeTitle(row: Pick<WorktreeRow, 'name' | 'label'>): string {
  return row.label || row.name;
}

export function parseProjects(value: unknown): ProjectEntry[] {
  if (!Array.isArray(value)) return [];
  let list: ProjectEntry[] = [];
  for (const stored of value) {
    if (!isRecord(stored) || typeof stored.path !== 'string' || !stored.path) continue;
    const repository = typeof stored.repository === 'string' && stored.repository ? stored.repository : null;
    list = addProject(list, stored.path, repository);
    if (stored.collapsed === true) list = setCollapsed(list, stored.path, true);
    if (stored.offerRepositories === false) list = declineRepositories(list, stored.path);
  }
  return list;
}

/** The index of the entry that a checkout belongs to, or -1. */
export function ownerOf(list: ProjectEntry[], { root, repository, checkouts, cached }: Checkout): number {
  const tests: ((entry: ProjectEntry) => boolean)[] = [
    (entry) => entry.path === root,
    (entry) => repository !== null && entry.repository === repository,
    (entry) => checkouts.includes(entry.path),
    (entry) => cached.get(entry.path)?.includes(root) ?? false,
  ];
  for (const test of tests) {
    const index = list.findIndex(test);
    if (index >= 0) return index;
  }
  return -1;
}

function newEntry(path: string, repository: string | null): ProjectEntry {
  return { path, repository, collapsed: false, offerRepositories: true };
}

export function addProject(list: ProjectEntry[], path: string, repository: string | null = null): ProjectEntry[] {
  const index = list.findIndex(
    (entry) => entry.path === path || (repository !== null && entry.repository === repository),
  );
  if (index >= 0) return learnRepository(list, index, repository);
  return [...list, newEntry(path, repository)];
}

/** Puts the repositories found inside a folder in its place; those already open stay. Null without room for them all. */
export function replaceWithRepositories(
  list: ProjectEntry[],
  path: string,
  repositories: string[],
): ProjectEntry[] | null {
  const place = list.findIndex((entry) => entry.path === path);
  if (place < 0) return list;
  const others = list.filter((entry) => entry.path !== path);
  const known = new Set(others.flatMap((entry) => [entry.path, entry.repository]));
  const found = [...new Set(repositories)].filter((repository) => !known.has(repository));
  if (found.length > 0 && others.length + found.length > MOST_OPEN_PROJECTS) return null;
  const entries = found.map((repository) => newEntry(repository, repository));
  return others.toSpliced(place, 0, ...entries);
}

/** Two entries of one repository become one, at the earlier place. */
export function learnRepository(list: ProjectEntry[], index: number, repository: string | null): ProjectEntry[] {
  const learner = list[index];
  if (!learner || repository === null) return list;
  const family = new Set(
    list.filter((entry) => entry === learner || entry.repository === repository || entry.path === repository),
  );
  const [kept] = family;
  return list.flatMap((entry) => {
    if (entry === kept) return [{ ...entry, repository }];
    return family.has(entry) ? [] : [entry];
  });
}

/** A project that was opened by one of its worktrees goes on as its repository when that worktree has gone. */
export function withoutCheckout(list: ProjectEntry[], gone: string): ProjectEntry[] {
  const index = list.findIndex(
    ({ path, repository }) => inside(path, gone) && repository !== null && !inside(repository, gone),
  );
  if (index < 0) return list;
  const { path, repository } = list[index]!;
  const moved = list.map((entry) => (entry.path === path ? { ...entry, path: repository! } : entry));
  return learnRepository(moved, index, repository);
}

export function groupName(entry: ProjectEntry, rows: WorktreeRow[]): string {
  const repository = entry.repository ?? rows.find((row) => row.main)?.path;
  if (!repository) return folderName(entry.path);
  const linked = rows.some((row) => !row.main && inside(entry.path, row.path)) || !inside(entry.path, repository);
  return folderName(linked ? repository : entry.path);
}

function change(list: ProjectEntry[], path: string, patch: Partial<ProjectEntry>): ProjectEntry[] {
  return list.map((entry) => (entry.path === path ? { ...entry, ...patch } : entry));
}

export function setCollapsed(list: ProjectEntry[], path: string, collapsed: boolean): ProjectEntry[] {
  return change(list, path, { collapsed });
}

export function declineRepositories(list: ProjectEntry[], path: string): ProjectEntry[] {
  return change(list, path, { offerRepositories: false });
}

export function allowRepositories(list: ProjectEntry[], path: string): ProjectEntry[] {
  return change(list, path, { offerRepositories: true });
}

export function removeProject(list: ProjectEntry[], path: string): ProjectEntry[] {
  return list.filter((entry) => entry.path !== path);
}

/** Where to go when a project closes: to those after it, then to those before it, the nearest first. */
export function closeTargets(list: ProjectEntry[], path: string): ProjectEntry[] {
  const index = list.findIndex((entry) => entry.path === path);
  return index < 0 ? [] : [...list.slice(index + 1), ...list.slice(0, index).reverse()];
}

/** Whether a folder belongs to a project, and not to another one opened inside it. */
export function heldBy(target: string, own: string[], others: string[]): boolean {
  const deepest = (roots: string[]) =>
    Math.max(-1, ...roots.filter((root) => inside(target, root)).map((root) => root.length));
  return deepest(own) > deepest(others);
}
