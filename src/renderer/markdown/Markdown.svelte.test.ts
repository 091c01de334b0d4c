import { flushSync, mount, unmount } from 'svelte';
import { expect, onTestFinished, test, vi } from 'vitest';
import Markdown from './Markdown.svelte';
import { renderMarkdown } from './markdown.ts';

test('a text that grows keeps what is drawn, and its links open outside, by click and by key', () => {
  const openLink = vi.fn();
  Object.assign(globalThis, { tarvik: { openLink } });
  const props = $state({ source: '# One\n\n[two](https://a.b) *th' });
  const shown = mount(Markdown, { target: document.body, props });
  onTestFinished(() => unmount(shown));
  flushSync();
  const drawn = () => [...document.querySelectorAll('.block')].map((block) => block.innerHTML.trim());
  const [first, second] = document.querySelectorAll('.block > *');

  props.source += 'ree*\n\n- four';
  flushSync();
  expect(drawn().join('\n').replaceAll(' tabindex="0" role="link"', '')).toBe(renderMarkdown(props.source));
  expect(document.querySelector('.block > *')).toBe(first);
  expect(second!.isConnected).toBe(false);

  const link = document.querySelector('a')!;
  link.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  for (const key of ['a', 'Enter']) link.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  expect(openLink.mock.calls).toEqual([['https://a.b'], ['https://a.b']]);
});
