/**
 * What somebody has begun to write to an agent in its shell. It is kept with the shell while the agent's own field holds
 * it, so that no password ever is, and stands there again after a restart, for its Enter.
 */
import { fieldHolds } from '../../shared/agent-input.ts';
import { readAgentScreen } from '../../shared/agent-screen.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { setSessionHooks, unsentIn } from '../terminals/sessions.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import { UNSENT, unsentAt } from '../terminals/stored-shells.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { placesFrom } from '../state/keeper.ts';
import { removeText } from '../state/storage.ts';
import type { AgentTyping } from './agent-typing.svelte.ts';

/** So long (ms) after a key the screen is looked at, and again until the agent has drawn what was typed. */
const LOOK_MS = 500;
const SLOW_MS = 30_000;
/** A longer one would take the room that all shells together have in what is stored. */
const LONGEST = 200_000;

export class UnsentMessages {
  readonly #looks = new Set<string>();
  /** By shell that came back: the agent that is to have its message again, and that message. */
  readonly #owed = new Map<string, { agent: string | null; message: string; isTyped?: true }>();
  /** By shell in which an agent is starting: what was typed there for that meanwhile. */
  readonly #ahead = new Map<string, string>();

  constructor(
    private notice: Notice,
    private terminals: Terminals,
    private typing: AgentTyping,
  ) {
    terminals.restored.add((id, { agent, message, starts }) => {
      if (message && !starts) this.#owed.set(id, { agent, message });
    });
    terminals.surveyed.add(() => {
      this.#takeFromDead();
      this.#giveBack();
    });
  }

  start(): void {
    const shells = [...this.terminals.shells, ...this.terminals.pendingShells.values()];
    const known = new Set(shells.map(({ key }) => key && unsentAt(key)));
    // Its shell has gone.
    for (const place of placesFrom(UNSENT)) if (!known.has(place)) removeText(place);
    // After a reload it still stands there.
    for (const { id, message, awaits } of this.terminals.shells) if (message && !awaits) unsentIn(id).text = message;
    setSessionHooks({
      onTyped: (id) => this.#lookSoon(id),
      onWaiting: (id, words) => this.#wait(id, words),
      onLeft: (id, words) => this.#leave(id, words),
    });
  }

  #wait(id: string, words: string): void {
    if (words) this.#ahead.set(id, words);
    else this.#ahead.delete(id);
    const shell = this.terminals.shell(id);
    if (shell) this.#keep(shell);
  }

  /** They never go to the shell, where the next Enter would run them: they are for the next agent there. */
  #leave(id: string, words: string, isTold = true): void {
    const owed = this.#owed.get(id);
    this.#ahead.delete(id);
    this.#owed.set(id, { agent: owed?.agent ?? null, message: joined(owed?.message, words) });
    const shell = this.terminals.shell(id);
    if (!shell) return;
    this.#keep(shell);
    if (!isTold) return;
    this.notice.refuse('No agent runs there. What you typed for it waits for the next one that is started there.');
  }

  /** An agent that was killed, or has crashed, had them in its field. Whoever ends one by keys empties that. */
  #takeFromDead(): void {
    for (const shell of this.terminals.shells) {
      const { id, agent, awaits, message } = shell;
      if (agent || awaits || !message) continue;
      if (!unsentIn(id).text) {
        this.#keep(shell);
        continue;
      }
      unsentIn(id).text = '';
      // Out of sight nobody is in the middle of it, nor knows which agent that was.
      this.#leave(id, message, this.terminals.inFront.has(id));
    }
  }

  /** @param held what its agent's own field shows of what was typed there */
  #keep(shell: Shell, held = ''): void {
    const waiting = joined(this.#owed.get(shell.id)?.message, this.#ahead.get(shell.id));
    this.terminals.keepMessage(shell, joined(waiting, held), waiting !== '');
  }

  /** Not every agent comes back by itself: its message waits until somebody starts it there. */
  #giveBack(): void {
    for (const [id, owed] of this.#owed) {
      const shell = this.terminals.shell(id);
      if (!shell) this.#owed.delete(id);
      if (!shell?.agent || (owed.agent ?? shell.agent) !== shell.agent || owed.isTyped) continue;
      owed.isTyped = true;
      void this.typing.putBack(id, owed.message).then(() => {
        this.#owed.delete(id);
        this.terminals.comesBack(id, null);
      });
    }
  }

  #lookSoon(id: string): void {
    if (this.#looks.has(id) || !this.terminals.shell(id)?.agent) return;
    this.#looks.add(id);
    setTimeout(async () => {
      const typed = unsentIn(id).text;
      const isDrawn = await this.#look(id, typed).catch(() => true);
      this.#looks.delete(id);
      if (unsentIn(id).text !== typed || (!isDrawn && unsentIn(id).restedFor < SLOW_MS)) this.#lookSoon(id);
    }, LOOK_MS);
  }

  /** Answers whether the agent shows just what was typed. */
  async #look(id: string, typed: string): Promise<boolean> {
    const { cols, lines } = await tarvik.terminal.screen(id);
    const shell = this.terminals.shell(id);
    if (!shell) return true;
    // It hides the field, and what stands there.
    if (shell.agent && typed && readAgentScreen(cols, lines).question) return false;
    const held = shell.agent && typed.length <= LONGEST ? fieldHolds(cols, lines, typed) : '';
    const isOther = held !== typed || (!held && shell.message !== '');
    // Killed or suspended a moment ago, it has left a screen on which its shell writes: what it held is known.
    if (isOther && (await this.terminals.look()) && !shell.agentReads) return true;
    this.#keep(shell, held);
    return held === typed;
  }
}

const joined = (...texts: (string | undefined)[]) => texts.filter(Boolean).join('\n');
