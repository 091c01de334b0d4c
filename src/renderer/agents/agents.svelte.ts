/** Coding agents in shells, and chats with them. */

export class Agents {
  /** The worktrees whose agent is still to be resumed in this launch. */
  readonly resumeOwed = new Set<string>();

  /** The agents found on this machine; null until the first answer. */
  installedAgents = $state.raw<string[] | null>(null);
  /** The shells whose agent takes up its conversation after a restart. */
  resumingShells = $state.raw<ReadonlySet<string>>(new Set());

  async refreshInstalledAgents(): Promise<void> {
    this.installedAgents = await tarvik.agents.installed();
  }

  /** Opens the agent that a worktree starts with; answers whether it did. */
  async openWorktreeAgent(root: string): Promise<boolean> {
    return false;
  }

  async showWorktreeTerminal(worktree: { path: string }): Promise<void> {}
}
