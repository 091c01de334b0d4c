/**
 * Takes a conversation from a chat into the shell of a worktree and back. It goes on in one place at a time: two agents
 * would write into it and know nothing of each other.
 */
import { inputHolds } from '../../shared/agent-input.ts';
import { agentById } from '../../shared/agents.ts';
import { isChatEngine, isSessionId } from '../../shared/chats.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { AgentScreens } from '../agents/agent-screens.svelte.ts';
import type { Agents } from '../agents/agents.svelte.ts';
import type { Conversations } from '../agents/conversations.svelte.ts';
import { carryLine } from '../agents/launch-line.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { unsentIn } from '../terminals/sessions.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { folderName, worktreeTitle } from '../workspaces/project-list.ts';
import { rowsOf } from '../workspaces/row-order.ts';
import type { Worktrees } from '../workspaces/worktrees.svelte.ts';
import type { Chat } from './chat.svelte.ts';
import type { Chats } from './chats.svelte.ts';

const CHAT_WORKS = 'The chat is still working. Try again when it stops.';
const AGENT_WORKS = 'The agent is still working. Try again when it stops.';
const OPEN_ELSEWHERE = 'That conversation is still open in another terminal.';

/** Where a conversation goes on; without a shell as long as that is on its way. */
type Place = { folder: string; shell: string | null };

/** A conversation that shells of a worktree are in, or were. */
type Found = { agent: 'claude' | 'codex'; session: string; title: string | null; shells: readonly Shell[] };

export class Carrying {
  constructor(
    private notice: Notice,
    private folder: Folder,
    private keyboard: Keyboard,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
    private conversations: Conversations,
    private screens: AgentScreens,
    private chats: Chats,
  ) {
    conversations.located.add((folders) => this.#followShells([...folders.keys()]));
  }

  // Where a chat goes on

  /** The place of a carried chat's conversation; null when it goes on nowhere. */
  placeOf({ agent, session, carried }: Chat): Place | null {
    if (session === null || carried === null) return null;
    type Known = { agent: string | null; session: string | null; cwd: string };
    const isKnown = (known: Known) => known.session === session;
    // Not every agent tells what it is in, and none does at once.
    const mayBe = (known: Known) =>
      known.agent === agent && known.session === null && this.worktrees.onRow(known, carried);

    const shells = this.terminals.shells.map((shell) => {
      const { cwd, conversation } = shell;
      return { id: shell.id, known: shell.resuming ?? { agent: shell.agent, session: conversation, cwd } };
    });
    const shell = shells.find(({ known }) => isKnown(known)) ?? shells.find(({ known }) => mayBe(known));
    if (shell) return { folder: shell.known.cwd, shell: shell.id };
    const { claims } = this.agents;
    if (claims.holds(session)) return { folder: carried, shell: claims.shellOf(session) };
    // Right after a start its shell is not back yet.
    const pending = [...this.terminals.pendingShells.values()].some((known) => isKnown(known) || mayBe(known));
    return pending || this.conversations.owes(carried) ? { folder: carried, shell: null } : null;
  }

  /** The name of the worktree that a chat was carried to. */
  nameOf(chat: Chat): string | null {
    const folder = this.placeOf(chat)?.folder ?? chat.carried;
    if (folder === null) return null;
    const row = this.worktrees.worktreeHolding(folder);
    return row ? worktreeTitle(row) : folderName(folder);
  }

  /** Brings a carried conversation to the front. */
  async show(chat: Chat): Promise<void> {
    const place = this.placeOf(chat);
    if (place?.shell) await this.agents.revealAgentShell(place.shell);
    // Into an empty worktree the window would bring another agent: it follows the shell that is on its way.
    else if (chat.carried !== null && !this.agents.claims.holds(chat.session!)) await this.agents.visit(chat.carried);
  }

  /**
   * Goes on with a chat here once nobody is in its conversation any more. Answers whether it is back; until then it
   * belongs to the worktree.
   */
  async takeBack(chat: Chat): Promise<boolean> {
    const { carried, session } = chat;
    if (carried === null) return false;
    const isOver = async () => {
      const place = this.placeOf(chat);
      // No shell comes back where there is no folder.
      return place === null || (place.shell === null && !(await this.folder.exists(carried)));
    };
    if (!(await isOver())) return false;
    // What its agent says last belongs to the conversation.
    const isFree = session === null || (await tarvik.agents.isFree(session).catch(() => false));
    if (!isFree || chat.carried !== carried || !(await isOver())) return false;
    chat.carryTo(null);
    await chat.reload();
    return true;
  }

  /** Whoever types "claude --resume" into a shell takes the conversation along, and the chat's agent must not stay in it. */
  #followShells(shells: readonly Shell[]): void {
    for (const { id, conversation, cwd } of shells) {
      const chat = conversation === null ? undefined : this.chats.holding(conversation);
      if (!chat || chat.thread.busy || !this.terminals.shell(id) || this.terminals.isChatTerminal(id)) continue;
      chat.carryTo(this.worktrees.worktreeHolding(cwd)?.path ?? cwd);
      void tarvik.chatAgent.stop(chat.id);
    }
  }

  // Into a worktree

  /** The worktrees that a chat can go on in, as the panel lists them. */
  get targets(): WorktreeRow[] {
    const project = this.worktrees.projectRows.find(({ live }) => live);
    return project
      ? this.worktrees
          .blocksOf(project)
          .flatMap(rowsOf)
          .filter(({ prunable }) => !prunable)
      : [];
  }

  /** Goes on with a chat in a worktree, or shows where it goes on already. */
  async continueIn(chat: Chat, worktree: WorktreeRow): Promise<void> {
    if (this.placeOf(chat)) return this.show(chat);
    // The page may not have heard yet which conversation it is.
    if (chat.session === null) await chat.load();
    if (!chat.isDrawn || chat.session === null) return this.agents.visit(worktree.path);
    const asked = performance.now();
    const place = () => [this.chats.front?.id, this.folder.workspace?.rootPath].join();
    const from = place();
    const shell = await this.begin(chat, worktree);
    if (shell === null) return;
    // Its agent may have taken its time to leave the chat: whoever does something else by now goes on with that.
    if (from === place() && !this.keyboard.hasGoneOn(asked)) await this.agents.revealAgentShell(shell);
    this.notice.flash(`Continued in ${worktreeTitle(worktree)}`);
    void this.worktrees.refreshWorktrees();
  }

  /** A chat that works cannot be carried: says so. */
  mayLeave(chat: Chat): boolean {
    if (chat.thread.busy) this.notice.refuse(CHAT_WORKS);
    return !chat.thread.busy;
  }

  /** Goes on with a chat in a new shell of a worktree, which is not shown yet. Answers that shell, or null. */
  async begin(chat: Chat, worktree: WorktreeRow): Promise<string | null> {
    const agent = agentById(chat.agent);
    if (!agent || !this.mayLeave(chat) || !(await this.chats.canStart(agent.id)) || !this.mayLeave(chat)) return null;
    const { session, carried, choices } = chat;
    if (session === null || !this.chats.all.includes(chat) || this.placeOf(chat)) return null;
    // Nobody talks to it here from now on, nor in any other shell.
    chat.carryTo(worktree.path);
    this.agents.claims.claim(session);
    const shell = (await this.#isLeft(chat, session))
      ? await this.agents.typeIntoNewShell(worktree, carryLine(agent, session, choices), agent.id, { session })
      : null;
    if (shell !== null) return shell;
    this.agents.claims.hand(session, null);
    chat.carryTo(carried);
    return null;
  }

  /** Ends the chat's agent, and waits until it has left the conversation. */
  async #isLeft(chat: Chat, session: string): Promise<boolean> {
    const left = await answered(() => tarvik.chatAgent.stop(chat.id));
    const isFree = left.ok && (await tarvik.agents.isFree(session).catch(() => false));
    if (!isFree) this.notice.refuse(left.ok ? OPEN_ELSEWHERE : left.error);
    return isFree;
  }

  // Into a chat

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
      return live.includes(session) ? this.notice.refuse(OPEN_ELSEWHERE) : this.#take(found, row);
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
    const shells = this.terminals.shells.filter((other) => other === shell || other.conversation === session);
    return { agent: 'claude', session, title: sessions.find(({ id }) => id === session)?.title ?? null, shells };
  }

  async #findCodex(row: WorktreeRow, shell: Shell | null): Promise<Found | null> {
    if (!(await this.chats.canStart('codex'))) return null;
    const shells = shell ? [shell] : this.terminals.agentsOn(row).filter(({ agent }) => agent === 'codex');
    // One that came from a chat is listed in the folder of that.
    const chat = this.chats.all.find((known) =>
      shells.length > 0
        ? shells.some(({ id }) => id === this.placeOf(known)?.shell)
        : known.agent === 'codex' && known.carried === row.path,
    );
    const session = shell?.conversation ?? shell?.resuming?.session ?? chat?.session;
    if (session) {
      const itsShell = shell?.id ?? (chat && this.placeOf(chat)?.shell);
      const title = chat?.title ?? null;
      return { agent: 'codex', session, title, shells: shells.filter(({ id }) => id === itsShell) };
    }
    const latest = await tarvik.chatAgent.codexLatest(row.path).catch(() => null);
    if (!latest || !isSessionId(latest.session)) {
      this.notice.refuse(`No Codex conversation in ${worktreeTitle(row)} yet.`);
      return null;
    }
    // Which of them is in it nobody can tell, but for those that were given another one.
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
