/**
 * Takes a chat's conversation into the shell of a worktree and back. It goes on in one place at a time: two agents would
 * write into it and know nothing of each other.
 */
import { agentById } from '../../shared/agents.ts';
import { inside, movedPath } from '../../shared/paths.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { type Agents, OPEN_ELSEWHERE } from '../agents/agents.svelte.ts';
import type { Conversations } from '../agents/conversations.svelte.ts';
import { carryLine } from '../agents/launch-line.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Asked, Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { folderName, worktreeTitle } from '../worktrees/project-list.ts';
import { rowsOf } from '../worktrees/row-order.ts';
import type { Worktrees } from '../worktrees/worktrees.svelte.ts';
import type { Chat } from './chat.svelte.ts';
import type { Chats } from './chats.svelte.ts';

const CHAT_WORKS = 'The chat is still working. Try again when it stops.';

/** Where a conversation goes on; without a shell as long as that is on its way. */
type Place = { folder: string; shell: string | null };

export class Carrying {
  constructor(
    private notice: Notice,
    private folder: Folder,
    private keyboard: Keyboard,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
    private conversations: Conversations,
    private chats: Chats,
  ) {
    conversations.located.add((folders) => this.#followShells([...folders.keys()]));
    worktrees.displaced.add(({ from, to, isGone }) => isGone || this.#followWorktree(from, to));
    worktrees.replaced.add((folder, left) => this.#followWorktree(folder, left));
  }

  #followWorktree(from: string, to: string): void {
    for (const chat of this.chats.all) {
      if (chat.carried !== null && inside(chat.carried, from)) chat.carryTo(movedPath(chat.carried, from, to));
    }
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
    const folders = (await this.folder.exists(carried)) ? [carried] : [];
    if (!isFree || chat.carried !== carried || !(await isOver())) return false;
    chat.comeHome(folders);
    await chat.reload();
    return true;
  }

  /** Whoever types "claude --resume" into a shell takes the conversation along, and the chat's agent must not stay in it. */
  #followShells(shells: readonly Shell[]): void {
    for (const { id, conversation, cwd } of shells) {
      const chat = conversation === null ? undefined : this.chats.holding(conversation);
      // Its agent leaves once it has nothing under way, nor in the background: that would end unasked.
      if (
        !chat ||
        chat.thread.busy ||
        chat.thread.jobs.length > 0 ||
        !this.terminals.shell(id) ||
        this.terminals.isChatTerminal(id)
      )
        continue;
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
    const asked = performance.now();
    if (!(await chat.canGoOn())) return this.agents.visit(worktree.path, asked);
    const place = () => [this.chats.front?.id, this.folder.workspace?.rootPath].join();
    const from = place();
    const shell = await this.begin(chat, worktree, asked);
    if (shell === null) return;
    // Its agent may have taken its time to leave the chat: whoever does something else by now goes on with that.
    if (from === place() && !this.keyboard.hasGoneOn(asked)) await this.agents.revealAgentShell(shell, asked);
    this.notice.flash(`Continued in ${worktreeTitle(worktree)}`);
    void this.worktrees.refreshWorktrees();
  }

  /** A chat that works cannot be carried, nor one whose agent would take what it runs in the background along: says so. */
  mayLeave({ thread: { busy, jobs } }: Chat): boolean {
    const [job] = jobs;
    if (busy) this.notice.refuse(CHAT_WORKS);
    else if (job)
      this.notice.refuse(`“${job.name}” still runs in the chat, and would end. Wait for it, or end it there.`);
    return !busy && !job;
  }

  /** Goes on with a chat in a new shell of a worktree, which is not shown yet. Answers that shell, or null. */
  async begin(chat: Chat, worktree: WorktreeRow, asked: Asked): Promise<string | null> {
    const agent = agentById(chat.agent);
    if (!agent || !this.mayLeave(chat) || !(await this.chats.canStart(agent.id)) || !this.mayLeave(chat)) return null;
    const { session, carried, choices } = chat;
    if (session === null || !this.chats.all.includes(chat) || this.placeOf(chat)) return null;
    // Nobody talks to it here from now on, nor in any other shell.
    chat.carryTo(worktree.path);
    if (!this.agents.claims.claim(session)) {
      chat.carryTo(carried);
      this.notice.refuse(OPEN_ELSEWHERE);
      return null;
    }
    const shell = (await this.#isLeft(chat, session))
      ? await this.agents.typeIntoNewShell(worktree, carryLine(agent, session, choices), agent.id, { session, asked })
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
    const other = left.ok ? undefined : this.chats.all.find(({ id }) => id === left.atWork);
    const reason = left.ok ? OPEN_ELSEWHERE : left.error;
    if (!isFree) this.notice.refuse(other ? `“${other.label}” is still working. Try again when it stops.` : reason);
    return isFree;
  }
}
