/** Conversations that a shell is about to go on with: none goes on in two. */
import type { Terminals } from '../terminals/terminals.svelte.ts';

/** By then their agent has written down that it is in them, and they count as live. */
const STARTED_MS = 30_000;

export class Claims {
  readonly #claimed = new Set<string>();

  constructor(private terminals: Terminals) {}

  /** Those claimed, and those that shells of the last launch will ask for by name. */
  get all(): Set<string> {
    const named = [...this.terminals.pendingShells.values()].flatMap(({ session }) => session ?? []);
    return new Set([...this.#claimed, ...named]);
  }

  /** False when it goes to another shell already. */
  claim(session: string): boolean {
    if (this.#claimed.has(session)) return false;
    this.#claimed.add(session);
    setTimeout(() => this.#claimed.delete(session), STARTED_MS);
    return true;
  }

  /** The shell for it did not start. */
  release(session: string): void {
    this.#claimed.delete(session);
  }
}
