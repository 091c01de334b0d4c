import { describe, expect, test } from 'vitest';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import * as list from './project-list.ts';

const open = (...entries: (string | [path: string, repository: string])[]) =>
  entries.reduce<list.ProjectEntry[]>(
    (all, entry) => (typeof entry === 'string' ? list.addProject(all, entry) : list.addProject(all, ...entry)),
    [],
  );
const paths = (entries: list.ProjectEntry[]) => entries.map((entry) => entry.path);
const many = Array.from({ length: 20 }, (_, at) => `/${at}`);

test('a stored list keeps what is sound in it', () => {
  expect(list.parseProjects({ path: '/a' })).toEqual([]);
  const stored = [null, { path: '' }, { path: 5 }, { path: '/a', collapsed: 'true', offerRepositories: 0 }];
  expect(list.parseProjects(stored)).toEqual([
    { path: '/a', repository: null, collapsed: false, offerRepositories: true },
  ]);
});

describe('one repository is one project', () => {
  test.each<[string, list.ProjectEntry[], string[]]>([
    ['a path that is listed', list.addProject(open('/a', '/b'), '/a'), ['/a', '/b']],
    ['a worktree of a listed repository', open(['/a', '/a'], '/b', ['/a-fix', '/a']), ['/a', '/b']],
    [
      'a worktree learns of its listed checkout',
      list.learnRepository(open('/fix', '/b', '/a'), 0, '/a'),
      ['/fix', '/b'],
    ],
  ])('%s', (_, result, expected) => expect(paths(result)).toEqual(expected));

  test('a project opened by a worktree goes on as its repository once that has gone', () => {
    const projects = open('/x', ['/fix', '/a'], '/fix-2');
    expect(paths(list.withoutCheckout(projects, '/fix'))).toEqual(['/x', '/a', '/fix-2']);
    expect(list.withoutCheckout(projects, '/x')).toBe(projects);
    expect(paths(list.withoutCheckout(open('/a', ['/fix', '/a']), '/fix'))).toEqual(['/a']);
  });

  test('a folder gives its place to the repositories in it', () => {
    const replaced = list.replaceWithRepositories(open('/x', '/f', '/f/b'), '/f', ['/f/a', '/f/b', '/f/c', '/f/a']);
    expect(paths(replaced!)).toEqual(['/x', '/f/a', '/f/c', '/f/b']);
    const full = open(...many.slice(0, 16));
    expect(list.replaceWithRepositories(full, '/3', ['/3/a', '/3/b'])).toBeNull();
    expect(paths(list.replaceWithRepositories(full, '/3', ['/3/a', '/4'])!)[3]).toBe('/3/a');
  });
});

test('a checkout belongs to the project that names it most directly', () => {
  const projects = open('/a', ['/b', '/repo'], '/c');
  const cached = new Map([['/c', ['/elsewhere']]]);
  const owner = (root: string, repository: string | null = null, checkouts: string[] = []) =>
    list.ownerOf(projects, { root, repository, checkouts, cached });
  expect([
    owner('/a', '/repo'),
    owner('/x', '/repo'),
    owner('/x', null, ['/c']),
    owner('/elsewhere'),
    owner('/x'),
  ]).toEqual([0, 1, 2, 2, -1]);
});

test.each([
  ['a plain folder', '/work/app', null, 'app'],
  ['a folder inside the checkout', '/work/app/web', '/work/app', 'web'],
  ['a linked worktree', '/trees/fix', '/work/app', 'app'],
])('%s is shown as its project', (_, path, repository, name) => {
  const rows = [
    { path: '/work/app', main: true },
    { path: '/trees/fix', main: false },
  ] as WorktreeRow[];
  const entry = { path, repository, collapsed: false, offerRepositories: true };
  expect(list.groupName(entry, repository ? rows : [])).toBe(name);
});
