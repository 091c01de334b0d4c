import { expect, test } from 'vitest';
import type { OperationHistory } from './operation-history.svelte.ts';
import { newApp } from './testing.ts';

const labels = (history: OperationHistory) => history.entries.map((entry) => entry.label);

test('two quick undos take back one step, and what happens meanwhile stays', async () => {
  const { history } = newApp();
  const undone: string[] = [];
  let finish = () => {};
  const slow = (label: string) => ({
    label,
    undo: async () => {
      undone.push(label);
      await new Promise<void>((resolve) => (finish = resolve));
      return { ok: true as const };
    },
  });
  history.record(slow('Move'));
  history.record(slow('Rename'));
  const first = history.undoLast();
  expect(history.canUndo).toBe(false);
  expect((await history.undoLast()).ok).toBe(false);
  history.record({ label: 'Stage' });
  finish();
  expect(await first).toEqual({ ok: true, label: 'Rename' });
  expect([undone, labels(history), history.busy]).toEqual([['Rename'], ['Stage', 'Move'], false]);
});

test('a refused or broken undo keeps its entry, to be tried again', async () => {
  const { history } = newApp();
  expect(await history.undoLast()).toEqual({ ok: false, error: 'Nothing to undo.' });
  history.recordIrreversible('Delete branch', 'the ref is gone');
  expect(await history.undoLast()).toEqual({ ok: false, error: 'Delete branch cannot be undone: the ref is gone.' });
  history.record({ label: 'Checkout', undo: () => ({ ok: false, error: 'A file is in the way.' }) });
  expect(await history.undoLast()).toEqual({ ok: false, error: 'A file is in the way.' });
  history.record({ label: 'Paste', undo: () => Promise.reject(new Error('broken')) });
  await expect(history.undoLast()).rejects.toThrow('broken');
  expect([labels(history), history.canUndo]).toEqual([['Paste', 'Checkout', 'Delete branch'], true]);
  for (let at = 0; at < 60; at += 1) history.record({ label: `${at}` });
  expect(labels(history)).toHaveLength(50);
});

test('what was done in another folder is undone there', async () => {
  const { folder, history } = newApp();
  const open = (rootPath: string) =>
    folder.moveTo({ rootPath, name: '', projects: [], detectionMs: 0, taskPrefix: '' });
  open('/work/a');
  history.record({ label: 'Checkout', undo: () => ({ ok: true }) });
  open('/work/b');
  expect(await history.undoLast()).toEqual({ ok: false, error: 'Checkout was done in a. Go there to undo it.' });
  open('/work/a');
  expect([await history.undoLast(), history.entries]).toEqual([{ ok: true, label: 'Checkout' }, []]);
});
