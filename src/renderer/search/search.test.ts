import { expect, test } from 'vitest';
import { newApp } from '../state/testing.ts';

test('the first match is chosen while more are found, until the person goes down the list', async () => {
  let answer = (_: string) => {};
  const { search } = newApp({ searchText: () => new Promise<string>((resolve) => (answer = resolve)) });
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
