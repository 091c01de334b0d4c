import type { Outcome } from '../../shared/outcome.ts';

/** How long (ms) the description rests before a name is asked for. */
const REST = 700;
const SHORTEST = 3;

type Named = { branch: string; name: string };

/** Has a worktree named while its description is typed: an answer to what has changed since counts for nothing. */
export class Naming {
  state = $state<'idle' | 'due' | 'naming' | 'failed'>('idle');
  error = $state('');
  named = $state.raw<Named | null>(null);
  /** The developer wants to go on as soon as there is a name. */
  awaited = $state(false);
  #asks = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private ask: (description: string) => Promise<Outcome<Named>>,
    private arrived: () => void,
  ) {}

  get isComing(): boolean {
    return this.named === null && (this.state === 'due' || this.state === 'naming');
  }

  describe(description: string): void {
    this.stop();
    this.named = null;
    if (description.trim().length < SHORTEST) return;
    this.state = 'due';
    this.#timer = setTimeout(() => void this.#now(description), REST);
  }

  /** Goes on with `arrived` once the name is there. */
  await(description: string): void {
    this.awaited = true;
    if (this.state === 'due') void this.#now(description);
  }

  async #now(description: string): Promise<void> {
    clearTimeout(this.#timer);
    this.state = 'naming';
    const ask = ++this.#asks;
    const answer = await this.ask(description.trim()).catch(() => ({ ok: false, error: 'Naming failed.' }) as const);
    if (ask !== this.#asks) return;
    const { awaited } = this;
    this.awaited = false;
    if (answer.ok) {
      this.state = 'idle';
      this.named = { branch: answer.branch, name: answer.name };
      if (awaited) this.arrived();
    } else {
      this.state = 'failed';
      this.error = answer.error;
    }
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#asks += 1;
    if (this.state === 'naming') tarvik.worktrees.cancelSuggestion();
    this.state = 'idle';
    this.awaited = false;
  }
}
