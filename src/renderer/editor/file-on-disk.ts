import type { FileContent, FilePlace, FileStamp, Saved, TextStamp } from '../../shared/files.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { Turns } from '../../shared/turns.ts';
import { printOf } from '../../shared/typed-text.ts';
import { answered, failureText } from '../failure.ts';
import { type DocumentTab, isMissing, missingAs } from './documents.ts';
import { joinChanges, type Meeting } from './joined-changes.ts';
import { lineChanges } from './line-changes.ts';
import { KeptText } from './kept-texts.ts';
import { areSameWords, isUnseen, readBy } from './unseen.ts';

/** A program that reads many files, changes them and writes them back is done with each within this time (ms). */
const READ_TO_WRITE = 15_000;
/** From a write until it is heard of here, on a busy machine. */
const NEWS = 2_000;
/** Many programs empty a file and then write it, which takes less than this (ms), and is looked at so often. */
const EMPTIED = 250;
const LOOKS_AT_EMPTY = 10;
/** Of a large file fewer earlier texts are kept: so many letters in all. */
const REMEMBERED = 8_000_000;
/** From so many letters on only what was added to a file is read, and what was typed into it sent, where that will do. */
const LARGE = 100_000;
/** After that it is left alone for so many times as long as it took: a log is written many times a second. */
const RESTS = 5;
/** So often in a row the same text is brought back to a program that seems not to have read it: it may work in steps. */
const MAX_TIMES_BROUGHT = 5;
/** So often in a row somebody else may be quicker. */
const MAX_TRIES = 20;

/** The text as it is edited. */
interface EditedText {
  /** Brings the document's `content` up to date with what is typed. */
  flush(): void;
  /** Puts another text there, in one step that can be undone. */
  show(text: string): void;
  /** Adds to its end what others added there behind so many letters; false when only the whole can be shown. */
  append(text: string, behind: number): boolean;
  /** Whether git wrote what the file holds now, and has what was saved there before. */
  isFromGit(saved: string): Promise<boolean>;
  /** Has the document follow its worktree, if somebody has moved that; false when it cannot be told yet. */
  follow(record: string | undefined): Promise<boolean>;
}

/**
 * One open file between the editor and the disk, where others write too. `baseline` is the text that both began with:
 * what was typed since and what others wrote since are joined, and neither goes over the other. Only where both
 * changed the same lines the person decides, with the save key.
 *
 * Everything here takes turns: a look that begins while our own write runs would find the text before it.
 */
export class FileOnDisk {
  #turns = new Turns();
  #nextLook: Promise<boolean> | null = null;
  #restsUntil = 0;
  /** Which text of theirs stands against ours, as the person was told. */
  #told: string | null = null;
  /** The file as it was when there was no text in it to be had: it is read again only once it is another. */
  #unread: FileStamp | null = null;
  /** Saves asked for and not done. */
  saving = 0;
  /** How often a text was sent without waiting for the one before. */
  #atOnce = 0;
  readonly kept: KeptText;
  /** Our saves, the newest first: somebody may have read what stood there before, and write only now. */
  #past: { before: string; after: string; until: number }[] = [];
  /**
   * What others last wrote without the words of our save, as it seemed; what was made of both, and what would have been,
   * had they read it.
   */
  #brought: { saved: string; theirs: string; joined: string; instead: string } | null = null;
  /** What we saved last, and how often in a row: nobody types in between, but others write. */
  #saved = { text: '', times: 0 };
  /** The checkout in which git had another text when it was asked last; one that git ignores is in none. */
  #changedIn: string | null = null;
  /** The hash of each text that the file has had since it was opened. */
  #known = new Set<string>();

  constructor(
    private tab: DocumentTab,
    private text: EditedText,
  ) {
    if (tab.stamp) this.#known.add(tab.stamp.hash);
    this.kept = new KeptText(tab, () => text.flush());
  }

  /**
   * Takes in what others wrote, if the file is not as it was when it was read or written last. True when they changed
   * the same lines, and nobody was told of it yet.
   */
  async look(now: FileStamp): Promise<boolean> {
    if (!this.#isStale(now)) return false;
    this.#nextLook ??= this.#lookInTurn(now);
    return this.#nextLook;
  }

  async #lookInTurn(now: FileStamp): Promise<boolean> {
    const rest = this.#restsUntil - performance.now();
    if (rest > 0) await new Promise((resolve) => setTimeout(resolve, rest));
    return this.#turns.next(async () => {
      this.#nextLook = null;
      const told = this.#told;
      // A look or a save before this one may have seen it.
      if (this.#isStale(now) && !(await this.#takeAdded(now))) await this.#look();
      return this.#told !== null && this.#told !== told;
    });
  }

  #isStale(now: FileStamp): boolean {
    const { stamp, standing } = this.tab;
    const isLike = (known: Partial<FileStamp>) =>
      (known.exists ?? true) === now.exists &&
      known.isAway === now.isAway &&
      known.len === now.len &&
      known.modifiedMs === now.modifiedMs;
    if (this.#unread && isLike(this.#unread)) return false;
    return !stamp || !!standing || !isLike(stamp);
  }

  /**
   * @param insists the person knows that others changed or deleted the file, and wants what stands here
   * @param there where its path leads now, if the person has read that and means it
   */
  async save(insists = false, there?: FilePlace): Promise<Outcome> {
    this.saving += 1;
    try {
      return await this.#turns.next(() => this.#save(insists, there));
    } finally {
      this.saving -= 1;
    }
  }

  /** Sends what is typed without waiting for anything: the page may be gone in a moment. */
  saveAtOnce(): void {
    this.text.flush();
    const { path, content, stamp, dirty, standing } = this.tab;
    if (!dirty || standing) return;
    this.kept.saving();
    this.#atOnce += 1;
    void answered(() => tarvik.saveFile(path, content, stamp?.hash, this.#place));
  }

  get #place(): FilePlace | undefined {
    return this.tab.place && { ...this.tab.place };
  }

  #standElsewhere(there: FilePlace): void {
    this.tab.standing = 'elsewhere';
    this.tab.leadsTo = there;
  }

  /** Joins what stands where the path leads now with what stands here. False: there is no text. */
  async #goTo(there: FilePlace): Promise<boolean> {
    const { tab } = this;
    const { place } = tab;
    tab.place = { ...there };
    // It is another text, of which nothing is to go either.
    await this.#look('both');
    if (tab.standing !== 'elsewhere') return true;
    Object.assign(tab, { place });
    return false;
  }

  /** The main process has what was typed, and makes a long text itself. Null: it cannot, and needs the text. */
  async #sendTyped(content: string, over: string | undefined): Promise<Saved | null> {
    if (content.length < LARGE || over === undefined) return null;
    const print = await printOf(content).catch(() => null);
    return print === null ? null : tarvik.saveTyped(this.tab.path, print, over, this.#place).catch(() => null);
  }

  /**
   * Once git has what was saved, a text without it may be that of another branch, and nothing would be lost with it.
   * @param asOf when a checkout was looked at (ms)
   */
  noteGit(checkout: string, isChanged: boolean, asOf: number): void {
    if (isChanged) this.#changedIn = checkout;
    if (isChanged || this.#changedIn !== checkout) return;
    this.#changedIn = null;
    this.#past = this.#past.filter(({ until }) => until - READ_TO_WRITE > asOf);
  }

  /** From now on whoever writes the file has read what stands there now. */
  forgetPast(): void {
    this.#past = [];
  }

  /** For so long (ms) somebody may still write what they read before our last save, and the news take a moment. */
  get atRiskFor(): number {
    return this.#past.length === 0 ? 0 : Math.max(0, this.#past[0]!.until + NEWS - Date.now());
  }

  #remember(before: string, after: string, savedMs: number): void {
    let room = REMEMBERED;
    this.#past = [{ before, after, until: savedMs + READ_TO_WRITE }, ...this.#past].filter(
      (past) => past.until > savedMs && (room -= past.before.length) > 0,
    );
  }

  /** A log that grows is not read, compared and shown anew with each line, however long it is. */
  async #takeAdded(now: FileStamp): Promise<boolean> {
    const { tab } = this;
    const { stamp } = tab;
    const isClean = () => !tab.dirty && !tab.standing && tab.error === undefined;
    if (!stamp || !isClean() || now.len < LARGE) return false;
    const started = performance.now();
    const added = await tarvik.readAdded(tab.path, { ...stamp }, this.#place).catch(() => null);
    this.#restsUntil = performance.now() + RESTS * (performance.now() - started);
    // Somebody may have begun to type there.
    if (!added || !isClean() || !this.text.append(added.text, tab.content.length)) return false;
    tab.content += added.text;
    tab.baseline = tab.content;
    tab.stamp = added.stamp;
    this.kept.restart();
    return true;
  }

  /** @param meeting what becomes of lines that both changed; without it they are in conflict */
  async #look(meeting?: Meeting): Promise<void> {
    const { tab } = this;
    const read = () =>
      tarvik
        .readFile(tab.path, false, this.#place)
        .catch((error): Partial<FileContent> => ({ error: failureText(error) }));
    let file = await read();
    // Nobody who types there would find his place again in the text that comes a moment later.
    for (let looks = 0; looks < LOOKS_AT_EMPTY && file.stamp && file.content === '' && tab.baseline !== ''; looks++) {
      await new Promise((resolve) => setTimeout(resolve, EMPTIED / LOOKS_AT_EMPTY));
      file = await read();
    }
    if (!(await this.#isMeant(file.place?.record))) return;
    if (file.isElsewhere) return this.#standElsewhere(file.place!);
    if (!file.stamp) {
      const [now] = await tarvik.fileStamps([tab.path]).catch(() => []);
      if (now?.exists === false && tab.error === undefined) tab.standing = missingAs(now);
      this.#unread = now ?? null;
      return;
    }
    this.#unread = null;
    const { place } = file;
    if (tab.place) tab.place.record = place?.record;
    if (tab.place && place && place.top === tab.place.top && place.path !== tab.place.path) {
      // A link leads to another file by now, in which nothing of our saves belongs.
      tab.place.path = place.path;
      this.forgetPast();
    }
    const found = file.content!;
    const heard = this.#withoutBrought(found);
    const theirs = heard ?? found;
    let base = heard === null ? this.#beginningOf(found, file.stamp) : tab.baseline;
    // A text without our last words is then that of another branch, and not the work of somebody who had not read them.
    if (base !== tab.baseline && (await this.text.isFromGit(tab.baseline))) {
      this.forgetPast();
      base = tab.baseline;
    }
    this.text.flush();
    this.#known.add(file.stamp.hash);
    const join = () => (tab.error === undefined ? joinChanges(base, tab.content, theirs, meeting) : theirs);
    let joined = join();
    // However slow they are, they have read it by now, and would write this again for ever.
    if (base !== tab.baseline && joined === this.#saved.text && this.#saved.times >= MAX_TIMES_BROUGHT) {
      base = tab.baseline;
      joined = join();
    }
    this.#brought = null;
    if (base !== tab.baseline && joined !== null) {
      const instead = joinChanges(tab.baseline, tab.content, theirs, 'mine');
      this.#brought = { saved: tab.baseline, theirs, joined, instead };
    }
    if (joined === null) {
      tab.standing = 'conflict';
      // Also when it was saved: theirs went over it.
      tab.dirty = true;
      this.#told = file.stamp.hash;
      this.kept.contest(base);
      return;
    }
    this.#told = null;
    tab.error = undefined;
    tab.standing = tab.standing === 'undone' && joined !== found ? 'undone' : undefined;
    tab.baseline = found;
    tab.stamp = file.stamp;
    if (joined !== tab.content) this.text.show(joined);
    tab.content = joined;
    tab.dirty = joined !== found;
    this.kept.restart();
    // The editor may spare a space or a line where somebody types, and its places are then not those of the file.
    this.kept.note();
  }

  /** False: the folder is another worktree's by now, and the document is looked at again where its own has gone. */
  async #isMeant(record: string | undefined): Promise<boolean> {
    const { path, place } = this.tab;
    if (place?.record === undefined || place.record === record) return true;
    return (await this.text.follow(record)) && this.tab.path === path;
  }

  /**
   * What a tool does to our words on each save it does to them again where we have brought them back. So it had read them,
   * and they go: else each of us would add the same line, for ever. Null: nobody did.
   */
  #withoutBrought(theirs: string): string | null {
    const { baseline } = this.tab;
    if (!this.#brought) return null;
    const { saved, joined, instead } = this.#brought;
    if (!changedAlike([saved, this.#brought.theirs], [baseline, theirs])) return null;
    // Without what was saved since, they had read neither.
    if (joined !== baseline && isUnseen(joined, baseline, theirs)) return null;
    return joinChanges(baseline, joinChanges(joined, baseline, instead, 'mine'), theirs, 'mine');
  }

  /** The text that others began with: the last one, but for what they had not read of our saves. */
  #beginningOf(theirs: string, { modifiedMs, hash }: TextStamp): string {
    // In a conflict it stays open what they had read, however long that takes.
    const past = this.#past.filter(({ until }) => modifiedMs <= until || this.tab.standing === 'conflict');
    let beginning = this.tab.baseline;
    if (theirs === beginning) return beginning;
    const isOld = past.some(({ before }) => before === theirs) || (theirs !== '' && this.#known.has(hash));
    // Exactly an old text is what somebody went back to. An empty one is a file that is being written, and one that a
    // formatter may have made of what stood there right before our last words is not to take them away.
    const laidOut = past.find(({ before }) => readBy(theirs, [before]) !== undefined);
    if (isOld && (laidOut?.before ?? theirs) === theirs) return beginning;
    const read = readBy(theirs, [beginning, ...past.map(({ before }) => before)]);
    if (read !== undefined) return read;
    let unread = 0;
    for (const [at, { before, after }] of past.entries()) {
      if (isUnseen(before, after, theirs)) unread = at + 1;
      // An empty line tells little.
      else if (!areSameWords(before, after)) break;
    }
    for (const { before, after } of past.slice(0, unread)) beginning = joinChanges(after, beginning, before, 'mine');
    return beginning;
  }

  async #save(insists: boolean, there?: FilePlace): Promise<Outcome> {
    const { tab } = this;
    if (there && !(await this.#goTo(there)) && tab.leadsTo?.path === there.path)
      return { ok: false, error: `There is no text in ${there.path}.` };
    // One that was gone may be there again, with what others wrote: a disk that comes back tells nobody.
    if (tab.standing === 'conflict' || tab.standing === 'elsewhere' || isMissing(tab))
      await this.#look(insists ? 'mine' : undefined);
    for (let tries = 0; ; tries++) {
      this.text.flush();
      const isElsewhere = tab.standing === 'elsewhere';
      if (!isUnsaved(tab) && !(insists && (isMissing(tab) || isElsewhere))) return { ok: true };
      if (tab.standing && (!insists || isElsewhere))
        return { ok: false, error: standingText(tab.standing, [tab.name]) };
      const { content, baseline, stamp, standing } = tab;
      const over = isMissing(tab) ? undefined : stamp?.hash;
      const arrived = this.kept.saving();
      const atOnce = this.#atOnce;
      const typed = await this.#sendTyped(content, over);
      // A newer text is on its way by now, and this one would go over it.
      if (!typed && atOnce !== this.#atOnce) continue;
      const saved = typed ?? (await answered(() => tarvik.saveFile(tab.path, content, over, this.#place)));
      if (saved.ok) {
        this.#unread = null;
        // What others wrote may have been undone here since.
        if (tab.standing === standing) tab.standing = undefined;
        tab.baseline = content;
        tab.stamp = saved.stamp;
        arrived();
        this.#known.add(saved.stamp.hash);
        this.#saved = { text: content, times: content === this.#saved.text ? this.#saved.times + 1 : 1 };
        if (content !== baseline) this.#remember(baseline, content, saved.stamp.modifiedMs);
        this.text.flush();
        if (saved.late !== undefined) this.#takeLate(baseline, saved.late);
        tab.dirty = tab.content !== tab.baseline;
        if (saved.late === undefined) return { ok: true };
      } else if (saved.place) {
        this.#standElsewhere(saved.place);
      } else if (!saved.changed || tries === MAX_TRIES) {
        return saved;
      } else {
        await this.#look(insists ? 'mine' : undefined);
      }
    }
  }

  /** Written by somebody else into the very file that our save replaced. */
  #takeLate(base: string, late: string): void {
    const joined = joinChanges(base, this.tab.content, late, 'mine');
    if (joined !== this.tab.content) this.text.show(joined);
    this.tab.content = joined;
    this.kept.note();
  }
}

export const isUnsaved = (tab: DocumentTab): boolean => tab.kind === 'file' && tab.dirty && tab.error === undefined;

const STANDING = {
  conflict: 'Changed on disk, and unsaved here',
  deleted: 'Deleted on disk, and open here',
  away: 'Open here, but their disk is not there',
  elsewhere: 'Led elsewhere by a new link, and not written there',
  undone: 'What others wrote is undone here, and still on disk',
};

export function standingText(standing: keyof typeof STANDING, names: string[]): string {
  const more = names.length > 3 ? ` and ${names.length - 3} more` : '';
  return `${STANDING[standing]}: ${names.slice(0, 3).join(', ')}${more}`;
}

/** Whether some lines became the same other words from one text to the next, both times. */
function changedAlike(...pairs: [[string, string], [string, string]]): boolean {
  const [once, again] = pairs.map((texts) => {
    const [before, after] = texts.map((text) => text.split('\n')) as [string[], string[]];
    return lineChanges(before, after)
      .map(({ start, end, lines }) => [before.slice(start, end).join('\n'), lines.join('\n')] as const)
      .filter(([gone, come]) => gone.trim() && come.trim() && !areSameWords(gone, come))
      .map((change) => change.map((text) => text.replace(/[\s;,]+/g, '')).join('\n'));
  });
  return once!.some((change) => again!.includes(change));
}
