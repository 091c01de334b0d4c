import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { FakeTray, startBus } from '../../src/desktop/fake-tray.ts';
import { startProgram, type TestProgram } from './harness.ts';

const until = <Value>(check: () => Promise<Value> | Value) => vi.waitFor(check, { timeout: 60_000, interval: 100 });

function prepare({ home, profile }: { home: string; profile: string }): void {
  makePrograms(join(home, 'bin'), home);
  // Agents run here only where a test starts them.
  writeFileSync(join(profile, 'worktree-agent.json'), '{ "on": false }');
}

function makeRepository(): string {
  const folder = join(mkdtempSync(join(tmpdir(), 'tarvik-agents-')), 'shop');
  execFileSync('git', ['init', '--quiet', '--initial-branch', 'main', folder]);
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@example.com', ...args], { cwd: folder });
  git('commit', '--quiet', '--allow-empty', '--message', 'Begin');
  git('worktree', 'add', '--quiet', '-b', 'login', `${folder}-login`);
  return folder;
}

type Heard = { pid: number; args?: string[]; cwd?: string; typed?: string; took?: string; chose?: string };

/** What the played agents noted. */
const heard = ({ home }: TestProgram, files = '.claude'): Heard[] => {
  const file = join(home, files, 'heard.jsonl');
  return existsSync(file)
    ? readFileSync(file, 'utf8')
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line))
    : [];
};
const shells = (page: Page): Promise<{ id: string }[]> =>
  page.evaluate(() => (globalThis as any).tarvik.terminal.list());
const screen = async (page: Page, id: string): Promise<string> =>
  (await page.evaluate((id) => (globalThis as any).tarvik.terminal.screen(id), id)).lines.join('\n');
const type = (page: Page, id: string, text: string) =>
  page.evaluate(([id, text]) => (globalThis as any).tarvik.terminal.write(id, text), [id, text]);

/** Starts agents in so many shells of the folder on screen and talks to them: then there is something to go on with. */
async function startAgents(program: TestProgram, page: Page, count: number): Promise<void> {
  const session = () => page.locator('[data-session]').first().getAttribute('data-session');
  await until(async () => expect(await page.locator('.xterm-rows').first().innerText()).toMatch(/[#$]/));
  const mine = [(await session())!];
  while (mine.length < count) {
    await page.getByTitle('New Terminal').first().click();
    await until(async () => expect(mine).not.toContain(await session()));
    mine.push((await session())!);
  }
  const taken = heard(program).filter(({ took }) => took).length;
  for (const id of mine) await type(page, id, 'claude\r');
  await until(async () => expect(await page.locator('.tab .agent-mark.claude').count()).toBe(count));
  // A program that has only just begun does not read yet.
  for (const id of mine) await until(async () => expect(await screen(page, id)).toContain('? for shortcuts'));
  for (const id of mine) await type(page, id, 'Remember me\r');
  await until(() => expect(heard(program).filter(({ took }) => took)).toHaveLength(taken + count));
  // The window has heard which conversation each shell is in, also those of other folders.
  await until(async () => {
    const stored = await page.evaluate(() => localStorage.getItem('tarvik.shells.restore')!);
    expect(stored.match(/"session":"/g)).toHaveLength((await shells(page)).length);
  });
}

test('after a restart every conversation goes on once, in its own shell and folder', async () => {
  const folder = makeRepository();
  const program = await startProgram({ folder, prepare });
  const resumed = () =>
    heard(program).flatMap(({ args, cwd }) => (args?.[0] === '--resume' ? [{ session: args[1], cwd }] : []));
  await startAgents(program, program.page, 2);
  await program.quit();

  // The agents of a worktree that is not on screen are back too.
  program.options.folder = `${folder}-login`;
  const second = await program.open(await program.start());
  await until(() => expect(resumed()).toHaveLength(2));
  await until(async () => expect(await shells(second)).toHaveLength(3));
  await startAgents(program, second, 2);
  await program.quit();

  const third = await program.open(await program.start());
  // A window that is loaded anew while they come back finds those that are there, and goes on with the others.
  for (const count of [1, 3]) {
    await until(async () => expect((await shells(third)).length).toBeGreaterThanOrEqual(count));
    await third.reload();
  }
  await until(() => expect(resumed()).toHaveLength(6));
  await until(async () => expect(await third.locator('.tab .agent-mark.claude').count()).toBe(2));
  const again = resumed().slice(2);
  expect(new Set(again.map(({ session }) => session)).size).toBe(4);
  const places = again.map(({ cwd }) => cwd).sort();
  expect(places).toEqual([folder, folder, `${folder}-login`, `${folder}-login`]);
  await third.waitForTimeout(3_000);
  expect([resumed().length, (await shells(third)).length]).toEqual([6, 4]);
});

test.each([
  {
    agent: 'Claude Code',
    files: '.claude',
    SHELL: '/bin/bash',
    asks: 'Yes, I trust this folder',
    agree: ['ArrowDown', 'Enter'],
  },
  { agent: 'Codex', files: '.codex', SHELL: '/bin/sh', asks: 'Trust and continue', agree: ['Enter'] },
])('what one types while $agent starts is its first message, no answer and no command', async (played) => {
  const { agent, files, SHELL, asks, agree } = played;
  const slow = ({ home, profile }: { home: string; profile: string }) => {
    prepare({ home, profile });
    appendFileSync(join(home, '.profile'), '\necho Welcome\nsleep 2\n');
    mkdirSync(join(home, files), { recursive: true });
    writeFileSync(join(home, files, 'play.json'), '{ "trust": true }');
  };
  const folder = makeRepository();
  const program = await startProgram({ folder, prepare: slow, env: { SHELL } });
  const { page } = program;
  const [first] = await until(async () => {
    const [first] = await shells(page);
    expect(await screen(page, first!.id)).toMatch(/[#$]/);
    return [first!];
  });
  await page.getByText('New worktree').click();
  const form = page.getByRole('dialog', { name: 'New worktree' });
  await form.getByLabel('Branch name').fill('mend');
  if (agent === 'Codex') {
    await form.getByText('Claude Code').click();
    await page.getByText('Codex', { exact: true }).click();
  }
  await form.getByRole('button', { name: 'Create worktree' }).click();
  const words = 'move 2 json files -> words.txt';
  /** Bad luck: a page that is loaded anew knows what was typed, and for whom. */
  const reload = async () => {
    if (agent !== 'Codex') return;
    const mine = page.locator(`[data-session]:not([data-session="${first!.id}"]) .xterm.focus`);
    await mine.waitFor();
    await page.reload();
    await mine.waitFor();
  };
  await page.keyboard.type(words.slice(0, 9));
  const kept = () => page.evaluate(() => JSON.stringify({ ...localStorage }));
  await until(async () => expect(await kept()).toContain(words.slice(0, 9)));
  await reload();
  await page.keyboard.type(`${words.slice(9)}\n`);

  const id = await until(async () => {
    const found = (await shells(page)).find((shell) => shell.id !== first!.id);
    expect(await screen(page, found!.id)).toContain(asks);
    return found!.id;
  });
  await page.getByText(/^(What you type is kept|That Enter only ended)/).waitFor();
  await reload();
  const answer = async (...keys: string[]) => {
    // As long as one takes to look.
    await page.waitForTimeout(1_500);
    for (const key of keys) await page.keyboard.press(key);
  };
  const noted = (kind: 'took' | 'chose') => heard(program, files).flatMap((entry) => entry[kind] ?? []);
  const text = () => screen(page, id);
  if (agent === 'Claude Code') {
    await answer('Enter');
    // Whoever types on before that is known still writes to the agent.
    await page.getByText('No agent runs there.').first().waitFor();
    await until(async () => expect(await text()).toMatch(/[#$]\s*$/));
    await page.keyboard.type('clear; claude\n');
    await until(() => expect(heard(program).filter(({ args }) => args?.length === 0)).toHaveLength(2));
    await until(async () => expect(await text()).toMatch(new RegExp(`^[^#$]*${asks}[^#$]*$`)));
  }
  await answer(...agree);
  await until(async () => expect(await text()).toMatch(new RegExp(`^[❯›] ${words}$`, 'm')));
  expect([noted('took'), noted('chose').at(-1)]).toEqual([[], asks]);
  await page.keyboard.press('Enter');
  await until(() => expect(noted('took')).toEqual([words]));
  expect(await screen(page, first!.id)).not.toContain('move');
  expect(existsSync(join(`${folder}-worktrees`, 'mend/words.txt'))).toBe(false);
});

test('a question is answered from the status icon of the desktop', async () => {
  const { address } = await startBus();
  const tray = await FakeTray.open(address);
  const folder = makeRepository();
  const program = await startProgram({ folder, prepare, env: { DBUS_SESSION_BUS_ADDRESS: address } });
  const { page } = program;
  await until(() => expect(tray.registered).toHaveLength(1));
  await startAgents(program, page, 1);
  const [shell] = await shells(page);
  await type(page, shell!.id, 'ask Run the tests? Yes / No\r');
  await until(async () => expect(await tray.facts()).toMatchObject({ XAyatanaLabel: '1' }));

  const [project, agent] = await tray.entries();
  expect([project!.label, agent!.label]).toEqual(['(shop)', expect.stringMatching(/ {2}– {2}Run the tests\?$/)]);
  expect(agent!.entries.map(({ label }) => label)).toEqual([
    '(Run the tests?)',
    'separator',
    '1. Yes',
    '2. No',
    'separator',
    'Show in Tarvik',
  ]);
  await tray.click(agent!.entries[3]!);
  await until(() => expect(heard(program).flatMap(({ chose }) => chose ?? [])).toEqual(['No']));
  await until(async () => expect(await tray.facts()).toMatchObject({ XAyatanaLabel: '' }));

  // Without a page nobody could hand an answer on.
  await type(page, shell!.id, 'ask Again? Yes / No\r');
  await until(async () => expect(await tray.facts()).toMatchObject({ XAyatanaLabel: '1' }));
  await page.close();
  await until(async () => expect(await tray.facts()).toMatchObject({ XAyatanaLabel: '' }));
  expect((await tray.entries())[0]!.label).toBe('(No agents running)');
  tray.close();
});
