import { expect, test } from 'vitest';
import { candidatePaths, endingWith, findMentions } from './mentions.ts';

test.each([
  ['Changed src/app.ts:12:4 and README.', ['src/app.ts:12:4', 'README']],
  ['see ./lib/a.b.kt.', ['./lib/a.b.kt']],
  ['Makefile makefile gradlew', ['Makefile', 'gradlew']],
  ['https://example.com/a.html ~/notes.md a//b.ts .gitignore v1.2.3 note:todo.txt', []],
  ['(app/Main.kt:7)', ['app/Main.kt:7']],
])('files in "%s"', (text, found) => {
  const mentions = findMentions(text);
  expect(mentions.map((mention) => mention.text)).toEqual(found);
  for (const mention of mentions) expect(text.startsWith(mention.text, mention.index)).toBe(true);
});

test('a path is looked for from the shell, from the project, and by the folders it names', () => {
  expect(candidatePaths('../b/x.ts', '/work/a', '/work')).toEqual(['/work/b/x.ts', '/b/x.ts']);
  expect(candidatePaths('/etc/../x.ts', '/work/a', '/work')).toEqual(['/x.ts']);
  const files = [{ path: '/work/one/x.ts' }, { path: '/work/two/x.ts' }, { path: '/work/stone/x.ts' }];
  expect(endingWith(files, './one/x.ts')).toEqual([files[0]]);
  expect(endingWith(files, 'x.ts')).toEqual(files);
});
