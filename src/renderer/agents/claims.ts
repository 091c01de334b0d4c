/** Conversations that a shell is about to go on with: none goes on in two places. */
import { SvelteMap } from 'svelte/reactivity';
import { Listeners } from '../state/listeners.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';

/** A shell that takes so long to start never will; and by then an agent that was typed into one runs, or has quit. */
const STARTED_MS = 30_000;
const TYPED_MS = 8_000;

type Claim = {
  shell: string | null;
  /** Its agent has run, or never will. */
  isOver: boolean;
};

export class Claims {
  /** Asked for the conversations that others than shells have. */
  readonly elsewhere = new Listeners<[], readonly string[]>();
  readonly #claims = new SvelteMap<string, Claim>();

  constructor(private terminals: Terminals) {
    terminals.surveyed.add(() => {
      for (const claim of this.#claims.values()) claim.isOver ||= !!terminals.shell(claim.shell)?.agent;
    });
  }

  /** Those claimed, those that go on elsewhere, and those that shells of the last launch will ask for by name. */
  get all(): Set<string> {
    const named = [...this.terminals.pendingShells.values()].flatMap(({ session }) => session ?? []);
    const claimed = [...this.#claims.keys()].filter((session) => this.holds(session));
    return new Set([...claimed, ...this.#elsewhere, ...named]);
  }

  get #elsewhere(): string[] {
    return this.elsewhere.tell().flat();
  }

  /** False when it goes on somewhere already. */
  claim(session: string): boolean {
    if (this.holds(session) || this.#elsewhere.includes(session)) return false;
    this.#set(session, null, STARTED_MS);
    return true;
  }

  /** The shell in which it goes on; null: none has started. */
  hand(session: string, shell: string | null): void {
    if (shell === null) this.#claims.delete(session);
    else this.#set(session, shell, TYPED_MS);
  }

  #set(session: string, shell: string | null, patience: number): void {
    const claim = { shell, isOver: !!this.terminals.shell(shell)?.agent };
    this.#claims.set(session, claim);
    setTimeout(() => {
      // Set anew, so that whoever watches looks again.
      if (this.#claims.get(session) === claim) this.#claims.set(session, { shell, isOver: true });
    }, patience);
  }

  /** The shell that a conversation was handed to. */
  shellOf(session: string): string | null {
    return this.holds(session) ? this.#claims.get(session)!.shell : null;
  }

  /** Once its agent has quit, it is free at once. */
  holds(session: string): boolean {
    const claim = this.#claims.get(session);
    if (!claim) return false;
    if (claim.shell === null) return !claim.isOver;
    const shell = this.terminals.shell(claim.shell);
    return shell !== undefined && (shell.agent !== null || shell.resuming !== null || !claim.isOver);
  }
}
