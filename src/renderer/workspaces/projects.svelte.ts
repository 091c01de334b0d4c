/** The open projects: opening those inside a folder, and closing one, which alone ends what it held. */
import type { Conversations } from '../agents/conversations.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import { projectCloseQuestion } from '../frame/close-questions.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { allGroups, type PaneItem, hasItem, pruneItems } from '../panes/layout-tree.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { NO_ROOT } from '../panes/stored-layout.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { Moves } from './moves.svelte.ts';
import { closeTargets, removeProject, replaceWithRepositories } from './project-list.ts';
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
    private moves: Moves,
  ) {}

  /** Has the repositories found in a folder in its place. */
  async openRepositoriesIn(path: string): Promise<void> {
    const found = this.worktrees.foundRepositories.get(path) ?? [];
    if (found.length === 0) return;
    const standsHere = this.folder.workspace?.rootPath === path;
    const repositories = found.map(({ repository }) => repository);
    this.worktrees.setOpenProjects(replaceWithRepositories(this.worktrees.openProjects, path, repositories));
    this.worktrees.pruneRows();
    const first =
      this.worktrees.openProjects.find((entry) => entry.path === repositories[0]) ??
      this.worktrees.openProjects.find((entry) => entry.repository === repositories[0]);
    if (standsHere && first) await this.moves.openProject(first);
    void this.worktrees.refreshOtherProjects();
  }

  /** Closes a project; when agents work in it, only after a yes. */
  async closeProject(path: string): Promise<void> {
    if (!this.worktrees.openProjects.some((entry) => entry.path === path)) return;
    const held = this.worktrees.heldByProject(path);
    const agents = this.terminals.withAgents
      .filter(({ id, cwd }) => !this.terminals.isChatTerminal(id) && held(cwd))
      .map(({ agent }) => agent);
    if (agents.length === 0) return this.putAwayProject(path);
    const question = projectCloseQuestion(this.worktrees.projectName(path), agents);
    this.notice.ask({ question, agents, close: () => this.putAwayProject(path) });
  }

  /** Closes a project: its shells and tasks end, its tabs keep their places for the day it is opened again. */
  async putAwayProject(path: string): Promise<void> {
    if (!this.worktrees.openProjects.some((entry) => entry.path === path)) return;
    const name = this.worktrees.projectName(path);
    const held = this.worktrees.heldByProject(path);

    const isHere = () => path === this.worktrees.activeProject;
    for (const entry of closeTargets(this.worktrees.openProjects, path)) {
      if (!isHere()) break;
      await this.moves.openProject(entry);
    }
    const there = !isHere() || (await this.folder.exists(this.folder.workspace?.rootPath ?? path));
    if (isHere() && there && this.saving.autoSave) await this.saving.saveAll();
    // Asked again: another project may have been opened while files were written.
    const toWelcome = isHere();

    this.worktrees.setOpenProjects(removeProject(this.worktrees.openProjects, path));
    this.worktrees.pruneRows();
    const closed = [...this.sections.byRoot.keys()].filter(
      (root) => root !== NO_ROOT && held(root) && (toWelcome || root !== this.sections.activeRoot),
    );
    for (const root of closed) this.putDownSection(root);
    // Nobody could see or stop them any more.
    const open = this.worktrees.openProjects.map((entry) => entry.path);
    tarvik.endTasks(closed, toWelcome ? open : [...open, this.sections.activeRoot]);
    if (toWelcome) this.moves.leaveForWelcome();
    this.notice.flash(
      there ? `Closed ${name}. It is still in your recent projects.` : `Closed ${name}. Its folder is gone.`,
    );
  }

  /** Ends what a section runs, but keeps its arrangement: its documents come back with it. */
  putDownSection(root: string): void {
    const section = this.sections.byRoot.get(root);
    if (!section) return;
    const items = allGroups(section.tree).flatMap((group) => group.items);
    const tree = pruneItems(section.tree, (item) => isFile(item) || !this.terminals.isChatTerminal(item.id));
    this.sections.amend(root, { tree });
    for (const item of items) {
      if (!isFile(item)) {
        if (!this.terminals.isChatTerminal(item.id)) this.terminals.closeTerminal(item.id);
        continue;
      }
      const tab = this.documents.tabs.find((open) => open.id === item.id);
      const elsewhere = [...this.sections.byRoot].some(([other, { tree }]) => other !== root && hasItem(tree, item.id));
      if (tab && !tab.dirty && !elsewhere) this.saving.releaseTab(item.id);
    }
    this.sections.persistLayout();
  }

  /** Forgets the section of a worktree whose folder was removed. */
  dropSection(root: string): void {
    this.conversations.forget(root);
    const section = this.sections.byRoot.get(root);
    if (!section || root === this.sections.activeRoot) return;
    this.sections.forget(root);
    for (const item of allGroups(section.tree).flatMap((group) => group.items)) {
      if (!isFile(item)) {
        if (!this.terminals.isChatTerminal(item.id)) this.terminals.closeTerminal(item.id);
      } else if (!this.sections.heldAnywhere(item.id)) this.saving.releaseTab(item.id);
    }
    this.sections.persistLayout();
  }
}

const isFile = (item: PaneItem) => item.kind === 'file';
