import { expect, test, vi } from 'vitest';
import type { LanguageServerStatus } from '../../shared/language.ts';
import { newApp } from '../state/testing.ts';
import { type Diagnostic, Languages, type ServedText } from './languages.svelte.ts';

const ROOT = '/harbor';

function languagesWith(states: Record<string, LanguageServerStatus>, isOn = true) {
  const sent: unknown[][] = [];
  let taken = true;
  const note =
    (name: string) =>
    async (...args: unknown[]) => (sent.push([name, ...args]), taken);
  const app = newApp({
    language: {
      ensure: async (id: string) => (sent.push(['ensure', id]), states[id]),
      ...{ didOpen: note('open'), didChange: note('change'), didSave: note('save'), didClose: note('close') },
    },
  });
  app.folder.moveTo({ rootPath: ROOT, name: 'harbor' } as never);
  const languages = new Languages(app.notice, app.folder, app.documents, app.terminals, isOn);
  const text = (path: string, language: string) => {
    const shown: Diagnostic[][] = [];
    let version = 1;
    const served: ServedText = {
      ...{ path, language, version: () => version, read: () => `text ${version}` },
      show: (found) => void shown.push([...found]),
    };
    return { served, shown, type: () => version++ };
  };
  return { app, languages, sent, text, refuse: () => (taken = false) };
}

test('with the switch off nothing is sent or kept', async () => {
  const { languages, sent, text } = languagesWith({}, false);
  languages.open(text('/a.ts', 'typescript').served);
  languages.change('/a.ts', [{ text: 'x' }]);
  languages.save('/a.ts');
  languages.close('/a.ts');
  await new Promise((resolve) => setTimeout(resolve));
  expect([sent, languages.statuses.size]).toEqual([[], 0]);
});

test('a server gets the text of the moment, then each change, and its findings are shown', async () => {
  const { languages, sent, text, refuse } = languagesWith({
    typescript: { state: 'running', name: 'ts' },
    c: { state: 'running', name: 'clangd', fullSync: true },
    go: { state: 'missing', name: 'gopls', install: 'go install' },
  });
  const [a, b, c] = [text('/a.ts', 'typescript'), text('/b.c', 'c'), text('/c.go', 'go')];
  for (const { served } of [a, b, c]) languages.open(served);
  // Before the server has it.
  a.type();
  languages.change('/a.ts', [{ text: 'early' }]);
  await vi.waitFor(() => expect(sent.filter(([name]) => name === 'open')).toHaveLength(2));
  expect(sent).toContainEqual(['open', 'typescript', '/a.ts', 2, 'text 2']);
  a.type();
  languages.change('/a.ts', [{ text: 'x' }]);
  languages.change('/b.c', [{ text: 'x' }]);
  expect(sent.slice(-2)).toEqual([
    ['change', 'typescript', '/a.ts', 3, [{ text: 'x' }]],
    ['change', 'c', '/b.c', 1, [{ text: 'text 1' }]],
  ]);

  const found = { range: { start: { line: 0, character: 0 }, end: { line: 0, character: 1 } }, message: 'no' };
  const publish = (path: string) => ({
    method: 'textDocument/publishDiagnostics',
    params: { path, diagnostics: [found] },
  });
  languages.hear(publish('/a.ts'));
  languages.hear(publish('/nobody.ts'));
  expect(a.shown).toEqual([[found]]);
  languages.close('/a.ts');
  expect(a.shown.at(-1)).toEqual([]);

  // One that takes no change is told no more, and one that has gone is told nothing.
  refuse();
  languages.change('/b.c', []);
  await new Promise((resolve) => setTimeout(resolve));
  const { length } = sent;
  languages.change('/b.c', []);
  languages.hear({ kind: 'exited', root: ROOT, server: 'clangd' });
  expect(sent).toHaveLength(length);
  expect([...languages.statuses.values()].map(({ languageId, state }) => [languageId, state])).toEqual([
    ['typescript', 'running'],
    ['c', 'stopped'],
    ['go', 'missing'],
  ]);
});
