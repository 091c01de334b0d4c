/** The open projects: opening those inside a folder, and closing one, which alone ends what it held. */
import { isTaskOf } from '../../shared/consoles.ts';
import { inside } from '../../shared/paths.ts';
import type { TaskAtWork } from '../../shared/runs.ts';
import type { Conversations } from '../agents/conversations.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import { programCloseQuestion, projectCloseQuestion } from '../frame/close-questions.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { allGroups, type PaneItem, hasItem, pruneItems } from '../panes/layout-tree.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { NO_ROOT } from '../panes/stored-layout.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { hasAgent, type Shell } from '../terminals/shell.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { Tasks } from '../tasks/tasks.svelte.ts';
import type { Moves } from './moves.svelte.ts';
import {
  closeTargets,
  folderName,
  MOST_OPEN_PROJECTS,
  removeProject,
  replaceWithRepositories,
} from './project-list.ts';
import type { Worktrees } from './worktrees.svelte.ts';

export class Projects {
  constructor(
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private worktrees: Worktrees,
    private documents: Documents,
    private saving: Saving,
    private terminals: Terminals,
    private conversations: Conversations,
    private tasks: Tasks,
    private moves: Moves,
  ) {
    worktrees.added.add(() => void this.#makeRoom());
  }

  /** Of too many projects the oldest goes in which nothing runs; where all are busy, none does. */
  async #makeRoom(): Promise<void> {
    if (this.worktrees.openProjects.length <= MOST_OPEN_PROJECTS) return;
    const canTell = await this.terminals.look();
    for (const { path } of canTell ? this.worktrees.openProjects : []) {
      const isIdle = () => this.#isOpen(path) && path !== this.worktrees.activeProject && !this.#isWorkedIn(path);
      const tasks = isIdle() ? await this.#tasksIn(path).catch(() => null) : null;
      if (tasks?.length === 0 && isIdle()) return this.putAwayProject(path);
    }
  }

  /** What closing a project would end beside its shells. */
  #tasksIn(path: string): Promise<TaskAtWork[]> {
    const others = this.worktrees.openProjects.map((entry) => entry.path).filter((other) => other !== path);
    return tarvik.atWork(this.#rootsOf(path), others);
  }

  #isWorkedIn(path: string): boolean {
    const held = this.worktrees.heldByProject(path);
    const owed = [...this.terminals.pendingShells.values()].some(({ cwd, agent }) => agent !== null && held(cwd));
    const isBusy = ({ running, resuming }: Shell) => running !== null || resuming !== null;
    const prefixes = this.worktrees.rowsFor(path).map(({ taskPrefix }) => taskPrefix);
    const runs = (id: string) => prefixes.some((prefix) => isTaskOf(prefix, id));
    return owed || this.#shellsOf(path).some(isBusy) || this.tasks.runningTaskIds.some(runs);
  }

  /** The folders of a project that have been on screen. */
  #rootsOf(path: string): string[] {
    const held = this.worktrees.heldByProject(path);
    return [...this.sections.byRoot.keys()].filter((root) => root !== NO_ROOT && held(root));
  }

  /** Has the repositories found in a folder in its place. */
  async openRepositoriesIn(path: string): Promise<void> {
    const found = this.worktrees.foundRepositories.get(path) ?? [];
    if (found.length === 0) return;
    const standsHere = this.folder.workspace?.rootPath === path;
    const repositories = found.map(({ repository }) => repository);
    const replaced = replaceWithRepositories(this.worktrees.openProjects, path, repositories);
    if (!replaced) {
      const room = `Only ${MOST_OPEN_PROJECTS} projects can be open`;
      return this.notice.refuse(`${room}, too few for what is in ${folderName(path)}. Close some of them first.`);
    }
    this.worktrees.setOpenProjects(replaced);
    this.worktrees.pruneRows();
    const first =
      this.worktrees.openProjects.find((entry) => entry.path === repositories[0]) ??
      this.worktrees.openProjects.find((entry) => entry.repository === repositories[0]);
    if (standsHere && first) {
      await this.moves.openProject(first);
      await this.moves.restored;
    }
    if (first) this.#bringShells(path, first.path);
    void this.worktrees.refreshOtherProjects();
  }

  /** What runs in a folder that is no longer in the list could be neither seen nor stopped. */
  #bringShells(from: string, to: string): void {
    const section = this.sections.byRoot.get(from);
    const items = section ? allGroups(section.tree).flatMap((group) => group.items) : [];
    for (const item of items) {
      if (item.kind !== 'terminal' || !this.terminals.shell(item.id)) continue;
      this.sections.removeEverywhere(item.id);
      this.sections.placeInSection(to, item, true);
    }
  }

  /**
   * Closes a project; where anything is at work in it, only after a yes.
   * @param named the shells and tasks that yes was about
   */
  async closeProject(path: string, named: ReadonlySet<string> = new Set()): Promise<void> {
    const [tasks] = await Promise.all([this.#tasksIn(path), this.terminals.look()]);
    if (!this.#isOpen(path)) return;
    const running = this.#shellsOf(path).filter((shell) => shell.running !== null);
    const ids = [...running, ...tasks].map(({ id }) => id);
    if (ids.every((id) => named.has(id))) return this.putAwayProject(path);
    const working = running.filter(hasAgent);
    const agents = working.map(({ agent }) => agent);
    const resting = working.every(({ isResting }) => isResting);
    const name = this.worktrees.projectName(path);
    const names = [...running.map((shell) => shell.running!), ...tasks.map((task) => task.name)];
    const question =
      working.length === ids.length
        ? projectCloseQuestion(name, agents, resting)
        : programCloseQuestion(names, 'project', name);
    const close = () => this.closeProject(path, new Set(ids));
    this.notice.ask({ question, agents, close });
  }

  #isOpen(path: string): boolean {
    return this.worktrees.openProjects.some((entry) => entry.path === path);
  }

  /** The shells whose work is in a project, wherever their tabs stand; and of those that work in none, its own. */
  #shellsOf(path: string): Shell[] {
    const held = this.worktrees.heldByProject(path);
    const projects = this.worktrees.openProjects.map((entry) => this.worktrees.heldByProject(entry.path));
    const isInProject = (folder: string) => projects.some((holds) => holds(folder));
    const tabOf = (id: string) => [...this.sections.byRoot].find(([, { tree }]) => hasItem(tree, id))?.[0] ?? '';
    return this.terminals.shells
      .filter(({ id }) => !this.terminals.isChatTerminal(id))
      .filter(({ id, place, cwd }) => held([place, cwd].find(isInProject) ?? tabOf(id)));
  }

  /** Closes a project: its shells and tasks end, its tabs keep their places for the day it is opened again. */
  async putAwayProject(path: string): Promise<void> {
    if (!this.#isOpen(path)) return;
    const name = this.worktrees.projectName(path);

    const isHere = () => path === this.worktrees.activeProject;
    for (const entry of closeTargets(this.worktrees.openProjects, path)) {
      if (!isHere()) break;
      await this.moves.openProject(entry, null, null);
    }
    const there = !isHere() || (await this.folder.exists(this.folder.workspace?.rootPath ?? path));
    if (isHere() && there && this.saving.autoSave) await this.saving.saveAll();
    await this.terminals.look();
    // Asked again: another project may have been opened while files were written.
    const toWelcome = isHere();

    const ending = new Set(this.#shellsOf(path));
    const roots = this.#rootsOf(path);
    this.worktrees.setOpenProjects(removeProject(this.worktrees.openProjects, path));
    this.worktrees.pruneRows();
    const closed = roots.filter((root) => toWelcome || root !== this.sections.activeRoot);
    for (const root of closed) this.#sendHome(root, ending);
    for (const { id } of ending) this.terminals.closeTerminal(id);
    for (const root of closed) this.#putDownSection(root);
    // Nobody could see or stop them any more.
    const open = this.worktrees.openProjects.map((entry) => entry.path);
    tarvik.endTasks(closed, toWelcome ? open : [...open, this.sections.activeRoot]);
    if (toWelcome) this.moves.leaveForWelcome();
    this.notice.flash(
      there ? `Closed ${name}. It is still in your recent projects.` : `Closed ${name}. Its folder is gone.`,
    );
  }

  /** The tabs of shells that go on leave a section for the checkout in which they work. */
  #sendHome(root: string, ending: ReadonlySet<Shell>): void {
    const section = this.sections.byRoot.get(root);
    const items = section ? allGroups(section.tree).flatMap((group) => group.items) : [];
    for (const { kind, id } of items) {
      const shell = kind === 'terminal' ? this.terminals.shell(id) : undefined;
      if (!shell || ending.has(shell) || this.terminals.isChatTerminal(id)) continue;
      const home = this.worktrees.worktreeHolding(shell.place)?.path ?? this.sections.activeRoot;
      this.sections.removeEverywhere(id);
      this.sections.placeInSection(home, { kind, id }, true);
    }
  }

  /** Keeps the arrangement of a section: its documents come back with it. */
  #putDownSection(root: string): void {
    const section = this.sections.byRoot.get(root);
    if (!section) return;
    const files = allGroups(section.tree).flatMap((group) => group.items.filter(isFile));
    this.sections.amend(root, { tree: pruneItems(section.tree, isFile) });
    for (const { id } of files) {
      const tab = this.documents.tabs.find((open) => open.id === id);
      const elsewhere = [...this.sections.byRoot].some(([other, { tree }]) => other !== root && hasItem(tree, id));
      if (tab && !tab.dirty && !elsewhere) this.saving.releaseTab(id);
    }
    this.sections.persistLayout();
  }

  /** Forgets the section of a worktree whose folder was removed, with what worked there. */
  async dropSection(root: string): Promise<void> {
    await this.terminals.look();
    this.conversations.forget(root);
    const ending = new Set(this.terminals.shells.filter(({ place }) => inside(place, root)));
    this.#sendHome(root, ending);
    for (const { id } of ending) if (!this.terminals.isChatTerminal(id)) this.terminals.closeTerminal(id);
    const section = this.sections.byRoot.get(root);
    if (!section || root === this.sections.activeRoot) return;
    this.sections.forget(root);
    for (const { id } of allGroups(section.tree).flatMap((group) => group.items.filter(isFile))) {
      if (!this.sections.heldAnywhere(id)) this.saving.releaseTab(id);
    }
    this.sections.persistLayout();
  }
}

const isFile = (item: PaneItem) => item.kind === 'file';
