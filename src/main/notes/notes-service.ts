/**
 * The person's notes, the same in every project, in one sealed file. Two windows may share a profile, each with a main
 * process of its own: so what stands on disk is the truth, and every change is made to that, in turn.
 */
import { randomUUID } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { mkdir, open, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../core/files/failure.ts';
import { whileLocked } from '../../desktop/lock.ts';
import type { Note, NoteSummary, UnwrittenNotes } from '../../shared/notes.ts';
import { Turns } from '../../shared/turns.ts';
import { noteHeadings, summary } from './note-text.ts';
import type { KeySource } from './notes-key.ts';
import { FOREIGN, isSealed, seal, unseal } from './sealed-notes.ts';

const NAME = 'tarvik';
const ENDING = '.notes';
const MOVED = '.moved';
/** Until what the disk refused is tried again (ms). */
const RETRY = 2_000;
/** Notes of an earlier version, which kept a file for each project. */
const PROJECT_FILE = /^[0-9a-f]{40}\.notes$/;
const UNFINISHED = /^tarvik\.notes\.\d+\.tmp$/;

/** Gives back the list itself where there is nothing to change. */
type Change = (notes: readonly Note[]) => readonly Note[];

const stampOf = ({ ino, size, mtimeNs }: BigIntStats): string => [ino, size, mtimeNs].join(' ');

const isMissing = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === 'ENOENT';

export class NotesService {
  readonly file: string;
  #turns = new Turns();
  #key: Promise<Buffer> | null = null;
  /** When the request was made whose turn it is, and when somebody last declined to open the keyring. */
  #asked = 0;
  #declined: { at: number; error: Error } | null = null;
  /** The file as it was read or written last: its notes, and by what one sees that it is still the same. */
  #stored: { stamp: string | null; notes: readonly Note[] } = { stamp: null, notes: [] };
  /** Made here, and not on disk yet: the next write takes them along. */
  #unwritten: Change[] = [];
  #retry: NodeJS.Timeout | undefined;
  #isFirst = true;
  /** Notes written here, and over which one: a page that heard of a failure, or of nothing, goes on from there. */
  readonly #follows = new WeakMap<Note, number>();

  constructor(
    private folder: string,
    private keySource: KeySource,
    /** Hears which notes are on no disk yet, and why; null once they are. */
    private tell: (unwritten: UnwrittenNotes | null) => void = () => {},
  ) {
    this.file = join(folder, NAME + ENDING);
  }

  /** Before the program ends: there may be room again. */
  async stop(): Promise<void> {
    clearTimeout(this.#retry);
    if (this.#unwritten.length > 0) await this.#change((notes) => notes);
  }

  /** The one that changed last comes first. */
  async list(): Promise<NoteSummary[]> {
    const notes = await this.#next(() => this.#load());
    return [...notes].sort((one, other) => other.updated - one.updated).map(summary);
  }

  async read(id: string): Promise<Note | null> {
    const notes = await this.#next(() => this.#load());
    return notes.find((note) => note.id === id) ?? null;
  }

  async create(body = '', id: string = randomUUID()): Promise<Note> {
    const now = Date.now();
    const note: Note = { id, body, created: now, updated: now, ...noteHeadings(body) };
    const add: Change = (notes) => (notes.some(({ id }) => id === note.id) ? notes : [...notes, note]);
    await this.#change(add).catch((error) => {
      // The next write takes it along. Who begins to write in it goes on, and hears then why that is not on disk yet.
      if (!this.#unwritten.includes(add)) throw error;
    });
    return note;
  }

  /**
   * Null: there is no such note.
   * @param over when the note changed last that this text began with. If another window has changed it since, nothing is
   * written, and the answer is the whole note as it is now.
   */
  async save(id: string, body: string, over?: number): Promise<NoteSummary | Note | null> {
    let answer: NoteSummary | Note | null = null;
    const now = Date.now();
    await this.#change((notes) => {
      const at = notes.findIndex((note) => note.id === id);
      const old = notes[at];
      answer = old ? summary(old) : null;
      if (!old || old.body === body) return notes;
      if (over !== undefined && old.updated !== over && this.#follows.get(old) !== over) {
        answer = old;
        return notes;
      }
      const note = { ...old, body, updated: Math.max(now, old.updated + 1), ...noteHeadings(body) };
      if (over !== undefined) this.#follows.set(note, over);
      answer = summary(note);
      return notes.with(at, note);
    });
    return answer;
  }

  async remove(id: string): Promise<void> {
    await this.#change((notes) =>
      notes.some((note) => note.id === id) ? notes.filter((note) => note.id !== id) : notes,
    );
  }

  /** An earlier version's files count too: their key is the same. */
  readonly #hasAnyNotes = async (): Promise<boolean> => {
    const names = await this.#names();
    return names.some((name) => name.endsWith(ENDING) || name.endsWith(ENDING + MOVED));
  };

  /** Only a folder that is not there is one without notes. */
  async #names(): Promise<string[]> {
    try {
      return await readdir(this.folder);
    } catch (error) {
      if (isMissing(error)) return [];
      throw new Error(failure(this.folder, 'read', error));
    }
  }

  #next<T>(job: () => Promise<T>): Promise<T> {
    const asked = performance.now();
    return this.#turns.next(() => {
      this.#asked = asked;
      return job();
    });
  }

  /** One answer is enough for all that waited for it: several notes may be open when the program starts. */
  #loadKey(): Promise<Buffer> {
    if (this.#declined && this.#asked < this.#declined.at) return Promise.reject(this.#declined.error);
    this.#key ??= this.keySource(this.#hasAnyNotes).catch((error) => {
      this.#key = null;
      this.#declined = { at: performance.now(), error };
      throw error;
    });
    return this.#key;
  }

  /** The notes as they are now. */
  async #load(): Promise<readonly Note[]> {
    await this.#look();
    if (this.#isFirst) {
      const older = (await this.#names()).filter((name) => PROJECT_FILE.test(name));
      if (older.length > 0) await this.#locked(() => this.#takeOver(older));
      this.#isFirst = false;
    }
    return this.#unwritten.reduce((notes, change) => change(notes), this.#stored.notes);
  }

  async #look(): Promise<void> {
    const stamp = await stat(this.file, { bigint: true }).then(stampOf, (error) => {
      if (isMissing(error)) return null;
      throw new Error(failure(this.file, 'read', error));
    });
    if (stamp === this.#stored.stamp) return;
    if (stamp === null) {
      this.#stored = { stamp, notes: [] };
      // Whoever begins again has a new one.
      this.#key = null;
      return;
    }
    const file = await readFile(this.file).catch((error) => {
      throw new Error(failure(this.file, 'read', error));
    });
    this.#stored = { stamp, notes: await this.#unseal(file) };
  }

  async #unseal(file: Buffer): Promise<Note[]> {
    const isNew = this.#key === null;
    const key = await this.#loadKey();
    if (!isSealed(file)) throw new Error(FOREIGN);
    try {
      return await unseal(file, key, NAME);
    } catch (error) {
      if (isNew) throw error;
      // Another window may have begun again, with a new key.
      this.#key = null;
      return await unseal(file, await this.#loadKey(), NAME);
    }
  }

  #change(change: Change): Promise<void> {
    return this.#next(async () => {
      const notes = await this.#load();
      if (change(notes) === notes && this.#unwritten.length === 0) return;
      this.#unwritten.push(change);
      try {
        await this.#locked(async () => {
          await this.#look();
          await this.#write(this.#unwritten.reduce((notes, change) => change(notes), this.#stored.notes));
          this.#unwritten = [];
        });
        this.#wrote();
      } catch (error) {
        // Without a key nothing is kept anywhere: it did not happen.
        if (this.#key === null) this.#unwritten.pop();
        else this.#writeLater(error);
        throw error;
      }
    });
  }

  #wrote(): void {
    if (this.#retry === undefined) return;
    clearTimeout(this.#retry);
    this.#retry = undefined;
    this.tell(null);
  }

  /** The page that they came from may be gone, and take them for written. */
  #writeLater(reason: unknown): void {
    const stored = new Set(this.#stored.notes);
    const notes = this.#unwritten.reduce((notes, change) => change(notes), this.#stored.notes);
    const ids = notes.filter((note) => !stored.has(note)).map(({ id }) => id);
    this.tell({ ids, why: reason instanceof Error ? reason.message : String(reason) });
    clearTimeout(this.#retry);
    this.#retry = setTimeout(() => void this.stop().catch(() => {}), RETRY);
  }

  async #locked(job: () => Promise<void>): Promise<void> {
    try {
      await mkdir(this.folder, { recursive: true });
      await whileLocked(`${this.file}.lock`, job);
    } catch (error) {
      const isOfDisk = (error as NodeJS.ErrnoException).code !== undefined;
      throw isOfDisk ? new Error(failure(this.file, 'saved', error)) : error;
    }
  }

  /** Whenever it is broken off, the file is the old one or the new one. */
  async #write(notes: readonly Note[]): Promise<void> {
    const sealed = await seal(notes, await this.#loadKey(), NAME);
    const left = (await this.#names()).filter((name) => UNFINISHED.test(name));
    await Promise.all(left.map((name) => rm(join(this.folder, name), { force: true })));
    const unfinished = `${this.file}.${process.pid}.tmp`;
    try {
      const file = await open(unfinished, 'wx', 0o600);
      try {
        await file.writeFile(sealed);
        await file.sync();
        // As it is now, not as somebody else may leave it behind us.
        const stamp = stampOf(await file.stat({ bigint: true }));
        await rename(unfinished, this.file);
        this.#stored = { stamp, notes };
      } finally {
        await file.close();
      }
    } catch (error) {
      await rm(unfinished, { force: true }).catch(() => {});
      throw error;
    }
  }

  async #takeOver(names: string[]): Promise<void> {
    await this.#look();
    const notes = [...this.#stored.notes];
    const known = new Set(notes.map(({ id }) => id));
    const taken: string[] = [];
    for (const name of names) {
      const older = await this.#openOlder(name).catch(() => null);
      // It stays where it is, for another time.
      if (!older) continue;
      taken.push(join(this.folder, name));
      for (const note of older) if (!known.has(note.id)) notes.push(note);
      for (const { id } of older) known.add(id);
    }
    if (taken.length === 0) return;
    await this.#write(notes);
    await Promise.allSettled(taken.map((file) => rename(file, file + MOVED)));
  }

  async #openOlder(name: string): Promise<Note[] | null> {
    const file = await readFile(join(this.folder, name));
    return isSealed(file) ? unseal(file, await this.#loadKey(), name.slice(0, -ENDING.length)) : null;
  }
}
