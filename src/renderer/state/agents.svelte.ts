/** Coding agents in shells, and chats with them. */
import { TerminalState } from './terminals.svelte.ts';

export class AgentState extends TerminalState {
  /** The chat in front of the panes. */
  activeChatId = $state<string | null>(null);
  /** The worktrees whose agent is still to be resumed in this launch. */
  readonly resumeOwed = new Set<string>();

  leaveChat(): void {
    this.activeChatId = null;
  }

  isChatTerminal(id: string): boolean {
    return false;
  }

  /** Opens the agent that a worktree starts with; answers whether it did. */
  async openWorktreeAgent(root: string): Promise<boolean> {
    return false;
  }

  async showWorktreeTerminal(worktree: { path: string }): Promise<void> {}
}
