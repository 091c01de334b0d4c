/**
 * Types for the developer into an agent's shell: answers its questions and hands it messages. A key can approve what
 * nobody read, so the screen is looked at before each Enter, and one job at a time writes into a shell.
 */
import {
  agentInputKeys,
  unsentKeys,
  ENTER,
  fieldHolds,
  inputHolds,
  takesFirstMessage,
} from '../../shared/agent-input.ts';
import { type AgentQuestion, readAgentScreen, sameQuestion } from '../../shared/agent-screen.ts';
import type { TerminalScreen } from '../../shared/terminals.ts';
import { Turns } from '../../shared/turns.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { unsentIn } from '../terminals/sessions.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { AgentScreens } from './agent-screens.svelte.ts';
import type { Agents } from './agents.svelte.ts';

const ARROW_UP = '\x1b[A';
const ARROW_DOWN = '\x1b[B';
const ARROW_MS = 60;
const POINTER_MS = 80;
const POINTER_LOOKS = 6;
/** After that an Enter was lost, and the question can be answered again. */
const ANSWERED_MS = 5_000;

/** How long a message waits for its agent to be ready. */
export const HAND_OFF_MS = 120_000;
const ATTEMPT_MS = 400;
const LATE_ATTEMPT_MS = 2_000;
/** An agent that has just begun draws its input row before it takes anything. */
const SETTLE_MS = 1_000;
const TYPED_MS = 150;
const TAKEN_MS = 600;
const ENTER_TRIES = 8;

const OWN_WORDS_FIRST = 'The message waits for what you have begun to write to that agent. Send or clear that first.';

type AnswerOutcome = { ok: true } | { ok: false; message: string };
/** "waiting": the patience is over, the attempts go on; "gone": the shell closed, or its agent never got ready. */
export type HandOver = 'sent' | 'waiting' | 'gone';

type Message = {
  text: string;
  keys: string;
  /** It was written once, and a question came before its Enter. */
  typed: boolean;
  /** The developer was told that it waits for their own words. */
  isBehind?: boolean;
  /** Since when an agent runs that could read it. */
  readerSince: number | null;
};

type HandOverOptions = {
  /** Whatever it begins with, it is a message and no command: another agent wrote it. */
  asWords?: boolean;
  /** It waits for as long as the agent runs: that may ask something while nobody is there to answer. */
  lasting?: boolean;
  /** Hears how it ended, however long that takes. */
  settled?: (outcome: HandOver) => void;
};

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

export class AgentTyping {
  /** The shells into which an answer is being typed. */
  answering = $state.raw<ReadonlySet<string>>(new Set());
  readonly #turns = new Map<string, Turns>();

  constructor(
    private notice: Notice,
    private terminals: Terminals,
    private agents: Agents,
    private screens: AgentScreens,
  ) {
    terminals.closed.add((id) => this.#turns.delete(id));
  }

  /** Runs a job that looks at a shell's screen and writes into it, while no other does. */
  alone<T>(id: string, job: () => Promise<T>): Promise<T> {
    const turns = this.#turns.get(id) ?? new Turns();
    this.#turns.set(id, turns);
    return turns.next(job);
  }

  /** The question on the screen now. */
  async questionIn(id: string): Promise<AgentQuestion | undefined> {
    const { cols, lines } = await tarvik.terminal.screen(id);
    return readAgentScreen(cols, lines).question;
  }

  // Answers

  /** @param asked the question as the developer read it */
  async answerAgent(id: string, asked: AgentQuestion, index: number): Promise<void> {
    if (this.answering.has(id)) return;
    const pressed = performance.now();
    const outcome = await this.deliverAnswer(id, asked, index);
    if (!outcome.ok) this.notice.refuse(outcome.message);
    else if (asked.choices[index]?.takesWords) await this.agents.revealAgentShell(id, pressed);
  }

  async deliverAnswer(id: string, asked: AgentQuestion, index: number): Promise<AnswerOutcome> {
    if (this.answering.has(id)) return { ok: false, message: 'An answer is already on its way.' };
    this.answering = new Set([...this.answering, id]);
    try {
      return await this.alone(id, () => this.#choose(id, asked, index));
    } finally {
      this.answering = new Set([...this.answering].filter((other) => other !== id));
    }
  }

  /** With the arrow keys: a digit means one thing to one agent and another to the next. */
  async #choose(id: string, asked: AgentQuestion, index: number): Promise<AnswerOutcome> {
    if (await this.#hasEnded(id)) return { ok: false, message: 'The agent there has ended.' };
    const now = await this.questionIn(id);
    if (!now || !sameQuestion(now, asked)) return { ok: false, message: 'The agent is no longer asking that.' };
    const steps = index - now.selected;
    for (let step = 0; step < Math.abs(steps); step++) {
      tarvik.terminal.write(id, steps > 0 ? ARROW_DOWN : ARROW_UP);
      await pause(ARROW_MS);
    }
    if (steps && !(await this.#arrivesAt(id, asked, index))) {
      return { ok: false, message: 'That choice could not be selected. Answer it in the terminal.' };
    }
    if (asked.choices[index]?.takesWords) return { ok: true };
    tarvik.terminal.write(id, ENTER);
    this.screens.readIn(300);
    await this.#untilAnswered(id, asked);
    return { ok: true };
  }

  /** A busy agent goes on showing what was answered: one more Enter would approve whatever it asks next. */
  async #untilAnswered(id: string, asked: AgentQuestion): Promise<void> {
    const patience = performance.now() + ANSWERED_MS;
    while (performance.now() < patience && this.#lives(id)) {
      await pause(POINTER_MS);
      const now = await this.questionIn(id);
      if (!now || !sameQuestion(now, asked)) return;
    }
  }

  async #arrivesAt(id: string, asked: AgentQuestion, index: number): Promise<boolean> {
    for (let look = 0; look < POINTER_LOOKS; look++) {
      await pause(POINTER_MS);
      const now = await this.questionIn(id);
      if (!now || !sameQuestion(now, asked)) return false;
      if (now.selected === index) return true;
    }
    return false;
  }

  // Messages

  /** Types a message into an agent once that is ready, and sees to it that it is taken. */
  handToAgent(id: string, text: string, patience: number, options: HandOverOptions = {}): Promise<HandOver> {
    return new Promise((resolve) => {
      let waited = false;
      const timer = setTimeout(() => {
        waited = true;
        resolve('waiting');
      }, patience);
      void this.#deliver(id, text, options).then((outcome) => {
        clearTimeout(timer);
        if (waited && outcome === 'sent') this.notice.flash("Handed the agent's message over");
        else if (waited) this.notice.refuse('The agent there never got ready, so the message was not sent');
        resolve(outcome);
        options.settled?.(outcome);
      });
    });
  }

  async #deliver(id: string, text: string, { asWords, lasting = false }: HandOverOptions): Promise<HandOver> {
    const message: Message = { text, keys: agentInputKeys(text, asWords), typed: false, readerSince: null };
    if (!(await this.#untilDone(id, message, lasting, () => this.#enter(id, message)))) return 'gone';
    this.screens.readIn(500);
    void this.#pressUntilTaken(id, text);
    return 'sent';
  }

  /** What somebody had begun to write there stands in its row again; Enter is theirs. */
  async putBack(id: string, text: string): Promise<void> {
    const message: Message = { text, keys: unsentKeys(text), typed: false, readerSince: null };
    await this.#untilDone(id, message, true, async () => {
      if (!(await this.#isReady(id, message))) return false;
      const { cols, lines } = await tarvik.terminal.screen(id);
      if (fieldHolds(cols, lines, text)) return true;
      // Whoever writes something else there sends that first.
      if (!takesFirstMessage(cols, lines) || unsentIn(id).text) return false;
      tarvik.terminal.write(id, message.keys);
      unsentIn(id).text = text;
      return true;
    });
  }

  async #untilDone(id: string, message: Message, lasting: boolean, attempt: () => Promise<boolean>): Promise<boolean> {
    const deadline = performance.now() + HAND_OFF_MS;
    while (this.#lives(id)) {
      if (await this.alone(id, attempt)) return true;
      const isLate = performance.now() >= deadline;
      if (isLate && !(lasting && message.readerSince !== null)) break;
      await pause(isLate ? LATE_ATTEMPT_MS : ATTEMPT_MS);
    }
    return false;
  }

  /** An agent reads there, and has had the time to get ready for it. */
  async #isReady(id: string, message: Message): Promise<boolean> {
    message.readerSince = (await this.#agentReads(id)) ? (message.readerSince ?? performance.now()) : null;
    return message.readerSince !== null && performance.now() - message.readerSince >= SETTLE_MS;
  }

  /** Whether Enter was pressed on the message. A question may come up at any moment: then nothing is. */
  async #enter(id: string, message: Message): Promise<boolean> {
    if (!(await this.#isReady(id, message))) return false;
    const before = await tarvik.terminal.screen(id);
    if (!takesEnter(before, message.text)) return false;
    // Two texts in one row would be sent as one.
    const unsent = unsentIn(id);
    if (unsent.isGrowing) return false;
    if (unsent.text && inputHolds(before.lines, unsent.text)) {
      if (!message.isBehind) this.notice.announce(OWN_WORDS_FIRST);
      message.isBehind = true;
      return false;
    }
    // One that a question interrupted may still stand there.
    if (!message.typed || !inputHolds(before.lines, message.text)) {
      tarvik.terminal.write(id, message.keys);
      message.typed = true;
      await pause(TYPED_MS);
      if (!takesEnter(await tarvik.terminal.screen(id), message.text)) return false;
    }
    tarvik.terminal.write(id, ENTER);
    return true;
  }

  /** An agent that has just asked something draws its input row before it takes an Enter: the first can be lost. */
  async #pressUntilTaken(id: string, text: string): Promise<void> {
    for (let left = ENTER_TRIES; left > 0; left--) {
      await pause(TAKEN_MS);
      if (!this.#lives(id)) return;
      const taken = await this.alone(id, async () => {
        if (!(await this.#agentReads(id))) return true;
        const screen = await tarvik.terminal.screen(id);
        // While a question is up nobody can tell, and no key is pressed.
        if (!takesEnter(screen, text)) return false;
        if (!inputHolds(screen.lines, text)) return true;
        tarvik.terminal.write(id, ENTER);
        return false;
      });
      if (taken) return;
    }
  }

  /**
   * Asked anew each time: an agent that has quit, or was suspended, leaves a shell whose prompt may look like its
   * input row, and the message would be run there.
   */
  async #agentReads(id: string): Promise<boolean> {
    return (await this.terminals.look()) && this.terminals.shell(id)?.agentReads === true;
  }

  /**
   * The last question of an agent that crashed stands there still, but a shell reads the keys. A script that starts an
   * agent looks like a shell, too: only the survey knows what runs below it.
   */
  async #hasEnded(id: string): Promise<boolean> {
    return (await tarvik.terminal.writeToReader(id, '', '')) && !(await this.#agentReads(id));
  }

  #lives(id: string): boolean {
    return this.terminals.shell(id) !== undefined;
  }
}

/** Whether the agent shows its input row, and asks nothing nor is about to. A long message may itself hide that row. */
const takesEnter = ({ cols, lines }: TerminalScreen, text: string) =>
  takesFirstMessage(cols, lines) || (!readAgentScreen(cols, lines).question && inputHolds(lines, text));
