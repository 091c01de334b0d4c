/**
 * What is typed and on its way to no file, since autosave is off, the disk refuses it, others wrote the same lines or
 * Tarvik has ended, would go with the page. The main process keeps it beside the text that it began with, and it stands
 * in its file again when that is opened next.
 */
import type { FilePlace } from '../../shared/files.ts';
import type { Place } from '../../shared/keeper.ts';
import { plainText } from '../../shared/disk-form.ts';
import { addEdit, type Edit, type KeptVersion, type Typed } from '../../shared/typed-text.ts';
import { handedOver, storedWith } from '../state/keeper.ts';
import { isRecord, readText, removeText } from '../state/storage.ts';
import { type DocumentTab, fileTab, missingAs } from './documents.ts';
import { joinChanges } from './joined-changes.ts';
import { changesBetween } from './text-changes.ts';

/** What was typed into one file since its text was read or written last, as far as the main process has it. */
export class KeptText {
  /** Null: nobody has followed each letter, and the texts themselves have to tell. */
  #typed: Typed[] | null;
  /** How many of them are on their way to the main process, or there; null: it has none of this text. */
  #sent: number | null = null;
  #isUndone = false;
  /** In a conflict: what both began with, where that is older than the last text that stood in the file. */
  #origin: string | null = null;
  /** Changes whenever it is told all anew: what it answers about the time before does not matter any more. */
  #beginning = 0;

  /** @param flush brings the document's `content` up to date with what is typed */
  constructor(
    private tab: DocumentTab,
    private flush: () => void,
  ) {
    this.#typed = tab.dirty ? null : [];
  }

  /** As the editor reports them, each on the text after the last; without any the text is another one altogether. */
  note(edits?: readonly Edit[]): void {
    if (!edits) this.#typed = null;
    for (const edit of edits ?? []) if (this.#typed) addEdit(this.#typed, edit, this.#sent ?? 0);
  }

  /** Brings there what is typed. Only edits travel, however long the text is. */
  keep(): void {
    this.#keep();
  }

  #keep(...marks: Typed[]): Typed[] {
    const { tab } = this;
    tab.isKept = true;
    if (!this.#typed) {
      this.flush();
      const before = this.#origin ?? tab.baseline;
      this.#beginWith(editsBetween(plainText(before), plainText(tab.content)), this.#origin);
    }
    const typed = this.#typed!;
    const isUndone = tab.standing === 'undone';
    if (isUndone !== this.#isUndone) typed.push(isUndone ? 'undone' : 'redone');
    this.#isUndone = isUndone;
    typed.push(...marks);
    storedWith(this.#send(typed));
    return typed;
  }

  async #send(typed: Typed[]): Promise<void> {
    const [sent, beginning] = [this.#sent, this.#beginning];
    if (sent === null) return this.#begin(typed);
    this.#sent = typed.length;
    // Also without a new letter: a connection that was lost may have taken the last ones along.
    const adding = tarvik.keeper.addTyped(this.tab.path, this.#hash, sent, typed.slice(sent));
    // There it follows on nothing.
    if ((await handedOver(adding)) === false && beginning === this.#beginning) await this.#begin(typed);
  }

  /** Of the text that one began with, as a file had it; empty where none had. */
  get #hash(): string {
    return this.#origin === null ? (this.tab.stamp?.hash ?? '') : '';
  }

  /** @param withText no file has what one began with, and this is all that is left of it */
  async #begin(typed: Typed[], withText = this.#hash === ''): Promise<void> {
    const { path, baseline, place } = this.tab;
    const beginning = ++this.#beginning;
    this.#sent = typed.length;
    const text = withText ? (this.#origin ?? baseline) : undefined;
    const asked = tarvik.keeper.beginTyped(path, this.#hash, [...typed], text, place && { ...place });
    const isKnown = await handedOver(asked);
    if (isKnown === false && !withText && beginning === this.#beginning) await this.#begin(typed, true);
  }

  /** Before the text is written into its file. Answers what to call once it stands there. */
  saving(): () => void {
    const typed = this.#keep('saving');
    const saved = typed.length;
    return () => {
      // Whatever nobody has followed meanwhile, the texts have to tell.
      this.#beginWith(this.#typed === typed ? typed.slice(saved) : null);
      if (this.#typed?.length === 0) this.drop();
      // What came here meanwhile may have found nothing there any more to stand beside.
      else if (this.#typed) this.keep();
    };
  }

  /** The text that one began with is another one now. */
  restart(): void {
    this.#beginWith(this.tab.content === this.tab.baseline ? [] : null);
    if (this.#typed) this.drop();
  }

  /** Others wrote over lines that were typed here. They may have been saved by then, and stand nowhere else now. */
  contest(origin: string): void {
    const next = origin === this.tab.baseline ? null : origin;
    if (next !== this.#origin) this.#beginWith(null, next);
  }

  #beginWith(typed: Typed[] | null, origin: string | null = null): void {
    this.#typed = typed;
    this.#origin = origin;
    this.#sent = null;
    this.#isUndone = false;
    this.#beginning += 1;
  }

  /** It was given up, or stands in its file. */
  drop(): void {
    const { path, content, baseline, isKept } = this.tab;
    if (!isKept) return;
    this.tab.isKept = false;
    this.#beginWith(content === baseline ? [] : null);
    void handedOver(tarvik.keeper.dropTyped(path), false);
  }
}

const editsBetween = (before: string, after: string): Edit[] =>
  // From the end: none of them moves another.
  changesBetween(before, after)
    .reverse()
    .map(({ oldPosition, oldText, newText }) => [oldPosition, oldText.length, newText]);

/** Where an earlier version kept it, with both texts whole. */
const placeOf = (path: string): Place => `tarvik.unsaved:${path}`;

function earlierVersions(path: string): KeptVersion[] {
  const kept: unknown[] = [JSON.parse(readText(placeOf(path)) ?? '[]')].flat();
  // No file is like that: before one is written, it is compared with the text.
  const stamp = { len: 0, modifiedMs: 0, hash: '' };
  return kept.flatMap((value) =>
    isRecord(value) && typeof value.content === 'string' && typeof value.baseline === 'string'
      ? [{ content: value.content, baseline: value.baseline, undone: value.undone === true, stamp }]
      : [],
  );
}

/** What was read may be another file than the one that this was typed into: answers where the path leads then. */
async function readAgain(tab: DocumentTab, place: FilePlace): Promise<FilePlace | undefined> {
  if (tab.place?.path === place.path) return undefined;
  const file = await tarvik.readFile(tab.path, true, place);
  if (file.isElsewhere) return file.place;
  Object.assign(tab, { error: undefined }, fileTab(file));
  return undefined;
}

/** Puts what was kept into a file that was just read, beside what others wrote there since. */
export async function takeUpText(tab: DocumentTab): Promise<void> {
  const [first, ...others] = [...earlierVersions(tab.path), ...(await tarvik.keeper.versions(tab.path))];
  if (!first) return;
  // Its baseline and its stamp are of one text: what is kept of it from now on belongs to that.
  const { baseline, stamp, place, undone } = first;
  // Other windows have ended with texts of their own.
  const content = others.reduce((all, one) => joinChanges(one.baseline, one.content, all, 'both'), first.content);
  const leadsTo = place && (await readAgain(tab, place));
  if (leadsTo) {
    Object.assign(tab, {
      content,
      baseline,
      stamp,
      place,
      leadsTo,
      dirty: true,
      standing: 'elsewhere',
      error: undefined,
    });
  } else if (!tab.stamp) {
    const [now] = await tarvik.fileStamps([tab.path]).catch(() => []);
    const standing = now?.exists === false ? missingAs(now) : 'conflict';
    Object.assign(tab, { content, baseline, stamp, dirty: true, standing, error: undefined });
  } else {
    const theirs = tab.content;
    const joined = joinChanges(baseline, content, theirs);
    if (joined === null) Object.assign(tab, { content, baseline, stamp, dirty: true, standing: 'conflict' });
    else if (joined !== theirs)
      Object.assign(tab, { content: joined, dirty: true, ...(undone && { standing: 'undone' }) });
  }
  // From now on it is kept as what it is here.
  tab.isKept = true;
  const kept = new KeptText(tab, () => {});
  if (tab.dirty) kept.keep();
  else kept.drop();
  removeText(placeOf(tab.path));
}
