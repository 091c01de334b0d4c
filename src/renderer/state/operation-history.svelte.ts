import type { Outcome } from '../../shared/outcome.ts';
import { nameOf } from '../files/paths.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Folder } from './folder.svelte.ts';
import { Listeners } from './listeners.ts';

/** Closed: not by anything that could be mended, though the way back may open again. */
export type WayBack = Outcome | { ok: false; error: string; closed: true };

export type Operation = {
  /** A short phrase in sentence case: "Create branch". */
  label: string;
  detail?: string;
  undo?: () => Promise<WayBack> | WayBack;
  /** Why there is no way back, as a clause: "the ref is gone". */
  irreversible?: string;
  /** When it was done; now, when absent. */
  at?: number;
  /** Where it was done; here, when absent. */
  folder?: string | null;
  /** The tab in which it was done, where that has an undo of its own. */
  tab?: string;
};
type OperationEntry = Operation & {
  id: number;
  at: number;
  folder: string | null;
  /** The person was told that it cannot be taken back, and why: it no longer bars the way to those below. */
  passed?: string;
};

const LIMIT = 50;

/**
 * What the workspace did outside the code editor, newest first. Undo takes back the newest that was done here; one that
 * cannot be taken back is named once and then passed over, until its way back is open again.
 */
export class OperationHistory {
  entries = $state.raw<OperationEntry[]>([]);
  busy = $state(false);
  #nextId = 1;

  readonly #here = $derived.by(() => {
    const root = this.folder.workspace?.rootPath ?? null;
    // Nobody sees what changes in another folder.
    return this.entries.filter(({ folder }) => folder === null || folder === root);
  });
  /** The newest that may be taken back: those above it say themselves why they cannot. */
  readonly next = $derived.by(() => {
    const undoable = this.#here.filter(({ undo }) => undo);
    return undoable.find(({ passed }) => passed === undefined) ?? undoable[0];
  });

  /** Something is about to be taken back: what goes on now may be what the person means, and is waited for. */
  readonly willUndo = new Listeners<[], Promise<void> | undefined>();

  constructor(
    private notice: Notice,
    private folder: Folder,
  ) {}

  /** Answers how to take it off the list again. */
  record(operation: Operation): () => void {
    const folder = this.folder.workspace?.rootPath ?? null;
    const entry = { folder, at: Date.now(), ...operation, id: this.#nextId++ };
    this.entries = [entry, ...this.entries].sort((one, other) => other.at - one.at).slice(0, LIMIT);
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
    this.#tell(await this.undoLast());
  }

  /** The same for whoever has the list before them: what it says of an entry need not be said again. */
  async undoNext(): Promise<void> {
    for (const entry of this.#here) {
      if (entry === this.next) break;
      if (!entry.undo) this.#pass(entry, entry.irreversible ?? '');
    }
    await this.undo();
  }

  /** Takes back what was done in this tab, if nothing has been done since. */
  async undoIn(tab: string): Promise<void> {
    await this.#goingOn();
    if (this.busy || this.#here[0]?.tab === tab) await this.undo();
    else this.notice.refuse('Nothing was staged or unstaged here just now.');
  }

  #tell(undone: Outcome<{ label: string }>): void {
    if (undone.ok) this.notice.flash(`Undid ${undone.label.toLowerCase()}`);
    else this.notice.refuse(undone.error);
  }

  /** What was done a moment ago is on the list once it is through; undefined when nothing goes on. */
  #goingOn(): Promise<unknown> | undefined {
    const work = this.willUndo.tell().filter((answer) => answer !== undefined);
    return work.length > 0 ? Promise.all(work) : undefined;
  }

  async undoLast(): Promise<Outcome<{ label: string }>> {
    // Two quick presses take back one step, not the same one twice.
    if (this.busy) return { ok: false, error: 'An undo is still running.' };
    this.busy = true;
    try {
      const work = this.#goingOn();
      if (work) await work;
      return await this.#undoNewest();
    } finally {
      this.busy = false;
    }
  }

  async #undoNewest(): Promise<Outcome<{ label: string }>> {
    let closed: string | undefined;
    for (const entry of this.#here) {
      const isKnown = entry.passed !== undefined;
      const outcome = await this.#takeBack(entry);
      if (outcome.ok) {
        this.#forget(entry);
        return { ok: true, label: entry.label };
      }
      this.#pass(entry, 'closed' in outcome ? outcome.error : undefined);
      if (!('closed' in outcome)) return outcome;
      if (isKnown) {
        if (entry.undo) closed ??= outcome.error;
        continue;
      }
      const below = this.#here.find(({ passed }) => passed === undefined);
      return { ok: false, error: outcome.error + (below ? ` Undo again for what was before it: ${below.label}.` : '') };
    }
    if (closed !== undefined) return { ok: false, error: closed };
    const elsewhere = this.entries.find((entry) => entry.undo && !this.#here.includes(entry));
    if (!elsewhere) return { ok: false, error: 'Nothing to undo.' };
    return { ok: false, error: `${elsewhere.label} was done in ${nameOf(elsewhere.folder!)}. Go there to undo it.` };
  }

  async #takeBack({ label, undo, irreversible }: OperationEntry): Promise<WayBack> {
    if (undo) return undo();
    const why = irreversible ? `: ${irreversible}` : '';
    return { ok: false, error: `${label} cannot be undone${why}.`, closed: true };
  }

  #pass({ id }: OperationEntry, passed: string | undefined): void {
    this.entries = this.entries.map((entry) => (entry.id === id ? { ...entry, passed } : entry));
  }
}
