import { expect, test } from 'vitest';
import { folderName } from '../worktrees/project-list.ts';
import { initials, shortPath } from './folder-names.ts';

test.each([
  ['/Users/ana/work/my-app', 'my-app', 'MA', '~/work/my-app'],
  ['/home/ana/server', 'server', 'SE', '~/server'],
  ['/srv/parcel.notes', 'parcel.notes', 'PN', '/srv/parcel.notes'],
  ['/Users/ana', 'ana', 'AN', '~'],
  ['/home/ana/-x', '-x', '-X', '~/-x'],
  ['/root/app', 'app', 'AP', '~/app'],
  ['/', '/', '/', '/'],
])('%s', (folder, name, letters, path) => {
  expect([folderName(folder), initials(folder), shortPath(folder)]).toEqual([name, letters, path]);
});
