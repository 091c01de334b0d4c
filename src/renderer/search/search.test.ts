import { expect, test } from 'vitest';
import type { OpenedWorkspace } from '../../shared/folder.ts';
import { openTexts } from '../editor/open-texts.ts';
import { newApp } from '../state/testing.ts';

test('the first match is chosen while more are found, until the person goes down the list', async () => {
  let answer = (_: string) => {};
  const answered = new Promise<string>((resolve) => (answer = resolve));
  const { search } = newApp({ searchText: () => answered });
  const found = (...paths: string[]) =>
    JSON.stringify({ results: paths.map((path) => ({ path, matches: [{ line: 1, column: 1 }] })) });
  const chosen = () => search.findRows[search.findSelected]?.file.path;

  search.findQuery = 'x';
  const run = search.find.run(search.findInputs);
  search.find.showPart(search.findInputs, found('m', 'p'));
  search.find.showPart(search.findInputs, found('c', 'm', 'p'));
  expect(chosen()).toBe('c');
  search.findSelected = 1;
  answer(found('a', 'c', 'm', 'p'));
  await run;
  expect(chosen()).toBe('m');
});

test('what was just typed is found, and without autosave a search writes nothing', async () => {
  const asked: string[] = [];
  const app = newApp({
    readFile: async (path: string) => ({ path, content: '', languageId: 'plaintext', stamp: { len: 0, hash: '' } }),
    saveFile: async (_: string, text: string) => (
      asked.push(`save ${text}`),
      { ok: true, stamp: { len: 1, hash: text } }
    ),
    searchText: async () => (asked.push('search'), '{"results":[]}'),
  });
  app.folder.workspace = { rootPath: '/r' } as OpenedWorkspace;
  await app.documents.openFile('/r/a');
  let typed = 'one';
  const text = { read: () => typed, replace: () => {}, append: () => false, moveTo: () => {}, close: () => {} };
  openTexts.set('/r/a', text);
  app.search.findQuery = 'o';
  for (const on of [true, false]) {
    app.saving.autoSave = on;
    app.saving.noteEdit('/r/a');
    await app.search.runFind(true);
    typed = 'two';
  }
  expect(asked).toEqual(['save one', 'search', 'search']);
});
