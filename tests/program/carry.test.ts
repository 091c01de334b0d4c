import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { scratchFolder, scratchRepository } from '../../src/core/git/scratch-repository.ts';
import type { TarvikBridge } from '../../src/shared/channels.ts';
import { startProgram, type TestProgram } from './harness.ts';

declare const tarvik: TarvikBridge;

type Heard = { pid: number; session?: string; args?: string[]; cwd?: string; ended?: string; took?: string };

/** What the played agents noted, of Claude Code or of Codex. */
const heard = ({ home }: TestProgram, agent = 'claude'): Heard[] => {
  const file = join(home, `.${agent}/heard.jsonl`);
  const text = existsSync(file) ? readFileSync(file, 'utf8').trim() : '';
  return text === '' ? [] : text.split('\n').map((line) => JSON.parse(line));
};

/** The programs that began in a conversation while another was still in it. */
function intruders(program: TestProgram, agent?: string): Heard[] {
  const holders = new Map<string, number>();
  return heard(program, agent).filter(({ pid, session, ended }) => {
    if (ended && holders.get(ended) === pid) holders.delete(ended);
    if (!session) return false;
    const isTaken = holders.has(session);
    holders.set(session, pid);
    return isTaken;
  });
}

/** A repository with worktrees, and agents that take their time to end and say something last. */
async function begin(worktrees: string[] = [], isAgentOpened = true) {
  const project = scratchRepository(join(scratchFolder(), 'harbor'));
  project.commit('first', { 'notes.txt': 'one\n' });
  for (const name of worktrees) project.git('worktree', 'add', '--quiet', '-b', name, `${project.root}-${name}`);
  return startProgram({
    folder: project.root,
    prepare({ home, profile }) {
      makePrograms(join(home, 'bin'), home);
      mkdirSync(join(home, '.claude'), { recursive: true });
      writeFileSync(join(home, '.claude/play.json'), '{ "lingers": 700 }');
      writeFileSync(join(profile, 'worktree-agent.json'), `{ "on": ${isAgentOpened} }`);
    },
  });
}

const typeInto = async (page: Page, text: string) => {
  const shell = page.locator('[data-session]').first();
  await shell.locator('.xterm-rows').getByText('? for shortcuts').waitFor();
  await page.evaluate(
    ([id, text]) => tarvik.terminal.write(id!, `${text}\r`),
    [await shell.getAttribute('data-session'), text],
  );
};

async function intoChat(page: Page, stillOpen: string) {
  await page.getByTitle('Continue in Chat').click();
  const question = page.getByRole('alertdialog');
  await question.getByText(stillOpen).waitFor();
  await question.getByRole('button', { name: 'Continue in Chat' }).click();
}

async function say(page: Page, text: string) {
  const field = page.locator('.composer textarea');
  await field.fill(text);
  await field.press('Enter');
  await page.getByText(`Stand-in reply to ${text}`).waitFor();
}

const bubbles = (page: Page) => page.locator('.bubble').allInnerTexts();

async function startAgain(program: TestProgram): Promise<Page> {
  await program.page.close();
  await program.quit();
  program.options.folder = undefined;
  return (program.page = await program.open(await program.start()));
}

test('a conversation goes from a shell into a chat, into a new worktree, through a restart and back, in one place at a time', async () => {
  const program = await begin();
  let { page } = program;
  const took = (text: string) => expect.poll(() => heard(program).flatMap(({ took }) => took ?? [])).toContain(text);
  await typeInto(page, 'One');
  await took('One');

  await intoChat(page, 'Claude Code is still open on this conversation in main.');
  await expect.poll(() => bubbles(page)).toEqual(['One']);
  await say(page, 'Two');

  await page.getByRole('button', { name: 'Continue in a worktree' }).click();
  await page.getByRole('menuitem', { name: 'New worktree…' }).click();
  await page.getByLabel('Branch name').fill('login');
  const hook = join(program.options.folder!, '.git/hooks/post-checkout');
  writeFileSync(hook, '#!/bin/sh\nwhile [ -e "$0" ]; do sleep 0.1; done\n', { mode: 0o755 });
  await page.getByRole('button', { name: 'Create and continue' }).click();
  await page.getByText('Making the worktree login').waitFor();
  const field = page.locator('.composer textarea');
  await field.fill('Too late');
  await field.press('Enter');
  await page.getByText('The conversation goes on in login.').waitFor();
  rmSync(hook);
  await page.locator('.item.active', { hasText: 'login' }).waitFor();
  await typeInto(page, 'Three');
  await took('Three');

  page = await startAgain(program);
  await typeInto(page, 'Four');
  await took('Four');
  await page.getByTitle('Chats', { exact: true }).click();
  await page.getByText('Continuing in login').waitFor();
  await expect.poll(() => bubbles(page)).toEqual(['One', 'Two', 'Three', 'Four']);
  await page.getByRole('button', { name: 'Open', exact: true }).click();

  await page.locator('.xterm.focus').waitFor();
  await page.keyboard.type('Half a thought');
  await page.locator('.xterm-rows').getByText('Half a thought').waitFor();
  await intoChat(page, 'Claude Code is still open on this conversation in login.');
  await expect.poll(() => page.locator('.composer textarea').inputValue()).toBe('Too late\nHalf a thought');
  await say(page, 'Five');
  const said = await page.locator('.bubble, .reply').allInnerTexts();
  const inShell = (text: string) => [text, `You said: ${text}`, 'Last words'];
  const inChat = (text: string) => [text, `Stand-in reply to ${text}`];
  const [two, five] = [[...inChat('Two'), 'Last words'], inChat('Five')];
  expect(said).toEqual([...inShell('One'), ...two, ...inShell('Three'), ...inShell('Four'), ...five]);
  expect(intruders(program)).toEqual([]);
  // In the new worktree nobody else has begun.
  const begunThere = heard(program).filter(({ args, cwd }) => args && cwd?.endsWith('login'));
  expect(begunThere.map(({ args }) => args![0])).toEqual(['--resume', '--resume']);
});

test('a conversation with Codex goes into a worktree and through a restart, and is back in its chat when the agent there quits', async () => {
  const program = await begin(['login'], false);
  let { page } = program;
  let shell = page.locator('[data-session]').first();
  const write = async (text: string) =>
    page.evaluate(([id, text]) => tarvik.terminal.write(id!, text!), [await shell.getAttribute('data-session'), text]);
  await expect.poll(() => shell.locator('.xterm-rows').innerText()).toMatch(/[#$]/);
  await write('codex\r');
  await typeInto(page, 'One');
  await page.locator('.tab .agent-mark.codex').waitFor();

  await intoChat(page, 'Codex is still open in main. Its tab closes, so the conversation goes on in one place.');
  await expect.poll(() => bubbles(page)).toEqual(['One']);
  await say(page, 'Two');
  await page.getByRole('button', { name: 'Continue in a worktree' }).click();
  await page.getByRole('menuitem', { name: 'login' }).click();
  await typeInto(page, 'Three');
  await page.locator('.xterm-rows').getByText('You said: Three').waitFor();

  page = await startAgain(program);
  shell = page.locator('[data-session]').first();
  await typeInto(page, 'Four');
  await page.getByTitle('Chats', { exact: true }).click();
  await page.getByText('Continuing in login').waitFor();
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  await write('\x03');
  await page.getByTitle('Chats', { exact: true }).click();
  await page.getByText('Continuing in login').waitFor({ state: 'detached' });
  await say(page, 'Five');
  expect(await bubbles(page)).toEqual(['One', 'Two', 'Three', 'Four', 'Five']);
  expect(intruders(program, 'codex')).toEqual([]);
});

test('of two Codex in one folder each goes on after a restart, and the one that is looked at goes into the chat', async () => {
  const program = await begin([], false);
  let { page } = program;
  for (const [at, text] of ['One', 'Two'].entries()) {
    if (at > 0) await page.getByLabel('New Terminal').first().click();
    await expect.poll(() => page.locator('.xterm-rows').last().innerText()).toMatch(/[#$]/);
    await page.keyboard.type('codex\r');
    await page.locator('.xterm-rows').last().getByText('? for shortcuts').waitFor();
    await page.keyboard.type(`${text}\r`);
    await page.locator('.xterm-rows').getByText(`You said: ${text}`).waitFor();
  }
  const conversations = heard(program, 'codex').flatMap(({ session }) => session ?? []);
  const stored = () => page.evaluate(() => localStorage['tarvik.shells.restore'] as string);
  for (const session of conversations) await expect.poll(stored).toContain(session);

  page = await startAgain(program);
  const resumed = () => heard(program, 'codex').flatMap(({ args }) => (args?.includes('resume') ? args.at(-3) : []));
  await expect.poll(() => resumed().sort()).toEqual(conversations.sort());
  await page.locator('.tab').first().click();
  await page.locator('.xterm-rows').getByText('? for shortcuts').first().waitFor();
  await intoChat(page, 'Codex is still open in main. Its tab closes, so the conversation goes on in one place.');
  await expect.poll(() => bubbles(page)).toEqual(['One']);
  expect(intruders(program, 'codex')).toEqual([]);
});
