/** Conversations that a shell is about to go on with: none goes on in two places. */
import { SvelteMap } from 'svelte/reactivity';
import { Listeners } from '../state/listeners.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';

/** A shell that takes so long to start never will; and by then an agent that was typed into one runs, or has quit. */
const STARTED_MS = 30_000;
const TYPED_MS = 8_000;

type Claim = {
  shell: string | null;
  /** The process of the agent that took it up; null until that was seen. */
  agent: number | null;
  /** None has come in time, and none will. */
  isLate: boolean;
};

export class Claims {
  /** Asked for the conversations that others than shells have. */
  readonly elsewhere = new Listeners<[], readonly string[]>();
  readonly #claims = new SvelteMap<string, Claim>();

  constructor(private terminals: Terminals) {
    terminals.surveyed.add(() => this.#followAgents());
  }

  /** Whatever begins in a shell after the agent that was meant has nothing to do with its conversation. */
  #followAgents(): void {
    for (const [session, claim] of this.#claims) {
      const agent = this.terminals.shell(claim.shell)?.agentPid ?? null;
      if (claim.agent === null) claim.agent = agent;
      else if (claim.agent !== agent) this.#claims.delete(session);
    }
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

  /**
   * False when it goes on somewhere already.
   * @param shell where it is to go on, if that is there: with it goes the claim
   */
  claim(session: string, shell: string | null = null): boolean {
    if (this.holds(session) || this.#elsewhere.includes(session)) return false;
    this.#set(session, shell, STARTED_MS);
    return true;
  }

  /** The shell in which it goes on; null: none has started. */
  hand(session: string, shell: string | null): void {
    if (shell === null) this.#claims.delete(session);
    else this.#set(session, shell, TYPED_MS);
  }

  #set(session: string, shell: string | null, patience: number): void {
    const claim: Claim = { shell, agent: this.terminals.shell(shell)?.agentPid ?? null, isLate: false };
    this.#claims.set(session, claim);
    setTimeout(() => {
      // Set anew, so that whoever watches looks again.
      if (this.#claims.get(session) === claim) this.#claims.set(session, { ...claim, isLate: true });
    }, patience);
  }

  /** The shell that a conversation was handed to. */
  shellOf(session: string): string | null {
    return this.holds(session) ? this.#claims.get(session)!.shell : null;
  }

  /** Once its agent has quit, or gone on to another conversation, it is free at once. */
  holds(session: string): boolean {
    const claim = this.#claims.get(session);
    if (!claim) return false;
    if (claim.shell === null) return !claim.isLate;
    const shell = this.terminals.shell(claim.shell);
    if (!shell) return false;
    if (shell.agent !== null) return shell.conversation === null || shell.conversation === session;
    return shell.resuming !== null || (claim.agent === null && !claim.isLate);
  }
}
