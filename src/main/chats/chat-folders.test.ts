import { existsSync, mkdtempSync, readdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ChatFolders } from './chat-folders.ts';

const CHAT = '11111111-2222-3333-4444-5555555555ab';
const OTHER = CHAT.replace('1', '0');
const SAID = CHAT.replace('1', '2');

function open() {
  const root = join(realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-chats-'))), 'chats');
  const trashed: string[] = [];
  const trash = async (path: string) => {
    trashed.push(basename(path), ...readdirSync(path));
    rmSync(path, { recursive: true });
  };
  return { root, trashed, folders: new ChatFolders(root, { trash, reveal() {} }) };
}

test('a chat has one folder; what an agent made there goes to the trash', async () => {
  const { root, trashed, folders } = open();
  const path = join(root, CHAT);
  for (let time = 0; time < 2; time++) expect(await folders.create(CHAT)).toEqual({ ok: true, path });
  await folders.create(OTHER);
  expect(await folders.list()).toEqual([OTHER, CHAT]);
  writeFileSync(join(path, '.DS_Store'), '');
  expect(await folders.remove(CHAT, false)).toEqual({ ok: true });
  expect(trashed).toEqual([]);
  // What was said comes back with its folder, also with an empty one.
  await folders.create(CHAT);
  expect(await folders.remove(CHAT, true)).toEqual({ ok: true });
  expect(trashed.splice(0)).toEqual([CHAT]);
  writeFileSync(join(root, OTHER, 'work.txt'), '');
  expect(await folders.remove(OTHER, false)).toEqual({ ok: true });
  expect(trashed).toEqual([OTHER, 'work.txt']);
  expect(await folders.remove(OTHER, true)).toEqual({ ok: true });
  expect(readdirSync(root)).toEqual([]);
});

test('a conversation that a shell is about to go on with is shut to other windows, and open here', async () => {
  const { root, folders } = open();
  const other = new ChatFolders(root, { trash: async () => {}, reveal() {} });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  expect([(await folders.handOver(SAID)).ok, (await folders.handOver(SAID)).ok]).toEqual([true, true]);
  expect([(await other.handOver(SAID)).ok, await other.enter(OTHER, SAID)]).toEqual([false, false]);
  expect([await folders.enter(CHAT, SAID), await folders.enter(OTHER, SAID)]).toEqual([true, false]);
  vi.advanceTimersByTime(60_000);
  expect([(await folders.handOver(SAID)).ok, (await other.handOver(SAID)).ok]).toEqual([false, false]);
  folders.leave(CHAT);
  expect([await other.enter(OTHER, SAID), await other.enter(CHAT)]).toEqual([true, true]);
});

test('what is no folder of a chat is left alone', async () => {
  const { root, folders } = open();
  for (const id of [CHAT.toUpperCase(), `../${CHAT}`, '', null]) {
    expect(await folders.create(id)).toEqual({ ok: false, error: 'That is not a chat.' });
    expect(await folders.remove(id, true)).toEqual({ ok: false, error: 'That is not a chat.' });
  }
  await folders.rootPath();
  symlinkSync(tmpdir(), join(root, CHAT));
  writeFileSync(join(root, OTHER), '');
  expect(await folders.list()).toEqual([]);
  for (const id of [CHAT, OTHER]) {
    expect(await folders.create(id)).toEqual({ ok: false, error: "The chat's folder is not a folder." });
    expect(await folders.remove(id, true)).toMatchObject({ ok: false, error: expect.stringMatching(/left alone/) });
    expect(existsSync(join(root, id))).toBe(true);
  }
  rmSync(root, { recursive: true });
  writeFileSync(root, '');
  await expect(folders.list()).rejects.toThrow();
});
