import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { type Keyring, KeyringError } from '../../desktop/keyring.ts';
import { noteHeadings } from './note-text.ts';
import { keychainKey, sealedFileKey } from './notes-key.ts';
import { NotesService } from './notes-service.ts';

const KEY = randomBytes(32);
let folder: string;
let file: string;

beforeEach(() => {
  folder = join(mkdtempSync(join(tmpdir(), 'tarvik-notes-')), 'notes');
  file = join(folder, 'tarvik.notes');
});

const open = (key = async () => KEY) => new NotesService(folder, key);
const bodies = async (service: NotesService) => {
  const notes = await service.list();
  return (await Promise.all(notes.map(({ id }) => service.read(id)))).map((note) => note!.body).sort();
};

/** Reads and writes the file by what is known of its form, not by the program's own hand. */
function sealedBy(key: Buffer, name: string, notes: unknown): Buffer {
  const iv = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(Buffer.from(name));
  const text = Buffer.concat([cipher.update(JSON.stringify({ version: 1, notes })), cipher.final()]);
  return Buffer.concat([Buffer.from('TVNT1'), iv, cipher.getAuthTag(), text]);
}

function opened(path: string, key = KEY): string {
  const bytes = readFileSync(path);
  expect(bytes.subarray(0, 5).toString()).toBe('TVNT1');
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(5, 17));
  decipher.setAAD(Buffer.from('tarvik')).setAuthTag(bytes.subarray(17, 33));
  return decipher.update(bytes.subarray(33)).toString() + decipher.final().toString();
}

describe('the notes', () => {
  test('are in one sealed file, as others can read it with the key', async () => {
    const notes = open(() => Promise.reject(new Error('nobody needs it yet')));
    expect(await notes.list()).toEqual([]);
    expect(await notes.save('x', 'a')).toBe(null);
    await notes.remove('x');
    expect(existsSync(folder)).toBe(false);

    const one = open();
    const note = await one.create('# Harbour\n\n- [ ] ask [Jo](https://a.b) **today**');
    expect(note).toMatchObject({ title: 'Harbour', preview: 'ask Jo today', updated: note.created });
    expect(opened(file)).toBe(JSON.stringify({ version: 1, notes: [note] }));
    expect(statSync(file).mode & 0o777).toBe(0o600);

    const saved = await one.save(note.id, 'Ship 🚢');
    expect(await one.save(note.id, 'Ship 🚢')).toEqual(saved);
    const other = await one.create();
    await one.save(note.id, 'Ship it');
    expect(await open().list()).toMatchObject([
      { id: note.id, title: 'Ship it' },
      { id: other.id, title: 'Untitled note' },
    ]);
    await one.remove(other.id);
    expect(await bodies(open())).toEqual(['Ship it']);
    expect(readdirSync(folder)).toEqual(['tarvik.notes']);
  });

  test('of two windows go over neither', async () => {
    const [one, other] = [open(), open()];
    const note = await one.create('first');
    await Promise.all(['a', 'b', 'c'].flatMap((body) => [one.create(body), other.create(body)]));
    expect(await bodies(one)).toEqual(['a', 'a', 'b', 'b', 'c', 'c', 'first']);
    expect(await bodies(other)).toEqual(await bodies(one));

    const saved = await one.save(note.id, 'mine', note.updated);
    expect(await other.save(note.id, 'theirs', note.updated)).toMatchObject({ body: 'mine', updated: saved!.updated });
    expect(await other.save(note.id, 'both', saved!.updated)).toMatchObject({ title: 'both' });
    await other.remove(note.id);
    expect(await one.save(note.id, 'late', saved!.updated)).toBe(null);
  });

  test('a file that cannot be opened is told and left as it is', async () => {
    await open().create('kept');
    const whole = readFileSync(file);
    const changed = Buffer.from(whole);
    changed[40]! ^= 1;
    const cases: [Buffer, string][] = [
      [changed, 'could not be decrypted'],
      [whole.subarray(0, 60), 'could not be decrypted'],
      [whole.subarray(0, 32), 'not one Tarvik wrote'],
      [Buffer.alloc(0), 'not one Tarvik wrote'],
      [Buffer.from('{"version":1,"notes":[]} and more of it'), 'not one Tarvik wrote'],
      [sealedBy(KEY, 'other', []), 'could not be decrypted'],
      [sealedBy(randomBytes(32), 'tarvik', []), 'could not be decrypted'],
    ];
    for (const [content, reason] of cases) {
      writeFileSync(file, content);
      const notes = open();
      await expect(notes.list()).rejects.toThrow(reason);
      await expect(notes.create('new')).rejects.toThrow(reason);
      expect(readFileSync(file)).toEqual(content);
      // As soon as the right file is back, so are the notes.
      writeFileSync(file, whole);
      expect(await bodies(notes)).toEqual(['kept']);
    }
    // What cannot be read fails for everybody, also for an administrator.
    rmSync(file);
    mkdirSync(file);
    await expect(open().list()).rejects.toThrow('could not be read');
    await expect(open().create('new')).rejects.toThrow('could not be read');
    rmSync(folder, { recursive: true });
    writeFileSync(folder, '');
    await expect(open().create('new')).rejects.toThrow('could not be read');
  });

  test('what a full disk did not take is written at quitting, and until then the window knows', async () => {
    const told: unknown[] = [];
    const notes = new NotesService(
      folder,
      async () => KEY,
      (unwritten) => told.push(unwritten),
    );
    const note = await notes.create('before');
    const inTheWay = join(folder, `tarvik.notes.${process.pid}.tmp`);
    mkdirSync(join(inTheWay, 'x'), { recursive: true });
    await expect(notes.save(note.id, 'words')).rejects.toThrow('could not be saved');
    rmSync(inTheWay, { recursive: true });
    await notes.stop();
    expect(await bodies(open())).toEqual(['words']);
    expect(told).toEqual([{ ids: [note.id], why: expect.stringContaining('could not be saved') }, null]);
  });

  test('what a full or closed disk did not take is written with the next save, whatever that is', async () => {
    const notes = open();
    const note = await notes.create('one');
    // A folder in the place of the file that is being written fails for everybody, also for an administrator.
    const inTheWay = join(folder, `tarvik.notes.${process.pid}.tmp`);
    mkdirSync(join(inTheWay, 'x'), { recursive: true });
    await expect(notes.save(note.id, 'tw', note.updated)).rejects.toThrow('could not be saved');
    await expect(notes.save(note.id, 'two', note.updated)).rejects.toThrow('could not be saved');
    await notes.create('three');
    expect(await bodies(open())).toEqual(['one']);
    expect(await bodies(notes)).toEqual(['three', 'two']);
    rmSync(inTheWay, { recursive: true });
    await notes.remove('nobody');
    expect(await bodies(open())).toEqual(['three', 'two']);
  });

  test('those of an earlier version join them once, as far as they open', async () => {
    const [first, second, foreign] = ['a', 'b', 'c'].map((digit) => `${digit.repeat(40)}.notes`);
    const note = (id: string, body: string) => ({ id, body, created: 1, updated: 1, title: body, preview: '' });
    mkdirSync(folder);
    writeFileSync(join(folder, first!), sealedBy(KEY, 'a'.repeat(40), [note('1', 'one'), note('2', 'two')]));
    writeFileSync(join(folder, second!), sealedBy(KEY, 'b'.repeat(40), [note('2', 'other'), note('3', 'three')]));
    writeFileSync(join(folder, foreign!), sealedBy(randomBytes(32), 'c'.repeat(40), [note('4', 'four')]));
    expect(await bodies(open())).toEqual(['one', 'three', 'two']);
    expect(readdirSync(folder).sort()).toEqual([`${first}.moved`, `${second}.moved`, foreign, 'tarvik.notes']);
    expect(await bodies(open())).toEqual(['one', 'three', 'two']);
  });
});

describe('the key', () => {
  class FakeKeyring implements Keyring {
    secrets = new Map<string, string>();
    failure: KeyringError | null = null;
    exists = async () => true;
    get = async (service: string, account: string) => (this.#fail(), this.secrets.get(service + account) ?? null);
    set = async (service: string, account: string, secret: string) => (
      this.#fail(),
      void this.secrets.set(service + account, secret)
    );
    delete = async (service: string, account: string) => void this.secrets.delete(service + account);
    asked = 0;
    #fail() {
      this.asked += 1;
      if (this.failure) throw this.failure;
    }
  }

  test.each([
    [
      'in the keychain',
      keychainKey,
      'could not be read from the keychain',
      'Could not store the notes key in the keychain',
    ],
    [
      'in a file that the keyring opens',
      (keyring: Keyring) => sealedFileKey(folder, keyring),
      'could not be read',
      'Could not store the notes key in the keyring',
    ],
  ])('%s is made once, and never again while there are notes', async (_, source, lost, refused) => {
    const keyring = new FakeKeyring();
    const start = () => new NotesService(folder, source(keyring));
    keyring.failure = new KeyringError('Declined', false);
    await expect(start().create('a')).rejects.toThrow(refused);
    expect(await start().list()).toEqual([]);

    keyring.failure = null;
    await Promise.all([start().create('a'), start().create('b')]);
    expect(await bodies(start())).toEqual(['a', 'b']);
    const [[name, secret]] = keyring.secrets as unknown as [[string, string]];
    expect(secret).toMatch(/^[0-9a-f]{64}$/);

    const before = readdirSync(folder).map((name) => readFileSync(join(folder, name)));
    for (const broken of [null, secret.toUpperCase(), 'x', 'f'.repeat(64)]) {
      if (broken === null) keyring.secrets.clear();
      else keyring.secrets.set(name, broken);
      // Another key in the keychain is one that can be read, and does not fit.
      const reason = broken === 'f'.repeat(64) && lost.includes('keychain') ? 'another key' : lost;
      await expect(start().create('c'), String(broken)).rejects.toThrow(reason);
    }
    keyring.secrets.set(name, secret);
    keyring.failure = new KeyringError('Declined', false);
    const notes = start();
    const asked = keyring.asked;
    const waiting = [notes.list(), notes.read('x'), notes.create('c')];
    for (const answer of await Promise.allSettled(waiting)) expect(answer.status).toBe('rejected');
    expect(keyring.asked).toBe(asked + 1);
    await expect(notes.list()).rejects.toThrow(lost);
    expect(keyring.asked).toBe(asked + 2);
    keyring.failure = null;
    expect(readdirSync(folder).map((name) => readFileSync(join(folder, name)))).toEqual(before);
    expect(await bodies(start())).toEqual(['a', 'b']);
  });

  test('a system without a keyring says so', async () => {
    const keyring = new FakeKeyring();
    keyring.failure = new KeyringError('None', true);
    const notes = new NotesService(folder, sealedFileKey(folder, keyring));
    await expect(notes.create('a')).rejects.toThrow('This system has no secure storage to keep the notes key in.');
    expect(await notes.list()).toEqual([]);
    expect(readdirSync(folder)).toEqual([]);
  });
});

test.each([
  ['', 'Untitled note', ''],
  ['# ', 'Untitled note', ''],
  ['# Shopping\n\n- [ ] milk', 'Shopping', 'milk'],
  ['> 1) **`a`**\r\n\t\n3. [x](y) ~~z~~ [w]', '1) a', 'x z [w]'],
  [`${'a'.repeat(119)}🚢\n${'b'.repeat(200)}\nc`, 'a'.repeat(119), 'b'.repeat(160)],
])('a note is called by its first words: %j', (body, title, preview) => {
  expect(noteHeadings(body)).toEqual({ title, preview });
});
