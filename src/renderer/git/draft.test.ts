import { expect, test } from 'vitest';
import type { OpenedWorkspace } from '../../shared/folder.ts';
import { bringFrom, kept } from '../state/keeper.ts';
import { newApp, useBridge } from '../state/testing.ts';
import { Draft } from './draft.svelte.ts';

test('an amend is there again after a restart, until it was made', async () => {
  const draft = new Draft('/p');
  draft.amended = Promise.resolve('a');
  draft.message = 'Better';
  await new Promise((resolve) => setTimeout(resolve));
  const kept = new Draft('/p');
  expect([kept.message, await kept.amended]).toEqual(['Better', 'a']);
  draft.message = '';
  draft.amended = null;
  await new Promise((resolve) => setTimeout(resolve));
  expect(new Draft('/p').amended).toBeNull();
});

test('what another window had begun stands above what is being written, and a worktree that came takes nothing away', async () => {
  const place = (root: string) => `tarvik.commit.draft.${root}` as const;
  const { git, folder } = newApp();
  folder.moveTo({ rootPath: '/p/moved' } as OpenedWorkspace);
  git.here.draft.message = 'Typed';
  const theirs = { [place('/p/moved')]: JSON.stringify({ message: 'Begun', lent: '', amended: null }) };
  useBridge({ keeper: { comeTo: async () => theirs } });
  await bringFrom('/p/moved');
  expect(git.here.draft.message).toBe('Begun\nTyped');

  // The list of worktrees tells only now that it stood elsewhere before.
  git.moveDraft('/p/before', '/p/moved');
  git.here.draft.message += ' on';
  expect(JSON.parse(kept(place('/p/moved'))!).message).toBe('Begun\nTyped on');
});
