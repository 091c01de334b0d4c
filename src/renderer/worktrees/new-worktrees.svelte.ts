/** Making worktrees: the form that asks for one, and what follows until somebody can work there. */
import { untrack } from 'svelte';
import type { CreateWorktreeRequest, WorktreeRow } from '../../shared/worktrees.ts';
import { agentById } from '../../shared/agents.ts';
import type { AgentTyping, HandOver } from '../agents/agent-typing.svelte.ts';
import type { Agents } from '../agents/agents.svelte.ts';
import type { LaunchChoice } from '../agents/launch-line.ts';
import type { Carrying } from '../chats/carrying.ts';
import type { Chat } from '../chats/chat.svelte.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { Reports } from '../git/reports.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Tasks } from '../tasks/tasks.svelte.ts';
import { typeElsewhereFor } from '../terminals/sessions.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { Arrangement } from './arrangement.svelte.ts';
import { type FirstTask, FirstTasks } from './first-tasks.ts';
import type { Moves } from './moves.svelte.ts';
import { worktreeTitle } from './project-list.ts';
import type { OpenProject, Worktrees } from './worktrees.svelte.ts';

/** How long (ms) the window waits before it says that a task is still to be handed over. */
const TASK_PATIENCE = 25_000;
/** Whoever has paused for so long (ms) looks at what has come of it. */
const TYPING_ON_MS = 1_500;

/** A worktree that git is making. */
type PendingWorktree = {
  key: string;
  branch: string;
  name: string;
  /** The project that was open when it was asked for. */
  project: string | null;
  /** Where the window stood then: it goes to the new one from there. */
  from: string;
  /** Once there is a folder. */
  path: string | null;
  /** What is to go on there. */
  chat: Chat | null;
};

/** What somebody has written into the form. */
export type WorktreeDraft = {
  mode: 'new' | 'existing' | 'describe';
  name: string;
  query: string;
  base: string;
  picked: string | null;
  label: string;
  task: string;
  description: string;
  agent: string | null;
  model: string;
  effort: string;
};

/** Who is to work in a new worktree: an agent, which may be empty for nobody, or the one of a chat. */
type FirstWork = Partial<Pick<FirstTask, 'launch' | 'task' | 'asWords'>> & {
  agent: string;
  chat?: Chat | null;
  asked?: number;
};

const EMPTY: WorktreeDraft = {
  mode: 'new',
  name: '',
  query: '',
  base: '',
  picked: null,
  label: '',
  task: '',
  description: '',
  agent: null,
  model: '',
  effort: '',
};

/** What agents ask for was never in the form, which has to give it back all the same. */
const withDraft = (
  owed: FirstTask,
  { startPoint = '', label = '' }: Partial<CreateWorktreeRequest> = {},
): FirstTask => {
  const { branch: name, agent, task, launch } = owed;
  return { ...owed, draft: owed.draft ?? { ...EMPTY, name, base: startPoint, label, task, agent, ...launch } };
};

export class NewWorktrees {
  formOpen = $state(false);
  /** The chat that is to go on in the worktree that the form asks for. */
  chat: Chat | null = null;
  /** The form waits until the window is in its project; what is typed meanwhile is meant for it. */
  formComing = $state<{ typed: string } | null>(null);
  /** What is typed from then on for the agent of a new worktree, until the window stands there. */
  coming = $state<{ typed: string } | null>(null);
  pending = $state.raw<PendingWorktree | null>(null);
  /** One that was made while the developer wrote elsewhere: its card offers the way. */
  offered = $state<string | null>(null);
  /** Why the last one could not be made: an agent that asked for it is told. */
  lastError: string | null = null;
  /** What no worktree has come of yet: the form begins with it when it opens again in that project. */
  #kept: { project: string | null; draft: WorktreeDraft } | null = null;
  /** By the folders of new worktrees. */
  readonly #settingUp = new Map<string, Promise<void>>();
  readonly #firstTasks = new FirstTasks();
  readonly #taking = new WeakMap<WorktreeRow, Promise<HandOver>>();
  /** First tasks of the last launch whose worktree git had not made when it ended. */
  readonly #unmade = new Set<FirstTask>();

  constructor(
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private keyboard: Keyboard,
    private reports: Reports,
    private arrangement: Arrangement,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private tasks: Tasks,
    private agents: Agents,
    private typing: AgentTyping,
    private moves: Moves,
    private carrying: Carrying,
  ) {
    folder.moved.add(({ root, sameRepository }) => {
      if (root === this.offered) this.offered = null;
      if (!sameRepository) this.formOpen = false;
    });
    worktrees.displaced.add(({ from, to, isGone }) => {
      if (!isGone && this.#kept?.project === from) this.#kept.project = to;
    });
  }

  start(): void {
    $effect.root(() => {
      $effect(() => {
        const groups = this.worktrees.projectRows;
        untrack(() => this.#takeUpTasks(groups));
      });
    });
  }

  /** Opens the form, in the project it is asked for. */
  async begin(group?: OpenProject): Promise<void> {
    if (group && !group.live) {
      const row = group.rows.find(({ main }) => main) ?? group.rows[0] ?? null;
      this.formComing = { typed: '' };
      const coming = this.formComing;
      let wanted = false;
      try {
        await this.moves.openProject(group.entry, row);
        await this.worktrees.loadConfig().catch(() => {});
      } finally {
        wanted = this.formComing === coming;
        if (wanted) this.formComing = null;
      }
      if (!wanted || this.worktrees.activeProject !== group.entry.path) return;
      const name = coming.typed.trim();
      if (name && this.#kept?.project !== group.entry.path) this.keepDraft(group.entry.path, { ...EMPTY, name });
    }
    this.#openForm(null);
  }

  /** Opens it for a worktree in which a chat is to go on. */
  beginWith(chat: Chat): void {
    if (this.carrying.mayLeave(chat)) this.#openForm(chat);
  }

  #openForm(chat: Chat | null): void {
    this.worktrees.expandActiveProject();
    this.chat = chat;
    this.formOpen = true;
  }

  /** The row that stands for it in the panel, as long as the window will go there. */
  get chosen(): string | null {
    const { pending } = this;
    return pending && pending.from === this.sections.activeRoot ? (pending.path ?? pending.key) : null;
  }

  /** The name of the worktree that is being made for a chat. */
  awaitedBy(chat: Chat): string | null {
    return this.pending?.chat === chat && chat.carried === null ? this.pending.name : null;
  }

  keepDraft(project: string | null, draft: WorktreeDraft): void {
    this.#kept = { project, draft };
  }

  takeDraft(): WorktreeDraft | null {
    const here = this.worktrees.activeProject;
    if (this.#kept?.project === here) {
      const { draft } = this.#kept;
      this.#kept = null;
      return draft;
    }
    const unmade = [...this.#unmade].find(({ project }) => project === here);
    if (!unmade) return null;
    this.#unmade.delete(unmade);
    this.#firstTasks.settle(unmade);
    return unmade.draft ?? null;
  }

  /**
   * Answers the new worktree, in which the window stands then, or null when there is none.
   * @param draft what the request was made from; a refusal keeps it
   */
  async create(
    request: CreateWorktreeRequest,
    { agent, launch, task = '', asWords, chat = null, asked = performance.now() }: FirstWork,
    draft?: WorktreeDraft,
  ): Promise<WorktreeRow | null> {
    const name = request.label?.trim() || request.branch;
    const project = this.worktrees.activeProject;
    const { branch } = request;
    const from = this.sections.activeRoot;
    const pending = { key: `pending:${branch}`, branch, name, project, from, path: null, chat };
    const { moves, worktrees } = this;
    const { worktrees: here } = this.folder.here;
    const owed =
      project !== null && agentById(agent) && task.trim()
        ? withDraft({ project, branch, agent, launch, task, asWords, draft }, request)
        : null;
    if (owed) this.#firstTasks.owe(owed);
    // An agent that asks for one takes the keyboard from nobody.
    const isWaitedFor = draft !== undefined && agentById(agent) !== null;
    if (isWaitedFor) this.coming = { typed: '' };
    const ahead = isWaitedFor ? this.coming : null;
    let arrive: (() => void) | null = null;
    this.lastError = null;
    worktrees.setBusy(true);
    this.pending = pending;
    try {
      const made = await answered(() => here.create(request));
      if (made.ok) worktrees.begin(made.worktree.path);
      if (made.ok) this.#followSetup(made.worktree);
      await (project === worktrees.activeProject ? worktrees.refreshWorktrees() : worktrees.refreshOtherProjects());
      if (!made.ok) {
        this.lastError = made.error;
        if (owed) void this.#settle(owed);
        if (draft) this.keepDraft(project, draft);
        this.reports.fail('Create worktree', made.error);
        return null;
      }
      const { worktree } = made;
      if (this.pending === pending) this.pending = { ...pending, path: worktree.path };
      this.arrangement.setNoAgent(worktree.path, agent === '' && chat === null);

      // Whoever has gone on to something else, or writes elsewhere by now, stays there.
      const goesThere = () => from === this.sections.activeRoot && !this.keyboard.hasGoneOn(asked);
      const setsUp = worktrees.config.setup.trim() !== '';
      const comes = chat !== null && (await chat.canGoOn());
      const shell = comes
        ? await this.carrying.begin(chat, worktree, asked)
        : await this.#startAgent(worktree, agent, launch);
      if (ahead && shell !== null) arrive = typeElsewhereFor(shell, ahead);
      // The conversation could not leave its chat, which says why: an agent that knows nothing of it is no way on.
      if (comes && shell === null) return worktree;
      if (!goesThere()) {
        this.offered = worktree.path;
        this.notice.flash(`Made a worktree for ${name}`);
        if (shell !== null && owed) void this.#giveTask(worktree, shell, owed);
        return worktree;
      }
      if (!comes) this.notice.flash(`Opened a worktree for ${name}${setsUp ? ', setting it up' : ''}`);
      else this.notice.flash(`Continued in ${name}`);
      worktrees.setBusy(false);
      await moves.goTo(worktree.path, worktree, asked);
      await moves.restored;
      if (moves.standsIn(worktree.path)) {
        if (shell === null) await this.agents.showWorktreeTerminal(worktree, asked);
        else await this.agents.revealAgentShell(shell, asked);
      }
      if (shell !== null && owed) void this.#giveTask(worktree, shell, owed);
      return worktree;
    } finally {
      if (arrive) {
        if (this.coming === ahead) this.coming = null;
        arrive();
      } else if (draft && ahead) {
        void this.#keepWords(ahead, project, draft, asked);
      }
      worktrees.setBusy(false);
      if (this.pending?.key === pending.key) this.pending = null;
    }
  }

  /** No agent came for them. Whoever types on has not seen that yet, and means no shell. */
  async #keepWords(ahead: { typed: string }, project: string | null, draft: WorktreeDraft, asked: number) {
    let typed: string;
    do {
      ({ typed } = ahead);
      await new Promise((resolve) => setTimeout(resolve, TYPING_ON_MS));
    } while (ahead.typed !== typed);
    if (this.coming === ahead) this.coming = null;
    if (!this.keyboard.hasGoneOn(asked)) this.keyboard.leave();
    const task = [draft.task, typed.trim()].filter(Boolean).join('\n');
    if (typed.trim()) this.keepDraft(project, { ...draft, task });
  }

  async #startAgent(worktree: WorktreeRow, agent: string, launch?: LaunchChoice): Promise<string | null> {
    return agentById(agent) ? this.agents.startAgentIn(worktree, agent, launch) : null;
  }

  /** Noted before anything is waited for: it may end at any moment. */
  #followSetup({ path, taskPrefix, settingUp }: WorktreeRow): void {
    if (!settingUp) return;
    const ended = new Promise<void>((resolve) => {
      const leave = this.tasks.ended.add((id) => {
        if (id !== `${taskPrefix}setup`) return;
        leave();
        this.#settingUp.delete(path);
        resolve();
      });
    });
    this.#settingUp.set(path, ended);
  }

  /** Settled once nothing sets a new worktree up any more; null when nothing does. */
  setupOf(worktree: WorktreeRow): Promise<void> | null {
    return this.#settingUp.get(worktree.path) ?? null;
  }

  /** How the agent of a new worktree takes its task; null when it has none. */
  takingOf(worktree: WorktreeRow): Promise<HandOver> | null {
    return this.#taking.get(worktree) ?? null;
  }

  /** Hands the one in a worktree what another agent has to say. It may ask something first, for however long. */
  async tellAgent(
    worktree: WorktreeRow,
    shell: string,
    words: Pick<FirstTask, 'project' | 'agent' | 'task'>,
  ): Promise<HandOver> {
    const branch = worktree.branch ?? worktreeTitle(worktree);
    const owed = withDraft({ ...words, branch, path: worktree.path, asWords: true });
    this.#firstTasks.owe(owed);
    return this.#giveTask(worktree, shell, owed);
  }

  #giveTask(worktree: WorktreeRow, shell: string, owed: FirstTask): Promise<HandOver> {
    const taking = this.#handOver(worktree, shell, owed);
    this.#taking.set(worktree, taking);
    return taking;
  }

  /** After its set-up: the agent's first tests would fail, and it would install the same things beside it. */
  async #handOver(worktree: WorktreeRow, shell: string, owed: FirstTask): Promise<HandOver> {
    const setup = owed.path === undefined ? this.setupOf(worktree) : null;
    if (setup) this.notice.flash(`${worktreeTitle(worktree)} gets its task once it is set up`);
    await setup;
    const settled = (outcome: string) => void this.#settle(owed, outcome === 'sent');
    const { task, asWords } = owed;
    const outcome = await this.typing.handToAgent(shell, task, TASK_PATIENCE, { asWords, lasting: true, settled });
    const title = worktreeTitle(worktree);
    if (outcome === 'waiting') this.notice.flash(`${title} gets its task once its agent is ready`);
    if (outcome === 'gone') this.notice.refuse(`The agent in ${title} closed before it took its task`);
    return outcome;
  }

  /** When the program ends, git and all agents end with it: the next launch still owes the task. */
  async #settle(owed: FirstTask, taken = false): Promise<void> {
    const goesOn = taken || (await tarvik.terminal.activity().catch(() => null));
    if (goesOn && !this.sections.quitting) this.#firstTasks.settle(owed);
  }

  // After a reload or a restart

  #takeUpTasks(groups: readonly OpenProject[]): void {
    const { left } = this.#firstTasks;
    for (const owed of left) {
      const rows = groups.find(({ entry }) => entry.path === owed.project)?.rows ?? [];
      if (rows.length === 0) continue;
      const row = rows.find(({ path, main, branch }) =>
        owed.path === undefined ? !main && branch === owed.branch : path === owed.path,
      );
      // git locks one that it is still writing.
      if (row?.locked) continue;
      left.delete(owed);
      if (row && !row.prunable) {
        this.#followSetup(row);
        void this.#takeUp(row, owed);
      } else {
        this.#unmade.add(owed);
        this.notice.refuse(`There is no worktree for ${owed.branch} yet. "New worktree" still has its task.`);
      }
    }
  }

  async #takeUp(row: WorktreeRow, owed: FirstTask): Promise<void> {
    await this.terminals.restoreShells(row.path);
    const working = this.terminals.on(row).filter(({ awaitedAgent }) => awaitedAgent !== null);
    const there = working.find(({ awaitedAgent }) => awaitedAgent === owed.agent) ?? working[0];
    const shell = there?.id ?? (await this.#startAgent(row, owed.agent, owed.launch));
    if (shell !== null) await this.#giveTask(row, shell, owed);
  }
}
