import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { startProgram, type TestProgram } from './harness.ts';

const until = <Value>(check: () => Promise<Value> | Value) => vi.waitFor(check, { timeout: 60_000, interval: 100 });

function begin(): Promise<TestProgram> {
  return startProgram({
    folder: mkdtempSync(join(tmpdir(), 'tarvik-chats-')),
    prepare({ home, profile }) {
      makePrograms(join(home, 'bin'), home);
      writeFileSync(join(profile, 'worktree-agent.json'), '{ "on": false }');
    },
  });
}

const openChats = (page: Page) => page.getByTitle('Chats', { exact: true }).click();
const field = (page: Page) => page.locator('.composer textarea');
const replies = (page: Page) => page.locator('.reply');

async function say(page: Page, text: string) {
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor();
  await field(page).fill(text);
  await field(page).press('Enter');
}

/** The folder of the only chat. */
function folderIn({ profile }: TestProgram): string {
  const chats = join(profile, 'chats');
  return join(chats, readdirSync(chats)[0]!);
}

test('a chat goes on where it was after a reload in the middle of an answer, and after a restart', async () => {
  const program = await begin();
  const { page } = program;
  await openChats(page);
  await say(page, 'hold One half | of it');
  await until(async () => expect(await replies(page).innerText()).toBe('One half'));

  // Nothing is asked: what is being written stays.
  await field(page).fill('a half written message');
  const loaded = page.waitForEvent('load');
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('reload window\n');
  await loaded;
  // The chat is not in front, and its turn is known all the same.
  await openChats(page);
  await until(async () => expect(await field(page).inputValue()).toBe('a half written message'));
  await until(async () => expect(await replies(page).innerText()).toBe('One half'));
  expect(await page.locator('.bubble').allInnerTexts()).toEqual(['hold One half | of it']);
  await page.getByRole('button', { name: 'Stop', exact: true }).waitFor();
  writeFileSync(join(folderIn(program), 'go'), '');
  await until(async () => expect(await replies(page).innerText()).toBe('One half of it'));
  await page.getByRole('log').getByText('Claude Code is done in hold One half | of it').waitFor({ state: 'attached' });

  await say(page, 'write long.txt 30000');
  await page.getByRole('button', { name: 'Allow', exact: true }).press('Enter');
  await until(async () => expect(await replies(page).allInnerTexts()).toContain('Wrote long.txt.'));
  expect(readFileSync(join(folderIn(program), 'long.txt'), 'utf8')).toHaveLength(30_000);

  await say(page, '/clear');
  await say(page, 'say Of something else');
  await until(async () => expect(await replies(page).last().innerText()).toBe('Of something else'));

  await field(page).fill('Half a thou');
  await page.close();
  await program.quit();
  const next = await program.open(await program.start());
  await openChats(next);
  await until(async () =>
    expect(await replies(next).allInnerTexts()).toEqual(['One half of it', 'Wrote long.txt.', 'Of something else']),
  );
  expect(await field(next).inputValue()).toBe('Half a thou');
  await say(next, 'And now?');
  await until(async () => expect(await replies(next).last().innerText()).toBe('Stand-in reply to And now?'));
});

test('of two questions a double click answers one, and Escape closes a menu before it stops the turn', async () => {
  const program = await begin();
  const { page } = program;
  await openChats(page);
  await say(page, 'write a.txt 10 & write b.txt 10');
  await until(async () => expect(await page.locator('.card').count()).toBe(2));
  // By then one can have read what is asked.
  await page.waitForTimeout(1_000);
  await page.getByRole('button', { name: 'Allow', exact: true }).first().dblclick();
  await until(() => expect(existsSync(join(folderIn(program), 'a.txt'))).toBe(true));
  expect(await page.locator('.card h3').allInnerTexts()).toEqual(['Create b.txt?']);

  const menu = page.getByRole('menu', { name: 'What the agent may do' });
  await page.getByRole('button', { name: 'Ask first' }).click();
  await menu.waitFor();
  await page.keyboard.press('Escape');
  await menu.waitFor({ state: 'detached' });
  expect(await page.locator('.card').count()).toBe(1);
  await field(page).press('Escape');
  await until(async () => expect(await page.locator('.notice').innerText()).toBe('Stopped'));
  expect(existsSync(join(folderIn(program), 'b.txt'))).toBe(false);
});

test('keys for tabs leave alone what a chat or a panel covers', async () => {
  const { page } = await begin();
  const shells = () => page.evaluate(async () => (await (globalThis as any).tarvik.terminal.list()).length);
  await until(async () => expect(await shells()).toBe(1));
  await openChats(page);
  await field(page).waitFor();
  await page.keyboard.type('Hello');
  await page.locator('.chat-item').hover();
  await page.getByRole('button', { name: 'Pin Untitled' }).click();
  await page.keyboard.type(' there');
  expect(await field(page).inputValue()).toBe('Hello there');
  expect(await page.locator('[data-pinned]').count()).toBe(1);
  await page.keyboard.press('Control+w');
  await page.getByTitle('Workspaces', { exact: true }).click();
  await page.locator('.tab').waitFor();
  expect(await shells()).toBe(1);
  expect(await page.locator('.chats-section').count()).toBe(0);

  await page.getByTitle('Git', { exact: true }).click();
  await page.locator('.tw-act[title^="Maximize"]').click();
  await page.keyboard.press('Control+w');
  await page.getByTitle('Git', { exact: true }).click();
  await page.locator('.tab').waitFor();
  expect(await shells()).toBe(1);
});

test('a picture reaches the agent as it is; one that is none says so and keeps the others', async () => {
  const program = await begin();
  const { page, home } = program;
  await openChats(page);
  const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const file = (name: string, content: Buffer) => ({ name, mimeType: 'image/png', buffer: content });
  const small = file('dot.png', Buffer.from(dot, 'base64'));
  await page.locator('.composer input[type=file]').setInputFiles([small, file('text.png', Buffer.from('No picture'))]);
  await page.getByText('That is not an image Tarvik can read.').waitFor();
  expect(await page.locator('.pictures img').count()).toBe(1);
  await field(page).press('Enter');
  await page.locator('.user img').waitFor();
  await until(() => expect(readFileSync(join(home, '.claude/heard.jsonl'), 'utf8')).toContain(dot));

  // Large enough that the words are sent before it has been read.
  const large = await sharp({ create: { width: 4_000, height: 4_000, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor();
  await field(page).fill('What is this?');
  await page.locator('.composer input[type=file]').setInputFiles([file('large.png', large), small]);
  await field(page).press('Enter');
  await until(async () => expect(await page.locator('.user img').count()).toBe(3));
  // None is drawn out to the height of another.
  const sizes = () =>
    page.locator('.user img').evaluateAll((all) => all.map((one) => (one as HTMLElement).offsetHeight));
  await until(async () => expect(await sizes()).toEqual([1, 180, 1]));
  expect(await page.locator('.bubble').allInnerTexts()).toEqual(['What is this?']);

  // Of a copied file that is none the agent is told where it lies.
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor();
  await field(page).fill('Read');
  await page.evaluate(() => {
    const slowly = () => new Promise((done) => setTimeout(() => done(['/notes/a.txt']), 200));
    Object.assign(tarvik.clipboard, { readFilePaths: slowly });
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['x'], 'a.txt', { type: 'text/plain' }));
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(paste);
  });
  await field(page).press('Enter');
  await until(async () =>
    expect(await page.locator('.bubble').allInnerTexts()).toEqual(['What is this?', 'Read /notes/a.txt']),
  );
});

test('a chat with Codex goes on after a reload, a crash and a restart', async () => {
  const program = await begin();
  const { page, home } = program;
  await openChats(page);
  await page.getByRole('button', { name: 'New chat', exact: true }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Codex' }).click();
  const mine = page.locator('[data-chat-row]').filter({ has: page.locator('[title$="Codex"]') });
  const id = (await mine.getAttribute('data-chat-row'))!;
  const folder = join(program.profile, 'chats', id);
  const openMine = async (page: Page) => {
    await openChats(page);
    await page.locator(`[data-chat-row="${id}"] .chat-open`).click();
  };
  await say(page, 'hold One half | of it');
  await until(async () => expect(await replies(page).innerText()).toBe('One half'));

  await page.reload();
  await openMine(page);
  await until(async () => expect(await replies(page).innerText()).toBe('One half'));
  await until(async () => expect(await page.locator('.bubble').allInnerTexts()).toEqual(['hold One half | of it']));
  writeFileSync(join(folder, 'go'), '');
  await until(async () => expect(await replies(page).innerText()).toBe('One half of it'));
  // Codex has found a name for it.
  await until(async () => expect(await mine.locator('.chat-name').innerText()).toBe('About "hold One half"'));

  await say(page, 'write a.txt,b.txt 10');
  await page.getByRole('heading', { name: 'Create 2 files?' }).waitFor();
  await page.getByRole('button', { name: 'Allow', exact: true }).press('Enter');
  await until(async () => expect(await replies(page).last().innerText()).toBe('Wrote a.txt,b.txt.'));
  expect(existsSync(join(folder, 'b.txt'))).toBe(true);

  await say(page, 'die');
  await until(async () => expect(await page.locator('.notice').innerText()).toBe('Codex stopped.'));
  await say(page, 'And now?');
  await until(async () => expect(await replies(page).last().innerText()).toBe('Stand-in reply to And now?'));

  await page.close();
  await program.quit();
  const next = await program.open(await program.start());
  await openMine(next);
  await until(async () => expect(await replies(next).count()).toBe(3));
  await say(next, 'say Back');
  await until(async () => expect(await replies(next).last().innerText()).toBe('Back'));
  const begun = readFileSync(join(home, '.codex/heard.jsonl'), 'utf8').match(/"method":"thread\/start"/g);
  expect(begun).toHaveLength(1);
});

test('while others answer, one names a chat, begins the next one and reads above the end', async () => {
  const program = await begin();
  const { page } = program;
  const names = () => page.locator('.chat-name').allInnerTexts();
  const newChat = page.getByRole('button', { name: 'New chat', exact: true });
  await openChats(page);
  await say(page, 'hold One half | of it');
  await until(async () => expect(await names()).toEqual(['hold One half | of it']));
  const first = folderIn(program);

  // Letters typed before the new chat is there are for that chat.
  await newChat.hover();
  await page.mouse.down();
  await page.mouse.up();
  await page.keyboard.type('stream 6000');
  await until(async () => expect(await field(page).inputValue()).toBe('stream 6000'));
  await page.keyboard.press('Enter');

  // What is read stays where it is, however much follows.
  await until(async () => expect(await page.locator('.reply p').count()).toBeGreaterThan(20));
  await page.locator('.scroller').hover();
  await page.mouse.wheel(0, -900);
  await page.getByRole('button', { name: 'Scroll to the end' }).waitFor();
  const top = () => page.locator('.scroller').evaluate(({ scrollTop }) => scrollTop);
  const before = await top();
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor();
  expect(await top()).toBe(before);
  for (const place of ['.scroller', '.reply .copy']) {
    await page.locator(place).click();
    await page.keyboard.type('And then?');
    expect(await field(page).inputValue()).toBe('And then?');
    await field(page).fill('');
  }

  // The first one comes up above it meanwhile: the rest of the name is no message.
  await page.locator('.chat-open').first().dblclick();
  await page.keyboard.type('Many ');
  writeFileSync(join(first, 'go'), '');
  await until(async () => expect(await page.locator('[data-status=working]').count()).toBe(0));
  await page.keyboard.type('words');
  await page.keyboard.press('Enter');
  await until(async () => expect(await names()).toEqual(['hold One half | of it', 'Many words']));
  expect(await field(page).inputValue()).toBe('');
});
