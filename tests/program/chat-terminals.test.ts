import {
  chmodSync,
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { startProgram } from './harness.ts';

const until = <Value>(check: () => Promise<Value> | Value) => vi.waitFor(check, { timeout: 60_000, interval: 100 });

const AIDE = "{ id: 'aide', name: 'Aide', command: 'aide', icon: 'terminal', aliases: [] }";
/** It has no other interface than this. */
const PROGRAM = `#!/bin/sh
echo begun >> begun
echo 'Aide listens'
while read -r line; do
  echo "$line" >> heard
  case "$line" in
    work) printf '\\n✻ Brewing… (esc to interrupt)\\n' ;;
    bye) exit ;;
    *) printf '\\033[2J\\033[HDone\\n' ;;
  esac
done
`;

/** The built program, with one agent more in its catalogue. */
function buildWithAide(): string {
  const root = mkdtempSync(join(tmpdir(), 'tarvik-aide-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const here = resolve(import.meta.dirname, '../..');
  for (const name of ['node_modules', 'resources', 'package.json']) symlinkSync(join(here, name), join(root, name));
  cpSync(join(here, 'out'), join(root, 'out'), { recursive: true, filter: (path) => !path.endsWith('.map') });
  for (const folder of ['out/main', 'out/renderer/assets']) {
    const scripts = readdirSync(join(root, folder)).filter((name) => name.endsWith('.js'));
    const changed = scripts.filter((name) => {
      const path = join(root, folder, name);
      const code = readFileSync(path, 'utf8');
      const next = code.replace(/\{\s*id:\s*["'`]codex["'`],\s*name:\s*["'`]Codex["'`],\s*command:/, `${AIDE}, $&`);
      if (next !== code) writeFileSync(path, next);
      return next !== code;
    });
    expect(changed, `the catalogue in ${folder}`).not.toEqual([]);
  }
  return join(root, 'out/main/main.js');
}

test('an agent without a streaming interface has its terminal as its chat', async () => {
  const program = await startProgram({
    folder: mkdtempSync(join(tmpdir(), 'tarvik-chats-')),
    main: buildWithAide(),
    prepare({ home, profile }) {
      makePrograms(join(home, 'bin'), home);
      writeFileSync(join(home, 'bin/aide'), PROGRAM);
      chmodSync(join(home, 'bin/aide'), 0o755);
      writeFileSync(join(profile, 'worktree-agent.json'), '{ "on": false }');
    },
  });
  let { page } = program;
  const chats = join(program.profile, 'chats');
  const row = () => page.locator('[data-chat-row]').filter({ has: page.locator('[title$="Aide"]') });
  const isNow = (status: string) => until(async () => expect(await row().getAttribute('data-status')).toBe(status));
  const shells = () => page.evaluate(async () => (await (globalThis as any).tarvik.terminal.list()).length);
  const openChats = () => page.getByTitle('Chats', { exact: true }).click();
  const type = async (text: string) => {
    await page.locator('.chat-view .xterm.focus').waitFor();
    await page.keyboard.type(text);
  };
  await until(async () => expect(await shells()).toBe(1));

  await openChats();
  await page.getByRole('button', { name: 'New chat', exact: true }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Aide' }).click();
  await isNow('idle');
  const id = (await row().getAttribute('data-chat-row'))!;
  const lines = (file: string) =>
    readFileSync(join(chats, id, file), 'utf8')
      .trim()
      .split('\n');
  await type('work\n');
  await until(() => expect(lines('heard')).toEqual(['work']));
  await isNow('working');
  expect(await row().locator('.chat-state').innerText()).toBe('brewing');

  // The same shell is there after a reload, and in no pane.
  await page.reload();
  await page.locator('.tab').first().waitFor();
  expect(await page.locator('.tab').count()).toBe(1);
  await openChats();
  await row().locator('.chat-open').click();
  await isNow('working');
  await type('rest\n');
  await isNow('idle');
  expect(lines('begun')).toHaveLength(1);

  // After a restart the agent is back without anybody looking.
  await program.quit();
  await page.close();
  page = await program.open(await program.start());
  await until(() => expect(lines('begun')).toHaveLength(2));
  await openChats();
  await row().locator('.chat-open').click();
  await isNow('idle');
  await type('bye\n');
  await isNow('exited');
  await row().locator('.chat-open').click();
  await until(() => expect(lines('begun')).toHaveLength(3));
  await isNow('idle');
  await type('bye\n');
  await isNow('exited');
  await type('exit\n');
  await page.getByRole('button', { name: 'Start', exact: true }).waitFor();
  await page.getByRole('button', { name: 'Start', exact: true }).click();
  await until(() => expect(lines('begun')).toHaveLength(4));
  await isNow('idle');

  await row().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete Chat' }).click();
  await page.getByText('Aide is still running in it.').waitFor();
  await page.getByRole('button', { name: 'Delete Chat' }).click();
  await until(() => expect(existsSync(join(chats, id))).toBe(false));
  await until(async () => expect(await row().count()).toBe(0));
  expect(await shells()).toBe(1);
});
