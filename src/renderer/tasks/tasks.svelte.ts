/** Tasks and what they say: each checkout has one log console, into which all that runs there writes. */
import {
  checkoutName,
  COMMIT_SESSION_ID,
  endLines,
  isCommitSession,
  isRunSession,
  isSync,
  RUN_SESSION_ID,
  sessionName,
  worktreeLogOf,
} from '../../shared/consoles.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { isManifest } from '../../shared/project-kinds.ts';
import type { RunApp, TaskAtWork, TaskBatch, TaskRow } from '../../shared/runs.ts';
import type { BuildProblem, TaskEnd } from '../../shared/tasks.ts';
import {
  clearConsole,
  consoleLineCounts,
  disposeAllConsoles,
  followConsole,
  narrateConsole,
  writeConsole,
} from '../ledgra/consoles.ts';
import { addProblems, allProblems, resetProblems } from '../editor/build-markers.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import type { Folder } from '../state/folder.svelte.ts';

export class Tasks {
  constructor(
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private git: Git,
    private saving: Saving,
  ) {
    folder.moved.add(({ keepConsoles }) => {
      if (folder.workspace?.taskPrefix === '') this.#firstProject = folder.workspace.name;
      this.tasks = [];
      if (!keepConsoles) this.disposeConsoles();
    });
    // A project may have come, or its scripts have changed.
    folder.changed.add(({ paths, bulk }) => (bulk || paths.some(isManifest)) && this.refreshTasks());
  }

  start(): void {
    tarvik.onTaskBatch((batch) => this.applyTaskBatch(batch));
  }

  /** Its tasks do not name it. */
  #firstProject = 'another project';

  readonly ended = new Listeners<[taskId: string, end: TaskEnd]>();
  /** Who follows an app says so: what it goes on saying carries the end of a task out of sight. */
  readonly followers = new Listeners<[], boolean>();

  tasks = $state.raw<TaskRow[]>([]);
  /** What the page believes to run, in the order it was started; an id that was started twice stands twice. */
  runningTaskIds = $state.raw<string[]>([]);
  #stopping = $state.raw<ReadonlySet<string>>(new Set());
  /** The app of the run that goes on, also while it no longer runs: its log waits for its next start. */
  app = $state.raw<RunApp | null>(null);
  /** By console: how many characters it was sent since it was cleared. The text itself is the console's. */
  consoleChars = $state.raw<Readonly<Record<string, number>>>({});
  /** Everything that the editor marks as a build's complaint. */
  problems = $state.raw<BuildProblem[]>([]);

  /** A download that a sync started may end before the sync itself is answered. */
  readonly endedWhileSyncing = new Set<string>();

  /** The checkout's run, and its console. */
  readonly runSessionId = $derived.by(() => (this.folder.workspace?.taskPrefix ?? '') + RUN_SESSION_ID);
  readonly commitSessionId = $derived.by(() => (this.folder.workspace?.taskPrefix ?? '') + COMMIT_SESSION_ID);
  readonly runningHere = $derived(this.runningTaskIds.filter((id) => this.#isHere(id)));
  readonly problemsHere = $derived(this.problems.filter(({ taskId }) => this.#isHere(taskId)));
  readonly activeConsoleEmpty = $derived(!this.consoleChars[this.runSessionId]);

  /** What runs here and can be stopped, the newest first. Who spoke last says nothing: two that talk take turns. */
  get stoppable(): string[] {
    return [...new Set(this.runningHere.toReversed())].filter((id) => this.isWanted(id));
  }

  /** What would be lost with Tarvik as far as this page knows: whoever has a moment asks `atWork`. */
  get believedAtWork(): TaskAtWork[] {
    const ids = this.runningTaskIds.filter((id) => id !== this.app?.session && !isSync(id) && !isCommitSession(id));
    return ids.map((id) => ({ id, name: this.nameOf(id) }));
  }

  nameOf(taskId: string): string {
    return this.tasks.find(({ id }) => id === taskId)?.name ?? sessionName(taskId);
  }

  /** Without a folder there is no checkout either, though the first one's tasks have no prefix. */
  #isHere(taskId: string): boolean {
    return this.folder.workspace !== null && worktreeLogOf(taskId) === this.runSessionId;
  }

  /** What another part runs in a console of its own. */
  noteRunning(taskId: string, running: boolean): void {
    const others = this.runningTaskIds.filter((id) => id !== taskId);
    this.runningTaskIds = running ? [...others, taskId] : others;
  }

  /** Shown as running from the moment it is asked for. */
  noteStart(...taskIds: string[]): void {
    this.runningTaskIds = [...this.runningTaskIds, ...taskIds];
  }

  /** Takes back what that start added, and no more: the same task may be running, and keeps its Stop. */
  noteRefused(taskId: string): void {
    const added = this.runningTaskIds.lastIndexOf(taskId);
    this.runningTaskIds = this.runningTaskIds.filter((_, at) => at !== added);
  }

  isTaskRunning(taskId: string): boolean {
    return this.runningTaskIds.includes(taskId);
  }

  /** It runs, and nobody has asked it to end: until it has, it can be started anew. */
  isWanted(taskId: string): boolean {
    const starts = this.runningTaskIds.filter((id) => id === taskId).length;
    return starts > (this.#stopping.has(taskId) ? 1 : 0);
  }

  #setStopping(taskId: string, on: boolean): void {
    if (this.#stopping.has(taskId) === on) return;
    const others = [...this.#stopping].filter((id) => id !== taskId);
    this.#stopping = new Set(on ? [...others, taskId] : others);
  }

  async refreshTasks(): Promise<void> {
    const asked = this.folder.workspaceSeq;
    const tasks = await tarvik.getTasks();
    if (asked === this.folder.workspaceSeq) this.tasks = tasks;
  }

  showRunConsole(): void {
    this.sections.amend(this.sections.activeRoot, { panelVisible: true, bottomView: 'run' });
  }

  async runTask(taskId: string): Promise<void> {
    const { here } = this.folder;
    this.showRunConsole();
    this.noteStart(taskId);
    const started = await this.starting(() => here.runTask(taskId));
    if (started.ok) return;
    this.noteRefused(taskId);
    this.appendOutput(taskId, `\n${started.error || 'Task failed to start.'}\n`);
  }

  /** Starts what reads the files here: it shall find in them what was typed last. */
  async starting(start: () => Promise<Outcome>): Promise<Outcome> {
    await this.saving.saveAll();
    return answered(start);
  }

  async cancelTask(taskId: string | undefined): Promise<void> {
    if (taskId === undefined) return;
    if (this.isTaskRunning(taskId)) this.#setStopping(taskId, true);
    await tarvik.cancelTask(taskId);
  }

  /** Takes what the programs said since the last batch. However much it is, the store changes once. */
  applyTaskBatch({ output, exits, problems, resets, running, commits = [], cleared = [], app }: TaskBatch): void {
    if (running) this.runningTaskIds = running;
    if (app) this.app = app;
    // A page that has just opened shows it, and need not say so.
    if (app?.state === 'crashed' && !running) this.#tellUnseen(app.session, 'The app has crashed');
    for (const console of cleared) this.#clear(console);
    if (resets.length > 0 || problems.length > 0) {
      resetProblems(resets);
      addProblems(problems);
      this.problems = allProblems();
    }
    if (output.length > 0) {
      const characters = { ...this.consoleChars };
      for (const { taskId, stream, chunk, folder } of output) {
        const console = worktreeLogOf(taskId);
        if (stream === 'system') narrateConsole(console, chunk);
        else writeConsole(console, chunk, folder);
        characters[console] = (characters[console] ?? 0) + chunk.length;
      }
      this.consoleChars = characters;
    }
    for (const exit of exits) this.finishTask(exit);
    for (const { taskId, root } of commits) void this.saving.withHooks(root, () => this.#endOf(taskId));
  }

  finishTask(end: TaskEnd): void {
    const { taskId, code, cancelled } = end;
    // Where it was started anew while it was being stopped, that start still stands.
    const ended = this.runningTaskIds.indexOf(taskId);
    this.runningTaskIds = this.runningTaskIds.filter((_, at) => at !== ended);
    this.#setStopping(taskId, false);
    if (taskId === this.app?.session) this.app = null;
    this.endedWhileSyncing.add(taskId);
    this.appendOutput(taskId, endLines(end));
    if (isSync(taskId) && !cancelled) {
      if (code === 0) this.notice.flash('Dependencies resolved');
      else this.notice.refuse('Resolving dependencies failed: see Ledgra');
    } else if (code !== 0 && !cancelled && !isCommitSession(taskId)) {
      this.#tellUnseen(taskId, `${isRunSession(taskId) ? 'The run' : this.nameOf(taskId)} failed`);
    }
    // Builds and hooks change files.
    this.git.refreshSoon();
    this.ended.tell(taskId, end);
  }

  #endOf(taskId: string): Promise<void> {
    return new Promise((resolve) => {
      const leave = this.ended.add((ended) => ended === taskId && (leave(), resolve()));
    });
  }

  /** Only the log knows of it, and the one on screen may not show it. */
  #tellUnseen(taskId: string, what: string): void {
    const { total, visible } = consoleLineCounts(this.runSessionId);
    if (!this.#isHere(taskId)) this.notice.refuse(`${what} in ${checkoutName(taskId) ?? this.#firstProject}`);
    else if (!this.sections.panelVisible || this.sections.bottomView !== 'run') {
      this.notice.refuse(`${what}: see Ledgra`);
    } else if (visible < total) this.notice.refuse(`${what}, and a filter hides lines that may say why`);
    else if (this.app?.state !== 'crashed' && this.followers.tell().includes(true)) {
      this.notice.refuse(`${what}: Ledgra says why`);
    }
  }

  /** Tarvik itself speaks, into the console of the task's checkout. */
  appendOutput(taskId: string, text: string): void {
    const console = worktreeLogOf(taskId);
    narrateConsole(console, text);
    this.consoleChars = { ...this.consoleChars, [console]: (this.consoleChars[console] ?? 0) + text.length };
  }

  clearActiveConsole(): void {
    this.#clear(this.runSessionId);
    tarvik.clearConsole(this.runSessionId);
  }

  #clear(console: string): void {
    clearConsole(console);
    this.consoleChars = { ...this.consoleChars, [console]: 0 };
  }

  followActiveConsole(): void {
    followConsole(this.runSessionId);
  }

  /** Forgets the text of every console in which nothing runs: whoever comes back to a server finds what it said. */
  disposeConsoles(): void {
    const alive = new Set(this.runningTaskIds.map(worktreeLogOf));
    disposeAllConsoles(alive);
    this.consoleChars = Object.fromEntries(Object.entries(this.consoleChars).filter(([id]) => alive.has(id)));
  }
}
