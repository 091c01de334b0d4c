import type { Outcome } from '../../shared/outcome.ts';

export type Operation = {
  /** A short phrase in sentence case: "Create branch". */
  label: string;
  detail?: string;
  undo?: () => Promise<Outcome> | Outcome;
  /** Why there is no way back, as a clause: "the ref is gone". */
  irreversible?: string;
};
export type OperationEntry = Operation & { id: number; at: number };

const LIMIT = 50;

/** What the workspace did outside the code editor, newest first; only the newest can be taken back. */
export class OperationHistory {
  entries = $state.raw<OperationEntry[]>([]);
  busy = $state(false);
  #nextId = 1;

  readonly top = $derived(this.entries[0]);
  readonly canUndo = $derived(!this.busy && this.top?.undo !== undefined);

  record(operation: Operation): void {
    const entry = { ...operation, id: this.#nextId++, at: Date.now() };
    this.entries = [entry, ...this.entries].slice(0, LIMIT);
  }

  recordIrreversible(label: string, why: string, detail?: string): void {
    this.record({ label, irreversible: why, ...(detail !== undefined && { detail }) });
  }

  clear(): void {
    this.entries = [];
  }

  async undoLast(): Promise<Outcome<{ label: string }>> {
    // Two quick presses take back one step, not the same one twice.
    if (this.busy) return { ok: false, error: 'An undo is still running.' };
    const entry = this.top;
    if (!entry) return { ok: false, error: 'Nothing to undo.' };
    if (!entry.undo) {
      const why = entry.irreversible ? `: ${entry.irreversible}` : '';
      return { ok: false, error: `${entry.label} cannot be undone${why}.` };
    }
    this.busy = true;
    try {
      const outcome = await entry.undo();
      if (!outcome.ok) return outcome;
      this.entries = this.entries.filter((other) => other.id !== entry.id);
      return { ok: true, label: entry.label };
    } finally {
      this.busy = false;
    }
  }
}
