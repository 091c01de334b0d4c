/** Takes a conversation out of the shells of a worktree into a chat: the way back is in carrying.ts. */
import { fieldHolds } from '../../shared/agent-input.ts';
import { isChatEngine, isSessionId } from '../../shared/chats.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { AgentScreens } from '../agents/agent-screens.svelte.ts';
import type { AgentTyping } from '../agents/agent-typing.svelte.ts';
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

const CONTROL_C = '\x03';
/** The first may only empty the input row. */
const MOST_PRESSES = 3;
const LOOK_MS = 150;
/** A busy machine takes its time. */
const LEAVING_MS = 5_000;
/** What Codex says as it leaves. In a narrow shell that is broken anywhere. */
const LEFT = /codexresume([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})/gi;

/** A conversation that shells of a worktree are in, or were. Without a session Codex alone knows it, in one shell. */
type Found = { agent: 'claude' | 'codex'; session: string | null; title: string | null; shells: readonly Shell[] };
type Known = Found & { session: string };

export class Takeovers {
  constructor(
    private notice: Notice,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
    private screens: AgentScreens,
    private typing: AgentTyping,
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
    const { agent, shells } = found;
    if (await this.#works(shells)) return this.#refuse(shells);
    if (isKnown(found) && shells.length === 0) {
      const chat = this.chats.all.find((known) => known.session === found.session);
      if (chat) return this.chats.open(chat);
      const live = await tarvik.agents.liveSessions().catch((): string[] => []);
      // Its shell may be about to start.
      const isTaken = live.includes(found.session) || this.agents.claims.holds(found.session);
      return isTaken ? this.notice.refuse(OPEN_ELSEWHERE) : this.#take(found, row, '');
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
        if (await this.#works(shells)) this.#refuse(shells);
        else if (isKnown(found)) await this.#take(found, row, await this.#unsentIn(shells));
        else await this.#takeFromCodex(shells[0]!, row);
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

  async #findCodex(row: WorktreeRow, front: Shell | null): Promise<Found | null> {
    if (!(await this.chats.canStart('codex'))) return null;
    const shells = front ? [front] : this.terminals.agentsOn(row).filter(({ agent }) => agent === 'codex');
    const sessions = await Promise.all(shells.map((shell) => this.#codexIn(shell)));
    if (shells.length === 1) {
      const [session] = sessions;
      const title = this.chats.all.find((chat) => chat.session === session)?.title ?? null;
      return { agent: 'codex', session: session ?? null, title, shells };
    }
    if (sessions.includes(null)) {
      this.notice.refuse(`Several Codex are open in ${worktreeTitle(row)}. Open the one that is to go on in a chat.`);
      return null;
    }
    // One that came from a chat is listed in the folder of that.
    const chat = this.chats.all.find(({ agent, carried, session }) =>
      shells.length > 0 ? session && sessions.includes(session) : agent === 'codex' && carried === row.path,
    );
    const latest = chat?.session ? chat : await tarvik.chatAgent.codexLatest(row.path).catch(() => null);
    if (!latest || !isSessionId(latest.session)) {
      this.notice.refuse(`No Codex conversation in ${worktreeTitle(row)} yet.`);
      return null;
    }
    const { session, title } = latest;
    return {
      agent: 'codex',
      session,
      title: title || null,
      shells: shells.filter((_, at) => sessions[at] === session),
    };
  }

  /** Null for one that shares its server with others: that tells nobody which of them is in what. */
  async #codexIn(shell: Shell): Promise<string | null> {
    const { agentPid } = shell;
    const now = agentPid === null ? null : await tarvik.agents.codexSession(agentPid).catch(() => null);
    const chat = this.chats.all.find((known) => this.carrying.placeOf(known)?.shell === shell.id);
    return now ?? shell.conversation ?? shell.resuming?.session ?? chat?.session ?? null;
  }

  /** Whether an agent has something under way, as its screen says now; one that asks something has, too. */
  async #works(shells: readonly Shell[]): Promise<boolean> {
    if (shells.length > 0) await this.screens.read();
    return shells.some(({ screen, isResting }) => screen !== null && !isResting);
  }

  #refuse(shells: readonly Shell[]): void {
    const jobs = shells.find(({ screen }) => screen?.jobs && !screen.working && !screen.question)?.screen?.jobs;
    const running = `The agent still runs ${jobs} in the background. Ask it to stop that first.`;
    this.notice.refuse(jobs ? running : AGENT_WORKS);
  }

  /** What somebody has begun to write to the agent comes along. */
  async #unsentIn(shells: readonly Shell[]): Promise<string> {
    for (const { id } of shells) {
      const { cols, lines } = await tarvik.terminal.screen(id);
      const text = fieldHolds(cols, lines, unsentIn(id).text).trim();
      if (text) return text;
    }
    return '';
  }

  async #take({ agent, session, title, shells }: Known, row: WorktreeRow, draft: string): Promise<void> {
    const conversation = { agent, session, title: title ?? worktreeTitle(row), folder: row.path, draft };
    await this.chats.takeOver(conversation, () => this.terminals.endTerminals(shells.map(({ id }) => id)));
  }

  /** Codex names its conversation as it leaves. Its tab closes only once that is found. */
  async #takeFromCodex(shell: Shell, row: WorktreeRow): Promise<void> {
    const { hasLeft, draft } = await this.typing.alone(shell.id, () => this.#endCodex(shell));
    const session = hasLeft ? (await this.#codexShows(shell)).left : null;
    const asked = session ? await tarvik.chatAgent.codexThreads([{ id: '', session }]).catch(() => []) : [];
    const thread = asked.find((found) => found.session === session);
    if (thread && session) {
      // Something else may go on behind it, which nobody has agreed to lose.
      const shells = shell.running === null ? [shell] : [];
      return this.#take({ agent: 'codex', session, title: thread.title || null, shells }, row, draft);
    }
    if (draft) tarvik.clipboard.writeText(draft);
    const kept = draft ? ' What was being written is in the clipboard.' : '';
    const why = hasLeft ? 'Codex has left no conversation there.' : 'Codex is still there, and its tab stays.';
    this.notice.refuse(`${why}${kept}`);
  }

  async #endCodex(shell: Shell): Promise<{ hasLeft: boolean; draft: string }> {
    const { agentPid } = shell;
    const isThere = async () => (await this.terminals.look()) && shell.agentPid === agentPid && shell.agentReads;
    let draft = await this.#unsentIn([shell]);
    for (let press = 0; press < MOST_PRESSES; press++) {
      if (!(await isThere()) || (await this.#works([shell]))) break;
      const before = await this.#codexShows(shell);
      tarvik.terminal.write(shell.id, CONTROL_C);
      unsentIn(shell.id).typed(CONTROL_C);
      for (const until = performance.now() + LEAVING_MS; performance.now() < until;) {
        await pause(LOOK_MS);
        if (!(await isThere())) return { hasLeft: shell.agentPid !== agentPid, draft };
        const now = await this.#codexShows(shell);
        if (now.left !== before.left || now.input === '' || now.input === before.input) continue;
        // It was no hint of its own: somebody had written that, maybe before this page was there to see it.
        draft ||= before.input;
        break;
      }
    }
    return { hasLeft: shell.agentPid !== agentPid, draft };
  }

  /** What stands in Codex's input row, and the conversation that it named last as it left. */
  async #codexShows(shell: Shell): Promise<{ input: string; left: string | null }> {
    const { lines } = await tarvik.terminal.screen(shell.id);
    const from = lines.findLastIndex((line) => /^› /u.test(line));
    const end = lines.findIndex((line, at) => at > from && line.trim() === '');
    const input =
      from < 0
        ? ''
        : lines
            .slice(from, end < 0 ? undefined : end)
            .join(' ')
            .slice(2);
    const left = [...lines.join('').replace(/\s/g, '').matchAll(LEFT)].at(-1)?.[1] ?? null;
    return { input: input.replace(/\s+/g, ' ').trim(), left };
  }
}

const isKnown = (found: Found): found is Known => found.session !== null;
const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
