/**
 * What somebody has begun to write to an agent in its shell. It is kept with the shell while the agent's own row shows
 * it, so that no password ever is, and stands there again after a restart, for its Enter.
 */
import { inputHolds } from '../../shared/agent-input.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { setSessionHooks, unsentIn } from '../terminals/sessions.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { AgentTyping } from './agent-typing.svelte.ts';

/** So long (ms) after a key the screen is looked at: by then the agent has drawn it. */
const LOOK_MS = 500;

export class UnsentMessages {
  readonly #looks = new Set<string>();

  constructor(
    private sections: Sections,
    private terminals: Terminals,
    private typing: AgentTyping,
  ) {
    terminals.restored.add((id, { message }) => message && void this.typing.putBack(id, message));
  }

  start(): void {
    // After a reload it still stands there.
    for (const { id, message } of this.terminals.shells) if (message) unsentIn(id).text = message;
    setSessionHooks({ onTyped: (id) => this.#lookSoon(id) });
  }

  #lookSoon(id: string): void {
    if (this.#looks.has(id) || !this.terminals.shell(id)?.agent) return;
    this.#looks.add(id);
    setTimeout(() => {
      this.#looks.delete(id);
      void this.#look(id);
    }, LOOK_MS);
  }

  async #look(id: string): Promise<void> {
    const { text } = unsentIn(id);
    const screen = text.trim() === '' ? null : await tarvik.terminal.screen(id).catch(() => null);
    const shell = this.terminals.shell(id);
    const message = shell?.agent && screen && inputHolds(screen.lines, text) ? text : '';
    if (!shell || shell.message === message) return;
    shell.message = message;
    this.sections.persistLayout();
  }
}
