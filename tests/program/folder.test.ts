import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { DiskChanges } from '../../src/shared/files.ts';
import type { TarvikBridge } from '../../src/shared/channels.ts';
import { startProgram } from './harness.ts';

declare const tarvik: TarvikBridge;

test('a folder opens, is searched, and shows what others do in it', async () => {
  let project = '';
  const { page, home, profile } = await startProgram({
    prepare({ home }) {
      project = join(home, 'harbor');
      mkdirSync(join(project, 'src'), { recursive: true });
      writeFileSync(join(project, 'src/greeting.ts'), 'export const hello = 1;\n');
      mkdirSync(join(home, 'other'));
    },
  });
  const opened = await page.evaluate(
    ([first, last]) => Promise.all([tarvik.openFolder(first!), tarvik.openFolder(last!)]),
    [join(home, 'other'), project],
  );
  expect(opened.map((folder) => folder?.name)).toEqual(['other', 'harbor']);
  expect(await page.title()).toBe('harbor, Tarvik');

  const found = await page.evaluate(async () => ({
    names: await tarvik.searchFiles('greet', 5),
    text: JSON.parse(
      await tarvik.searchText({ query: 'hello', caseSensitive: false, wholeWord: true, regex: false, fileMask: '' }),
    ),
    listed: await tarvik.listDirectory((await tarvik.getRecentFolders())[0]!),
  }));
  expect(found.names.map((file) => file.relative)).toEqual(['src/greeting.ts']);
  expect(found.text).toMatchObject({ matchCount: 1, results: [{ matches: [{ line: 1, column: 14 }] }] });
  expect(found.listed.map((entry) => entry.name)).toEqual(['src']);

  const change = page.evaluate(() => new Promise<DiskChanges>((resolve) => tarvik.onFilesChanged(resolve)));
  await page.evaluate(() => 0);
  writeFileSync(join(project, 'src/new.ts'), 'new');
  expect(await change).toMatchObject({ bulk: false, paths: [join(project, 'src/new.ts')] });

  const trash = (path: string) => page.evaluate((target) => tarvik.files.trash(target), path);
  expect(await trash(join(home, 'other'))).toEqual({ ok: false, error: 'That path is outside the open workspace.' });
  expect(await trash(join(project, 'src/new.ts'))).toEqual({ ok: true, canRestore: true });
  expect([existsSync(join(project, 'src/new.ts')), existsSync(join(home, 'other'))]).toEqual([false, true]);
  expect(JSON.parse(readFileSync(join(profile, 'recent-folders.json'), 'utf8'))).toEqual([
    project,
    join(home, 'other'),
  ]);
});

test('what one types while the first folder is being opened is for its shell', async () => {
  const root = mkdtempSync(join(tmpdir(), 'tarvik-first-'));
  const letCome = join(root, 'let-come');
  const git = `#!/bin/sh\nuntil [ -e '${letCome}' ]; do sleep 0.1; done\nPATH='${process.env['PATH']}' exec git "$@"\n`;
  writeFileSync(join(root, 'git'), git, { mode: 0o755 });
  const { page } = await startProgram({ folder: root, env: { PATH: `${root}:${process.env['PATH']}` } });
  await page.locator('.workbench').waitFor();
  await page.keyboard.type('echo all from the first letter on >said');
  writeFileSync(letCome, '');
  // On a busy machine the prompt may come in the middle of it.
  await page.locator('.xterm-helper-textarea:focus').waitFor();
  const said = async () => {
    await page.keyboard.press('Enter');
    return existsSync(join(root, 'said')) && readFileSync(join(root, 'said'), 'utf8');
  };
  await expect.poll(said).toBe('all from the first letter on\n');
});

test('a program killed while it writes its lists leaves whole ones', async () => {
  const { page, home, profile, process: program } = await startProgram();
  const favourites = () => JSON.parse(readFileSync(join(profile, 'favourite-folders.json'), 'utf8'));
  await page.evaluate((folder) => tarvik.setFavourite(folder, true), home);
  const folders = Array.from({ length: 300 }, (_, at) => join(home, `folder ${at}`));
  for (const folder of folders) mkdirSync(folder);
  void page.evaluate((all) => void all.forEach((folder) => tarvik.setFavourite(folder, true)), folders);
  while (favourites().length < 20) await new Promise(setImmediate);

  const ended = new Promise((resolve) => program.once('exit', resolve));
  program.kill('SIGKILL');
  await ended;
  expect(favourites().slice(0, 20)).toEqual([home, ...folders.slice(0, 19)]);
});
