import { isDeepStrictEqual } from 'node:util';
import type { ChatEvent } from '../../shared/chats.ts';

/**
 * What came of the turn in progress, for a page that opens meanwhile. Told twice it does no harm: texts are whole, and
 * everything has its id.
 */
export class RunningTurn {
  events: ChatEvent[] = [];
  /** The message that it answers. */
  #asked: ChatEvent | null = null;

  begin(asked: ChatEvent | null): void {
    this.#asked = asked;
    this.note({ kind: 'thinking' });
  }

  note(event: ChatEvent): void {
    if (event.kind === 'done' || event.kind === 'exit') {
      this.events = [];
      this.#asked = null;
    } else if (event.kind === 'delta' || event.kind === 'text') this.#noteText(event);
    // Jobs outlive the turn: whoever has them tells of them.
    else if (event.kind !== 'jobs') this.events.push(event);
  }

  answered(request: string): void {
    this.events = this.events.filter((event) => event.kind !== 'permission' || event.request !== request);
  }

  /** Between turns its agent may still tell how it goes about the next one. */
  get isUnderWay(): boolean {
    return this.events.some(({ kind }) => kind !== 'session');
  }

  /** What was said so far: an agent that has only just been asked something has not written it down yet. */
  complete(history: ChatEvent[]): ChatEvent[] {
    const asked = this.#asked;
    const last = history.findLast(({ kind }) => kind === 'user');
    const isMissing = asked && (last ? !isDeepStrictEqual(last, asked) : history.length === 0);
    return isMissing ? [...history, asked] : history;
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
