/**
 * What somebody types while an agent starts in a shell is its first message: no command of the shell, and no answer to a
 * question that nobody has read.
 */
import { agentAwaitsInput, firstMessageKeys, mayYetAsk, takesFirstMessage } from '../../shared/agent-input.ts';
import { type AgentQuestion, readAgentScreen, sameQuestion } from '../../shared/agent-screen.ts';
import { REPORT } from './typed-lines.ts';
import { Unsent } from './unsent.ts';

/** Whoever has pressed nothing for so long, with a question in sight, has looked at it. */
const LOOKED_MS = 1_000;
/** What shows neither a menu nor a row for so long asks for something else, such as a code to sign in with. */
const UNKNOWN_MS = 5_000;

/** Of any other agent nobody can tell what it asks, nor where one writes to it. */
const READABLE = ['claude', 'codex'];

const ENTER = '\r';
const MOUSE = /^\x1b\[[<M]/;
/** They end or suspend what runs, and answer nothing. */
const SIGNALS = ['\x03', '\x1a', '\x1c'];
const SIGN = /^[^\0-\x1f\x7f]/;

/** `key`: it is no menu of an agent, such as the passphrase that the files ask for with which a shell begins. */
type Asked = AgentQuestion | 'key';

type Hooks = {
  /** So much waits for the agent now. */
  onWaiting(words: string): void;
  /** The words stand in the agent's row. */
  onThere(keys: string): void;
  /** The agent has ended instead, or never came. */
  onLeft(words: string): void;
  /** It has asked all that it begins with, or has ended: nobody starts it once more. */
  onBegun(): void;
  /** Whether the agent's row has been emptied since. */
  isEmptied(): boolean;
  /** The agent asks something first, in sight of whoever sees nothing of what they typed. */
  onHeldBack(): void;
  /** An Enter was kept from what it might have sent or answered, in sight of whoever pressed it. */
  onEnterKept(): void;
};

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export class FirstMessage {
  /**
   * `command`: the shell has not been told yet to start the agent; `there`: that has begun, and has the words; `left`: it
   * has ended in the middle of them.
   */
  #stage: 'command' | 'agent' | 'there' | 'left' | 'over' = 'command';
  readonly #words = new Unsent();
  /** The first Enter after the words belongs to them, whenever it comes. */
  #owesEnter = false;
  /** The last key was one of the words. */
  #isWriting = false;
  #asked: Asked | null = null;
  #askedAt = 0;
  /** When it said something last: on a busy machine it takes a moment to read what that was. */
  #saidAt = 0;
  #unknownSince = Infinity;
  #keyAt = 0;
  #leftAt = 0;
  /** One key has answered: the next ones follow at once. */
  #isAnswering = false;
  /** The question may still be in sight for a moment. */
  #isAnswered = false;
  /** Where one types for it until the window stands before its shell. */
  #elsewhere: { typed: string } | null = null;
  #isLooking = false;
  #hasNews = false;

  constructor(
    private id: string,
    typed: string,
    private hooks: Hooks,
  ) {
    this.#addText(typed);
  }

  /** Nothing waits any more: every key is for what runs there, but for an Enter that may still belong to the words. */
  get isOver(): boolean {
    return this.#stage === 'over' || (this.#stage === 'left' && !this.#words.text && !this.#elsewhere);
  }

  /** Somebody types for it elsewhere, and may not have finished: until `arrive` it waits for that, too. */
  expect(typing: { typed: string }): void {
    this.#elsewhere = typing;
  }

  arrive(): void {
    this.#takeOver();
    this.#elsewhere = null;
    this.#tellHeldBack();
    // Its agent may have ended by then.
    if (this.#stage === 'left') void this.#awaitPause();
    else if (this.isOver) this.leave();
    else this.heard();
  }

  #takeOver(): void {
    if (!this.#elsewhere?.typed) return;
    this.#addText(this.#elsewhere.typed);
    this.#elsewhere.typed = '';
  }

  /** The shell has no prompt yet: what its files ask for is answered as in any terminal. */
  seeBeginning(asksForKey: boolean): void {
    if (this.#stage === 'command') this.#see(asksForKey ? 'key' : null);
  }

  /** The shell has been told to start the agent. */
  begin(): void {
    this.#stage = 'agent';
    this.#unknownSince = performance.now();
    this.#see(null);
  }

  /** No agent comes. Whoever is in the middle of a line has not seen that, and means no command with the rest of it. */
  leave(): void {
    if (this.#stage === 'left') return;
    if (!this.#isWriting && !this.#elsewhere) return this.#handBack('over');
    this.#stage = 'left';
    this.#leftAt = performance.now();
    this.hooks.onBegun();
    if (!this.#elsewhere) void this.#awaitPause();
  }

  async #awaitPause(): Promise<void> {
    for (let rest = this.#untilLooked; this.#isWriting && rest > 0; rest = this.#untilLooked) await delay(rest);
    if (this.#stage === 'left') this.#handBack(this.#isWriting ? 'left' : 'over');
  }

  #handBack(stage: 'left' | 'over'): void {
    const words = this.giveUp();
    this.#stage = stage;
    if (words) this.hooks.onLeft(words);
  }

  /** The words are for something else. */
  giveUp(): string {
    const words = this.#words.text;
    this.#words.text = '';
    this.#stage = 'over';
    if (words) this.hooks.onWaiting('');
    this.hooks.onBegun();
    return words;
  }

  /** So long (ms) it takes until whoever pressed the last key has looked at the shell that is there now. */
  get #untilLooked(): number {
    return Math.max(this.#keyAt, this.#leftAt) + LOOKED_MS - performance.now();
  }

  /** Answers whether a key is kept from what runs there now. */
  takes(data: string): boolean {
    if (this.#stage === 'over' || REPORT.test(data)) return false;
    this.#takeOver();
    if (MOUSE.test(data)) return this.#stage === 'command';
    if (this.#stage === 'there' && this.hooks.isEmptied()) {
      this.#stage = 'over';
      return false;
    }
    if (this.#stage === 'left') return this.#takesRest(data);
    const now = performance.now();
    const isLookedAt = now - Math.max(this.#keyAt, this.#askedAt) >= LOOKED_MS;
    this.#keyAt = now;
    this.#isWriting = this.#stage === 'there' && SIGN.test(data);
    if (data === ENTER && this.#owesEnter) {
      this.#owesEnter = false;
      // Whoever has just moved in a menu means that, and has ended the words before.
      const isChoice = this.#isAnswering && this.#asked !== null && this.#answers(data, isLookedAt);
      if (!isChoice && (this.#asked || this.#stage === 'there')) this.hooks.onEnterKept();
      if (this.#stage === 'there') this.#stage = 'over';
      // Whoever types on after a reload begins a line there, too.
      else this.hooks.onWaiting(`${this.#words.text}\n`);
      return !isChoice;
    }
    if (this.#stage === 'there' || SIGNALS.includes(data) || this.#answers(data, isLookedAt)) return false;
    if (data !== ENTER) this.#add(data);
    this.#tellHeldBack();
    this.#lookSoon();
    return true;
  }

  /** Behind a pause one sees the shell's prompt, and types there; but the line that one was in still has its Enter. */
  #takesRest(data: string): boolean {
    const isWriting = this.#words.text !== '';
    const isOwed = data === ENTER && this.#owesEnter;
    if (isOwed && !isWriting) this.hooks.onEnterKept();
    if (data === ENTER || SIGNALS.includes(data)) {
      this.#handBack('over');
      return isOwed;
    }
    if (isWriting) this.#add(data);
    return isWriting;
  }

  #answers(data: string, isLookedAt: boolean): boolean {
    const asked = this.#asked ?? (this.#isUnknown ? 'key' : null);
    if (!asked) return false;
    const isMenu = asked !== 'key' && !asked.choices[asked.selected]?.takesWords;
    const isChoice = asked !== 'key' && asked.choices.some(({ number }) => String(number) === data);
    // No menu is answered with words: they begin the message, also where somebody has not seen the menu come.
    const isWord = isMenu && SIGN.test(data) && (!isChoice || this.#owesEnter || (this.#isAnswered && !isLookedAt));
    if (isWord || (this.#words.text && !this.#isAnswering && !isLookedAt)) return false;
    this.#isAnswered = asked !== 'key' && (data === ENTER || isChoice);
    this.#isAnswering = !this.#isAnswered;
    return true;
  }

  get #isUnknown(): boolean {
    return performance.now() - this.#unknownSince >= UNKNOWN_MS;
  }

  /** From a field, in which Enter begins a new line. */
  #addText(text: string): void {
    const words = text.replace(/^\n+|\n+$/g, '');
    if (text.startsWith('\n')) this.#owesEnter = false;
    if (words) this.#add(words);
    if (text.endsWith('\n')) this.#owesEnter = this.#isWriting = false;
  }

  #add(data: string): void {
    const before = this.#words.text;
    // Behind an Enter a line of its own begins.
    if (before && !this.#owesEnter && SIGN.test(data)) this.#words.text = `${before}\n`;
    this.#words.typed(data);
    this.#keyAt = performance.now();
    const words = this.#words.text;
    if (words === before) return;
    this.#owesEnter = this.#isWriting = words !== '';
    this.hooks.onWaiting(words);
  }

  /** The shell has said something. */
  heard(): void {
    this.#saidAt = performance.now();
    this.#lookSoon();
  }

  /** One look at a time, and one more if there was news meanwhile. */
  #lookSoon(): void {
    this.#hasNews = true;
    if (!this.#isLooking) void this.#lookAgain();
  }

  async #lookAgain(): Promise<void> {
    this.#isLooking = true;
    while (this.#hasNews && (this.#stage === 'agent' || this.#stage === 'there')) {
      this.#hasNews = false;
      await this.#look().catch(() => {});
    }
    this.#isLooking = false;
  }

  async #look(): Promise<void> {
    const row = (await tarvik.terminal.activity()).find(({ id }) => id === this.id);
    if (!row || this.isOver) return;
    if (row.awaits === 'line') return this.leave();
    if (!row.agentReads) return this.#see(row.awaits === null ? null : 'key', this.#saidAt);
    if (!READABLE.includes(row.agent)) return this.#elsewhere ? undefined : this.#stand((words) => words);
    const { cols, lines } = await tarvik.terminal.screen(this.id);
    const { question = null } = readAgentScreen(cols, lines);
    this.#see(question?.choices.length === 0 ? 'key' : question, this.#saidAt);
    if (this.#stage !== 'agent' || this.#elsewhere) return;
    if (!takesFirstMessage(cols, lines) && !(this.#isUnknown && agentAwaitsInput(cols, lines))) return;
    const rest = this.#saidAt + UNKNOWN_MS - performance.now();
    if (mayYetAsk(lines) && rest > 0) return void delay(rest).then(() => this.#lookSoon());
    return this.#stand();
  }

  async #stand(keysFor = firstMessageKeys): Promise<void> {
    const words = this.#words.text;
    const keys = words && keysFor(words);
    // What is typed from now on comes behind them.
    this.#stage = this.#owesEnter ? 'there' : 'over';
    this.#words.text = '';
    this.hooks.onBegun();
    if (!words) return;
    this.hooks.onThere(keys);
    if (await tarvik.terminal.writeToReader(this.id, '', keys)) this.hooks.onLeft(words);
  }

  /** @param since in sight from then on */
  #see(asked: Asked | null, since = performance.now()): void {
    const before = this.#asked;
    this.#asked = asked;
    if (asked === before) return;
    this.#unknownSince = asked ? Infinity : performance.now();
    if (asked && before && asked !== 'key' && before !== 'key' && sameQuestion(asked, before)) return;
    this.#askedAt = since;
    this.#isAnswering = this.#isAnswered = false;
    this.#tellHeldBack();
  }

  #tellHeldBack(): void {
    if (this.#words.text && this.#asked && this.#asked !== 'key') this.hooks.onHeldBack();
  }
}
