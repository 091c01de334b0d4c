import type { Outcome } from '../../shared/outcome.ts';
import { nameOf } from '../files/paths.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Folder } from './folder.svelte.ts';
import { Listeners } from './listeners.ts';

export type Operation = {
  /** A short phrase in sentence case: "Create branch". */
  label: string;
  detail?: string;
  undo?: () => Promise<Outcome> | Outcome;
  /** Why there is no way back, as a clause: "the ref is gone". */
  irreversible?: string;
  /** Where it was done; here, when absent. */
  folder?: string | null;
};
export type OperationEntry = Operation & { id: number; at: number; folder: string | null };

const LIMIT = 50;

/** What the workspace did outside the code editor, newest first; only the newest can be taken back. */
export class OperationHistory {
  entries = $state.raw<OperationEntry[]>([]);
  busy = $state(false);
  #nextId = 1;

  readonly top = $derived(this.entries[0]);
  readonly canUndo = $derived(!this.busy && this.top?.undo !== undefined);

  /** Something is about to be taken back: what goes on now may be what the person means, and is waited for. */
  readonly willUndo = new Listeners<[], Promise<void> | undefined>();

  constructor(
    private notice: Notice,
    private folder: Folder,
  ) {}

  get #here(): string | null {
    return this.folder.workspace?.rootPath ?? null;
  }

  /** Answers how to take it off the list again. */
  record(operation: Operation): () => void {
    const entry = { folder: this.#here, ...operation, id: this.#nextId++, at: Date.now() };
    this.entries = [entry, ...this.entries].slice(0, LIMIT);
    return () => this.#forget(entry);
  }

  #forget({ id }: OperationEntry): void {
    this.entries = this.entries.filter((other) => other.id !== id);
  }

  recordIrreversible(label: string, why: string, detail?: string): void {
    this.record({ label, irreversible: why, ...(detail !== undefined && { detail }) });
  }

  clear(): void {
    this.entries = [];
  }

  /** Takes back the newest operation outside the editor. */
  async undo(): Promise<void> {
    const undone = await this.undoLast();
    if (undone.ok) this.notice.flash(`Undid ${undone.label.toLowerCase()}`);
    else this.notice.refuse(undone.error);
  }

  async undoLast(): Promise<Outcome<{ label: string }>> {
    // Two quick presses take back one step, not the same one twice.
    if (this.busy) return { ok: false, error: 'An undo is still running.' };
    this.busy = true;
    try {
      const work = this.willUndo.tell().filter((answer) => answer !== undefined);
      if (work.length > 0) await Promise.all(work);
      return await this.#undoTop();
    } finally {
      this.busy = false;
    }
  }

  async #undoTop(): Promise<Outcome<{ label: string }>> {
    const entry = this.top;
    if (!entry) return { ok: false, error: 'Nothing to undo.' };
    if (!entry.undo) {
      const why = entry.irreversible ? `: ${entry.irreversible}` : '';
      return { ok: false, error: `${entry.label} cannot be undone${why}.` };
    }
    // Nobody sees what changes in another folder.
    if (entry.folder !== null && entry.folder !== this.#here) {
      return { ok: false, error: `${entry.label} was done in ${nameOf(entry.folder)}. Go there to undo it.` };
    }
    const outcome = await entry.undo();
    if (!outcome.ok) return outcome;
    this.#forget(entry);
    return { ok: true, label: entry.label };
  }
}
