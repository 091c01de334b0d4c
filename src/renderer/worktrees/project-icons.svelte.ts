import type { ProjectIcon } from '../../shared/worktrees.ts';

/** The pictures of the open projects, each asked for once. */
export class ProjectIcons {
  /** Null: the project has none. */
  #icons = $state.raw<ReadonlyMap<string, ProjectIcon | null>>(new Map());
  #asking = new Set<string>();

  of(project: string): ProjectIcon | null {
    return this.#icons.get(project) ?? null;
  }

  /** Asks for those not known yet; after a failure they are asked for again at the next call. */
  async ensureProjectIcons(projects: string[]): Promise<void> {
    const wanted = projects.filter((path) => !this.#icons.has(path) && !this.#asking.has(path));
    if (wanted.length === 0) return;
    for (const path of wanted) this.#asking.add(path);
    try {
      const found = await tarvik.worktrees.icons(wanted);
      this.#icons = new Map([...this.#icons, ...wanted.map((path, at) => [path, found[at] ?? null] as const)]);
    } catch {
      // The panel shows letters meanwhile.
    } finally {
      for (const path of wanted) this.#asking.delete(path);
    }
  }
}
