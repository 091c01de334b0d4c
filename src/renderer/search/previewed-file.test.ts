import { useBridge } from '../state/testing.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { app } from '../state/app.ts';
import { PreviewedFile } from './previewed-file.svelte.ts';

let disk: string | null;
let typed: string | null;
let saved: string[];
let refusal: string | null;
let file: PreviewedFile;

beforeEach(() => {
  vi.useFakeTimers();
  [disk, typed, saved, refusal] = ['as read', 'as read', [], null];
  useBridge({
    readFile: async () => (disk === null ? { content: '', error: 'It is gone.' } : { content: disk }),
    saveFile: async (_: string, text: string) => {
      if (refusal) return { ok: false, error: refusal };
      saved.push((disk = text));
      return { ok: true };
    },
  });
  file = new PreviewedFile('/project/notes.md', () => typed);
  return () => {
    file.forget();
    vi.useRealTimers();
  };
});

function type(text: string): void {
  typed = text;
  file.edited();
}

test('an edit is written half a second after the last letter, and the window waits for it', async () => {
  type('a');
  await vi.advanceTimersByTimeAsync(499);
  type('ab');
  expect(app.saving.hasUnsaved).toBe(true);
  await vi.advanceTimersByTimeAsync(499);
  expect(saved).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect([saved, app.saving.hasUnsaved]).toEqual([['ab'], false]);

  type('abc');
  await app.saving.saveAll();
  expect([saved, await file.settle()]).toEqual([['ab', 'abc'], true]);
});

test.each([
  ['somebody else wrote the file', () => (disk = 'from an agent'), 'Changed on disk, and unsaved here: notes.md'],
  ['it was deleted', () => (disk = null), 'Changed on disk, and unsaved here: notes.md'],
  ['it cannot be written', () => (refusal = 'No room left.'), 'No room left.'],
])('an edit stays here when %s', async (_, happen, message) => {
  type('mine');
  happen();
  const before = disk;
  expect([await file.settle(), file.refused, app.saving.hasUnsaved]).toEqual([false, true, true]);
  expect([disk, saved, app.notice.statusMessage]).toEqual([before, [], message]);
  // Nor does it go with the window unasked.
  expect([await app.saving.prepareToLeave(), app.notice.closeQuestion?.question.message]).toEqual([
    false,
    'Close notes.md without saving?',
  ]);
});

test('nothing is written twice, nor for a tab that has taken the text over', async () => {
  type('the same');
  disk = 'the same';
  expect(await file.settle()).toBe(true);
  typed = null;
  file.edited();
  expect([await file.settle(), saved, app.saving.hasUnsaved]).toEqual([true, [], false]);
});
