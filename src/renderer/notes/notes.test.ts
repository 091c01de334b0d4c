import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Note } from '../../shared/notes.ts';
import type { AppState } from '../state/app-state.svelte.ts';
import { newApp } from '../state/testing.ts';
import { noteTexts } from './note-texts.ts';

/** The notes as the main process keeps them, which another window may change and a disk refuse. */
class Kept {
  notes: Note[] = [];
  clock = 0;
  refuses: string | null = null;

  write(id: string, body: string): Note {
    const note = { id, body, title: body.split('\n')[0]!, preview: '', created: 1, updated: ++this.clock };
    this.notes = [note, ...this.notes.filter((other) => other.id !== id)];
    return note;
  }

  find = (id: string) => this.notes.find((note) => note.id === id) ?? null;

  #answer =
    <T>(make: () => T) =>
    async () => {
      await new Promise((resolve) => setTimeout(resolve, 10));
      if (this.refuses !== null) throw new Error(`Error invoking remote method 'notes:save': Error: ${this.refuses}`);
      return make();
    };

  bridge = {
    list: () => this.#answer(() => this.notes)(),
    read: (id: string) => this.#answer(() => this.find(id))(),
    create: (body: string, id = `new${this.clock}`) => this.#answer(() => this.write(id, body))(),
    save: (id: string, body: string, over: number) =>
      this.#answer(() => {
        const note = this.find(id);
        if (!note || (note.body !== body && note.updated !== over)) return note;
        const { body: _, ...summary } = note.body === body ? note : this.write(id, body);
        return summary;
      })(),
    remove: (id: string) => this.#answer(() => void (this.notes = this.notes.filter((note) => note.id !== id)))(),
  };
}

let kept: Kept;
let app: AppState;

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  noteTexts.clear();
  kept = new Kept();
  app = newApp({ notes: kept.bridge, window: { close: () => {}, stay: vi.fn() } });
});

/** Opens a note, and types into it as the code editor would. */
async function open(id: string) {
  void app.notes.open(id);
  await vi.runAllTimersAsync();
  let text = app.documents.documentOf(`note:${id}`)!.content;
  const put = (next: string) => {
    text = next;
    app.notes.edit(id);
  };
  noteTexts.set(id, { read: () => text, replace: put, close: () => noteTexts.delete(id) });
  return { put, text: () => text, tab: () => app.documents.documentOf(`note:${id}`) };
}

test('a note is written a moment after the last letter, and by the save key at once', async () => {
  kept.write('a', 'one');
  const note = await open('a');
  note.put('two');
  await vi.advanceTimersByTimeAsync(500);
  note.put('three');
  await vi.advanceTimersByTimeAsync(500);
  expect(kept.find('a')!.body).toBe('one');
  await vi.advanceTimersByTimeAsync(200);
  expect(kept.find('a')!.body).toBe('three');
  expect(note.tab()).toMatchObject({ name: 'three', dirty: false });

  // Nor does it wait for somebody who never pauses.
  for (let letter = 0; letter < 16; letter++) {
    note.put(`three ${letter}`);
    await vi.advanceTimersByTimeAsync(200);
  }
  expect(kept.find('a')!.body).toMatch(/^three \d/);

  note.put('four');
  void app.saving.saveActive();
  await vi.advanceTimersByTimeAsync(20);
  expect(kept.find('a')!.body).toBe('four');
  expect(app.notice.statusMessage).toBe('Saved four');
});

test('what could not be written waits, and holds the window until somebody lets go', async () => {
  kept.write('a', 'one');
  const note = await open('a');
  kept.refuses = 'The disk is full.';
  note.put('two');
  await vi.advanceTimersByTimeAsync(700);
  expect(note.tab()!.dirty).toBe(true);
  expect(app.notice.statusMessage).toBe('The disk is full.');
  void app.saving.saveActive();
  await vi.advanceTimersByTimeAsync(700);
  expect(app.notice.statusMessage).toBe('The disk is full.');
  const leaving = app.saving.prepareToLeave('window');
  await vi.advanceTimersByTimeAsync(700);
  expect(await leaving).toBe(false);

  // Closing asks; git is nobody's reason to wait for a note.
  expect(app.saving.lostWith(['note:a'])).toMatchObject([{ name: 'one' }]);
  expect(await app.folder.changing(async () => ({ ok: true }))).toEqual({ ok: true });

  kept.refuses = null;
  await vi.advanceTimersByTimeAsync(2_100);
  expect(kept.find('a')!.body).toBe('two');
  expect(app.notice.statusMessage).toBe('Saved two');
  expect(note.tab()!.dirty).toBe(false);
  expect(await app.saving.prepareToLeave('window')).toBe(true);
});

test('a tab that is closed while one types is written, or comes back', async () => {
  kept.write('a', 'one');
  const note = await open('a');
  note.put('two');
  app.tabs.closeTab('note:a');
  await vi.advanceTimersByTimeAsync(20);
  expect(kept.find('a')!.body).toBe('two');
  expect(note.tab()).toBe(null);

  await open('a');
  kept.refuses = 'The keyring is locked.';
  noteTexts.get('a')!.replace('three');
  app.tabs.closeTab('note:a');
  await vi.advanceTimersByTimeAsync(700);
  expect(app.sections.heldAnywhere('note:a')).toBe(true);
  expect(note.tab()).toMatchObject({ content: 'three', dirty: true });
});

test('what is typed before the editor is there goes into the note that it was typed for', async () => {
  const begin = async (words: string) => {
    void app.notes.create();
    // Pressed twice.
    void app.notes.create();
    await vi.runAllTimersAsync();
    app.notes.coming!.typed = words;
  };
  await begin('Tides');
  await begin('Lamps');
  await vi.runAllTimersAsync();
  expect(kept.notes.map(({ body }) => body).sort()).toEqual(['# ', '# Tides']);
  expect(app.notes.areWaiting).toBe(true);
  void app.notes.settle();
  await vi.runAllTimersAsync();
  expect(kept.notes.map(({ body }) => body).sort()).toEqual(['# Lamps', '# Tides']);
  expect(app.documents.tabs.map(({ content }) => content).sort()).toEqual(['# Lamps', '# Tides']);
});

test('what another window wrote joins what is typed here', async () => {
  kept.write('a', 'one\ntwo\nthree');
  const note = await open('a');
  note.put('ONE\ntwo\nthree');
  kept.write('a', 'one\ntwo\nTHREE');
  await vi.runAllTimersAsync();
  expect([note.text(), kept.find('a')!.body]).toEqual(['ONE\ntwo\nTHREE', 'ONE\ntwo\nTHREE']);

  kept.write('a', 'ONE\ntwo');
  await Promise.all([app.notes.refresh(), vi.runAllTimersAsync()]);
  expect(note.text()).toBe('ONE\ntwo');

  // Of two versions of one line neither is lost.
  note.put('mine\ntwo');
  kept.write('a', 'theirs\ntwo');
  await vi.runAllTimersAsync();
  expect(kept.notes.map(({ body }) => body).sort()).toEqual(['mine\ntwo', 'theirs\ntwo']);
  expect(note.text()).toBe('mine\ntwo');
});

test('a deleted note is gone everywhere, and nothing is written after it', async () => {
  kept.write('a', 'one');
  const note = await open('a');
  note.put('two');
  void app.notes.delete('a');
  await vi.runAllTimersAsync();
  expect(kept.notes).toEqual([]);
  expect([note.tab(), app.sections.heldAnywhere('note:a'), noteTexts.size]).toEqual([null, false, 0]);

  // Deleted in another window, it is kept for whoever types here, and comes back when they say so.
  kept.write('b', 'one');
  const typed = await open('b');
  kept.notes = [];
  typed.put('two');
  await vi.advanceTimersByTimeAsync(6_000);
  expect([kept.notes, typed.tab()!.dirty]).toEqual([[], true]);
  const { save } = app.sections.owners.get('file')!.question!(['note:b'])!;
  await Promise.all([save!(), vi.advanceTimersByTimeAsync(100)]);
  expect([kept.find('b')!.body, typed.tab()!.dirty, app.notes.all[0]!.id]).toEqual(['two', false, 'b']);
  kept.notes = [];

  await open('gone');
  expect(app.documents.documentOf('note:gone')).toMatchObject({ name: 'Note', error: 'This note was deleted.' });
  kept.refuses = 'The keyring is locked.';
  await Promise.all([app.notes.refresh(), vi.runAllTimersAsync()]);
  expect(app.notes.error).toBe('The keyring is locked.');
});
