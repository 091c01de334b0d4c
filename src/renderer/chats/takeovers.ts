/** Takes a conversation out of the shells of a worktree into a chat: the way back is in carrying.ts. */
import { inputHolds } from '../../shared/agent-input.ts';
import { isChatEngine, isSessionId } from '../../shared/chats.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { AgentScreens } from '../agents/agent-screens.svelte.ts';
import { type Agents, OPEN_ELSEWHERE } from '../agents/agents.svelte.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { unsentIn } from '../terminals/sessions.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { worktreeTitle } from '../worktrees/project-list.ts';
import type { Worktrees } from '../worktrees/worktrees.svelte.ts';
import type { Carrying } from './carrying.ts';
import type { Chats } from './chats.svelte.ts';

const AGENT_WORKS = 'The agent is still working. Try again when it stops.';

/** A conversation that shells of a worktree are in, or were. */
type Found = { agent: 'claude' | 'codex'; session: string; title: string | null; shells: readonly Shell[] };

export class Takeovers {
  constructor(
    private notice: Notice,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
    private screens: AgentScreens,
    private chats: Chats,
    private carrying: Carrying,
  ) {}

  /**
   * Takes the conversation of a worktree into a chat: that of a shell, or the newest one.
   * @param id the shell that one looks at
   */
  async intoChat(worktree: WorktreeRow, id: string | null): Promise<void> {
    await Promise.all([this.agents.refreshInstalledAgents().catch(() => {}), this.terminals.look()]);
    const shell = this.terminals.shell(id);
    const row = (shell && this.worktrees.worktreeHolding(shell.cwd)) ?? worktree;
    const found = await this.#find(row, shell && isChatEngine(shell.awaitedAgent) ? shell : null);
    if (!found) return;
    const { agent, session, shells } = found;
    if (await this.#works(shells)) return this.notice.refuse(AGENT_WORKS);
    if (shells.length === 0) {
      const chat = this.chats.all.find((known) => known.session === session);
      if (chat) return this.chats.open(chat);
      const live = await tarvik.agents.liveSessions().catch((): string[] => []);
      // Its shell may be about to start.
      const isTaken = live.includes(session) || this.agents.claims.holds(session);
      return isTaken ? this.notice.refuse(OPEN_ELSEWHERE) : this.#take(found, row);
    }
    const title = worktreeTitle(row);
    const open =
      agent === 'claude'
        ? `Claude Code is still open on this conversation in ${title}. Its tab closes`
        : `Codex is still open in ${title}. ${shells.length === 1 ? 'Its tab closes' : 'Its tabs close'}`;
    this.notice.ask({
      question: {
        message: 'Continue in a chat?',
        detail: `${open}, so the conversation goes on in one place.`,
        confirm: 'Continue in Chat',
      },
      agents: shells.map(() => agent),
      harmless: true,
      close: async () => {
        // It may have been given something to do while the question stood.
        if (await this.#works(shells)) this.notice.refuse(AGENT_WORKS);
        else await this.#take(found, row);
      },
    });
  }

  async #find(row: WorktreeRow, shell: Shell | null): Promise<Found | null> {
    const { installedAgents } = this.agents;
    const hasClaude = installedAgents?.includes('claude') ?? false;
    if (shell ? shell.awaitedAgent === 'codex' : !hasClaude) return this.#findCodex(row, shell);
    if (!(await this.chats.canStart('claude'))) return null;
    const sessions = await tarvik.agents.claudeSessions(row.path).catch(() => []);
    const pid = shell?.agentPid ?? null;
    const now = pid === null ? null : await tarvik.agents.claudeSession(pid).catch(() => null);
    const session = now?.id ?? shell?.conversation ?? shell?.resuming?.session ?? sessions[0]?.id;
    // An agent that nobody has talked to is in one that does not exist yet.
    if (!isSessionId(session) || !(await tarvik.agents.hasConversation(session).catch(() => false))) {
      if (!shell && installedAgents?.includes('codex')) return this.#findCodex(row, null);
      this.notice.refuse(`No Claude conversation in ${worktreeTitle(row)} yet.`);
      return null;
    }
    const awaiting = this.agents.claims.shellOf(session);
    const isIn = (other: Shell) => other === shell || other.conversation === session || other.id === awaiting;
    const shells = this.terminals.shells.filter(isIn);
    return { agent: 'claude', session, title: sessions.find(({ id }) => id === session)?.title ?? null, shells };
  }

  async #findCodex(row: WorktreeRow, shell: Shell | null): Promise<Found | null> {
    if (!(await this.chats.canStart('codex'))) return null;
    const shells = shell ? [shell] : this.terminals.agentsOn(row).filter(({ agent }) => agent === 'codex');
    // One that came from a chat is listed in the folder of that.
    const chat = this.chats.all.find((known) =>
      shells.length > 0
        ? shells.some(({ id }) => id === this.carrying.placeOf(known)?.shell)
        : known.agent === 'codex' && known.carried === row.path,
    );
    const pid = shell?.agentPid ?? null;
    const now = pid === null ? null : await tarvik.agents.codexSession(pid).catch(() => null);
    const session = now ?? shell?.conversation ?? shell?.resuming?.session ?? chat?.session;
    if (session) {
      const itsShell = shell?.id ?? (chat && this.carrying.placeOf(chat)?.shell);
      const title = chat?.title ?? null;
      return { agent: 'codex', session, title, shells: shells.filter(({ id }) => id === itsShell) };
    }
    const latest = await tarvik.chatAgent.codexLatest(row.path).catch(() => null);
    const isOfAnother = (other: Shell) => shell !== null && other !== shell && other.conversation === latest?.session;
    if (!latest || !isSessionId(latest.session) || this.terminals.shells.some(isOfAnother)) {
      this.notice.refuse(`No Codex conversation in ${worktreeTitle(row)} yet.`);
      return null;
    }
    // One that has told of none may be in it.
    const mayBeIn = shells.filter(({ conversation }) => conversation === null || conversation === latest.session);
    return { agent: 'codex', session: latest.session, title: latest.title || null, shells: mayBeIn };
  }

  /** Whether an agent has something under way, as its screen says now; one that asks something has, too. */
  async #works(shells: readonly Shell[]): Promise<boolean> {
    if (shells.length > 0) await this.screens.read();
    return shells.some(({ screen, isResting }) => screen !== null && !isResting);
  }

  /** What somebody has begun to write to the agent comes along. */
  async #unsentIn(shells: readonly Shell[]): Promise<string> {
    for (const { id } of shells) {
      const text = unsentIn(id)?.text.trim();
      if (text && inputHolds((await tarvik.terminal.screen(id)).lines, text)) return text;
    }
    return '';
  }

  async #take({ agent, session, title, shells }: Found, row: WorktreeRow): Promise<void> {
    const draft = await this.#unsentIn(shells);
    const conversation = { agent, session, title: title ?? worktreeTitle(row), folder: row.path, draft };
    await this.chats.takeOver(conversation, () => this.terminals.endTerminals(shells.map(({ id }) => id)));
  }
}
