import { expect, test, vi } from 'vitest';
import type { OpenedWorkspace } from '../../shared/folder.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { AgentView } from '../agents/agent-screens.svelte.ts';
import { Draft } from '../git/draft.svelte.ts';
import { newApp } from '../state/testing.ts';
import { ReviewNotes } from './review-notes.svelte.ts';

test('a comment that is changed while it is on its way to an agent has still to be sent', async () => {
  localStorage.clear();
  const app = newApp();
  const { notes } = app.comments;
  app.folder.workspace = { rootPath: '/r' } as OpenedWorkspace;
  app.worktrees.rows = [{ path: '/r', active: true } as WorktreeRow];
  const words = { root: '/r', path: 'x', source: 'work', side: 'new', start: 1, end: 1, code: '' } as const;
  notes.add({ ...words, body: 'Why?' });
  const changed = notes.add({ ...words, body: 'Rename it' })!;
  const rewritten = notes.add({ ...words, body: 'Move it' })!;
  notes.write({ ...rewritten, body: 'Move it down' });
  notes.write({ ...words, id: 'new', body: 'And' });
  notes.setOverall('/r', 'Soon, please.');
  notes.setOverall('/other', 'Not for them.');
  vi.spyOn(app.agents, 'revealAgentShell').mockResolvedValue();
  vi.spyOn(app.agentTyping, 'handToAgent').mockImplementation(async () => {
    notes.edit(changed.id, 'Remove it');
    return 'sent';
  });
  const target = {
    key: '1',
    shell: '1',
    agent: 'claude',
    icon: 'claude',
    name: 'Claude',
    label: '',
    hint: '',
  } as const;
  // Somebody has gone to one of its helpers, and nobody has looked since.
  vi.spyOn(app.agentScreens, 'read').mockImplementation(async () => {
    app.agentScreens.views = new Map([['1', {} as AgentView]]);
  });
  const back = vi.spyOn(app.subagents, 'openSubagentInTerminal').mockResolvedValue(true);
  expect(await app.comments.sendReview(target, notes.overall('/r'))).toBe(true);
  expect(back).toHaveBeenCalledWith('1', null, expect.any(Number));
  // As the next start finds it.
  for (const kept of [notes, new ReviewNotes()]) {
    expect(kept.list.map(({ body }) => body)).toEqual(['Remove it']);
    expect(kept.begunOn('/r', 'x', 'staged').map(({ body }) => body)).toEqual(['Move it down', 'And']);
    expect([kept.overall('/r'), kept.overall('/other')]).toEqual(['', 'Not for them.']);
  }
});

test('all that is written about a checkout goes along when that moves', async () => {
  const app = newApp();
  const { notes } = app.comments;
  const words = { root: '/r', path: 'x', source: 'work', side: 'new', start: 1, end: 1, code: '' } as const;
  notes.add({ ...words, body: 'Why?' });
  notes.write({ ...words, id: 'new', body: 'And' });
  notes.setOverall('/r', 'Soon, please.');
  new Draft('/r').message = 'Half a message';
  app.worktrees.displaced.tell({ record: 's', from: '/r', to: '/s', isGone: false });
  for (const kept of [notes, new ReviewNotes()]) {
    expect([kept.of('/s').length, kept.begunOn('/s', 'x', 'work').length, kept.overall('/s')]).toEqual([
      1,
      1,
      'Soon, please.',
    ]);
    expect([kept.of('/r').length, kept.begunOn('/r', 'x', 'work').length, kept.overall('/r')]).toEqual([0, 0, '']);
  }
  await expect.poll(() => [new Draft('/r').message, new Draft('/s').message]).toEqual(['', 'Half a message']);
});
