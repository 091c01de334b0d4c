import { beforeEach, expect, test } from 'vitest';
import { allGroups } from './layout-tree.ts';
import { newApp } from './testing.ts';

beforeEach(() => localStorage.clear());

const project = (rootPath: string) => ({ rootPath, name: 'x', projects: [], detectionMs: 1, taskPrefix: '' });

test('the arrangement of a root comes back with the next launch', async () => {
  const before = newApp({ openFolder: async (folder: string) => project(folder) });
  before.start();
  await before.openFolder('/work/harbor');
  before.placeItem(null, { kind: 'file', id: '/work/harbor/a.ts' });
  before.setDockWidth('left', 300);
  before.persistLayout();

  const after = newApp({ openFolder: async (folder: string) => project(folder) });
  expect(after.leftWidth).toBe(300);
  expect(after.openWorkspaces.map((entry) => entry.path)).toEqual(['/work/harbor']);
  const section = after.sections.get('/work/harbor')!;
  expect(allGroups(section.tree)[0]!.items).toEqual([{ kind: 'file', id: '/work/harbor/a.ts' }]);
});
