/**
 * What is typed and on its way to no file, since autosave is off, the disk refuses it, others wrote the same lines or
 * Tarvik has ended, would go with the page. The main process keeps it beside the text that it began with, and it stands
 * in its file again when that is opened next.
 */
import type { Place } from '../../shared/keeper.ts';
import { plainText } from '../../shared/disk-form.ts';
import { addEdit, type Edit, type Typed, type Version } from '../../shared/typed-text.ts';
import { isRecord, readText, removeText } from '../state/storage.ts';
import { type DocumentTab, missingAs } from './documents.ts';
import { joinChanges } from './joined-changes.ts';
import { changesBetween } from './text-changes.ts';

/** What was typed into one file since its text was read or written last, as far as the main process has it. */
export class KeptText {
  /** Null: nobody has followed each letter, and the texts themselves have to tell. */
  #edits: Edit[] | null;
  /** How many of them the main process has; null: it has none of this text. */
  #sent: number | null = null;
  #isUndone = false;
  /** Changes with each text that one begins with. */
  #beginning = 0;

  /** @param flush brings the document's `content` up to date with what is typed */
  constructor(
    private tab: DocumentTab,
    private flush: () => void,
  ) {
    this.#edits = tab.dirty ? null : [];
  }

  /** As the editor reports them, each on the text after the last; without any the text is another one altogether. */
  note(edits?: readonly Edit[]): void {
    if (!edits) this.#edits = null;
    for (const edit of edits ?? []) if (this.#edits) addEdit(this.#edits, edit, this.#sent ?? 0);
  }

  /** Brings there what is typed. Only edits travel, however long the text is. */
  keep(): void {
    const { tab } = this;
    tab.isKept = true;
    if (!this.#edits) {
      this.flush();
      this.#edits = editsBetween(plainText(tab.baseline), plainText(tab.content));
      this.#sent = null;
    }
    const typed: Typed[] = this.#edits.slice(this.#sent ?? 0);
    const isUndone = tab.standing === 'undone';
    if (isUndone !== (this.#sent !== null && this.#isUndone)) typed.push(isUndone ? 'undone' : 'redone');
    this.#isUndone = isUndone;
    if (this.#sent === null) void this.#begin(typed).catch(() => {});
    else if (typed.length > 0) void tarvik.keeper.addTyped(tab.path, typed).catch(() => {});
    this.#sent = this.#edits.length;
  }

  async #begin(typed: Typed[]): Promise<void> {
    const { path, baseline, stamp } = this.tab;
    const beginning = this.#beginning;
    if (await tarvik.keeper.beginTyped(path, stamp?.hash ?? '', typed)) return;
    // Others have written the file since, and this is all that is left of what one began with.
    if (beginning !== this.#beginning || !this.#edits) return;
    this.#sent = this.#edits.length;
    await tarvik.keeper.beginTyped(path, stamp?.hash ?? '', [...this.#edits], baseline);
  }

  /** Before the text is written into its file. Answers what to call once it stands there. */
  saving(): () => void {
    this.keep();
    void tarvik.keeper.addTyped(this.tab.path, ['saving']).catch(() => {});
    const saved = this.#edits?.length ?? 0;
    return () => {
      this.#beginWith(this.#edits?.slice(saved) ?? null);
      this.tab.isKept = this.#edits?.length !== 0;
      // What came here meanwhile may have found nothing there any more to stand beside.
      if (this.#edits?.length) this.keep();
    };
  }

  /** The text that one began with is another one now. */
  restart(): void {
    this.#beginWith(this.tab.content === this.tab.baseline ? [] : null);
    if (this.#edits) this.drop();
  }

  #beginWith(edits: Edit[] | null): void {
    this.#edits = edits;
    this.#sent = null;
    this.#beginning += 1;
  }

  /** It was given up, or stands in its file. */
  drop(): void {
    const { path, content, baseline, isKept } = this.tab;
    if (!isKept) return;
    this.tab.isKept = false;
    this.#beginWith(content === baseline ? [] : null);
    void tarvik.keeper.dropTyped(path).catch(() => {});
  }
}

const editsBetween = (before: string, after: string): Edit[] =>
  // From the end: none of them moves another.
  changesBetween(before, after)
    .reverse()
    .map(({ oldPosition, oldText, newText }) => [oldPosition, oldText.length, newText]);

/** Where an earlier version kept it, with both texts whole. */
const placeOf = (path: string): Place => `tarvik.unsaved:${path}`;

function earlierVersions(path: string): Version[] {
  const kept: unknown[] = [JSON.parse(readText(placeOf(path)) ?? '[]')].flat();
  return kept.filter(
    (value): value is Version =>
      isRecord(value) && typeof value.content === 'string' && typeof value.baseline === 'string',
  );
}

/** Puts what was kept into a file that was just read, beside what others wrote there since. */
export async function takeUpText(tab: DocumentTab): Promise<void> {
  const [first, ...others] = [...earlierVersions(tab.path), ...(await tarvik.keeper.versions(tab.path))];
  if (!first) return;
  const { baseline, undone } = first;
  // Other windows have ended with texts of their own.
  const content = others.reduce((all, one) => joinChanges(one.baseline, one.content, all, 'both'), first.content);
  if (!tab.stamp) {
    const [now] = await tarvik.fileStamps([tab.path]).catch(() => []);
    const standing = now?.exists === false ? missingAs(now) : 'conflict';
    Object.assign(tab, { content, baseline, dirty: true, standing, error: undefined });
  } else {
    const theirs = tab.content;
    const joined = joinChanges(baseline, content, theirs);
    if (joined === null) Object.assign(tab, { content, baseline, dirty: true, standing: 'conflict' });
    else if (joined !== theirs)
      Object.assign(tab, { content: joined, dirty: true, ...(undone === true && { standing: 'undone' }) });
  }
  // From now on it is kept as what it is here.
  tab.isKept = true;
  const kept = new KeptText(tab, () => {});
  if (tab.dirty) kept.keep();
  else kept.drop();
  removeText(placeOf(tab.path));
}
