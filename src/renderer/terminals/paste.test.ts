import type { Terminal } from '@xterm/xterm';
import { expect, test } from 'vitest';
import { hyperlinkKind, hyperlinkPath } from './hyperlinks.ts';
import { pasteText, planPaste, spacePath } from './paste.ts';

test.each<[string, Partial<Parameters<typeof planPaste>[0]>, object, object]>([
  // what lies there, for a plain shell, for one with an agent
  [
    'files win over the text that names them',
    { files: ['/a b/é.png', '/c$(d)'], text: 'x' },
    { kind: 'paths', text: '/a\\ b/\\é.png /c\\$\\(d\\)' },
    { kind: 'paths', text: '/a\\ b/\\é.png /c\\$\\(d\\)' },
  ],
  [
    'a name that would run a program',
    { files: ['/a\x01;id\n|b'] },
    { kind: 'paths', text: '/a\\;id\\|b' },
    { kind: 'paths', text: '/a\\;id\\|b' },
  ],
  ['text', { text: ' as it is\n' }, { kind: 'text', text: ' as it is\n' }, { kind: 'text', text: ' as it is\n' }],
  ['a picture', { image: true }, { kind: 'image-file' }, { kind: 'agent-image' }],
  ['nothing', {}, { kind: 'none' }, { kind: 'none' }],
])('%s', (_, clipboard, plain, agent) => {
  const contents = { files: [], text: '', image: false, ...clipboard };
  expect([planPaste(contents, false), planPaste(contents, true)]).toEqual([plain, agent]);
});

test('a path keeps clear of the words beside the cursor', () => {
  expect([spacePath('/a', 'x', ''), spacePath('/a', ' ', 'y'), spacePath('/a', '', ' ')]).toEqual([
    ' /a ',
    '/a ',
    '/a',
  ]);
});

test('a pasted text has no say over the line it comes to', () => {
  const pasted: string[] = [];
  const terminal = { paste: (text: string) => pasted.push(text) } as unknown as Terminal;
  pasteText(terminal, 'ls\x03   touch X\r\n\ta\x1b[201~b\x1b\x1b[201~\x9b201~c\x7f\x15é');
  expect(pasted).toEqual(['ls   touch X\r\n\ta[201~b[201~201~cé']);
});

test.each([
  ['HTTPS://example.org/a.png', 'web', null],
  ['/shots/one.PNG', 'picture', '/shots/one.PNG'],
  ['file:///my%20shots/one.webp', 'picture', '/my shots/one.webp'],
  ['file:///notes.md', 'file', '/notes.md'],
  ['file:///%zz', null, null],
  ['mailto:a@example.org', null, null],
  ['notes.md', null, null],
])('the link %s', (link, kind, path) => {
  expect([hyperlinkKind(link), hyperlinkPath(link)]).toEqual([kind, path]);
});
