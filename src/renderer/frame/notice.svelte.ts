/** What the window says in passing, and what it asks before work is closed. */
import type { Question } from './close-questions.ts';

const FLASH_MS = 2_600;
const KEPT_REFUSALS = 20;

/** The one question the window asks before work is closed. */
export type CloseQuestion = {
  question: Question;
  /** The agents it is about, one for each of their tabs. */
  agents: string[];
  close: () => unknown;
  /** Nothing is lost by it. */
  harmless?: boolean;
  /** Where there is a way to lose nothing: true once that is done. */
  save?: () => Promise<boolean>;
  /** Hears a no. */
  keep?: () => unknown;
  /** Another question has taken its place, and nobody will answer it. */
  replaced?: () => unknown;
};

export class Notice {
  statusMessage = $state('');
  /** The message says what could not be done, and why. */
  isRefusal = $state(false);
  /** What could not be done lately, the latest first, until it was read. */
  refusals = $state.raw<readonly { message: string; at: number }[]>([]);
  closeQuestion = $state.raw<CloseQuestion | null>(null);
  #flashTimer: ReturnType<typeof setTimeout> | undefined;

  /** A passing message in the status bar. */
  flash(message: string): void {
    this.statusMessage = message;
    this.isRefusal = false;
    this.#passSoon();
  }

  #passSoon(): void {
    clearTimeout(this.#flashTimer);
    this.#flashTimer = setTimeout(() => (this.statusMessage = ''), FLASH_MS);
  }

  /** One that nobody should miss: it passes only once somebody is there. */
  announce(message: string): void {
    this.flash(message);
    clearTimeout(this.#flashTimer);
    const waiting = new AbortController();
    const seen = () => {
      waiting.abort();
      if (this.statusMessage === message) this.#passSoon();
    };
    for (const event of ['keydown', 'pointerdown']) {
      addEventListener(event, seen, { capture: true, signal: waiting.signal });
    }
  }

  /** What could not be done, and why: it stands until the person has gone on, however long they look elsewhere. */
  refuse(message: string): void {
    this.announce(message);
    this.isRefusal = true;
    const others = this.refusals.filter((refusal) => refusal.message !== message);
    this.refusals = [{ message, at: Date.now() }, ...others].slice(0, KEPT_REFUSALS);
  }

  forgetRefusals(): void {
    this.refusals = [];
  }

  ask(question: CloseQuestion): void {
    const before = this.closeQuestion;
    this.closeQuestion = question;
    before?.replaced?.();
  }

  answerCloseQuestion(yes: boolean): void {
    const question = this.closeQuestion;
    // Cleared first: what is confirmed may ask a question of its own.
    this.closeQuestion = null;
    if (yes) question?.close();
    else question?.keep?.();
  }

  /** The third answer: save, and then close. */
  async saveAndClose(): Promise<void> {
    const question = this.closeQuestion;
    this.closeQuestion = null;
    if (await question?.save?.()) question?.close();
    else question?.keep?.();
  }

  copyText(text: string, message: string): void {
    tarvik.clipboard.writeText(text);
    this.flash(message);
  }
}
