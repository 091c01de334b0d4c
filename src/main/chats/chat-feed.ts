import type { ChatEvent } from '../../shared/chats.ts';
import { RunningTurn } from './running-turn.ts';

/** A page draws no more often than that (ms). */
const BATCH = 16;

/** What the page hears of one chat, in batches. */
export class ChatFeed {
  readonly turn = new RunningTurn();
  #untold: ChatEvent[] = [];
  #timer: NodeJS.Timeout | undefined;

  constructor(private emit: (events: ChatEvent[]) => void) {}

  tell(event: ChatEvent): void {
    if (event.kind === 'delay' && !this.turn.isHeldUpAnew(event.reason)) return;
    this.turn.note(event);
    const last = this.#untold.at(-1);
    // An agent writes thousands of pieces a second.
    if (
      event.kind === 'delta' &&
      last?.kind === 'delta' &&
      last.message === event.message &&
      last.index === event.index
    )
      this.#untold.splice(-1, 1, { ...event, text: last.text + event.text });
    else this.#untold.push(event);
    // The end of an agent is never held back.
    if (event.kind === 'exit') this.#flush();
    else this.#timer ??= setTimeout(() => this.#flush(), BATCH);
  }

  /** Tells a page that has just opened what the others know of the turn in progress. */
  tellAgain(): void {
    if (this.turn.events.length === 0) return;
    this.#flush();
    this.#untold = [...this.turn.events];
    this.#timer = setTimeout(() => this.#flush(), BATCH);
  }

  #flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const events = this.#untold;
    this.#untold = [];
    if (events.length > 0) this.emit(events);
  }
}
