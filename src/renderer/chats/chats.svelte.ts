/** The chats with coding agents, in front of the panes. */
import type { Docks } from '../docks/docks.svelte.ts';
import type { Panes } from '../panes/panes.svelte.ts';

export class Chats {
  constructor(
    private panes: Panes,
    private docks: Docks,
  ) {}

  async toggleChats(): Promise<void> {
    if (this.panes.activeChatId !== null) return this.docks.toggle('worktrees');
    this.docks.show('worktrees');
    await this.showChats();
  }

  async showChats(): Promise<void> {}

  /** Carries the conversation of a worktree's agent, or of the one in a shell, into a chat. */
  async continueInChat(worktree: { path: string }, terminalId: string | null): Promise<void> {}
}
