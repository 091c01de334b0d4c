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
  expect(history.busy).toBe(true);
  expect((await history.undoLast()).ok).toBe(false);
  history.record({ label: 'Stage' });
  finish();
  expect(await first).toEqual({ ok: true, label: 'Rename' });
  expect([undone, labels(history), history.busy]).toEqual([['Rename'], ['Stage', 'Move'], false]);
});

test('an undo right after a click waits for what that does', async () => {
  const { history } = newApp();
  const undone: string[] = [];
  const record = (label: string, tab?: string) =>
    history.record({ label, ...(tab && { tab }), undo: () => (undone.push(label), { ok: true }) });
  record('Checkout');
  let click: Promise<void> | undefined = Promise.resolve().then(() => {
    record('Stage', 'diff');
    click = undefined;
  });
  history.willUndo.add(() => click);
  await history.undoIn('diff');
  expect(undone).toEqual(['Stage']);
});

test('a refused or broken undo keeps its entry, to be tried again', async () => {
  const { history } = newApp();
  expect(await history.undoLast()).toEqual({ ok: false, error: 'Nothing to undo.' });
  history.record({ label: 'Checkout', undo: () => ({ ok: false, error: 'A file is in the way.' }) });
  for (let times = 2; times > 0; times--)
    expect(await history.undoLast()).toEqual({ ok: false, error: 'A file is in the way.' });
  history.record({ label: 'Paste', undo: () => Promise.reject(new Error('broken')) });
  await expect(history.undoLast()).rejects.toThrow('broken');
  expect([labels(history), history.next?.label]).toEqual([['Paste', 'Checkout'], 'Paste']);
  for (let at = 0; at < 60; at += 1) history.record({ label: `${at}` });
  expect(labels(history)).toHaveLength(50);
});

test('what cannot be taken back is named once, and bars the way only until its own is open again', async () => {
  const { history } = newApp();
  let moved = true;
  const error = 'The branch has moved since.';
  history.record({ label: 'Stage', undo: () => ({ ok: true }) });
  history.record({ label: 'Create file', undo: () => ({ ok: true }) });
  history.recordIrreversible('Delete', 'it is a folder');
  history.record({ label: 'Commit', undo: () => (moved ? { ok: false, error, closed: true } : { ok: true }) });
  const answers = async (times: number) => {
    const said = [];
    for (; times > 0; times--) {
      const undone = await history.undoLast();
      said.push(undone.ok ? undone.label : undone.error);
    }
    return said;
  };
  expect(await answers(3)).toEqual([
    `${error} Undo again for what was before it: Delete.`,
    'Delete cannot be undone: it is a folder. Undo again for what was before it: Create file.',
    'Create file',
  ]);
  moved = false;
  expect(await answers(3)).toEqual(['Commit', 'Stage', 'Nothing to undo.']);
  expect(labels(history)).toEqual(['Delete']);
});

test('what was done in another folder is undone there, and bars nothing here', async () => {
  const { folder, history } = newApp();
  const open = (rootPath: string) =>
    folder.moveTo({ rootPath, name: '', projects: [], detectionMs: 0, taskPrefix: '' });
  open('/code/a');
  history.record({ label: 'Checkout', undo: () => ({ ok: true }) });
  open('/code/b');
  expect(await history.undoLast()).toEqual({ ok: false, error: 'Checkout was done in a. Go there to undo it.' });
  history.record({ label: 'Stage', undo: () => ({ ok: true }) });
  open('/code/a');
  expect([await history.undoLast(), labels(history)]).toEqual([{ ok: true, label: 'Checkout' }, ['Stage']]);
});
