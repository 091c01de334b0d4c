/** The comments on changes: where they can go, on their way, and back to the lines they are about. */
import { agentById, AGENTS } from '../../shared/agents.ts';
import type { AgentScreens } from '../agents/agent-screens.svelte.ts';
import { type AgentTyping, HAND_OFF_MS } from '../agents/agent-typing.svelte.ts';
import type { Agents } from '../agents/agents.svelte.ts';
import type { Subagents } from '../agents/subagents.svelte.ts';
import type { IconName } from '../components/icons.ts';
import type { Diffs } from '../diffs/diffs.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { Worktrees } from '../worktrees/worktrees.svelte.ts';
import { agentLabels, type LineNote, reviewMessage } from './line-notes.ts';
import { ReviewNotes } from './review-notes.svelte.ts';

/** Where comments can go: an agent's shell, or an agent still to be started. */
type ReviewTarget = {
  key: string;
  shell: string | null;
  agent: string;
  icon: IconName;
  name: string;
  label: string;
  hint: string;
};

export class Comments {
  readonly notes = new ReviewNotes();
  /** A diff brings this note into sight when it draws it. */
  shown = $state<string | null>(null);

  constructor(
    private notice: Notice,
    private folder: Folder,
    private git: Git,
    private documents: Documents,
    private saving: Saving,
    private diffs: Diffs,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
    private screens: AgentScreens,
    private typing: AgentTyping,
    private subagents: Subagents,
  ) {
    worktrees.displaced.add(({ from, to, isGone }) => isGone || this.notes.moveRoot(from, to));
    worktrees.replaced.add((folder) => this.notes.forget(folder));
    folder.moved.add(({ root }) => {
      this.#projectAgent = null;
      if (root !== null) void this.#learnAgent(folder.here);
    });
  }

  /** The agent that this project usually works with. */
  #projectAgent = $state<string | null>(null);

  async #learnAgent(here: typeof tarvik): Promise<void> {
    const config = await here.worktrees.config().catch(() => null);
    if (here === this.folder.here) this.#projectAgent = config?.agent ?? null;
  }

  /** Those of the checkout on screen. */
  readonly here = $derived.by(() => this.notes.of(this.folder.workspace?.rootPath));

  /** The agents at work in this checkout, else those that could be started there. */
  readonly reviewTargets = $derived.by((): ReviewTarget[] => {
    const row = this.worktrees.activeWorktree;
    if (!row) return [];
    const shells = this.terminals.agentsOn(row);
    if (shells.length > 0) {
      const kinds = shells.map(({ agent }) => facts(agent));
      const labels = agentLabels(kinds.map(({ name }) => name));
      return shells.map(({ id }, at) => ({
        key: id,
        shell: id,
        ...kinds[at]!,
        label: labels[at]!,
        hint: this.#hint(id),
      }));
    }
    const first = this.#projectAgent;
    const installed = this.agents.installedAgents ?? AGENTS.map(({ id }) => id);
    return installed
      .toSorted((a, b) => Number(b === first) - Number(a === first))
      .map(facts)
      .map((agent) => ({ key: `new:${agent.agent}`, shell: null, ...agent, label: `New ${agent.name}`, hint: '' }));
  });

  #hint(shell: string): string {
    const screen = this.terminals.shell(shell)?.screen;
    if (screen?.question) return 'asks you';
    return screen?.working ? 'working' : screen?.latest || 'idle';
  }

  /** Hands all comments of this checkout to an agent as one message; false keeps them. */
  async sendReview({ name, agent, shell: chosen }: ReviewTarget, overall: string): Promise<boolean> {
    const root = this.folder.workspace?.rootPath;
    const row = this.worktrees.activeWorktree;
    const notes = this.here;
    if (root === undefined || !row || notes.length === 0 || this.notes.sending.has(root)) return false;
    this.notes.setSending(root, true);
    const asked = performance.now();
    try {
      if (this.saving.autoSave) await this.saving.saveAll();
      const shell = chosen ?? (await this.agents.startAgentIn(row, agent));
      if (shell === null) {
        this.notice.refuse(`${name} could not be started. The comments are kept.`);
        return false;
      }
      await this.agents.revealAgentShell(shell, asked);
      // What was read last may be from before somebody went to one of its helpers.
      await this.screens.read();
      if (this.screens.views.has(shell) && !(await this.subagents.openSubagentInTerminal(shell, null, asked)))
        return false;
      if ((await this.typing.handToAgent(shell, reviewMessage(notes, overall), 2 * HAND_OFF_MS)) !== 'sent') {
        this.notice.refuse(`${name} never took the comments. They are kept.`);
        return false;
      }
      this.notes.taken(root, notes, overall);
      this.notice.flash(`Sent ${notes.length === 1 ? 'a comment' : `${notes.length} comments`} to ${name}`);
      return true;
    } finally {
      this.notes.setSending(root, false);
    }
  }

  discardReview(): void {
    const notes = this.here;
    if (notes.length === 0) return;
    this.notice.ask({
      question: {
        message: notes.length === 1 ? 'Discard the comment?' : `Discard ${notes.length} comments?`,
        detail: 'They have not been sent to an agent.',
        confirm: 'Discard',
      },
      agents: [],
      close: () => this.notes.remove(notes.map((note) => note.id)),
    });
  }

  /** Opens the diff that a comment was left on; the file itself when it has no change any more. */
  async showReviewNote({ id, path, source, start }: LineNote): Promise<void> {
    this.shown = id;
    if (source !== 'work' && source !== 'staged') return this.diffs.openCommitDiff(source, path);
    const isStaged = this.git.here.status?.staged.some((change) => change.path === path) ?? false;
    const isChanged = this.git.here.status?.unstaged.some((change) => change.path === path) ?? false;
    if (isStaged || isChanged) return this.diffs.openDiff(path, isStaged && (source === 'staged' || !isChanged));
    this.shown = null;
    const root = this.git.here.status?.root;
    if (root) await this.documents.openFile(`${root}/${path}`, { line: start });
  }
}

function facts(id: string): Pick<ReviewTarget, 'agent' | 'name' | 'icon'> {
  const agent = agentById(id);
  return { agent: id, name: agent?.name ?? 'Agent', icon: (agent?.icon as IconName | undefined) ?? 'terminal' };
}
