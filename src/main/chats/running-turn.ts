import { type ChatEvent, type ChatImage, type ChatSendOptions, endsDelay, WRITTEN_MS } from '../../shared/chats.ts';

export interface Message {
  event: ChatEvent & { kind: 'user' };
  /** When its turn ended. */
  answered: number | null;
}

/**
 * What came of the turn in progress, for a page that opens meanwhile. Told twice it does no harm: texts are whole, and
 * everything has its id.
 */
export class RunningTurn {
  events: ChatEvent[] = [];
  #isDelayed = false;
  /** Sent, and maybe not written down yet. */
  #taken = new Set<Message>();
  /** Those that the agent has, and that end with it. */
  #handed: Message[] = [];

  take(text: string, { id }: ChatSendOptions, images: ChatImage[]): Message {
    const old = performance.now() - WRITTEN_MS;
    for (const message of this.#taken) if ((message.answered ?? Infinity) < old) this.#taken.delete(message);
    const message: Message = {
      event: { kind: 'user', text: text.trim(), images: images.length, ...(id && { id }) },
      answered: null,
    };
    this.#taken.add(message);
    return message;
  }

  /** The agent goes on in another conversation, which has nothing of them. */
  forgetAnswered(): void {
    for (const message of this.#taken) if (message.answered !== null) this.#taken.delete(message);
  }

  /** The agent does not get it. */
  giveBack(message: Message): void {
    this.#taken.delete(message);
  }

  /** The agent has it now. */
  begin(message: Message): void {
    this.#handed.push(message);
    this.note({ kind: 'thinking' });
  }

  note(event: ChatEvent): void {
    if (this.#isDelayed && endsDelay(event)) {
      this.events = this.events.filter(({ kind }) => kind !== 'delay');
      this.#isDelayed = false;
    }
    if (event.kind === 'delay') this.#isDelayed = true;
    if (event.kind === 'done' || event.kind === 'exit') {
      this.events = [];
      for (const message of this.#handed) {
        message.answered ??= performance.now();
        if (event.kind === 'exit') this.#taken.delete(message);
      }
      this.#handed = [];
    } else if (event.kind === 'delta' || event.kind === 'text') this.#noteText(event);
    else if (event.kind === 'withdrawn') this.answered(event.request);
    // Jobs outlive the turn: whoever has them tells of them.
    else if (event.kind !== 'jobs' && !this.#isOfAnEarlierOne(event)) this.events.push(event);
  }

  #isOfAnEarlierOne(event: ChatEvent): boolean {
    return event.kind === 'result' && !this.events.some((step) => step.kind === 'tool' && step.id === event.id);
  }

  answered(request: string): void {
    this.events = this.events.filter((event) => event.kind !== 'permission' || event.request !== request);
  }

  /** Between turns its agent may still tell how it goes about the next one. */
  get isUnderWay(): boolean {
    return this.events.some(({ kind }) => kind !== 'session');
  }

  /** An agent tells of each try, and nobody waits for it between turns. */
  isHeldUpAnew(reason: string): boolean {
    return this.isUnderWay && !this.events.some((event) => event.kind === 'delay' && event.reason === reason);
  }

  /** What was said so far, and what the agent has not written down yet. */
  complete(history: ChatEvent[]): ChatEvent[] {
    const written = new Set(history.flatMap((event) => (event.kind === 'user' ? (event.id ?? []) : [])));
    const old = performance.now() - WRITTEN_MS;
    const missing = [...this.#taken].filter(
      ({ event, answered }) => (answered ?? Infinity) > old && !written.has(event.id ?? ''),
    );
    return [...history, ...missing.map(({ event, answered }) => ({ ...event, coming: answered === null }))];
  }

  #noteText({ kind, message, index, text }: ChatEvent & { kind: 'delta' | 'text' }): void {
    const at = this.events.findLastIndex(
      (event) => event.kind === 'text' && event.message === message && event.index === index,
    );
    const before = this.events[at];
    const soFar = kind === 'delta' && before?.kind === 'text' ? before.text : '';
    this.events.splice(at < 0 ? this.events.length : at, 1, { kind: 'text', message, index, text: soFar + text });
  }
}
