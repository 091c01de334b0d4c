import { expect, test } from 'vitest';
import { type Clipboard, WaylandClipboard } from './clipboard.ts';

/** Holds a text, a picture or copied files. */
class FakeClipboard implements Clipboard {
  mayBeUsed = true;

  constructor(public held: Record<string, string> = {}) {}

  readText = async () => (await this.read('text/plain'))?.toString() ?? '';
  writeText = async (text: string) => void (await this.#use(() => (this.held = { 'text/plain': text })));
  readImage = () => this.read('image/png');
  writeImage = async () => {};
  formats = () => this.#use(() => Object.keys(this.held));
  read = (format: string) =>
    this.#use(() => (this.held[format] === undefined ? null : Buffer.from(this.held[format]!)));

  async #use<T>(act: () => T): Promise<T> {
    if (!this.mayBeUsed) throw new Error('The browser keeps the clipboard to itself.');
    return act();
  }
}

test('under Wayland the page tells what was copied last, and X only what the page may not or cannot', async () => {
  const [page, x] = [new FakeClipboard(), new FakeClipboard()];
  const clipboard = new WaylandClipboard(page, () => true, x);
  const files = async () => (await clipboard.read('text/uri-list'))?.toString() ?? null;

  // A list that X has had for long is not what was copied since.
  x.held = { 'text/plain': '/old', 'text/uri-list': 'file:///old' };
  page.held = { 'text/plain': 'new' };
  expect([await clipboard.readText(), await files()]).toEqual(['new', null]);
  page.held = { 'image/png': 'picture' };
  x.held = { 'text/uri-list': 'file:///old' };
  expect(await files()).toBeNull();
  // Both were told of the copied file; a page hears nothing of one that comes without a text.
  page.held = { 'text/plain': '/file' };
  x.held = { 'text/plain': '/file', 'text/uri-list': 'file:///file' };
  expect(await files()).toBe('file:///file');
  page.held = {};
  x.held = { 'text/uri-list': 'file:///file' };
  expect(await files()).toBe('file:///file');

  await clipboard.writeText('ours');
  expect([page.held['text/plain'], x.held['text/plain']]).toEqual(['ours', undefined]);
  page.mayBeUsed = false;
  await clipboard.writeText('from behind');
  expect([await clipboard.readText(), page.held['text/plain']]).toEqual(['from behind', 'ours']);
});
