import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Asker } from '../../desktop/channels.ts';
import type { worktrees as declared } from '../../shared/channels/worktrees.ts';
import type { Root } from '../root.ts';
import { findRepositories } from '../worktrees/find-repositories.ts';
import { removalOf, removeManyText, removeOneText } from '../worktrees/removal-text.ts';
import { absolutePath, isOn, textOf, textsOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

/** More projects than this are never open at once. */
const MOST_LISTED = 16;

export function worktreeHandlers(root: Root): Handlers<typeof declared> {
  const { desktop, folders, native, projectIcons, proxy, removalQuestions, workspace, worktreeNamer, worktrees } = root;
  const gitOf = (asker: Asker) => folders.git(asker.folder);
  /** Of a project that the window does not stand in, the page names a checkout. */
  const gitIn = async (asker: Asker, repository: unknown) => {
    const named = absolutePath(repository);
    return named === null ? gitOf(asker) : native().gitOpen(named);
  };
  return {
    async list() {
      const open = (await gitOf(this)).gitRoot();
      return open === null ? [] : (await worktrees.listFor([open], workspace.rootPath ?? open))[0]!;
    },
    listFor: async (roots: unknown) =>
      worktrees.listFor(
        textsOf(roots)
          .filter((path) => absolutePath(path) !== null)
          .slice(0, MOST_LISTED),
        workspace.rootPath ?? '',
      ),
    findRepositories: async (folder: unknown) => {
      const path = absolutePath(folder);
      return path === null ? [] : findRepositories(path);
    },
    icons: (roots: unknown) =>
      Promise.all(
        textsOf(roots)
          .filter((path) => absolutePath(path) !== null)
          .slice(0, MOST_LISTED)
          .map((path) => projectIcons.iconFor(path)),
      ),
    async create(request) {
      return worktrees.create(await gitOf(this), request);
    },
    async check(path, repository: unknown, endWork: unknown) {
      const git = await gitIn(this, repository);
      if (isOn(endWork)) await worktrees.endWork(git, path);
      return worktrees.check(git, path);
    },
    async remove(path, force: unknown, repository: unknown) {
      return worktrees.remove(await gitIn(this, repository), path, isOn(force));
    },
    async prune() {
      return worktrees.prune(await gitOf(this));
    },
    async setup(path) {
      return worktrees.setup(await gitOf(this), path);
    },
    rename: async (path: unknown, label: unknown) => {
      const [folder, text] = [absolutePath(path), textOf(label)];
      if (folder === null || text === null) return { ok: false, error: 'That is not a worktree.' };
      return worktrees.rename(folder, text);
    },
    follow: async (now: unknown) => {
      const pairs = Array.isArray(now) ? now.filter(Array.isArray) : [];
      await worktrees.follow(
        new Map(pairs.flatMap(([from, to]) => (textOf(from) === null ? [] : [[from as string, textOf(to)]]))),
      );
    },
    recordAt: (folder: unknown) => {
      const path = absolutePath(folder);
      return path === null ? null : native().gitWorktreeRecord(path);
    },
    async renamed(folder: unknown) {
      const found = folders.renamed(folder);
      if (!found) return null;
      // Git in its worktrees would look for the repository in the old place.
      const repaired = native()
        .gitOpen(found[1])
        .then((git) => git.gitWorktreeRepair());
      // What is kept by the project's path is there before anybody looks for it.
      await Promise.all([worktrees.moved(...found), proxy.projectMoved(...found), repaired]).catch(console.error);
      return found;
    },
    async suggestName(request) {
      return worktreeNamer.suggest(request, async () => {
        const git = await gitOf(this);
        const repository = await worktrees.repositoryOf(git);
        return repository === null ? null : (await worktrees.config(git)).agent;
      });
    },
    cancelSuggestion: () => worktreeNamer.cancel(),
    async config() {
      return worktrees.config(await gitOf(this));
    },
    async setConfig(changes) {
      return worktrees.setConfig(await gitOf(this), changes);
    },
    confirmRemove: async (facts: unknown, isLate: unknown) => {
      const removal = removalOf(facts);
      return removal !== null && removalQuestions.ask(removeOneText(removal), isOn(isLate));
    },
    confirmRemoveMany: async (facts: unknown, isLate: unknown) => {
      const removals = Array.isArray(facts) ? facts.map(removalOf) : [];
      const sound = removals.filter((removal) => removal !== null);
      if (sound.length === 0 || sound.length < removals.length) return false;
      return removalQuestions.ask(removeManyText(sound), isOn(isLate));
    },
    reveal: (path: unknown) => {
      const folder = absolutePath(path);
      if (folder !== null && existsSync(join(folder, '.git'))) desktop.reveal(folder);
    },
  };
}
