/** Conversations that a shell is about to go on with: none goes on in two. */
import type { Terminals } from '../terminals/terminals.svelte.ts';

/** A shell that takes so long to start never will; and by then an agent that was typed into one runs, or has quit. */
const STARTED_MS = 30_000;
const TYPED_MS = 8_000;

type Claim = { at: number; shell: string | null; hasRun: boolean };

export class Claims {
  readonly #claims = new Map<string, Claim>();

  constructor(private terminals: Terminals) {
    terminals.surveyed.add(() => {
      for (const claim of this.#claims.values()) claim.hasRun ||= !!terminals.shell(claim.shell)?.agent;
    });
  }

  /** Those claimed, and those that shells of the last launch will ask for by name. */
  get all(): Set<string> {
    const named = [...this.terminals.pendingShells.values()].flatMap(({ session }) => session ?? []);
    return new Set([...this.#claims.keys()].filter((session) => this.#holds(session)).concat(named));
  }

  /** False when it goes to another shell already. */
  claim(session: string): boolean {
    if (this.#holds(session)) return false;
    this.#claims.set(session, { at: performance.now(), shell: null, hasRun: false });
    return true;
  }

  /** The shell in which it goes on; null: none has started. */
  hand(session: string, shell: string | null): void {
    if (shell === null) this.#claims.delete(session);
    else this.#claims.set(session, { at: performance.now(), shell, hasRun: false });
  }

  /** The shell that a conversation was handed to. */
  shellOf(session: string): string | null {
    return this.#holds(session) ? this.#claims.get(session)!.shell : null;
  }

  /** Once its agent has quit, it is free at once. */
  #holds(session: string): boolean {
    const claim = this.#claims.get(session);
    if (!claim) return false;
    const age = performance.now() - claim.at;
    if (claim.shell === null) return age < STARTED_MS;
    const shell = this.terminals.shell(claim.shell);
    if (!shell) return false;
    return shell.agent !== null || shell.resuming !== null || (!claim.hasRun && age < TYPED_MS);
  }
}
