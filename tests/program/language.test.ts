import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { scratchFolder } from '../../src/core/git/scratch-repository.ts';
import { isRunning } from '../../src/core/tasks/is-running.ts';
import { startProgram } from './harness.ts';
import { descendantsOf } from './processes.ts';

test('a language server answers through the window, and is gone with the program', async () => {
  const folder = scratchFolder();
  // It looks for the language beside the project.
  mkdirSync(join(folder, 'node_modules'));
  symlinkSync(resolve('node_modules/typescript'), join(folder, 'node_modules/typescript'));
  const PATH = `${resolve('node_modules/.bin')}:${process.env['PATH']}`;
  const program = await startProgram({ folder, env: { PATH } });
  const seen = await program.page.evaluate(async (folder) => {
    const { language } = tarvik.at(folder);
    const [status, unknown] = [await language.ensure('typescript'), await language.ensure('cobol')];
    const path = `${folder}/a.ts`;
    const isOpen = await language.didOpen('typescript', path, 1, 'const pier = 4;');
    const question = { textDocument: { uri: path }, position: { line: 0, character: 7 } };
    const answer = await language.request('typescript', 'textDocument/hover', question);
    return {
      status,
      unknown,
      isOpen,
      answer: JSON.stringify(answer),
      isClosed: await language.didClose('typescript', path),
    };
  }, folder);
  expect(seen).toEqual({
    status: expect.objectContaining({ state: 'running', name: 'typescript-language-server' }),
    unknown: { languageId: 'cobol', state: 'unsupported' },
    isOpen: true,
    answer: expect.stringContaining('const pier: 4'),
    isClosed: true,
  });
  const servers = descendantsOf(process.pid).filter(({ command }) =>
    /typescript-language-server|tsserver/.test(command),
  );
  expect(servers.length).toBeGreaterThan(0);
  await program.quit();
  await expect.poll(() => servers.filter(({ pid }) => isRunning(pid))).toEqual([]);
});

test('one that never ends by itself does not outlive a crash of the program', async () => {
  const folder = scratchFolder();
  const [server, note] = [join(folder, 'server'), join(folder, 'pid')];
  writeFileSync(server, `#!/bin/sh\ntrap '' TERM\necho $$ >'${note}'\nwhile :; do sleep 1; done`, { mode: 0o755 });
  const program = await startProgram({ folder, env: { TARVIK_LSP_PROGRAM: `gopls=${server}` } });
  await program.page.evaluate((folder) => void tarvik.at(folder).language.ensure('go'), folder);
  await expect.poll(() => existsSync(note) && readFileSync(note, 'utf8')).toMatch(/\d\n/);
  // Once the program answers again it has said who is to see to the server's end.
  await program.page.evaluate((folder) => tarvik.at(folder).language.ensure('cobol'), folder);
  program.process.kill('SIGKILL');
  await expect.poll(() => isRunning(Number(readFileSync(note, 'utf8')))).toBe(false);
});
