/**
 * What is asked before the window closes, or Tarvik starts anew: whether all that is at work may end with it, and what
 * is being written where no disk takes it.
 */
import type { Chats } from '../chats/chats.svelte.ts';
import type { Ends } from '../../shared/wire.ts';
import type { Tasks } from '../tasks/tasks.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { refusal } from '../state/keeper.ts';
import { programCloseQuestion, refusedCloseQuestion } from './close-questions.ts';
import type { Notice } from './notice.svelte.ts';

/** A machine that is so busy (ms) has not stopped: what ran when it was last read counts. */
const LOOK_MS = 3_000;

export class Closing {
  /** What the person has just agreed to end, by name: good for the close that follows. */
  #agreed: ReadonlySet<string> = new Set();
  /** They let go of what the disk does not take. */
  #givenUp = false;

  constructor(
    private notice: Notice,
    private terminals: Terminals,
    private tasks: Tasks,
    private chats: Chats,
  ) {}

  /**
   * Whether all may end that does: where the disk refuses what is being written, or the window closes over something
   * that is at work, not before a yes that named it.
   */
  async prepare(ends: Ends): Promise<boolean> {
    // The next page finds all of it where this one has left it.
    if (ends === 'page') return true;
    const keep = () => {
      this.#givenUp = false;
      tarvik.window.stay();
    };
    const why = this.#givenUp ? null : await inTime(refusal());
    if (why !== null) {
      const close = () => {
        this.#givenUp = true;
        tarvik.window.close();
      };
      this.notice.ask({ question: refusedCloseQuestion(why), agents: [], close, keep });
      return false;
    }
    if (ends === 'program') return true;
    const [tasks] = await Promise.all([inTime(tarvik.atWork()), inTime(this.terminals.look())]);
    const running = [
      ...this.terminals.shells.flatMap((shell) => shell.running ?? []),
      ...(tasks ?? this.tasks.believedAtWork).map(({ name }) => name),
      ...this.chats.atWork,
    ];
    const agreed = this.#agreed;
    this.#agreed = new Set();
    if (running.every((name) => agreed.has(name))) return true;
    const close = () => {
      this.#agreed = new Set(running);
      tarvik.window.close();
    };
    this.notice.ask({ question: programCloseQuestion(running, 'window'), agents: [], close, keep });
    return false;
  }
}

const inTime = <T>(answer: Promise<T>): Promise<T | null> =>
  Promise.race([answer, new Promise<null>((resolve) => setTimeout(resolve, LOOK_MS, null))]).catch(() => null);
