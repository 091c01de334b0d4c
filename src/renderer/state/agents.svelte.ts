/** Coding agents in shells, and chats with them. */
import { MentionState } from './mentions.svelte.ts';

export class AgentState extends MentionState {
  /** The chat in front of the panes. */
  activeChatId = $state<string | null>(null);
  /** The worktrees whose agent is still to be resumed in this launch. */
  readonly resumeOwed = new Set<string>();

  /** The agents found on this machine; null until the first answer. */
  installedAgents = $state.raw<string[] | null>(null);
  /** The shells whose agent takes up its conversation after a restart. */
  resumingShells = $state.raw<ReadonlySet<string>>(new Set());

  async refreshInstalledAgents(): Promise<void> {
    this.installedAgents = await tarvik.agents.installed();
  }

  /** The window is worked in again: asks once for what the slowed polls have passed over. */
  catchUp(): void {
    this.app.refreshGitSoon();
    if (this.terminals.length > 0) void this.refreshTerminalActivity();
    if (!this.isSideOpen('worktrees')) return;
    void this.app.refreshWorktrees();
    void this.app.refreshOtherWorkspaces();
  }

  leaveChat(): void {
    this.activeChatId = null;
  }

  async showChats(): Promise<void> {}

  /** Carries the conversation of a worktree's agent, or of the one in a shell, into a chat. */
  async continueInChat(worktree: { path: string }, terminalId: string | null): Promise<void> {}

  isChatTerminal(id: string): boolean {
    return false;
  }

  /** Opens the agent that a worktree starts with; answers whether it did. */
  async openWorktreeAgent(root: string): Promise<boolean> {
    return false;
  }

  async showWorktreeTerminal(worktree: { path: string }): Promise<void> {}
}
