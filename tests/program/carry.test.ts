import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { scratchFolder, scratchRepository } from '../../src/core/git/scratch-repository.ts';
import type { TarvikBridge } from '../../src/shared/channels.ts';
import { startProgram, type TestProgram } from './harness.ts';

declare const tarvik: TarvikBridge;

type Heard = { pid: number; session?: string; args?: string[]; cwd?: string; ended?: string; took?: string };

const heard = ({ home }: TestProgram): Heard[] => {
  const file = join(home, '.claude/heard.jsonl');
  const text = existsSync(file) ? readFileSync(file, 'utf8').trim() : '';
  return text === '' ? [] : text.split('\n').map((line) => JSON.parse(line));
};

/** The programs that began in a conversation while another was still in it. */
function intruders(program: TestProgram): Heard[] {
  const holders = new Map<string, number>();
  return heard(program).filter(({ pid, session, ended }) => {
    if (ended && holders.get(ended) === pid) holders.delete(ended);
    if (!session) return false;
    const isTaken = holders.has(session);
    holders.set(session, pid);
    return isTaken;
  });
}

/** A repository in which Claude Code works, whose agents take their time to end and say something last. */
async function begin() {
  const project = scratchRepository(join(scratchFolder(), 'harbor'));
  project.commit('first', { 'notes.txt': 'one\n' });
  const program = await startProgram({
    folder: project.root,
    prepare({ home }) {
      makePrograms(join(home, 'bin'), home);
      mkdirSync(join(home, '.claude'), { recursive: true });
      writeFileSync(join(home, '.claude/play.json'), '{ "lingers": 700 }');
    },
  });
  return { program, project };
}

const typeInto = async (page: Page, text: string) => {
  const shell = page.locator('[data-session]').first();
  await shell.locator('.xterm-rows').getByText('? for shortcuts').waitFor();
  await page.evaluate(
    ([id, text]) => tarvik.terminal.write(id!, `${text}\r`),
    [await shell.getAttribute('data-session'), text],
  );
};

async function intoChat(page: Page, worktree: string) {
  await page.getByTitle('Continue in Chat').click();
  const question = page.getByRole('alertdialog');
  await question.getByText(`Claude Code is still open on this conversation in ${worktree}.`).waitFor();
  await question.getByRole('button', { name: 'Continue in Chat' }).click();
}

const bubbles = (page: Page) => page.locator('.bubble').allInnerTexts();

test('a conversation goes from a shell into a chat, into a new worktree, through a restart and back, in one place at a time', async () => {
  const { program } = await begin();
  let { page } = program;
  const took = (text: string) => expect.poll(() => heard(program).flatMap(({ took }) => took ?? [])).toContain(text);
  await typeInto(page, 'One');
  await took('One');

  await intoChat(page, 'main');
  await expect.poll(() => bubbles(page)).toEqual(['One']);
  const field = () => page.locator('.composer textarea');
  await field().fill('Two');
  await field().press('Enter');
  await page.getByText('Stand-in reply to Two').waitFor();

  await page.getByRole('button', { name: 'Continue in a worktree' }).click();
  await page.getByRole('menuitem', { name: 'New worktree…' }).click();
  await page.getByLabel('Branch name').fill('login');
  await page.getByRole('button', { name: 'Create and continue' }).click();
  await page.locator('.item.active', { hasText: 'login' }).waitFor();
  await typeInto(page, 'Three');
  await took('Three');

  await page.close();
  await program.quit();
  program.options.folder = undefined;
  page = await program.open(await program.start());
  await typeInto(page, 'Four');
  await took('Four');
  await page.getByTitle('Chats', { exact: true }).click();
  await page.getByText('Continuing in login').waitFor();
  expect(await bubbles(page)).toEqual(['One', 'Two', 'Three', 'Four']);
  await page.getByRole('button', { name: 'Open', exact: true }).click();

  await intoChat(page, 'login');
  await field().fill('Five');
  await field().press('Enter');
  await page.getByText('Stand-in reply to Five').waitFor();
  const said = await page.locator('.bubble, .reply').allInnerTexts();
  const inShell = (text: string) => [text, `You said: ${text}`, 'Last words'];
  const inChat = (text: string) => [text, `Stand-in reply to ${text}`];
  const [two, five] = [[...inChat('Two'), 'Last words'], inChat('Five')];
  expect(said).toEqual([...inShell('One'), ...two, ...inShell('Three'), ...inShell('Four'), ...five]);
  expect(intruders(program)).toEqual([]);
});
