import type { AgentScreen } from '../../shared/agent-screen.ts';
import { agentById } from '../../shared/agents.ts';
import type { TerminalActivity, TerminalSession } from '../../shared/terminals.ts';
import { inside, movedPath } from '../../shared/paths.ts';
import { nameOf } from '../files/paths.ts';
import type { Step, StoredShell } from './stored-shells.ts';

const FIRST_REST_MS = 2_000;
const LONGEST_BEGINNING_MS = 15_000;

/** A shell that lives, and what runs in it as it was last read: `Terminals.look` reads that anew. */
export class Shell {
  readonly id: string;
  readonly title: string;
  /** Where it was started. It goes with its agent when that carries its work on in another worktree. */
  cwd = $state('');
  /** The coding agent that runs in it. */
  agent = $state<string | null>(null);
  /** The process of that agent. */
  agentPid: number | null = null;
  /** What is typed goes to the agent: one that was suspended has given the terminal back to its shell. */
  agentReads = false;
  /** Where what runs in it works, as far as that tells. */
  #folder = $state<string | null>(null);
  /** That folder has been removed. */
  isStranded = $state(false);
  /** Where it stood before its worktree was gone, which may come back: git's record of that tells. */
  lost: { folder: string; record: string } | null = null;
  /** A shell reads what is typed, as one does until the first look. */
  atPrompt = $state(true);
  /** The program that would be lost with it, in front or behind its prompt. */
  #atWork = $state<string | null>(null);
  /** The conversation that its agent is in, as far as that is known yet. */
  conversation = $state<string | null>(null);
  /** What somebody has begun to write to its agent, as long as that shows it. */
  message = '';
  /** Names it in every launch. */
  key: string = crypto.randomUUID();
  /** What it was in the last launch, until its agent has taken up its conversation. */
  resuming = $state.raw<StoredShell | null>(null);
  awaits: Step | null = null;
  /** The command of its new agent, until that has asked all that it begins with. */
  starts: string | undefined;
  /** What its agent shows; null until that was read. */
  screen = $state.raw<AgentScreen | null>(null);
  /** Its agent is there, but has nothing under way and asks nothing. */
  isResting = $state(false);
  /** How much it has printed, in characters. */
  printed = 0;
  /** How much it printed while it was off screen, in characters. Views watch `Terminals.unreadTick` instead. */
  unread = 0;
  /** When this page had it started, on its own clock; one that was there before it has always been. */
  startedAt = -Infinity;
  /** Since when it, or the agent in it, has been drawing its first screen. */
  #begunAt: number | null = null;
  #printedAt = 0;

  constructor({ id, title, cwd }: TerminalSession, stored: StoredShell | null = null) {
    this.id = id;
    this.title = title;
    // After a reload it stands where its agent had gone.
    this.cwd = stored?.cwd ?? cwd;
    // Until the first look: a layout stored before it must not forget which agents run.
    this.agent = stored?.agent ?? null;
    this.conversation = stored?.session ?? null;
    this.message = stored?.message ?? '';
    this.key = stored?.key ?? this.key;
    this.awaits = stored?.awaits ?? null;
    this.starts = stored?.starts;
    if (this.awaits === 'command' || this.awaits === 'agent') this.resuming = stored;
  }

  /** Takes over what was read; answers whether another agent runs now, or none any more. */
  read(found: TerminalActivity | undefined): boolean {
    const agent = found?.agent || null;
    const agentPid = found?.agentPid ?? null;
    const isOther = agent !== this.agent;
    if (isOther || (this.agentPid !== null && agentPid !== this.agentPid)) this.conversation = null;
    // Until it tells itself: whoever quits now must find it again.
    if (isOther && agent !== null && this.resuming?.agent === agent) this.conversation = this.resuming.session;
    if (isOther) this.shows(null);
    if (isOther && agent !== null) this.begin();
    this.agent = agent;
    this.agentPid = agentPid;
    this.agentReads = found?.agentReads ?? false;
    this.atPrompt = found?.atPrompt ?? true;
    this.#atWork = found?.atWork ?? null;
    this.#folder = found?.folder ?? null;
    this.isStranded = found?.isStranded ?? false;
    return isOther;
  }

  /** It goes with the worktree that somebody has moved, and so does what works in it. */
  follow(folder: string, from: string, to: string): void {
    this.cwd = movedPath(folder, from, to);
    if (this.#folder !== null) this.#folder = movedPath(this.#folder, from, to);
  }

  shows(screen: AgentScreen | null, isResting = false): void {
    this.screen = screen;
    this.isResting = isResting;
  }

  begin(): void {
    this.#begunAt = this.#printedAt = performance.now();
  }

  /** Whoever runs a command there has seen its first screen: what comes now is said by that. */
  ranCommand(): void {
    this.#begunAt = null;
  }

  /** Counts what it prints; answers whether that is news. Its first screen is none: that ends when it first rests. */
  prints(characters: number): boolean {
    const now = performance.now();
    const rested = now - this.#printedAt > FIRST_REST_MS;
    this.printed += characters;
    this.#printedAt = now;
    if (this.#begunAt === null || this.resuming) return !this.resuming;
    if (!rested && now - this.#begunAt < LONGEST_BEGINNING_MS) return false;
    this.#begunAt = null;
    return true;
  }

  /** The agent that runs in it, or is about to go on with its conversation. */
  get awaitedAgent(): string | null {
    return this.agent ?? this.resuming?.agent ?? null;
  }

  /** What would be lost with it, by the name that people know it by; null while it is idle. */
  get running(): string | null {
    if (this.agent !== null) return agentById(this.agent)?.name ?? 'An agent';
    return this.#atWork && nameOf(this.#atWork);
  }

  /** Where its work was at the last look, which need not be where its tab stands. */
  get place(): string {
    // What works in a removed folder goes on naming it, also when another worktree stands there.
    return this.isStranded ? this.cwd : (this.#folder ?? this.cwd);
  }

  /** The folder that it has lost. */
  get lostPlace(): string | null {
    return this.isStranded ? this.#folder : null;
  }

  /** What it takes to start it again in the next launch. */
  get stored(): StoredShell {
    const { cwd, title, agent, conversation, place, message, key, awaits, starts } = this;
    // An agent that has gone on in another worktree still tells the folder that it came from.
    const folder = place !== cwd && (agent === null || inside(place, cwd)) ? { folder: place } : {};
    // Whoever quits before its agent is back finds it the next time.
    const now = { cwd, ...folder, title, agent, session: conversation, ...(message && { message }) };
    const { starts: _, ...kept }: StoredShell = this.resuming ?? now;
    return {
      ...kept,
      ...((this.awaitedAgent || message) && { key }),
      ...(starts && { starts }),
      ...(awaits && { awaits }),
      ...(this.lost && this.isStranded && { stray: true }),
    };
  }
}

/** One in which a coding agent runs. */
export type AgentShell = Shell & { agent: string };

export const hasAgent = (shell: Shell): shell is AgentShell => shell.agent !== null;

/** One with Claude Code, which tells what conversation it is in and where it works. */
export type ClaudeShell = AgentShell & { agentPid: number };

export const hasClaude = (shell: Shell): shell is ClaudeShell => shell.agent === 'claude' && shell.agentPid !== null;
