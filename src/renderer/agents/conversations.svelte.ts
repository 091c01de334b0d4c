/** The conversation that each shell is in, and how those of the last launch go on. */
import { untrack } from 'svelte';
import { SvelteSet } from 'svelte/reactivity';
import type { ClaudeSession } from '../../shared/agent-sessions.ts';
import { agentById } from '../../shared/agents.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { shellIds } from '../panes/stored-layout.ts';
import { Listeners } from '../state/listeners.ts';
import { readText, writeText } from '../state/storage.ts';
import { firstPrompt } from '../terminals/first-prompt.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import { goesOn, isSessionId, type Step, type StoredShell } from '../terminals/stored-shells.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { Worktrees } from '../worktrees/worktrees.svelte.ts';
import type { Agents } from './agents.svelte.ts';
import {
  codexResumeLine,
  inMode,
  newestFree,
  nextAgentShells,
  readResumeList,
  RESUMABLE_AGENT,
  RESUME_KEY,
  resumeLine,
} from './resuming.ts';

/** Shells that come back together ask for the conversations of their folder once. */
const KNOWN_MS = 5_000;

export class Conversations {
  /** Where the agents in the shells say that they work. */
  readonly located = new Listeners<[folders: ReadonlyMap<Shell, string>]>();
  /** A worktree was to go on with its conversation, and nothing could be resumed. */
  readonly abandoned = new Listeners<[root: string]>();

  /** By shell: the worktree in which its agent is to be resumed after a restart. */
  #agentShells: ReadonlyMap<string, string> = new Map();
  /** Worktrees whose agent ran at the end of the last launch: those whose shells come back, and those without any. */
  readonly #restoreOwed: Set<string>;
  readonly #resumeOwed: Set<string>;
  #resuming = false;
  /** As last read: more may come while an agent is resumed. */
  #rows: readonly WorktreeRow[] = [];
  #stored: string | null = null;
  readonly #known = new Map<string, Promise<ClaudeSession[]>>();

  constructor(
    private sections: Sections,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
  ) {
    const held = (root: string) => shellIds(sections.byRoot.get(root)!.tree);
    const hasAgent = (id: string) => {
      const shell = terminals.pendingShells.get(id) ?? terminals.shell(id)?.resuming;
      return Boolean(shell && goesOn(shell));
    };
    this.#restoreOwed = new Set([...sections.byRoot.keys()].filter((root) => held(root).some(hasAgent)));
    const listed = readResumeList(readText(RESUME_KEY));
    this.#resumeOwed = new SvelteSet(listed.filter((path) => !this.#restoreOwed.has(path)));

    terminals.surveyed.add(() => this.#afterSurvey());
    terminals.restored.add((id, shell) => this.#goOn(id, shell));
    worktrees.displaced.add(({ from, to, isGone }) => {
      for (const owed of isGone ? [] : [this.#restoreOwed, this.#resumeOwed]) if (owed.delete(from)) owed.add(to);
    });
    worktrees.replaced.add((folder) => this.forget(folder));
    terminals.closed.add((id) => {
      if (!this.#agentShells.has(id)) return;
      this.#agentShells = new Map([...this.#agentShells].filter(([other]) => other !== id));
      this.#storeResumeList();
    });
  }

  start(): void {
    $effect.root(() => this.#followRows());
  }

  #followRows(): void {
    $effect(() => {
      const rows = [this.worktrees.rows, ...this.worktrees.otherRows.values()].flat();
      untrack(() => void this.#resumeOwedIn(rows));
    });
  }

  /** Whether a worktree still waits for its agent of the last launch. */
  owes(root: string): boolean {
    return this.#resumeOwed.has(root);
  }

  /** A worktree made later in the same folder is a new one: nothing goes on there. */
  forget(root: string): void {
    this.#restoreOwed.delete(root);
    this.#resumeOwed.delete(root);
    this.#agentShells = new Map([...this.#agentShells].filter(([, worktree]) => worktree !== root));
    this.#storeResumeList();
  }

  // While agents run

  #afterSurvey(): void {
    const { shells, withAgents } = this.terminals;
    const holding = (folder: string) => this.worktrees.worktreeHolding(folder)?.path ?? null;
    this.#agentShells = nextAgentShells(this.#agentShells, shells, holding);
    this.#storeResumeList();
    for (const { id } of withAgents) this.terminals.resumed(id);
    void this.#read();
  }

  /** Asks the agents which conversation they are in, and where they work. */
  async #read(): Promise<void> {
    const folders = new Map<Shell, string>();
    const look = async (shell: Shell, pid: number) => {
      const session = await tarvik.agents.claudeSession(pid).catch(() => null);
      // It may have quit, and another have begun.
      if (!session || shell.agentPid !== pid) return;
      folders.set(shell, session.cwd);
      this.terminals.converses(shell, session.id);
    };
    const ask = async (shell: Shell, pid: number) => {
      const session = await tarvik.agents.codexSession(pid).catch(() => null);
      if (session && shell.agentPid === pid) this.terminals.converses(shell, session);
    };
    const withCodex = this.terminals.shells.filter(({ agent }) => agent === 'codex');
    await Promise.all([
      ...this.terminals.withClaude.map((shell) => look(shell, shell.agentPid)),
      ...withCodex.map((shell) => shell.agentPid !== null && ask(shell, shell.agentPid)),
    ]);
    this.located.tell(folders);
  }

  #storeResumeList(): void {
    const text = JSON.stringify([...new Set([...this.#agentShells.values(), ...this.#resumeOwed])].sort());
    if (text !== this.#stored && !this.sections.quitting && writeText(RESUME_KEY, text)) this.#stored = text;
  }

  // After a restart

  #conversationsIn(folder: string): Promise<ClaudeSession[]> {
    let known = this.#known.get(folder);
    if (!known) {
      known = tarvik.agents.claudeSessions(folder).catch(() => []);
      this.#known.set(folder, known);
      setTimeout(() => this.#known.delete(folder), KNOWN_MS);
    }
    return known;
  }

  /** Types into a shell that came back what its agent needs to go on; nothing when that goes on elsewhere. */
  async #goOn(id: string, shell: StoredShell): Promise<void> {
    if (shell.starts) return this.#begin(id, shell.starts, shell.awaits);
    if (!goesOn(shell) || shell.awaits === 'message') return this.agents.stay(id);
    if (shell.awaits === 'agent')
      return shell.session === null ? this.agents.stay(id) : this.agents.awaitIn(id, shell.session);
    const prompt = firstPrompt(id);
    const session = shell.session ?? (await this.#newestIn(shell.cwd));
    if (session === null || !this.agents.claims.claim(session, id)) return this.agents.stay(id);
    const isCodex = shell.agent === 'codex';
    const isBegun = isCodex || (await tarvik.agents.hasConversation(session).catch(() => true));
    const line = isCodex ? codexResumeLine(session) : await this.#lineOf(session);
    await prompt;
    await this.agents.goOnIn(id, session, isBegun ? line : agentById(RESUMABLE_AGENT)!.command);
  }

  /** A new agent of which the page or the program has not seen the beginning. */
  async #begin(id: string, line: string, awaits?: Step): Promise<void> {
    if (awaits === 'agent') this.agents.awaitIn(id, null);
    else if (awaits !== 'message') await this.agents.startIn(id, line);
  }

  /** It goes on as it was: nobody has looked at it yet. */
  async #lineOf(session: string): Promise<string> {
    return inMode(resumeLine(session), await tarvik.agents.modeOf(session).catch(() => null));
  }

  async #newestIn(folder: string): Promise<string | null> {
    const sessions = await this.#conversationsIn(folder);
    // An agent that moved has its conversation where it began: what is listed here does not tell whether that is live.
    const running = await tarvik.agents.liveSessions().catch(() => []);
    return newestFree(sessions, new Set([...running, ...this.agents.claims.all]));
  }

  async #resumeOwedIn(rows: readonly WorktreeRow[]): Promise<void> {
    this.#rows = rows.filter(({ prunable }) => !prunable);
    for (const { path } of this.#rows) if (this.#restoreOwed.delete(path)) void this.terminals.restoreShells(path);
    const next = () => this.#rows.find(({ path }) => this.#resumeOwed.has(path));
    if (this.#resuming || !next()) return;
    this.#resuming = true;
    try {
      for (let row = next(); row; row = next()) {
        this.#resumeOwed.delete(row.path);
        if (!(await this.#resumeIn(row))) this.abandoned.tell(row.path);
      }
    } finally {
      this.#resuming = false;
      this.#storeResumeList();
    }
  }

  async #resumeIn(row: WorktreeRow): Promise<boolean> {
    const [newest] = await this.#conversationsIn(row.path);
    const { claims } = this.agents;
    if (!newest || newest.live || !isSessionId(newest.id) || claims.all.has(newest.id)) return false;
    if (this.agents.agentsIn(row).length) return false;
    const { id: session } = newest;
    if (!claims.claim(session)) return false;
    return (
      (await this.agents.typeIntoNewShell(row, await this.#lineOf(session), RESUMABLE_AGENT, { session })) !== null
    );
  }
}
