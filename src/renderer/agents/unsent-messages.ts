/**
 * What somebody has begun to write to an agent in its shell. It is kept with the shell while the agent's own field holds
 * it, so that no password ever is, and stands there again after a restart, for its Enter.
 */
import { fieldHolds } from '../../shared/agent-input.ts';
import { readAgentScreen } from '../../shared/agent-screen.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { setSessionHooks, unsentIn } from '../terminals/sessions.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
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

  constructor(
    private sections: Sections,
    private terminals: Terminals,
    private typing: AgentTyping,
  ) {
    terminals.restored.add((id, { agent, message }) => message && this.#owed.set(id, { agent, message }));
    terminals.surveyed.add(() => this.#giveBack());
  }

  start(): void {
    // After a reload it still stands there.
    for (const { id, message, awaits } of this.terminals.shells) if (message && !awaits) unsentIn(id).text = message;
    setSessionHooks({ onTyped: (id) => this.#lookSoon(id) });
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
    const message = [this.#owed.get(id)?.message, held].filter(Boolean).join('\n');
    if (shell.message !== message) {
      shell.message = message;
      this.sections.persistLayout();
    }
    return held === typed;
  }
}
