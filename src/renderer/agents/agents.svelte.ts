/**
 * Coding agents in the shells of worktrees: which are installed, how one is started or goes on, and how its shell
 * comes to the front. An agent needs a terminal and the developer's own environment: so it is typed into a login
 * shell, and never started by itself.
 */
import type { ClaudeSession } from '../../shared/agent-sessions.ts';
import { agentById } from '../../shared/agents.ts';
import { Turns } from '../../shared/turns.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Asked } from '../keyboard/keyboard.svelte.ts';
import { findItem, hasItem, insertItem, type LayoutNode, pruneItems, setActive } from '../panes/layout-tree.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import { firstPrompt } from '../terminals/first-prompt.ts';
import { noAgentComes, startAgentInShell } from '../terminals/sessions.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import { isSessionId } from '../terminals/stored-shells.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { rowsOf } from '../worktrees/row-order.ts';
import { worktreeTitle } from '../worktrees/project-list.ts';
import type { Worktrees } from '../worktrees/worktrees.svelte.ts';
import { Claims } from './claims.ts';
import { type LaunchChoice, launchLine } from './launch-line.ts';
import { RESUMABLE_AGENT, resumeLine, startLine, worktreeOpening } from './resuming.ts';

/** By then an agent that was to go on with its conversation runs, and a look tells. */
const STARTED_MS = 1_500;
/** One that has not come by then has said why, which must not stay hidden. */
const FAILED_MS = 4_000;
/** After so long it is no longer waited for. */
const RESUME_VEIL_MS = 12_000;
const MAX_COLUMNS = 3;
export const OPEN_ELSEWHERE = 'That conversation is still open in another terminal.';

type NewAgentShell = {
  background?: boolean;
  /** The conversation that its agent goes on with; it was claimed. */
  session?: string | null;
  asked?: Asked;
};

export class Agents {
  /** Somebody wants to see the checkout that holds a folder; settled when the window stands there. */
  readonly visited = new Listeners<[folder: string, asked: Asked], Promise<void>>();
  /** Somebody wants to see an agent that works in a chat, by its shell. */
  readonly chatWanted = new Listeners<[shell: string]>();
  /** Somebody wants to go on with a conversation that no shell has; answers whether it is shown. */
  readonly conversationWanted = new Listeners<[session: string], boolean>();
  /** The agents found on this machine; null until the first answer. */
  installedAgents = $state.raw<string[] | null>(null);

  readonly claims: Claims;
  /** Worktrees that were given their agent in this launch: another one in the same folder has yet to have its own. */
  readonly #opened = new Set<string>();
  readonly #openings = new Turns();
  /** Agents that ran though nobody had found them: they are looked for once. */
  readonly #sought = new Set<string>();

  constructor(
    private notice: Notice,
    private sections: Sections,
    private panes: Panes,
    private worktrees: Worktrees,
    private terminals: Terminals,
  ) {
    this.claims = new Claims(terminals);
    terminals.surveyed.add(() => {
      // Somebody has installed it since, and starts it by hand.
      const found = terminals.withAgents.find(({ agent }) => this.isMissing(agent) && !this.#sought.has(agent));
      if (!found) return;
      this.#sought.add(found.agent);
      void this.refreshInstalledAgents(found.agent).catch(() => {});
    });
  }

  /** @param wanted one that is missing is looked for wherever a new shell would find it */
  async refreshInstalledAgents(wanted = ''): Promise<void> {
    this.installedAgents = await tarvik.agents.installed();
    if (this.isMissing(wanted)) this.installedAgents = await tarvik.agents.installed(true);
  }

  /** Until that is known, every agent counts as there. */
  isMissing(agent: string): boolean {
    return agent !== '' && this.installedAgents?.includes(agent) === false;
  }

  /** The agents that run in the shells of a worktree, each kind once. */
  agentsIn(row: { path: string }): string[] {
    return [...new Set(this.terminals.agentsOn(row).map(({ agent }) => agent))];
  }

  /**
   * Types a line into a new shell of a worktree's own section, as soon as that has a prompt. Answers the shell's id
   * at once, or null.
   */
  async typeIntoNewShell(
    worktree: WorktreeRow,
    line: string,
    agent: string,
    { background = false, session = null, asked }: NewAgentShell = {},
  ): Promise<string | null> {
    const { path } = worktree;
    const title = `${worktreeTitle(worktree)} ${agentById(agent)?.name ?? agent}`;
    const resuming = { cwd: path, title, agent, session, ...(session === null && { starts: line }) };
    const target = { root: path, cwd: path, title, background, asked, awaitsCommand: true, resuming };
    const id = await this.terminals.newTerminal(target);
    if (session !== null) this.claims.hand(session, id);
    if (id === null) return null;
    if (session === null) void this.startIn(id, line);
    else {
      const goesOn = firstPrompt(id).then(() => this.goOnIn(id, session, line));
      void goesOn.then((goesOn) => goesOn || this.notice.refuse(OPEN_ELSEWHERE));
    }
    return id;
  }

  /** Starts a new agent in a shell that was made for it, as soon as that has a prompt. */
  async startIn(shell: string, line: string): Promise<void> {
    await firstPrompt(shell);
    this.#start(shell, line, null);
  }

  /**
   * Runs what goes on with a claimed conversation, in the shell that was made for it. Where another program is in it the
   * shell stays at its prompt: then it answers false.
   */
  async goOnIn(shell: string, session: string, line: string): Promise<boolean> {
    // After a crash the agents of the last launch are still ending; and another window may be about to do the same.
    const isFree = await tarvik.agents.isFree(session).catch(() => false);
    // Since it was closed, its conversation may go on elsewhere.
    if (!this.terminals.shell(shell)) return true;
    if (!isFree) {
      this.claims.hand(session, null);
      this.stay(shell);
      return false;
    }
    this.#start(shell, line, session);
    return true;
  }

  #start(shell: string, line: string, session: string | null): void {
    startAgentInShell(shell, line);
    // Together with that: it is never typed twice.
    this.terminals.comesBack(shell, 'agent');
    this.awaitIn(shell, session);
  }

  /** Its command was typed. */
  awaitIn(shell: string, session: string | null): void {
    if (session !== null) this.claims.hand(session, shell);
    setTimeout(() => void this.terminals.look(), STARTED_MS);
    const unveil = () => this.terminals.resumed(shell);
    const unveilFailed = async () => void ((await tarvik.terminal.writeToReader(shell, '', '')) && unveil());
    setTimeout(unveilFailed, FAILED_MS);
    setTimeout(unveil, RESUME_VEIL_MS);
  }

  /** No agent goes on in a shell that waited for one. */
  stay(shell: string): void {
    noAgentComes(shell);
    this.terminals.resumed(shell);
  }

  /** Starts an agent in a worktree, the project's own unless another is named. */
  async startAgentIn(worktree: WorktreeRow, id?: string, launch?: LaunchChoice): Promise<string | null> {
    const asked = performance.now();
    const agent = agentById(id ?? (await this.#projectAgent()));
    if (!agent) {
      this.notice.refuse('No agent is chosen for this project.');
      return null;
    }
    const shell = await this.typeIntoNewShell(worktree, launchLine(agent, launch), agent.id, { asked });
    if (shell !== null) {
      this.notice.flash(`Started ${agent.name} in ${worktreeTitle(worktree)}`);
      void this.worktrees.refreshWorktrees();
    }
    return shell;
  }

  async #projectAgent(): Promise<string> {
    return (await tarvik.worktrees.config()).agent;
  }

  /** Goes on with an earlier conversation of a worktree; one that runs is not begun twice, for it would split. */
  async resumeClaudeSession(worktree: WorktreeRow, { id, title }: ClaudeSession): Promise<void> {
    if (!isSessionId(id)) return;
    const asked = performance.now();
    // What was listed a moment ago may have ended, or been picked already.
    const [live] = await Promise.all([tarvik.agents.liveSessions().catch((): string[] => []), this.terminals.look()]);
    if (live.includes(id) || !this.claims.claim(id)) {
      if (this.conversationWanted.tell(id).includes(true)) return;
      this.notice.flash(`"${title}" is still running.`);
      const holder = this.terminals.withAgents.find(({ conversation }) => conversation === id);
      const shell = holder?.id ?? this.claims.shellOf(id);
      return shell === null ? this.visit(worktree.path, asked) : this.revealAgentShell(shell, asked);
    }
    const shell = await this.typeIntoNewShell(worktree, resumeLine(id), RESUMABLE_AGENT, { session: id, asked });
    if (shell === null) return;
    await this.revealAgentShell(shell, asked);
    this.notice.flash(`Resumed "${title}" in ${worktreeTitle(worktree)}`);
    void this.worktrees.refreshWorktrees();
  }

  /** Opens the agent that a worktree starts with, once in a launch; answers whether it did. */
  async openWorktreeAgent(root: string): Promise<boolean> {
    if (this.#opened.has(root) || this.#opened.has(this.#recordOf(root))) return false;
    // Its record may not have been read yet.
    this.#opened.add(root);
    const isOpen = await this.#openings.next(() => this.#openAgent(root)).catch(() => false);
    this.#opened.delete(root);
    if (isOpen || root === this.sections.activeRoot) this.#opened.add(this.#recordOf(root));
    return isOpen;
  }

  #recordOf(root: string): string {
    return this.worktrees.rows.find(({ path }) => path === root)?.record ?? root;
  }

  async #openAgent(root: string): Promise<boolean> {
    const find = () => this.worktrees.rows.find(({ path }) => path === root);
    if (!find()) await this.worktrees.refreshWorktrees();
    const row = find();
    if (!row || row.prunable || this.agentsIn(row).length || !(await tarvik.agents.worktreeAgent())) return false;
    const installed = await tarvik.agents.installed();
    const [newest] = installed.includes(RESUMABLE_AGENT) ? await tarvik.agents.claudeSessions(root) : [];
    const chosen = await this.#projectAgent();
    // An agent that moved goes on elsewhere, though its conversation began here.
    const live = newest !== undefined && (newest.live || this.claims.all.has(newest.id));
    const opening = worktreeOpening(newest && { id: newest.id, live }, installed, chosen);
    const agent = opening && agentById(opening.agent);
    // Of another project the window knows neither the checkouts nor the agent.
    if (!agent || this.agentsIn(row).length || !find()) return false;
    if (opening.session !== null && !this.claims.claim(opening.session)) return false;
    const { session } = opening;
    const line = session === null ? startLine(agent) : resumeLine(session);
    return (await this.typeIntoNewShell(row, line, agent.id, { background: true, session })) !== null;
  }

  // Shells in front

  /** A worktree's agent, or else its oldest shell, or a new one. */
  async showWorktreeTerminal(worktree: WorktreeRow, asked: Asked = performance.now()): Promise<void> {
    const { activeRoot } = this.sections;
    const shell = await this.#shellOf(worktree, asked);
    if (shell !== null && activeRoot === this.sections.activeRoot) this.#bring(shell, asked);
  }

  /** The same, before the window goes to that worktree: what is typed on the way is for what one sees there. */
  showAhead(root: string, worktree: WorktreeRow): void {
    const shell = this.#attachedTo(worktree);
    if (shell) this.#placeAhead(root, shell.id);
  }

  #placeAhead(root: string, id: string): void {
    const section = this.sections.byRoot.get(root);
    const [holder] = section ? findItem(section.tree, id) : [];
    if (!section || !holder) return this.sections.placeInSection(root, { kind: 'terminal', id });
    this.sections.amend(root, { tree: setActive(section.tree, holder.group.id, id), focusedGroupId: holder.group.id });
  }

  /** Its agent's shell, else its oldest. */
  #attachedTo(worktree: WorktreeRow): Shell | undefined {
    return this.terminals.agentsOn(worktree)[0] ?? this.terminals.on(worktree)[0];
  }

  async #shellOf(worktree: WorktreeRow, asked: Asked): Promise<string | null> {
    const { path } = worktree;
    const found = this.#attachedTo(worktree);
    if (found) return found.id;
    const id = await this.terminals.newTerminal({ root: path, cwd: path, title: worktreeTitle(worktree), asked });
    void this.worktrees.refreshWorktrees();
    return id;
  }

  /** An agent's shell, wherever it is, with the checkout it works in. */
  async revealAgentShell(id: string, asked: Asked = performance.now()): Promise<void> {
    const shell = this.terminals.shell(id);
    if (!shell) return;
    if (this.terminals.isChatTerminal(id)) return void this.chatWanted.tell(id);
    const root = this.worktrees.worktreeHolding(shell.cwd)?.path;
    // Its tab goes ahead: a worktree that opens empty would be given another shell, and what is typed on the way is for it.
    if (root !== undefined && root !== this.sections.activeRoot) this.#placeAhead(root, id);
    await this.visit(shell.cwd, asked);
    // It may have ended on the way.
    if (!this.terminals.shell(id)) return;
    this.sections.removeEverywhere(id, this.sections.activeRoot);
    this.#bring(id, asked);
  }

  /** Brings the window to the checkout that holds a folder. */
  async visit(folder: string, asked: Asked = performance.now()): Promise<void> {
    await Promise.all(this.visited.tell(folder, asked));
  }

  #bring(id: string, asked: Asked): void {
    const [holder] = findItem(this.sections.layout, id);
    if (!holder) this.sections.removeEverywhere(id);
    const pane = holder?.group.id ?? null;
    const item = { kind: 'terminal', id } as const;
    if (!this.panes.placeAside(asked, pane, item)) this.panes.placeItem(pane, item, undefined, asked);
  }

  /** Every worktree of the repository in a pane of its own, in the order of the panel. */
  async watchAllWorktrees(): Promise<void> {
    const project = this.worktrees.projectRows.find(({ live }) => live);
    const listed = project ? this.worktrees.blocksOf(project).flatMap(rowsOf) : [];
    const rows = listed.filter(({ prunable, summary }) => !prunable && summary);
    if (rows.length < 2) {
      this.notice.refuse('There is only one worktree, so there is nothing to put beside it.');
      return;
    }
    const columns = Math.min(rows.length, MAX_COLUMNS);
    this.panes.applyGrid(Math.ceil(rows.length / columns), columns);
    const panes = this.sections.paneGroups.map(({ id }) => id);
    const shown = rows.slice(0, panes.length).map((row, at) => {
      return { row, pane: panes[at]!, shell: this.#attachedTo(row)?.id };
    });
    const shells = new Set(shown.flatMap(({ shell }) => shell ?? []));
    for (const shell of shells) if (!hasItem(this.sections.layout, shell)) this.sections.removeEverywhere(shell);
    // All at once: a pane that loses its only shell on the way would close.
    const cleared = pruneItems(this.sections.layout, ({ id }) => !shells.has(id));
    const place = (tree: LayoutNode, { pane, shell }: (typeof shown)[number]) =>
      shell === undefined ? tree : insertItem(tree, pane, { kind: 'terminal', id: shell });
    this.sections.setLayout(shown.reduce(place, cleared));
    const root = this.sections.activeRoot;
    for (const { row, pane, shell } of shown) {
      if (!shell) await this.terminals.newTerminal({ root, pane, cwd: row.path, title: worktreeTitle(row) });
    }
    void this.worktrees.refreshWorktrees();
  }
}
