/** Beside the repository, so that its own searches and watches do not run into the worktrees. */
export const defaultRoot = (repositoryRoot: string): string => `${repositoryRoot.replace(/\/+$/, '')}-worktrees`;
