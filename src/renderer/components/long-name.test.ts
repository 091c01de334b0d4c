import { flushSync, mount, unmount } from 'svelte';
import { expect, test } from 'vitest';
import { keptEnd } from './long-name.ts';
import LongName from './LongName.svelte';

test('a long name keeps its end and the remark behind it, and a short one is not cut for its remark', () => {
  const names = ['a.txt (merge)', 'package.json (working tree)', 'SyncQueueTest.kt', 'SyncQueueTest.kt (merge)'];
  expect(names.map(keptEnd)).toEqual(['', '', 'eTest.kt', 'eTest.kt (merge)']);
});

test('no name falls apart in letters that nobody has written', () => {
  const accent = 'resume\u0301.long.md';
  const family = '\u{1f468}\u200d\u{1f469}\u200d\u{1f467}';
  const names = [accent, `${accent.slice(0, 7)}-of.md`, `photo-of-the-${family}1234.md`, 'תקציר הישיבה השנתית.md'];
  expect(names.map(keptEnd)).toEqual(['.long.md', '', `${family}1234.md`, '']);
});

test('a name that turns round its end says so, and no longer looks like that of a picture', () => {
  for (const name of ['rtl\u202egpj.js', 'holiday-in-the-harbour\u202egpj.js']) {
    const shown = mount(LongName, { target: document.body, props: { text: name } });
    flushSync();
    expect(document.body.textContent.replace(/\s/g, '')).toBe(name.replace('\u202e', 'U+202E'));
    void unmount(shown);
  }
});
