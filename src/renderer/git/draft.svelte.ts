/** The commit that is being prepared in one checkout. What is written of its message outlives the page. */
import type { CommitFile } from '../../shared/git.ts';
import type { StoredName } from '../../shared/settings.ts';
import { isRecord, readJson, readText, removeText, writeText } from '../state/storage.ts';

const keyOf = (root: string | null): StoredName => `tarvik.commit.draft.${root ?? ''}`;

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export class Draft {
  /** Null: its checkout is gone, and nobody will come back to it. */
  #key: StoredName | null;
  #message = $state('');
  #amended = $state.raw<Promise<string | null> | null>(null);
  /** The message that came with "amend": untouched, it says nothing of another commit. */
  lent = '';

  /** @param root where its checkout is now */
  constructor(public root: string | null) {
    this.#key = keyOf(root);
    this.#read();
  }

  /** Something was brought to these places that other windows, which have ended, had written there. */
  takeUp(places: readonly string[]): void {
    if (this.#key !== null && places.includes(this.#key)) this.#read();
  }

  #read(): void {
    if (this.#key === null) return;
    const kept = readJson(this.#key);
    if (!isRecord(kept)) return;
    this.#message = textOf(kept['message']);
    this.lent = textOf(kept['lent']);
    if (kept['amended']) this.#amended ??= Promise.resolve(textOf(kept['amended']));
  }

  get message(): string {
    return this.#message;
  }
  set message(text: string) {
    this.#message = text;
    void this.#keep();
  }

  /** The commit that "amend" was ticked for: this one takes its place. */
  get amended(): Promise<string | null> | null {
    return this.#amended;
  }
  set amended(commit: Promise<string | null> | null) {
    this.#amended = commit;
    void this.#keep();
  }

  /** Whether the message may be replaced: nobody has written it for this commit. */
  get isFree(): boolean {
    return this.#message.trim() === '' || this.#message === this.lent;
  }

  /** The next commit amends none. The message that came with the other one goes along. */
  amendNone(): void {
    this.amended = null;
    if (this.isFree) this.message = this.lent = '';
  }

  /** Its checkout stands in another folder now, or is gone. Whoever writes it writes on. */
  moveTo(root: string | null): void {
    const [before, kept] = [this.#key, this.#key && readText(this.#key)];
    this.root = root;
    this.#key = root === null ? null : keyOf(root);
    if (this.#key && kept !== null) writeText(this.#key, kept);
    if (before) removeText(before);
  }

  /** What was written in its place before its checkout came there. */
  add({ message, amended }: Draft): void {
    if (message.trim() !== '') this.message = this.isFree ? message : `${this.message}\n${message}`;
    this.#amended ??= amended;
  }

  async #keep(): Promise<void> {
    const asked = this.#amended;
    const amended = asked && (await asked.catch(() => null));
    // Ticked or unticked since, that has been kept already.
    if (asked !== this.#amended) return;
    const { message, lent } = this;
    if (this.#key === null) return;
    if (message === '' && !amended) removeText(this.#key);
    else writeText(this.#key, JSON.stringify({ message, lent, amended }));
  }

  /** The button that was pressed for a commit on its way. */
  pressed = $state<'commit' | 'push' | null>(null);
  /** The end of that commit; git takes what is staged until then into it. */
  ended: Promise<unknown> | null = null;

  /** What was ticked or unticked last, as long as git is at it: true once it has done so. */
  ticking = $state.raw<Promise<boolean> | null>(null);

  /** The commits not pushed yet whose files are unfolded, and those files. */
  unfolded = $state.raw<ReadonlySet<string>>(new Set());
  files = $state.raw<ReadonlyMap<string, CommitFile[]>>(new Map());
}
